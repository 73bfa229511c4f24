#pragma once
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

// What the benchmarks that use the library as a runtime does have in common.
namespace bench {

inline std::string textOf(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path).rdbuf();
  return text.str();
}

// The shortest of some runs, since others disturb.
template <class Work>
double secondsOf(Work work, int runs = 3) {
  std::chrono::duration<double> best = std::chrono::hours(1);
  for (int run = 0; run < runs; ++run) {
    const auto start = std::chrono::steady_clock::now();
    work();
    best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
  }
  return best.count();
}

// Eight workers do the same at once: as processes, then as threads.
template <class Work>
void compareWorkers(const char* what, Work work) {
  constexpr int kWorkers = 8;
  const double processes = secondsOf([&] {
    for (int i = 0; i < kWorkers; ++i)
      if (fork() == 0) work(), _exit(0);
    while (wait(nullptr) > 0) {
    }
  });
  const double threads = secondsOf([&] {
    std::vector<std::thread> workers;
    for (int i = 0; i < kWorkers; ++i) workers.emplace_back(work);
    for (std::thread& worker : workers) worker.join();
  });
  std::printf("%d x %s: processes %.3f s, threads %.3f s, ratio %.2f\n", kWorkers, what, processes, threads,
              threads / processes);
}

}  // namespace bench
