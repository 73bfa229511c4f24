/*
 * Walks all instructions and merges each one with the partial write before it, which supplies the
 * channels that it leaves alone. So r.x = a.x + b.x and then r.y = a.y + b.y become r.xy = a.xy +
 * b.xy. JoinWith checks that operation, modes and inputs agree, moves the earlier channels into
 * the later instruction and kills the earlier one.
 */
#include "ilc/opt/peephole/join_writes.h"

#include "ilc/opt/values/numbering.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

// Whether both inputs are numbers in the channels that their instructions write.
bool AreNumbers(const Operand& a, const Operand& b) {
  for (const Operand* input : {&a, &b})
    for (int c = 0; c < 4; ++c) {
      const int selector = input->swizzle[c];
      // Channels that aren't read can't stand in the way.
      if (selector != kAny &&
          (!SrcChannelHasData(selector) || !input->parm() || !input->parm()->KonstIsDefined(selector)))
        return false;
    }
  return true;
}

// An input has one set of modifiers for all channels. Registers must be the same, but two literals
// can be put together into a new one.
bool MayRead(const IRInst* inst, int i, const IRInst* before, int k) {
  const Operand &a = inst->In(i), &b = before->In(k);
  return a.negate == b.negate && a.absolute == b.absolute && (a.parm() == b.parm() || AreNumbers(a, b));
}

// These settings hold for the whole instruction, so different ones can't live on in one.
bool AreAlike(const IRInst* a, const IRInst* b) {
  return a->op() == b->op() && a->clamp == b->clamp && a->shift == b->shift && a->rounding == b->rounding &&
         a->denormals == b->denormals && a->precise == b->precise;
}

// The instruction writes what the one before it has written as well.
bool JoinWith(IRInst* inst, IRInst* before) {
  // The single use is the later write itself. Any other reader would lose its value when the
  // earlier one is killed.
  if (!before || !before->HasSingleUse() || before->destType != RegR || !Numbering::IsOrdinary(before) ||
      !AreAlike(inst, before) || inst->cfg->ops().IsScalarOp(inst->op()))
    return false;
  for (int c = 0; c < 4; ++c)
    if ((inst->mask[c] != kMasked && inst->mask[c] != kWritten) ||
        (before->mask[c] != kMasked && before->mask[c] != kWritten) ||
        (inst->mask[c] == kWritten && before->mask[c] == kWritten))
      return false;
  const int count = inst->OperationInputs();
  const auto matches = [&](bool isCrossed) {
    for (int i = 1; i <= count; ++i)
      if (!MayRead(inst, i, before, isCrossed && i < 3 ? 3 - i : i)) return false;
    return true;
  };
  // a.y * b.y also joins with b.x * a.x, if the operation commutes. A third input keeps its place.
  const bool isCrossed = !matches(false);
  if (isCrossed && (!Commutes(inst->op()) || !matches(true))) return false;
  for (int i = 1; i <= count; ++i) {
    const Operand& other = before->In(isCrossed && i < 3 ? 3 - i : i);
    Operand& own = inst->In(i);
    const bool isNumber = own.parm() != other.parm();
    Konst numbers[4];
    for (int c = 0; c < 4; ++c) {
      const bool isOwn = inst->mask[c] == kWritten;
      const Operand& source = isOwn ? own : other;
      if (!isOwn && before->mask[c] != kWritten) continue;
      const uint8_t read = source.swizzle[c];
      // Each number is put at the channel that it is for, so 2 for x and 3 for y end up in one
      // literal.
      if (isNumber && SrcChannelHasData(read)) numbers[c] = source.parm()->Data<LiteralPayload>().value[read];
      if (!isOwn) own.swizzle[c] = source.swizzle[c];
    }
    if (isNumber) SetConstArg(inst, i, numbers);
  }
  inst->mask = OrMasks(inst->mask, before->mask);
  // The link to the next earlier write is taken over before the kill, so the loop in
  // JoinPartialWrites can go on with it.
  inst->SetPWInput(before->GetPWInput());
  before->Kill();
  return true;
}

}  // namespace

void JoinPartialWrites(CFG* cfg) {
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      while (Numbering::IsOrdinary(inst) && inst->HasPWInput() && JoinWith(inst, inst->GetPWInput())) {
      }
}

}  // namespace ilc
