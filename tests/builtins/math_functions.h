// The mathematical functions with the standard's limits, and MPFR's values for them.
#pragma once
#include <mpfr.h>

#include <vector>

namespace accuracy {

struct Operands {
  mpfr_srcptr x, y, z;
  long n;
};

struct MathFunction {
  const char* name;
  // OpenCL C, in the numbers x, y and z and the int n; t and i are variables for second results.
  const char* expression;
  double floatLimit;  // in ULP; 0: correctly rounded
  double doubleLimit;
  void (*reference)(mpfr_ptr result, const Operands& operands);
  enum Trait { None, EitherZero, PositiveArguments } trait = None;
};

// The limit of a function that isn't there for doubles.
constexpr double kAbsent = -1;

const std::vector<MathFunction>& mathFunctions();

}  // namespace accuracy
