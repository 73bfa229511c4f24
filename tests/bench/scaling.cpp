// Tells whether compiles keep out of each other's way: threads against processes, and one kernel among few
// against one among many. It uses the library as a runtime does, and leaves the heap's settings alone.
//
//   build/bench-scaling [FILE.hsail]
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <thread>

#include "kernels/library.h"
#include "source_path.h"

namespace {

constexpr int kWorkers = 8;
constexpr int kCompiles = 200;

// The shortest of three runs, since others disturb.
template <class Work>
double secondsOf(Work work) {
  std::chrono::duration<double> best = std::chrono::hours(1);
  for (int run = 0; run < 3; ++run) {
    const auto start = std::chrono::steady_clock::now();
    work();
    best = std::min<decltype(best)>(best, std::chrono::steady_clock::now() - start);
  }
  return best.count();
}

void compileOften(const std::string& text) {
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_SOURCE, text.data(), text.size());
  for (int i = 0; i < kCompiles; ++i) program.Compile(KCL_TYPE_HSAIL_TEXT);
}

void compareWorkers(const std::string& text) {
  const double processes = secondsOf([&] {
    for (int i = 0; i < kWorkers; ++i)
      if (fork() == 0) compileOften(text), _exit(0);
    while (wait(nullptr) > 0) {
    }
  });
  const double threads = secondsOf([&] {
    std::vector<std::thread> workers;
    for (int i = 0; i < kWorkers; ++i) workers.emplace_back(compileOften, text);
    for (std::thread& worker : workers) worker.join();
  });
  std::printf("%d x %d compiles: processes %.3f s, threads %.3f s, ratio %.2f\n", kWorkers, kCompiles,
              processes, threads, threads / processes);
}

double microsecondsForEachOf(int kernels, const char* options) {
  std::string text = "version 0:95:$full:$large;\n";
  for (int i = 0; i < kernels; ++i)
    text += "kernel &k" + std::to_string(i) +
            "(kernarg_u64 %p) { ld_kernarg_u64 $d0, [%p]; workitemabsid_u32 $s0, 0; st_global_u32 $s0, "
            "[$d0]; };\n";
  return 1e6 * secondsOf([&] { LibraryProgram(text, "Sabrel", options); }) / kernels;
}

void compareProgramSizes(const char* options) {
  const double few = microsecondsForEachOf(500, options), many = microsecondsForEachOf(8000, options);
  std::printf("a kernel with \"%s\": among 500 %.1f us, among 8000 %.1f us, ratio %.2f\n", options, few, many,
              many / few);
}

}  // namespace

int main(int argc, char** argv) {
  std::ostringstream text;
  text << std::ifstream(argc > 1 ? argv[1] : sourcePath("tests/kernels/hash.hsail")).rdbuf();
  compareWorkers(text.str());
  compareProgramSizes("");
  compareProgramSizes("-g");
}
