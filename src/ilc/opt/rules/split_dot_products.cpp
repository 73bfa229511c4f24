// A dot product becomes a chain that begins with its last term. The instruction itself computes the end of
// it, so that its readers, write mask, clamp and shift stay as they are.
#include "ilc/opt/rules/split_dot_products.h"

namespace ilc {
namespace {

// Rewrites dot products into operations on single channels. SplitDotProducts looks up each
// instruction in kDotProducts and gives it, with its row, to a DotProductSplitter. Run inserts a
// step for each later term in front of the dot product, each handing its sum to the next, and
// turns the dot product itself into the step for the first term. For three terms that is z, then y
// added to it, then x. Where both inputs repeat one channel, a multiply by the number of terms
// replaces the chain.
struct DotProduct {
  Op op;
  int terms;
  Op multiply;
  Op multiplyAdd;
  bool hasAddend;      // which the third input has in z
  uint32_t counts[2];  // three and four, as the operation's numbers
};
constexpr uint32_t kThree = 0x40400000, kFour = 0x40800000, kHalfThree = 0x4200, kHalfFour = 0x4400;
constexpr DotProduct kDotProducts[] = {
    {IrDot2Add, 2, IrMulFloat, IrMulAddFloat, true, {}},
    {IrDot2AddIEEE, 2, IrMulIEEE, IrMulAddIEEE, true, {}},
    {IrDot3, 3, IrMulFloat, IrMulAddFloat, false, {kThree, kFour}},
    {IrDot4, 4, IrMulFloat, IrMulAddFloat, false, {kThree, kFour}},
    {IrDot3IEEE, 3, IrMulIEEE, IrMulAddIEEE, false, {kThree, kFour}},
    {IrDot4IEEE, 4, IrMulIEEE, IrMulAddIEEE, false, {kThree, kFour}},
    {IrDot3F16, 3, IrMulFlt16, IrMadF16, false, {kHalfThree, kHalfFour}},
    {IrDot4F16, 4, IrMulFlt16, IrMadF16, false, {kHalfThree, kHalfFour}},
};

constexpr SwizzleOrMaskInfo Broadcast(uint8_t selector) { return {{selector, selector, selector, selector}}; }

class DotProductSplitter {
 public:
  DotProductSplitter(IRInst* dot, const DotProduct& row) : dot_(dot), row_(row) {
    for (int i = 0; i < 2; ++i) selectors_[i] = dot->In(i + 1).swizzle;
  }

  void Run() {
    // With a.xxx and b.yyy the three terms are equal, so a.x * b.y * 3 does with two instructions
    // instead of three. Rows with an addend must not get there: their counts are empty, and two
    // terms would give the index -1.
    if (!row_.hasAddend && IsUniform(0) && IsUniform(1)) return MultiplyByCount();
    IRInst* sum = nullptr;
    for (int term = row_.terms - 1; term > 0; --term) sum = Term(term, sum);
    // The old addend is cleared only now, after the first call of Term has copied it into its own
    // step.
    if (row_.hasAddend) dot_->CopyOperand(3, Operand());
    dot_->SetOpCode(row_.multiplyAdd);
    ReadTerm(dot_, 0);
    dot_->SetParm(3, sum);
    dot_->In(3).swizzle = ScalarSwizzle[0];
  }

 private:
  // Whether all terms read one channel.
  bool IsUniform(int i) const {
    for (int term = 1; term < row_.terms; ++term)
      if (selectors_[i][term] != selectors_[i][0]) return false;
    return true;
  }

  void ReadTerm(IRInst* inst, int term) {
    for (int i = 0; i < 2; ++i) {
      if (inst != dot_) inst->CopyOperand(i + 1, dot_->In(i + 1));
      inst->In(i + 1).swizzle = Broadcast(selectors_[i][term]);
    }
  }

  IRInst* NewStep(Op op) {
    IRInst* inst = NewIRInst(op, dot_->cfg);
    inst->SetDest(RegR, inst->id);
    inst->mask = ScalarMask[0];
    inst->line = dot_->line;
    inst->rounding = dot_->rounding;
    inst->denormals = dot_->denormals;
    inst->precise = dot_->precise;
    // Steps run in the order in which they are made, so a sum must exist before the step that
    // reads it.
    dot_->block->InsertBefore(dot_, inst);
    return inst;
  }

  // With what comes behind it: the later terms, or the addend.
  IRInst* Term(int term, IRInst* sum) {
    // Only the first step made can lack a sum. With an addend it computes y * y + c.z; without one
    // it is a plain multiply.
    const bool adds = sum || row_.hasAddend;
    IRInst* inst = NewStep(adds ? row_.multiplyAdd : row_.multiply);
    ReadTerm(inst, term);
    if (sum) {
      inst->SetParm(3, sum);
      inst->In(3).swizzle = ScalarSwizzle[0];
    } else if (adds) {
      inst->CopyOperand(3, dot_->In(3));
      inst->In(3).swizzle = Broadcast(dot_->In(3).swizzle[2]);
    }
    return inst;
  }

  void MultiplyByCount() {
    IRInst* product = NewStep(row_.multiply);
    ReadTerm(product, 0);
    dot_->SetOpCode(row_.multiply);
    // The new product already has its copy of this input, so the dot product's own can go.
    dot_->CopyOperand(1, Operand());
    dot_->SetParm(1, product);
    dot_->In(1).swizzle = ScalarSwizzle[0];
    dot_->CopyOperand(2, Operand());
    SetConstArg(dot_, 2, Konst{Konst::Integer, row_.counts[row_.terms - 3]});
  }

  IRInst* const dot_;
  const DotProduct& row_;
  SwizzleOrMaskInfo selectors_[2];
};

}  // namespace

void SplitDotProducts(CFG* cfg) {
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      for (const DotProduct& row : kDotProducts)
        if (inst->op() == row.op) {
          DotProductSplitter(inst, row).Run();
          break;
        }
}

}  // namespace ilc
