// How instructions read their inputs.
#include "ilc/bridge/translator.h"

namespace ilc {

using namespace sc;

namespace {

constexpr uint32_t kSign = 0x80000000;

// Operations that read a float take its sign away and turn it round for nothing. Behind the first source some
// have integers.
bool TakesModifiers(SCOpcode opcode, uint32_t j) {
  // Modifiers are bits in the encoding of float vector instructions. For other opcodes ReadFor
  // falls back on Read, which spends instructions on the sign.
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  constexpr uint32_t kVectorAlu = SCOP_VECTOR | SCOP_ALU;
  if ((info.flags & kVectorAlu) != kVectorAlu || info.inputType != SCTYPE_FLOAT) return false;
  const bool hasIntegers = opcode == op::v_ldexp_f32 || opcode == op::v_ldexp_f64 ||
                           opcode == op::v_ldexp_f16 || opcode == op::v_cmp_class_f32 ||
                           opcode == op::v_cmp_class_f64 || opcode == op::v_cmp_class_f16 ||
                           opcode == op::v_cvt_pk_u8_f32;
  // The exponent of v_ldexp_f32, for example, is an integer in source 1, where a float's sign
  // modifier would mean something else.
  return j == 0 || !hasIntegers;
}

// The sign is cleared before it is turned, so both modifiers together give the negated magnitude:
// 0x40000000 (2.0) and 0xC0000000 (-2.0) both become 0xC0000000.
uint32_t Modified(uint32_t bits, const Operand& input, uint32_t sign) {
  if (input.absolute) bits &= ~sign;
  return input.negate ? bits ^ sign : bits;
}

}  // namespace

// The bits come back with the modifiers already applied, so callers mustn't apply them again. They
// are taken as 32 bits wide, with the sign on top.
bool IRTranslator::IsKnown(const IRInst* inst, int i, int position, uint32_t* bits) {
  if (!values.IsKnown(inst, i, position, bits)) return false;
  *bits = Modified(*bits, inst->In(i), kSign);
  return true;
}

int IRTranslator::FirstPosition(const IRInst* inst, int i) {
  for (int position = 0; position < 4; ++position)
    if (inst->In(i).swizzle[position] != kAny) return position;
  // No position is in use, so any will do.
  return 0;
}

SCSource IRTranslator::Read(const IRInst* inst, int i, int position) {
  const Operand& input = inst->In(i);
  uint32_t bits;
  // A constant takes its modifiers here and needs no instruction.
  if (IsKnown(inst, i, position, &bits)) return bits;
  SCSource value = values.Read(inst, i, position);
  if (input.absolute) value = b.vop(op::v_and_b32, ~kSign, value);
  if (input.negate) value = b.vop(op::v_xor_b32, kSign, value);
  return value;
}

SCSource IRTranslator::ReadFor(SCOpcode opcode, uint32_t j, const IRInst* inst, int i, int position) {
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  const bool isHalf = j < 4 && info.inputWidths[j] == 2;
  uint32_t bits;
  // This asks values rather than the translator's own IsKnown, which would change bit 31. A half
  // has its sign in bit 15: 0x3C00 (1.0) negated is 0xBC00, and only the low two bytes are handed
  // on.
  if (values.IsKnown(inst, i, position, &bits)) {
    const uint32_t sign = isHalf ? 0x8000 : kSign;
    const SCSource known = Modified(bits, inst->In(i), sign);
    return isHalf ? known.Bytes(0, 2) : known;
  }
  if (!TakesModifiers(opcode, j)) return Read(inst, i, position);
  const Operand& input = inst->In(i);
  const SCSource value = values.Read(inst, i, position);
  const SCSource magnitude = input.absolute ? value.Abs() : value;
  return input.negate ? -magnitude : magnitude;
}

SCSource IRTranslator::ReadWide(const IRInst* inst, int i, int position, int dwords) {
  const Operand& input = inst->In(i);
  SCSource pieces[4] = {0, 0, 0, 0};
  uint32_t known[4] = {};
  // Only one or two dwords can become a constant, since SCSource is made from at most 64 bits
  // here.
  bool allKnown = dwords <= 2;
  // Inputs that use no position here have their value in the first ones that they use.
  if (input.swizzle[position] == kAny) position = FirstPosition(inst, i);
  for (int k = 0; k < dwords; ++k) {
    // There are four positions, so the index stops at the last one.
    const int from = std::min(position + k, 3);
    allKnown &= values.IsKnown(inst, i, from, &known[k]);
    pieces[k] = values.Read(inst, i, from);
  }
  const uint32_t last = static_cast<uint32_t>(dwords - 1);
  if (allKnown) {
    // The sign of a wide value is in its highest dword. For the double 1.0, negation turns
    // known[1] from 0x3FF00000 into 0xBFF00000 and leaves known[0] alone.
    known[last] = Modified(known[last], input, kSign);
    return dwords == 1 ? SCSource(known[0]) : SCSource(known[0] | uint64_t{known[1]} << 32);
  }
  if (input.absolute) pieces[last] = b.vop(op::v_and_b32, ~kSign, pieces[last]);
  if (input.negate) pieces[last] = b.vop(op::v_xor_b32, kSign, pieces[last]);
  switch (dwords) {
    case 1:
      return pieces[0];
    case 2:
      return b.merge(SCREG_VTEMP, {pieces[0], pieces[1]});
    case 3:
      return b.merge(SCREG_VTEMP, {pieces[0], pieces[1], pieces[2]});
    default:
      return b.merge(SCREG_VTEMP, {pieces[0], pieces[1], pieces[2], pieces[3]});
  }
}

}  // namespace ilc
