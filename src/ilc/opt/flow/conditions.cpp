#include "ilc/opt/flow/conditions.h"

namespace ilc {
namespace {

struct Comparison {
  Op op;
  RelOp relation;
  RelOp opposite;  // RelNone: there is none, for NaNs
};
constexpr Comparison kComparisons[] = {
    {IrSetE_Dx10, RelEq, RelNe},      {IrSetNE_Dx10, RelNe, RelEq},     {IrSetGTDx10, RelGt, RelNone},
    {IrSetGE_Dx10, RelGe, RelNone},   {IrSetEFloat, RelEq, RelNe},      {IrSetNEFloat, RelNe, RelEq},
    {IrSetGTFloat, RelGt, RelNone},   {IrSetGEFloat, RelGe, RelNone},   {IrSetEInt, RelEqInt, RelNeInt},
    {IrSetNEInt, RelNeInt, RelEqInt}, {IrSetGTInt, RelGtInt, RelLeInt}, {IrSetGEInt, RelGeInt, RelLtInt},
};

// Constants of the client's buffers are read by operations that stand in groups.
bool IsReadable(const Operand& input) { return input.parm() && input.parm()->op() != IrCbLoad; }

void CompareIn(IRInst* condition) {
  if (condition->op() != IrCmp1D) return;
  RelOp& relation = condition->Data<ComparePayload>().relation;
  const Operand& tested = condition->In(1);
  const int channel = FindBroadcastSwizzle(tested.swizzle);
  IRInst* set = tested.parm();
  if ((relation != RelIntNe && relation != RelIntEq) || tested.negate || tested.absolute || !set ||
      !SrcChannelHasData(channel) || !set->HasSingleUse() || set->mask[channel] != kWritten ||
      set->shift != 0 || set->clamp)
    return;
  for (const Comparison& row : kComparisons) {
    if (row.op != set->op()) continue;
    const RelOp wanted = relation == RelIntNe ? row.relation : row.opposite;
    if (wanted == RelNone || !IsReadable(set->In(1)) || !IsReadable(set->In(2))) return;
    condition->SetOpCode(IrCmp2);
    condition->Data<ComparePayload>().relation = wanted;
    for (int i = 1; i <= 2; ++i) {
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
