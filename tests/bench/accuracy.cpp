// Prints the worst error of each mathematical function with what its code costs: tests/builtins/accuracy.txt.
//
//   bench-accuracy [RANDOM-ARGUMENTS [CHIP [FUNCTION...]]]
//
// A case beyond its limit goes to the standard error, and makes the status 1.
#include "builtins/accuracy.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

using namespace accuracy;

// Measures one precision, prints its four columns and tells whether the worst error keeps to the
// limit. A function without a limit in this precision prints nothing and counts as a success.
template <class T>
bool printColumns(const MathFunction& function, double limit, wave::Chip chip, size_t count) {
  if (limit == kAbsent) return true;
  const Measurement measured = measure<T>(function, chip, count);
  std::printf("   %6g %8.2f %6lu %5u", limit, measured.worstError, measured.instructions,
              measured.vectorRegisters);
  if (measured.worstError > limit) std::fprintf(stderr, "%s\n", measured.worstCase.c_str());
  return measured.worstError <= limit;
}

}  // namespace

int main(int argc, char** argv) {
  // An argument that isn't a number gives 0, which leaves the chosen arguments alone to be
  // measured.
  const size_t count = argc > 1 ? std::strtoul(argv[1], nullptr, 10) : 1000000;
  const bool isVessa = argc > 2 && std::strcmp(argv[2], "Vessa") == 0;
  // The minimum keeps the range valid when there are few arguments. With argc 2 it runs from argv
  // + 2 to argv + 2 and is empty; with argc 5 it holds argv[3] and argv[4]. An empty list selects
  // every function.
  const std::vector<std::string> chosen(argv + std::min(argc, 3), argv + argc);
  const wave::Chip chip = isVessa ? wave::Chip::Vessa : wave::Chip::Sabrel;
  std::printf("# Errors in ULP on %zu random arguments and the chosen ones; limit 0 is correct rounding.\n",
              count);
  std::printf("# Instructions executed and vector registers of a whole kernel on %s.\n",
              isVessa ? "Vessa" : "Sabrel");
  std::printf("#                  float                          double\n");
  std::printf("#                   limit    worst instr.  regs    limit    worst instr.  regs\n");
  bool holds = true;
  for (const MathFunction& function : mathFunctions()) {
    if (!chosen.empty() && std::count(chosen.begin(), chosen.end(), function.name) == 0) continue;
    std::printf("%-16s", function.name);
    // The operator doesn't short-circuit, so the columns for double are still printed after float
    // has missed its limit.
    holds &= printColumns<float>(function, function.floatLimit, chip, count);
    holds &= printColumns<double>(function, function.doubleLimit, chip, count);
    std::printf("\n");
    std::fflush(stdout);
  }
  return holds ? 0 : 1;
}
