#pragma once
#include "hsail_asm/validate.h"

// What the operands of an instruction may be.
namespace HSAIL_ASM {

namespace operands {

// A slot accepts a set of forms. Messages list them in this order.
enum Form : uint32_t {
  ADDRESS = 1 << 0,        // in the instruction's segment
  TYPED_ADDRESS = 1 << 1,  // and of no symbol that its type can't access
  ARGUMENTS = 1 << 2,
  CALL_TABLE = 1 << 3,
  FBARRIER = 1 << 4,
  FUNCTION = 1 << 5,
  IMM = 1 << 6,  // an immediate or the wavesize
  IMM1 = 1 << 7,
  IMM32 = 1 << 8,
  IMM64 = 1 << 9,
  IMM_UP_TO_2 = 1 << 10,
  IMM_UP_TO_3 = 1 << 11,
  JUMP_TABLE = 1 << 12,
  LABEL = 1 << 13,
  NOTHING = 1 << 14,
  REG = 1 << 15,
  VECTOR2 = 1 << 16,
  VECTOR3 = 1 << 17,
  VECTOR4 = 1 << 18,
  VECTOR4_OF_32 = 1 << 19,
  REG1 = 1 << 20,
  REG32 = 1 << 21,
  REG64 = 1 << 22,
  RO_IMAGE = 1 << 23,
  RW_IMAGE = 1 << 24,
  SAMPLER = 1 << 25,

  VALUE = REG | IMM,
  VECTOR = VECTOR2 | VECTOR3 | VECTOR4,
  IMAGE = RO_IMAGE | RW_IMAGE,
};

// What the size of a register or an immediate must agree with. A register that may be wider holds an integer.
enum Size : uint8_t {
  ANY_SIZE,
  LIKE_TYPE,
  LIKE_TYPE_OR_WIDER,
  LIKE_SOURCE,  // the source type, for images the type of the coordinates
  LIKE_SOURCE_OR_WIDER,
  LIKE_MODEL,  // an address in flat memory
};

}  // namespace operands

struct OperandRule {
  uint8_t first, last;  // the slots
  bool isWritten;
  uint32_t forms;
  operands::Size size = operands::ANY_SIZE;
};

void validateOperands(const ValidationState& state, const Inst& inst, const OperandRule& rule);

}  // namespace HSAIL_ASM
