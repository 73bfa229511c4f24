// BRIG's operands and types as the translator sees them.
#include <algorithm>

#include "sc/brig/translator.h"
#include "sc/target/target_info.h"
#include "support/bytes.h"

namespace sc {

// ---- AnyOperand ----

AnyOperand AnyOperand::NewDst(SCRegType kind, uint32_t size) {
  AnyOperand dst;
  dst.kind_ = ANYOPND_NEWDST;
  dst.newKind_ = kind;
  dst.size_ = static_cast<uint16_t>(size);
  return dst;
}

AnyOperand AnyOperand::NullDst() {
  AnyOperand dst;
  dst.kind_ = ANYOPND_NULLDST;
  return dst;
}

bool AnyOperand::IsScalar() const {
  // Operands that are neither registers nor new destinations are judged as SCREG_UNKNOWN.
  return IsScalarReg(kind_ == ANYOPND_NEWDST ? newKind_ : IsReg() ? value_.operand->kind : SCREG_UNKNOWN);
}

AnyOperand AnyOperand::Piece(uint32_t firstByte, uint32_t size) const {
  // A 32-bit immediate isn't split: it comes back whole, whichever bytes are asked for.
  if (kind_ == ANYOPND_IMMED32) return *this;
  AnyOperand piece = *this;
  if (kind_ == ANYOPND_IMMED64 && size < 8) {
    // Bytes 4 to 7 of 0x1122334455667788 give 0x11223344. The test keeps the shift below 64,
    // beyond which it would be undefined; past the end there are zeros.
    piece = AnyOperand(static_cast<uint32_t>(firstByte < 8 ? value_.immed >> (8 * firstByte) : 0));
  } else if (IsReg()) {
    // Positions add up, so a piece can be cut again: byte 4 of a piece that starts at 8 is byte 12
    // of the register.
    piece.subLoc_ = static_cast<uint16_t>(subLoc_ + firstByte);
    piece.size_ = static_cast<uint16_t>(size);
  }
  return piece;
}

// Negates as floating point does, by flipping the sign bit: 0x3F800000 (1.0) becomes 0xBF800000.
// The integer 1 would become 0x80000001, not -1.
AnyOperand AnyOperand::operator-() const {
  AnyOperand negated = *this;
  if (IsImmed())
    negated.value_.immed ^= kind_ == ANYOPND_IMMED32 ? uint64_t{1} << 31 : uint64_t{1} << 63;
  else
    negated.negated_ = !negated_;
  return negated;
}

// ---- BRIG's operands ----

namespace {

using namespace HSAIL_ASM;

// The low end of an immediate, with zeros above.
uint64_t ImmedBits(const OperandImmed& immed, size_t from = 0) {
  const SRef bytes = immed.bytes();
  uint64_t bits = 0;
  // The lowest byte comes first, so the bytes 34 12 give 0x1234. The cast to uint8_t keeps a byte
  // above 0x7F from spreading its sign upwards.
  for (size_t i = from; i < bytes.size() && i < from + 8; ++i)
    bits |= uint64_t{static_cast<uint8_t>(bytes[i])} << (8 * (i - from));
  return bits;
}

}  // namespace

// Gives a register, or the value of an immediate or of the wave size. Other operands give an empty
// AnyOperand.
AnyOperand BrigTranslator::GenBrigOperand(Inst inst, uint32_t i) {
  const Operand operand = inst.operand(i);
  if (const OperandReg reg = operand) return symbols.function()->Reg(reg.reg());
  const OperandImmed immed = operand;
  if (!immed && !OperandWavesize(operand)) return {};
  const uint32_t bits = getTypeSize(getOperandType(operand));
  const uint64_t value = GetImmediate(inst, i);
  // A single bit becomes a mask for the lanes: true sets the bits of all of them.
  if (bits == 1) return value & 1 ? ~uint64_t{0} : uint64_t{0};
  if (bits == 128) return GenOp(VTemp(16), op::merge, value, immed ? ImmedBits(immed, 8) : 0);
  return bits == 64 ? AnyOperand(value) : AnyOperand(static_cast<uint32_t>(value));
}

uint32_t BrigTranslator::GenBrigVecOperand(AnyOperand (&out)[4], Inst inst, uint32_t i) {
  const OperandRegVector vector = inst.operand(i);
  if (!vector) {
    out[0] = GenBrigOperand(inst, i);
    return 1;
  }
  // Entries of out beyond the returned count are left as they were.
  const uint32_t count = std::min<uint32_t>(vector.regCount(), 4);
  for (uint32_t j = 0; j < count; ++j) out[j] = symbols.function()->Reg(vector.regs()[j]);
  return count;
}

namespace {

uint64_t NumberOf(const Operand& operand, const TargetInfo& target) {
  if (const OperandImmed immed = operand) return ImmedBits(immed);
  return OperandWavesize(operand) ? static_cast<uint64_t>(target.GetWaveFrontSize()) : 0;
}

}  // namespace

uint64_t BrigTranslator::GetImmediate(Inst inst, uint32_t i) {
  return NumberOf(inst.operand(i), *compiler->target);
}

uint32_t BrigTranslator::GetImmediate32(Inst inst, uint32_t i) {
  const uint64_t value = GetImmediate(inst, i);
  // A value that doesn't fit gives 0 and not its low half: 0x100000001 gives 0 here, but 1 in
  // DirectiveValue.
  return value <= UINT32_MAX ? static_cast<uint32_t>(value) : 0;
}

uint32_t BrigTranslator::DirectiveValue(Operand operand) {
  return static_cast<uint32_t>(NumberOf(operand, *compiler->target));
}

// ---- types and places ----

uint64_t BrigSegmentAllocator::AllocateSegmentVariable(uint64_t size, uint32_t align) {
  constexpr uint64_t kLimit = uint64_t{1} << 32;
  // An alignment of 0 counts as 1. With next_ at 5, 8 bytes aligned to 4 are placed at 8, and
  // next_ becomes 16.
  const uint64_t offset = kcl::alignUp(next_, std::max(align, 1u));
  if (!kcl::fits(offset, size, kLimit))
    compiler_->Fail(whenFull_, "The variables of a segment need more than 4 GiB");
  next_ = offset + size;
  return offset;
}

// Later variables follow this one. Moving next_ back would put them over earlier ones, so fixed
// offsets have to ascend. The alignment of 1 keeps the offset as given.
uint64_t BrigSegmentAllocator::AllocateSegmentVariableAtFixedOffset(uint64_t offset, uint64_t size) {
  next_ = offset;
  return AllocateSegmentVariable(size, 1);
}

}  // namespace sc
