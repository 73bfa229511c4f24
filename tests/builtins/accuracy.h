// Measures the error of a mathematical function's device code.
#pragma once
#include <string>

#include "math_functions.h"
#include "wave.h"

namespace accuracy {

struct Measurement {
  double worstError = 0;  // in ULP; infinite for a wrong zero, infinity or NaN
  std::string worstCase;
  uint64_t instructions = 0;  // that a wave of the whole kernel executes for ordinary arguments
  unsigned vectorRegisters = 0;
};

// On special values, around branch points and multiples of pi/2, and on so many random arguments. Where the
// result is to be correctly rounded, the error counts from that.
template <class T>
Measurement measure(const MathFunction& function, wave::Chip chip, size_t randomCount);

}  // namespace accuracy
