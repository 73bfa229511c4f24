// Readers take over the signs that a move gives, and who computed its number the clamp and the power of two.
// Both are exact: a move changes bits, and a result is rounded before it is multiplied or clamped.
#include "ilc/opt/peephole/modifiers.h"

#include "ilc/opt/values/dot_products.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

bool IsMove(const IRInst* inst) {
  return inst && (inst->op() == IrMovFloat || inst->op() == IrMov) && inst->destType == RegR;
}

// Whether the instruction reads floats, and sees their signs.
bool TakesSigns(const IRInst* inst) {
  switch (inst->op()) {
    case IrAddFloat:
    case IrMulFloat:
    case IrMulIEEE:
    case IrMulAddFloat:
    case IrMulAddIEEE:
    case IrMaxFloat:
    case IrMinFloat:
    case IrMaxDx10:
    case IrMinDx10:
    case IrDot2Add:
    case IrDot3:
    case IrDot4:
    case IrDot3IEEE:
    case IrDot4IEEE:
    case IrSetEFloat:
    case IrSetNEFloat:
    case IrSetGTFloat:
    case IrSetGEFloat:
    case IrSetE_Dx10:
    case IrSetNE_Dx10:
    case IrSetGTDx10:
    case IrSetGE_Dx10:
    case IrCndEFloat:
    case IrCndGTFloat:
    case IrCndGEFloat:
    case IrKillEFloat:
    case IrKillNEFloat:
    case IrKillGTFloat:
    case IrKillGEFloat:
    case IrFractFloat:
    case IrFloorFloat:
    case IrCeil:
    case IrTruncFloat:
    case IrRoundNearestEven:
    case IrExp:
    case IrLogClamp:
    case IrLogIEEE:
    case IrRecipClamp:
    case IrRecipFF:
    case IrRecipIEEE:
    case IrRecipSqrtClamp:
    case IrRecipSqrtFF:
    case IrRecipSqrtIEEE:
    case IrSqrt:
    case IrSqrtIEEE:
    case IrSin:
    case IrCos:
    case IrF2Int:
    case IrF2UInt:
    case IrF2IntFloor:
    case IrF2IntRpi:
      return true;
    default:
      return false;
  }
}

void TakeSigns(IRInst* reader) {
  // The chips that issue groups have no absolute values for three terms.
  const bool takesAbsolute = reader->OperationInputs() < 3 || reader->cfg->chip->IsPDFamily();
  for (int i = 1; i <= reader->OperationInputs(); ++i) {
    Operand& input = reader->In(i);
    const IRInst* move = input.parm();
    if (!IsMove(move) || move->clamp || move->shift != 0 || move->rounding != 0 || move->denormals != 0)
      continue;
    const Operand& moved = move->In(1);
    if ((!moved.negate && !moved.absolute) || (moved.absolute && !takesAbsolute) || !moved.parm() ||
        !moved.parm()->writesRegister)
      continue;
    bool isAll = true;
    for (int p = 0; p < 4; ++p)
      isAll &= input.swizzle[p] == kAny ||
               (SrcChannelHasData(input.swizzle[p]) && move->mask[input.swizzle[p]] == kWritten);
    if (!isAll) continue;
    if (!input.absolute) input.negate = input.negate != moved.negate;
    input.absolute |= moved.absolute;
    input.swizzle = CombineSwizzle(moved.swizzle, input.swizzle);
    reader->SetParm(i, moved.parm());
  }
}

// A vector that several operations have written takes them all.
void ModifyResults(IRInst* move) {
  const HwLimits& chip = *move->cfg->chip;
  const Operand& moved = move->In(1);
  if ((move->shift == 0 && !move->clamp) || moved.negate || moved.absolute) return;
  for (const IRInst* def = moved.parm(); def; def = def->GetPWInput()) {
    if ((!GivesFloat(def->op()) && CountProducts(def->op()) == 0) || def->destType != RegR ||
        !def->HasSingleUse() || def->clamp || !chip.IsLegalResultShift(def->shift + move->shift, def->op()) ||
        (move->clamp && !chip.IsLegalResultClamp(def->op())))
      return;
  }
  for (IRInst* def = moved.parm(); def; def = def->GetPWInput()) {
    def->shift = static_cast<int8_t>(def->shift + move->shift);
    def->clamp = move->clamp;
  }
  move->shift = 0;
  move->clamp = false;
}

}  // namespace

void HandOverModifiers(CFG* cfg) {
  for (const Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) {
      if (TakesSigns(inst)) TakeSigns(inst);
      if (IsMove(inst) && !cfg->chip->IsPDFamily()) ModifyResults(inst);
    }
}

}  // namespace ilc
