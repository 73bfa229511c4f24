#pragma once
#include <optional>
#include <string>

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

// The math builtins as their names describe them: "__", a kind, the function, "_", a width and an element
// type, as in `__sin_4f32`, `__native_cos_f32` and `__pown_f32_i32`.
namespace llvm {

// How calls of a function are rewritten.
enum class MathRule : uint8_t {
  None,
  SinCos,
  Exp,
  Log,
  Sqrt,
  Recip,
  Divide,
  Fmod,
  Remainder,
  Pow,
  Powr,
  Pown,
  Rootn,
  Fma
};

struct SpecialValue {
  double input, result;
};

struct MathFunction {
  StringLiteral name;
  unsigned operands;
  bool hasNativeForm;
  ArrayRef<SpecialValue> specialValues;
  MathRule rule = MathRule::None;
  double scale = 1;  // of an exponential's argument, or a logarithm's result, against base 2
};

struct MathBuiltin {
  enum Kind : uint8_t { Plain, Native, Half, Hsail };

  static std::optional<MathBuiltin> parseFunctionName(StringRef name);
  // The name of another function of the same kind, width and type. HSAIL's counterparts are the plain ones.
  std::string getFunctionName(StringRef other) const;

  const MathFunction* function;
  Kind kind;
  bool isDouble;
  unsigned width;  // 1 for a scalar
};

}  // namespace llvm
