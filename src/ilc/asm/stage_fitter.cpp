#include "ilc/asm/stage_fitter.h"

#include "ilc/asm/addresses.h"

namespace ilc {

void StageFitter::PutInto(IRInst* load, int32_t number) {
  if (number >= temps_) cfg_->compiler->Error(sc::SCERR_INPUT_REGISTERS);
  load->destNumber = number;
  load->Mark(InstPreNamed);
}

IRInst* StageFitter::Join(IRInst* const (&parts)[4]) {
  IRInst* last = nullptr;
  int count = 0;
  for (IRInst* part : parts) {
    if (!part) continue;
    if (!last || part->block->Precedes(last, part)) last = part;
    ++count;
  }
  if (!last) return nullptr;
  SwizzleOrMaskInfo mask = kWriteNone;
  IRInst* value = nullptr;
  for (int c = 0; c < 4; ++c) {
    if (!parts[c]) continue;
    mask[c] = kWritten;
    const Operand& source = parts[c]->In(1);
    const uint8_t channel = source.swizzle[FindFirstWrittenChannel(parts[c]->mask)];
    if (count == 1) {
      last->In(1).swizzle = kAnySwizzle;
      last->In(1).swizzle[c] = channel;
      break;
    }
    IRInst* move = NewIRInst(IrMovFloat, cfg_);
    move->SetDest(RegR, move->id);
    move->mask = ScalarMask[c];
    move->CopyOperand(1, source);
    move->In(1).swizzle = ScalarSwizzle[channel];
    if (value) move->SetPWInput(value);
    last->block->InsertBefore(last, move);
    value = move;
  }
  last->mask = mask;
  if (!value) return last;
  for (IRInst* part : parts)
    if (part && part != last) part->Kill();
  last->SetParm(1, value);
  last->In(1).swizzle = DefaultSwizzleFromMask(mask);
  last->In(1).negate = last->In(1).absolute = false;
  return last;
}

IRInst* StageFitter::Compute(IRInst* inst, Op op, const Operand& source) {
  IRInst* result = InsertScalar(inst, op);
  result->CopyOperand(1, source);
  result->In(1).swizzle = ScalarSwizzle[source.swizzle[0]];
  return result;
}

IRInst* StageFitter::ReadFrom(IRInst* load, int channel) {
  IRInst* move = NewIRInst(IrMovFloat, cfg_);
  move->SetDest(RegR, move->id);
  load->ReplaceUses(move);
  move->SetParm(1, load);
  move->In(1).swizzle = ScalarSwizzle[channel];
  cfg_->InsertLoad(move);
  return move;
}

uint32_t StageFitter::ChannelsRead(const IRInst* inst) {
  uint32_t channels = 0;
  for (const Operand* use = inst->readers().first(); use; use = use->NextReader())
    for (int c = 0; c < 4; ++c)
      if (SrcChannelHasData(use->swizzle[c])) channels |= 1u << use->swizzle[c];
  return channels;
}

}  // namespace ilc
