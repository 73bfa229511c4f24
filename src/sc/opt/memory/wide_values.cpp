/*
 * Traces the halves of a 64-bit operand back through merges to a register dword or a constant, and
 * recognizes carry chains that add or subtract such values. GetSum returns the high instruction of
 * a chain, and GetTerm needs exactly that instruction to read the operands back.
 */
#include "sc/opt/memory/wide_values.h"

#include "sc/ir/cfg.h"

namespace sc {

Half ReadHalf(const SCInst* reader, uint32_t src, uint32_t byte) {
  SCOperand* operand = reader->GetSrcOperand(src);
  const uint32_t from = reader->GetSrcSubLoc(src) + byte;
  // Bytes past the end of a narrower source read as zero.
  if (byte >= reader->GetSrcSize(src)) return {nullptr, 0};
  if (operand->IsImmed()) return {nullptr, static_cast<uint32_t>(BytesOfImmed(operand->Immed(), from, 4))};
  return {operand, from};
}

Half ReadPart(const SCInst* reader, uint32_t src, uint32_t byte) {
  Half half = ReadHalf(reader, src, byte);
  while (const SCInst* merge = half.Def()) {
    if (!merge->Is(op::merge)) break;
    uint32_t begin = 0, part = 0;
    while (part < merge->NumSrcs() && begin + merge->GetSrcSize(part) <= half.value)
      begin += merge->GetSrcSize(part++);
    // Stops at a dword that straddles two parts. With parts of 4 and 8 bytes, byte 8 lies in part
    // 1 at its byte 4.
    if (part == merge->NumSrcs() || half.value + 4 > begin + merge->GetSrcSize(part)) break;
    const Half merged = ReadHalf(merge, part, half.value - begin);
    // Going from a vector register to a scalar one is wrong if the reader's block can't see the
    // same scalar value.
    if (half.reg->IsVector() && !HoldsIn(merged, reader->block)) break;
    half = merged;
  }
  return half;
}

Wide ReadWide(const SCInst* reader, uint32_t src) {
  return {ReadPart(reader, src, 0), ReadPart(reader, src, 4)};
}

bool HoldsIn(const Half& half, const SCBlock* reader) {
  const SCInst* def = half.Def();
  return !def || !half.reg->IsScalar() || ScalarHoldsIn(def->block, reader);
}
bool HoldsIn(const Wide& value, const SCBlock* reader) {
  return HoldsIn(value.lo, reader) && HoldsIn(value.hi, reader);
}

bool IsPlain(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (!alu || alu->clamp || alu->negateMask != 0 || alu->absMask != 0 || alu->signExtendMask != 0)
    return false;
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i)
    if (!inst->SrcIsImmed(i) && inst->GetSrcSize(i) < 4) return false;
  return true;
}

const SCInst* GetSum(const Wide& value) {
  const SCInst *low = value.lo.Def(), *high = value.hi.Def();
  // The carry that low writes must be the one high takes in, or the two are unrelated.
  if (!low || !high || low->NumDsts() != 2 || high->GetSrcOperand(2) != low->GetDstOperand(1)) return nullptr;
  const bool isSum = (low->Is(op::v_add_i32) && high->Is(op::v_addc_u32)) ||
                     (low->Is(op::v_sub_i32) && high->Is(op::v_subb_u32));
  // Comparing registers rules out a half that is low's carry instead of its result.
  return isSum && low->Dst() == value.lo.reg && high->Dst() == value.hi.reg && IsPlain(low) && IsPlain(high)
             ? high
             : nullptr;
}
bool Subtracts(const SCInst* high) { return high->Is(op::v_subb_u32); }

Wide GetTerm(const SCInst* high, uint32_t i) {
  const SCInst* low = high->GetSrcDef(2);
  const auto read = [&](uint32_t fromLow, uint32_t fromHigh) {
    return Wide{ReadPart(low, fromLow, 0), ReadPart(high, fromHigh, 0)};
  };
  // With low (a, b) and high (b, a), source 0 of low pairs with source 1 of high. A difference
  // can't swap its operands.
  const bool crossed = !Subtracts(high) && (read(0, 1).IsPair() || read(1, 0).IsPair());
  return read(i, crossed ? 1 - i : i);
}

}  // namespace sc
