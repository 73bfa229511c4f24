// The register files that operands name.
#pragma once
#include <cstdint>

namespace ilc::kivil {

enum class RegisterFile : uint8_t {
#define REGISTERS(number, name, pixelPrefix, prefix, traits) name = number,
#include "ilc/kivil/registers.def"
#undef REGISTERS
};

struct RegisterFileInfo {
  enum Trait : uint8_t { Scalar = 1, Array = 2, Numbered = 4, Unnumbered = 8, SecondIndex = 16, Single = 32 };

  const char* pixelPrefix;  // null for a number that is no register file
  const char* prefix;
  uint8_t traits;

  bool has(Trait trait) const { return traits & trait; }
};

// `number` is any value of an operand's six bits.
const RegisterFileInfo& registerFileInfo(uint32_t number);
inline const RegisterFileInfo& info(RegisterFile file) {
  return registerFileInfo(static_cast<uint32_t>(file));
}

}  // namespace ilc::kivil
