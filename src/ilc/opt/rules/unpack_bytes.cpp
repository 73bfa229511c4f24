// The chip has an operation for each of a word's four bytes. A conversion whose channels read different ones
// becomes several, each for its own channels.
#include "ilc/opt/rules/unpack_bytes.h"

#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

// Finds conversions to float whose written channels each take one byte out of a word, and replaces
// them by the chip's unpack operations. UnpackBytes picks the candidates, FindByte traces each
// channel to its word and byte number, and Unpack groups the channels that can share an operation.
// Each group but the last gets a clone in front of the conversion, which itself becomes the last
// one.
constexpr Op kUnpacking[] = {IrUnpack0, IrUnpack1, IrUnpack2, IrUnpack3};
constexpr uint32_t kByteBits = 8, kTopByte = 24;

struct Byte {
  const Operand* word = nullptr;
  uint8_t selector = 0;
  uint32_t number = 0;  // 0 is the lowest

  // The selectors may differ, since each channel of an operation has its own.
  bool HasOperationOf(const Byte& other) const {
    return word && other.word && word->parm() == other.word->parm() && number == other.number;
  }
};

// Which byte a conversion's channel reads. No word: it may be another number.
Byte FindByte(const IRInst* conversion, int channel) {
  const Value value = TraceValue(conversion->In(1), channel);
  const IRInst* def = value.leader;
  if (value.kind != Value::Channel || def->destType != RegR || def->mask[value.channel] != kWritten ||
      def->NumInputs() == 0)
    return {};
  const auto is = [&](int i, uint32_t bits) {
    const Value known = TraceValue(def->In(i), value.channel);
    return known.IsConstant() && known.bits == bits;
  };
  const Operand& word = def->In(1);
  const auto byte = [&](uint32_t number) {
    const uint8_t selector = word.swizzle[value.channel];
    // The unpack operation reads the word directly, so a sign or absolute value on it would be
    // lost.
    const bool isPlain = word.parm() && SrcChannelHasData(selector) && !word.negate && !word.absolute;
    return isPlain ? Byte{&word, selector, number} : Byte{};
  };
  switch (def->op()) {
    case IrAndInt:
      return is(2, 255) ? byte(0) : Byte{};
    case IrLshrInt:
      return is(2, kTopByte) ? byte(3) : Byte{};
    case IrBitExtractUint:
      for (uint32_t number = 0; number < 4; ++number)
        if (is(2, kByteBits * number) && is(3, kByteBits)) return byte(number);
      return {};
    default:
      return {};
  }
}

bool IsPlainConversion(const IRInst* inst) {
  if (inst->op() != IrUInt2F && inst->op() != IrInt2F) return false;
  const Operand& integer = inst->In(1);
  return inst->destType == RegR && inst->shift == 0 && !inst->clamp && !integer.negate && !integer.absolute;
}

void Unpack(IRInst* inst) {
  Byte bytes[4];
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] == kMasked) continue;
    // One channel that isn't a byte leaves the whole conversion alone. Nothing has been changed up
    // to here.
    if (inst->mask[c] != kWritten || !(bytes[c] = FindByte(inst, c)).word) return;
  }
  for (int first = FindFirstWrittenChannel(inst->mask); first >= 0;) {
    const Byte byte = bytes[first];
    SwizzleOrMaskInfo own = kWriteNone, swizzle = kAnySwizzle;
    for (int c = first; c < 4; ++c)
      if (inst->mask[c] == kWritten && bytes[c].HasOperationOf(byte)) {
        own[c] = kWritten;
        swizzle[c] = bytes[c].selector;
      }
    // If x and z read byte 0 and y reads byte 1, the first round clones for xz and leaves y; the
    // second finds no rest and uses the conversion itself.
    const SwizzleOrMaskInfo rest = SubMasks(inst->mask, own);
    first = FindFirstWrittenChannel(rest);
    IRInst* part = inst;
    if (first >= 0) {
      part = Clone(inst);
      part->SetDest(RegR, part->id);
      part->mask = own;
      inst->block->InsertBefore(inst, part);
      inst->mask = rest;
      // The conversion no longer writes the part's channels, so it must hand them through to its
      // readers.
      inst->SetPWInput(part);
    }
    part->SetOpCode(kUnpacking[byte.number]);
    // The word is an input of the instruction that took out the byte, not of this one, so it
    // outlasts the changes made here.
    part->CopyOperand(1, *byte.word);
    part->In(1).swizzle = swizzle;
  }
}

}  // namespace

void UnpackBytes(CFG* cfg) {
  if (!cfg->ops().IsOpcodeSupported(IrUnpack0)) return;
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      if (IsPlainConversion(inst)) Unpack(inst);
}

}  // namespace ilc
