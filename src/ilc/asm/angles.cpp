/*
 * Gives each sine and cosine on Dovr a new operand, computed by three scalar instructions in front
 * of it: add a half, take the fraction, then scale and shift.
 */
#include "ilc/asm/angles.h"

#include <algorithm>

#include "ilc/asm/addresses.h"

namespace ilc {
namespace {

constexpr float kTurn = 6.28318531f;

// In front of the instruction, one channel.
IRInst* Compute(IRInst* before, Op op, IRInst* source) {
  IRInst* inst = InsertScalar(before, op);
  if (!source) return inst;
  inst->SetParm(1, source);
  inst->In(1).swizzle = ScalarSwizzle[0];
  return inst;
}

}  // namespace

void FitAngles(CFG* cfg) {
  if (cfg->chip->facts.generation != Generation::Dovr) return;
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) {
      if (inst->op() != IrSin && inst->op() != IrCos) continue;
      IRInst* turned = Compute(inst, IrAddFloat, nullptr);
      turned->CopyOperand(1, inst->In(1));
      turned->In(1).swizzle = ScalarSwizzle[std::max(0, FindBroadcastSwizzle(inst->In(1).swizzle))];
      // The half keeps the period's middle at zero: 0.75 turns become 1.25, the fraction 0.25, and
      // 0.25 * 2pi - pi is -pi / 2.
      SetConstArg(turned, 2, 0.5f);
      IRInst* angle = Compute(inst, IrMulAddFloat, Compute(inst, IrFractFloat, turned));
      SetConstArg(angle, 2, kTurn);
      SetConstArg(angle, 3, -kTurn / 2);
      inst->SetParm(1, angle);
      inst->In(1).swizzle = ScalarSwizzle[0];
      // Left set, the old operand's modifiers would act on the new angle.
      inst->In(1).negate = inst->In(1).absolute = false;
    }
}

}  // namespace ilc
