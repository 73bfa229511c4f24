// Some kernels of the corpus have a twin in OpenCL C, which computes the same in the same way. What the twin
// executes more is the price of the front end, LLVM and the HSAIL target.
#pragma once
#include "kernels/corpus.h"
#include "runtime.h"

std::vector<CorpusKernel> KernelsWithTwins();

struct RunCosts {
  uint32_t vectorRegisters;
  uint32_t scratchBytes;
  uint64_t executed;  // instructions, by all waves
};

// Of the kernel in HSAIL or in OpenCL C, compiled by the library. Throws when its results aren't the host's.
RunCosts CostsOf(const CorpusKernel&, wave::Language, wave::Chip);
