// OpenCL C to device code, side by side with clang, which makes an x86 object of the same file.
//
//   build/bench-opencl [LIST]
//
// LIST names further programs, a line for each: the file, then its options.
#include <spawn.h>
#include <sys/resource.h>

#include <cstring>
#include <iterator>
#include <optional>

#include "measure.h"
#include "runtime.h"
#include "source_path.h"

namespace {

using Words = std::vector<std::string>;

struct Program {
  std::string file;
  Words options;
};

struct Cost {
  double seconds = 0;
  double megabytes = 0;
};

void compile(const std::string& source, const std::string& options = "") {
  wave::Executable(wave::Language::OpenCl, source, {wave::Chip::Sabrel, options});
}

// This program once more, as a process that loads the library and compiles one file.
Words ourCommand(const Program& program) {
  std::string options;
  for (const std::string& word : program.options) options += word + ' ';
  return {"/proc/self/exe", "--once", program.file, options};
}

Words clangsCommand(const Program& program) {
  Words command = {"clang-14", "-cl-std=CL1.2", "-O2", "-w", "-c", "-o", "/dev/null", program.file};
  command.insert(command.end(), program.options.begin(), program.options.end());
  return command;
}

// Nothing when the command fails.
std::optional<Cost> costOf(Words command, int runs) {
  std::vector<char*> words;
  for (std::string& word : command) words.push_back(word.data());
  words.push_back(nullptr);
  bool failed = false;
  rusage usage = {};
  const auto run = [&] {
    pid_t child = 0;
    int status = 0;
    failed |= posix_spawnp(&child, words[0], nullptr, nullptr, words.data(), environ) != 0 ||
              wait4(child, &status, 0, &usage) < 0 || status != 0;
  };
  const double seconds = bench::secondsOf(run, runs);
  if (failed) return {};
  return Cost{seconds, usage.ru_maxrss / 1024.0};
}

void compareSmallKernel() {
  const Program saxpy = {sourcePath("examples/saxpy.cl"), {}};
  const double clang = costOf(clangsCommand(saxpy), 30).value().seconds;
  const double cold = costOf(ourCommand(saxpy), 30).value().seconds;
  const std::string source = bench::textOf(saxpy.file);
  const double warm = bench::secondsOf([&] { compile(source); }, 200);
  LibraryProgram kept("Sabrel");
  const auto compileAgain = [&] {
    kept.Insert(KCL_SECTION_SOURCE, source.data(), source.size());
    kept.Compile(KCL_TYPE_OPENCL);
  };
  const std::pair<const char*, double> times[] = {
      {"whole process", cold},
      {"warm, with a new compiler record", warm},
      {"warm, with the same records", bench::secondsOf(compileAgain, 200)}};
  std::printf("saxpy, clang: %.1f ms\n", 1e3 * clang);
  for (const auto& [how, seconds] : times)
    std::printf("saxpy, %s: %.2f ms, ratio %.3f\n", how, 1e3 * seconds, seconds / clang);
  bench::compareWorkers("200 compiles", [&] {
    for (int i = 0; i < 200; ++i) compile(source);
  });
}

std::vector<Program> readList(const char* path) {
  std::vector<Program> programs;
  std::ifstream list(path);
  for (std::string line; std::getline(list, line);) {
    std::istringstream words(line);
    Program program;
    if (!(words >> program.file)) continue;
    program.options.assign(std::istream_iterator<std::string>(words), {});
    programs.push_back(program);
  }
  return programs;
}

void summarize(const char* what, std::vector<double> ratios) {
  if (ratios.empty()) return;
  std::sort(ratios.begin(), ratios.end());
  std::printf("%s of %zu programs against clang's: median %.2f, worst %.2f\n", what, ratios.size(),
              ratios[ratios.size() / 2], ratios.back());
}

void comparePrograms(const std::vector<Program>& programs) {
  std::vector<double> times, memories;
  for (const Program& program : programs) {
    const char* name = basename(program.file.c_str());
    const std::optional<Cost> clang = costOf(clangsCommand(program), 1),
                              ours = costOf(ourCommand(program), 1);
    if (!clang || !ours) {
      std::printf("%-32s refused by %s\n", name, clang ? "the library" : "clang");
      continue;
    }
    std::printf("%-32s %7.3f s %5.0f MB   clang %7.3f s %5.0f MB\n", name, ours->seconds, ours->megabytes,
                clang->seconds, clang->megabytes);
    times.push_back(ours->seconds / clang->seconds);
    memories.push_back(ours->megabytes / clang->megabytes);
  }
  summarize("time", times);
  summarize("peak memory", memories);
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc == 4 && std::strcmp(argv[1], "--once") == 0) {
    compile(bench::textOf(argv[2]), argv[3]);
    return 0;
  }
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  // A child's peak memory starts at its parent's, so this comes before the library has worked here.
  if (argc > 1) comparePrograms(readList(argv[1]));
  compareSmallKernel();
} catch (const std::exception& failure) {
  std::fprintf(stderr, "%s\n", failure.what());
  return 1;
}
