// Tells whether compiles keep out of each other's way: threads against processes, and one kernel among few
// against one among many. It uses the library as a runtime does, and leaves the heap's settings alone.
//
//   build/bench-scaling [FILE.hsail]
#include "kernels/library.h"
#include "measure.h"
#include "source_path.h"

namespace {

void compileOften(const std::string& text) {
  LibraryProgram program("Sabrel");
  program.Insert(KCL_SECTION_SOURCE, text.data(), text.size());
  for (int i = 0; i < 200; ++i) program.Compile(KCL_TYPE_HSAIL_TEXT);
}

double microsecondsForEachOf(int kernels, const char* options) {
  std::string text = "version 0:95:$full:$large;\n";
  for (int i = 0; i < kernels; ++i)
    text += "kernel &k" + std::to_string(i) +
            "(kernarg_u64 %p) { ld_kernarg_u64 $d0, [%p]; workitemabsid_u32 $s0, 0; st_global_u32 $s0, "
            "[$d0]; };\n";
  return 1e6 * bench::secondsOf([&] { LibraryProgram(text, "Sabrel", options); }) / kernels;
}

void compareProgramSizes(const char* options) {
  const double few = microsecondsForEachOf(500, options), many = microsecondsForEachOf(8000, options);
  std::printf("a kernel with \"%s\": among 500 %.1f us, among 8000 %.1f us, ratio %.2f\n", options, few, many,
              many / few);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string text = bench::textOf(argc > 1 ? argv[1] : sourcePath("tests/kernels/hash.hsail"));
  bench::compareWorkers("200 compiles", [&] { compileOften(text); });
  compareProgramSizes("");
  compareProgramSizes("-g");
}
