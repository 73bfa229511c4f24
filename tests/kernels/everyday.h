// Kernels as applications have them. Each costs a number of instructions for each unit of its work; `hand` is
// what a careful hand needs for that with the same algorithm and the same unrolling.
#pragma once
#include "runtime.h"

struct EverydayKernel {
  const char* name;
  const char* unit;
  double hand;
  // Runs the kernel for some units of work in one wave or group, and throws when its results aren't the
  // host's. Returns the instructions that each wave executed.
  double (*run)(wave::Executable&, int units);
  int few, many;  // units to measure with; the first may be 0 for what isn't repeated
};
extern const std::vector<EverydayKernel> kEverydayKernels;

// On a chip, for one unit.
double costOf(const EverydayKernel&, wave::Executable&);
wave::Executable compileEverydayKernels(wave::Chip);
