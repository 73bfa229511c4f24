#pragma once
#include <string>
#include <vector>

#include "sc/brig/hsail.h"

using namespace sc;

// What an HSAIL instruction reads: a, b and c from registers number 1 to 3 ($s1, $d1, $q1 or $c1 ...), i and
// j, which are small numbers, from $s5 and $s6. Each value is as wide as its register.
using Bits128 = unsigned __int128;
struct OperationInputs {
  Bits128 a = 0, b = 0, c = 0;
  uint32_t i = 0, j = 0;

  uint32_t a32() const { return static_cast<uint32_t>(a); }
  uint32_t b32() const { return static_cast<uint32_t>(b); }
  uint32_t c32() const { return static_cast<uint32_t>(c); }
  uint64_t a64() const { return static_cast<uint64_t>(a); }
  uint64_t b64() const { return static_cast<uint64_t>(b); }
  uint64_t c64() const { return static_cast<uint64_t>(c); }
};

// An instruction that writes register number 0, and what the host computes for it. Of $c0, the lowest bit
// counts.
struct OperationCase {
  const char* text;
  Bits128 (*expected)(const OperationInputs& x);
};

// Runs the instruction with all combinations of the values for those registers that it reads.
void CheckOperation(const OperationCase& test, const std::vector<Bits128>& values,
                    const std::vector<uint32_t>& smallValues);
