// Device code takes little more than what a careful hand writes.
#include "kernels/everyday.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TEST(EverydayKernels, CostLittleMoreThanByHand) {
  constexpr double kMostOfOne = 1.4, kMostInTheMean = 1.15;
  for (const wave::Chip chip : {wave::Chip::Vessa, wave::Chip::Sabrel}) {
    wave::Executable program = compileEverydayKernels(chip);
    double logarithms = 0;
    for (const EverydayKernel& kernel : kEverydayKernels) {
      const double surplus = costOf(kernel, program) / kernel.hand;
      EXPECT_LE(surplus, kMostOfOne) << kernel.name << " on " << nameOf(chip);
      logarithms += std::log(surplus);
    }
    EXPECT_LE(std::exp(logarithms / kEverydayKernels.size()), kMostInTheMean) << nameOf(chip);
  }
}

TEST(EverydayKernels, ComputeTheSameByFlatAddresses) {
  wave::Executable program = compileEverydayKernels(wave::Chip::Brimmel);
  for (const EverydayKernel& kernel : kEverydayKernels) kernel.run(program, kernel.many);
}

}  // namespace
