// OpenCL C's operators as the host computes them, and a generator of expressions with known values.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace model {

struct Scalar {
  const char* name;
  unsigned size;
  bool isSigned;
  bool isFloat;
};

inline constexpr Scalar kScalars[] = {
    {"char", 1, true, false},    {"uchar", 1, false, false}, {"short", 2, true, false},
    {"ushort", 2, false, false}, {"int", 4, true, false},    {"uint", 4, false, false},
    {"long", 8, true, false},    {"ulong", 8, false, false}, {"float", 4, true, true},
    {"double", 8, true, true},
};

struct Type {
  const Scalar* scalar;
  unsigned lanes;

  std::string name() const { return scalar->name + (lanes > 1 ? std::to_string(lanes) : ""); }
};

// A long double holds every value of every scalar type exactly.
struct Value {
  Type type;
  std::vector<long double> lanes;

  std::string literal() const;
  std::vector<uint8_t> bytes() const;
};

// Statements that leave a value in the variable `r`, which they declare. Operand i is called x<i>.
struct Case {
  std::vector<Value> operands;
  std::string statements;
  Value result;
};

// Every operator and compound assignment that the type has, casts and splats to it, and `nested` random
// expressions. None has a value that the language leaves open.
std::vector<Case> generateCases(Type type, unsigned nested, unsigned seed);

}  // namespace model
