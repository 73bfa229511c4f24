/*
 * Takes the last product out of a dot product, and shortens the sum to the next smaller operation,
 * which adds it. The product must be made first, as shortening overwrites the operands it copies,
 * and its channel must be settled before the sum reads it.
 */
#include "ilc/sched/products.h"

namespace ilc {

int SplittingOrder(const IRInst* inst) {
  // Splitting changes the order of additions, and so the rounding.
  if (inst->precise || inst->Is(InstInvariant)) return 0;
  int term = 0;
  switch (inst->op()) {
    case IrDot4:
      term = 3;
      break;
    case IrDot3:
    case IrDp3Add:
      term = 2;
      break;
    case IrDot2Add:
      term = 1;
      break;
    default:
      return 0;
  }
  for (int i = 1; i <= inst->OperationInputs(); ++i)
    if (inst->In(i).absolute) return 0;
  return term;
}

IRInst* SplitProduct(const IRInst* sum, int term) {
  const bool adds = sum->OperationInputs() == 3;
  IRInst* product = NewIRInst(adds ? IrMulAddFloat : IrMulFloat, sum->cfg);
  product->SetDest(RegR, product->id);
  product->mask = ScalarMask[0];
  product->line = sum->line;
  for (int i = 1; i <= product->NumInputs(); ++i) {
    product->CopyOperand(i, sum->In(i));
    // What is added stands behind the products.
    product->In(i).swizzle = kAnySwizzle;
    // For IrDp3Add, term is 2: the product reads channel 2 of both factors and adds channel 3 of
    // the third input.
    product->In(i).swizzle[0] = sum->In(i).swizzle[i == 3 ? term + 1 : term];
  }
  return product;
}

void AddSplitProduct(IRInst* sum, int term, IRInst* product) {
  const int channel = WrittenChannel(product->mask);
  sum->SetOpCode(term == 3 ? IrDp3Add : term == 2 ? IrDot2Add : IrMulAddFloat);
  sum->SetParm(3, product);
  sum->In(3).swizzle = kAnySwizzle;
  // The old addend took its sign along into the product.
  sum->In(3).negate = false;
  if (term > 1) {
    sum->In(1).swizzle[term] = sum->In(2).swizzle[term] = kAny;
    // This is where a further split looks for the addend.
    sum->In(3).swizzle[term] = static_cast<uint8_t>(channel);
    return;
  }
  // One product is left: each channel that it goes to computes it.
  for (int i = 1; i <= 3; ++i) {
    const uint8_t read = i == 3 ? static_cast<uint8_t>(channel) : sum->In(i).swizzle[0];
    for (int c = 0; c < 4; ++c) sum->In(i).swizzle[c] = sum->mask[c] == kWritten ? read : kAny;
  }
}

}  // namespace ilc
