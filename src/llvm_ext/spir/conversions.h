// OpenCL's explicit conversions: their names, and those of them that are plain casts.
#pragma once
#include "llvm_ext/spir/steps.h"

namespace KivSpir {

// "convert_" type [width] ["_sat"] [rounding]
struct Conversion {
  static std::optional<Conversion> parse(StringRef builtin);
  // As the library has it, without a rounding that is the default.
  std::string name() const { return (stem + (saturates ? "_sat" : "") + rounding).str(); }

  StringRef stem;  // up to the width
  bool toUnsigned;
  bool saturates;
  StringRef rounding;  // empty for the default
};

// Replaces the calls by casts, if casts give the same.
void replaceTrivialConversion(Function& function, const Conversion& conversion, bool fromUnsigned);

}  // namespace KivSpir
