/*
 * Lets an if compare two values itself instead of testing a comparison's result for zero. For each
 * if header a NotInt in between is skipped first, then the comparison is looked up in a table, and
 * the condition takes over its inputs and the fitting relation. Comparisons left without readers
 * are removed.
 */
#include "ilc/opt/flow/conditions.h"

#include "ilc/opt/values/relations.h"

namespace ilc {
namespace {

// `relation` serves a condition that asks for a result other than 0, `opposite` one that asks for
// 0.
struct Comparison {
  Op op;
  RelOp relation;
  RelOp opposite;  // RelNone: there is none, for NaNs
};
// For floats only equal and not equal are exact opposites. With a NaN, a > b and a <= b are both
// false, so "not greater" has no relation; for integers it is RelLe.
constexpr Comparison kComparisons[] = {
    {IrSetE_Dx10, RelEq, RelNe},         {IrSetNE_Dx10, RelNe, RelEq},
    {IrSetGTDx10, RelGt, RelNone},       {IrSetGE_Dx10, RelGe, RelNone},
    {IrSetEFloat, RelEq, RelNe},         {IrSetNEFloat, RelNe, RelEq},
    {IrSetGTFloat, RelGt, RelNone},      {IrSetGEFloat, RelGe, RelNone},
    {IrSetEInt, RelEqInt, RelNeInt},     {IrSetNEInt, RelNeInt, RelEqInt},
    {IrSetGTInt, RelGtInt, RelLeInt},    {IrSetGEInt, RelGeInt, RelLtInt},
    {IrSetGTUint, RelGtUint, RelLeUint}, {IrSetGEUint, RelGeUint, RelLtUint},
};

// Of these comparisons the opposite is no comparison, as both are false for NaNs. But they are 0 where it
// holds.
void SkipNot(IRInst* condition, RelOp* relation) {
  const Operand tested = condition->In(1);
  const int channel = FindBroadcastSwizzle(tested.swizzle);
  IRInst* inverted = tested.parm();
  if ((*relation != RelIntNe && *relation != RelIntEq) || tested.negate || tested.absolute || !inverted ||
      inverted->op() != IrNotInt || !SrcChannelHasData(channel) || inverted->mask[channel] != kWritten)
    return;
  // Follows the channel through the inversion: if the condition reads y and the NotInt's swizzle
  // has z there, the comparison's z is tested.
  const uint8_t selector = inverted->In(1).swizzle[channel];
  const IRInst* truth = inverted->GetParm(1);
  // These give all bits or none, so inverting swaps zero and nonzero. The bits of 1.0, 0x3F800000,
  // would be nonzero inverted as well.
  if (!truth || (truth->op() != IrSetGTDx10 && truth->op() != IrSetGE_Dx10) || !SrcChannelHasData(selector) ||
      truth->mask[selector] != kWritten)
    return;
  *relation = *relation == RelIntNe ? RelIntEq : RelIntNe;
  condition->CopyOperand(1, inverted->In(1));
  condition->In(1).swizzle = {{selector, selector, selector, selector}};
  inverted->KillIfNotUsed();
}

// No clause may show two of the client's buffers that may be one.
bool AreReadable(const IRInst* set) {
  const IRInst *a = set->GetParm(1), *b = set->GetParm(2);
  return a && b && (a->op() != IrCbLoad || b->op() != IrCbLoad || a->GetParm(1) == b->GetParm(1));
}

void CompareIn(IRInst* condition) {
  if (condition->op() != IrCmp1D) return;
  SkipNot(condition, &condition->Data<ComparePayload>().relation);
  RelOp& relation = condition->Data<ComparePayload>().relation;
  const Operand& tested = condition->In(1);
  const int channel = FindBroadcastSwizzle(tested.swizzle);
  IRInst* set = tested.parm();
  // With a second reader the comparison would have to stay anyway.
  if ((relation != RelIntNe && relation != RelIntEq) || tested.negate || tested.absolute || !set ||
      !SrcChannelHasData(channel) || !set->HasSingleUse() || set->mask[channel] != kWritten ||
      set->shift != 0 || set->clamp)
    return;
  for (const Comparison& row : kComparisons) {
    if (row.op != set->op()) continue;
    // SetGTInt tested for 0 becomes RelLeInt. SetGTDx10 tested for 0 finds RelNone, and the
    // condition stays a test of the result.
    const RelOp wanted = relation == RelIntNe ? row.relation : row.opposite;
    if (wanted == RelNone || !AreReadable(set) || (wanted == RelNe && AsksForNaN(set, channel))) return;
    condition->SetOpCode(IrCmp2);
    condition->Data<ComparePayload>().relation = wanted;
    for (int i = 1; i <= 2; ++i) {
      // `tested` refers to input 1, which is overwritten here; `set` and `channel` were taken from
      // it before.
      condition->CopyOperand(i, set->In(i));
      const uint8_t selector = set->In(i).swizzle[channel];
      condition->In(i).swizzle = {{selector, selector, selector, selector}};
    }
    set->KillIfNotUsed();
    return;
  }
}

}  // namespace

void CompareInConditions(CFG* cfg) {
  for (const Block* block : cfg->blocks)
    if (block->IsIfHeader()) CompareIn(block->ifRegion->condition);
}

}  // namespace ilc
