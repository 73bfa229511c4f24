#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "hsail_asm/container.h"

// The properties of instructions that rules compare, whatever the format that stores them, and how messages
// name them and their values.
namespace HSAIL_ASM {

enum class InstProperty : uint8_t {
  type,
  sourceType,
  imageType,
  coordType,
  pack,
  compare,
  round,  // the opcode's default in a format that stores none
  ftz,
  atomicOperation,
  memoryOrder,
  memoryScope,
  memoryFence,
  geometry,
  segment,
  width,
  isIndirect,  // whether a branch or a call goes where a register says
};

// Some of a property's values, which are numbers below 128.
class ValueSet {
 public:
  static constexpr unsigned kLimit = 128;

  constexpr ValueSet() = default;
  // Every value from the first to the last.
  constexpr ValueSet(unsigned first, unsigned last) {
    for (unsigned value = first; value <= last; ++value) halves_[value / 64] |= uint64_t(1) << value % 64;
  }
  constexpr ValueSet(unsigned value) : ValueSet(value, value) {}

  constexpr bool contains(unsigned value) const {
    return value < kLimit && (halves_[value / 64] >> value % 64 & 1);
  }
  friend constexpr ValueSet operator|(ValueSet a, const ValueSet& b) {
    a.halves_[0] |= b.halves_[0];
    a.halves_[1] |= b.halves_[1];
    return a;
  }

 private:
  uint64_t halves_[2] = {};
};

// 0 where the instruction's format has no such property.
unsigned valueOf(const Inst& inst, InstProperty property);

const char* nameOf(InstProperty property);

// "Instruction has invalid type (u8), expected one of: s32, u32"
std::string invalidValueMessage(InstProperty property, unsigned value, const ValueSet& allowed);

// ", expected one of: " and the texts, or ", expected: " and the only one.
std::string expectedText(const std::vector<std::string>& allowed);

}  // namespace HSAIL_ASM
