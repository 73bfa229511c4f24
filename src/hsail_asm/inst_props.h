#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "hsail_asm/container.h"

// The properties and operands of instructions that rules compare, whatever the format that stores them, and
// the tests that rules are made of.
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

// The forms of operands. A slot accepts a set of them, which messages list in this order.
using OperandValues = uint32_t;
enum : OperandValues {
  OPERAND_VAL_ADDRSEG = 1 << 0,   // an address in the instruction's segment
  OPERAND_VAL_ADDRTSEG = 1 << 1,  // and of no symbol that its type can't access
  OPERAND_VAL_ARGLIST = 1 << 2,
  OPERAND_VAL_CALLTAB = 1 << 3,
  OPERAND_VAL_FBARRIER = 1 << 4,
  OPERAND_VAL_FUNC = 1 << 5,
  OPERAND_VAL_IMM = 1 << 6,  // an immediate or the wavesize
  OPERAND_VAL_IMM1 = 1 << 7,
  OPERAND_VAL_IMM32 = 1 << 8,
  OPERAND_VAL_IMM64 = 1 << 9,
  OPERAND_VAL_IMM012 = 1 << 10,
  OPERAND_VAL_IMM0123 = 1 << 11,
  OPERAND_VAL_JUMPTAB = 1 << 12,
  OPERAND_VAL_LAB = 1 << 13,
  OPERAND_VAL_NULL = 1 << 14,  // no operand
  OPERAND_VAL_REG = 1 << 15,
  OPERAND_VAL_REGV2 = 1 << 16,  // a vector of two registers
  OPERAND_VAL_REGV3 = 1 << 17,
  OPERAND_VAL_REGV4 = 1 << 18,
  OPERAND_VAL_REGV4_32 = 1 << 19,
  OPERAND_VAL_REG1 = 1 << 20,
  OPERAND_VAL_REG32 = 1 << 21,
  OPERAND_VAL_REG64 = 1 << 22,
  OPERAND_VAL_ROIMAGE = 1 << 23,
  OPERAND_VAL_RWIMAGE = 1 << 24,
  OPERAND_VAL_SAMPLER = 1 << 25,
};

// What the size of a register or an immediate must agree with.
enum OperandAttr : uint8_t {
  OPERAND_ATTR_NONE,
  OPERAND_ATTR_TYPE,
  OPERAND_ATTR_TYPE_EXP,  // an integer may also lie in a wider register
  OPERAND_ATTR_STYPE,     // the source type
  OPERAND_ATTR_STYPE_EXP,
  OPERAND_ATTR_MODEL,  // an address in flat memory
  OPERAND_ATTR_CTYPE =
      OPERAND_ATTR_STYPE,  // the source type of an image instruction is that of its coordinates
};

struct OperandRule {
  bool isWritten;
  OperandValues values;
  OperandAttr attr;
};

// What the size of a type must agree with.
enum TypeSizeRule : uint8_t {
  TYPESIZE_VALUES_ATOMIC,  // the longest atomics of the machine model
  TYPESIZE_VALUES_MODEL,   // an address in flat memory
  TYPESIZE_VALUES_SEG,     // an address in the instruction's segment
};

// A test that fails raises a BrigFormatError against the instruction, or against the operand in question.
class PropValidator {
 public:
  // `machineType` is the type of an address in flat memory: b32 or b64.
  explicit PropValidator(BrigTypeX machineType) : machineType_(machineType) {}

  void validateOperand(const Inst& inst, unsigned i, const OperandRule& rule) const;
  void validateTypeSz(const Inst& inst, bool isSource, TypeSizeRule rule) const;

  // "Instruction has invalid type (u8), expected one of: s32, u32"
  static void brigPropError(const Inst& inst, InstProperty property, unsigned value, const ValueSet& allowed);
  // No variant of the opcode has these values of two properties, which may be one and the same.
  static void invalidVariant(const Inst& inst, InstProperty first, InstProperty second);
  static void invalidFormat(const Inst& inst, const ValueSet& kinds);

 private:
  // ", expected one of: " and the texts, or ", expected: " and the only one.
  static std::string expectedText(const std::vector<std::string>& allowed);

  BrigTypeX machineType_;
};

}  // namespace HSAIL_ASM
