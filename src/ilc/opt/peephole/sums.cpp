// Sums with products and truths.
#include <iterator>
#include <utility>

#include "ilc/opt/peephole/tree.h"
#include "ilc/opt/values/dot_products.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

constexpr uint32_t kSign = 0x80000000, kQuarter = 0x3E800000;

bool IsSumOfProduct(Op op) { return op == IrMulAddFloat || op == IrMulAddIEEE; }

// (a * b + g * h) + e is a * b + (g * h + e).
bool SumIntoProducts(Tree& t) {
  // Regrouping changes where the sum is rounded, so exact code keeps its order.
  if (!t.IsFast()) return false;
  for (const int i : {1, 2}) {
    // These are copies because the root's inputs are overwritten below while the outer operand is
    // still needed.
    const Operand outer = t.root->In(i), rest = t.root->In(3 - i);
    IRInst* sum = t.OwnDef(t.root, i);
    // The rest moves to the third input of a multiply-add, so an absolute value on it is refused,
    // as is one around the whole inner sum, which could not be split over its terms.
    if (outer.absolute || rest.absolute || !sum || !IsSumOfProduct(sum->op()) || !t.HasModesOf(sum)) continue;
    const Operand& addend = sum->In(3);
    // Both the inner sum and its product must have no other reader: then three operations become
    // two.
    IRInst* product = t.OwnDef(sum, 3);
    if (addend.absolute || !product || (product->op() != IrMulFloat && product->op() != IrMulIEEE) ||
        !t.HasModesOf(product) || product->In(1).absolute || product->In(2).absolute)
      continue;
    // The new operation follows the kind of the product it replaces, while the root takes the kind
    // of the old sum, so each multiplication keeps its own rules.
    IRInst* inner = t.New(product->op() == IrMulFloat ? IrMulAddFloat : IrMulAddIEEE);
    Operand through = outer;
    through.swizzle = CombineSwizzle(addend.swizzle, outer.swizzle);
    for (const int k : {1, 2}) t.Read(inner, k, product->In(k), through);
    // The product is negated if exactly one of the two reads above it is. For -(a * b - g * h) + e
    // this gives -a * b + (g * h + e): the two signs cancel on g * h, and only a * b is negated.
    t.Negate(inner, 1, outer.negate != addend.negate);
    t.Read(inner, 3, rest);
    t.root->SetOpCode(sum->op());
    for (const int k : {1, 2}) t.Read(t.root, k, sum->In(k), outer);
    t.Negate(t.root, 1, outer.negate);
    t.Read(t.root, 3, inner);
    return true;
  }
  return false;
}

// Whether both read the same number for each channel that they use, but for its sign.
bool AreAlike(const Operand& a, const Operand& b) {
  return a.parm() == b.parm() && a.swizzle == b.swizzle && a.absolute == b.absolute;
}

// A product's input as seen by who reads the product.
Operand Through(const Operand& input, const Operand& outer) {
  // Only the channels are passed through; the sign and absolute value of the outer read are left
  // to the caller.
  Operand seen = input;
  seen.swizzle = CombineSwizzle(input.swizzle, outer.swizzle);
  return seen;
}

// What multiplies a term's factor: one number, or the product of two.
struct Cofactor {
  // A term is the factor times the first `count` entries of `rest`. Signs on the single operands
  // stay with them, apart from `negate`.
  Operand factor;
  Operand rest[2];
  int count;
  bool negate;  // the whole term
};

// The terms' factors, also those of a product in them that nobody else reads.
void FindFactors(const Tree& t, const IRInst* product, const Operand& outer, Op multiply,
                 Cofactor (&found)[6], int* count) {
  // Each input gives one entry, and two more if it is itself a product, so the arrays hold at most
  // 2 * 3 = 6.
  for (const int i : {1, 2}) {
    const Operand own = Through(product->In(i), outer), other = Through(product->In(3 - i), outer);
    found[(*count)++] = {own, {other, {}}, 1, outer.negate};
    const IRInst* inner = t.OwnDef(product, i, multiply);
    // An absolute value around the inner product would have to be spread over its factors, so it
    // is not taken apart. A plain sign goes into `negate` instead.
    if (!inner || own.absolute || !t.HasModesOf(inner)) continue;
    for (const int k : {1, 2})
      found[(*count)++] = {
          Through(inner->In(k), own), {Through(inner->In(3 - k), own), other}, 2, outer.negate != own.negate};
  }
}

// a * x + a * y is a * (x + y), and so is a * x * z + a * y.
bool CommonFactor(Tree& t) {
  const Operand outer = t.root->In(3);
  const IRInst* product = t.OwnDef(t.root, 3);
  // Both multiplications must be of the same kind as the one that remains.
  const Op multiply = t.root->op() == IrMulAddFloat ? IrMulFloat : IrMulIEEE, add = t.root->op();
  if (!t.IsFast() || outer.absolute || !product || product->op() != multiply || !t.HasModesOf(product))
    return false;
  // The root's own product is seen as it stands: the written channels in place, without a sign.
  Operand whole;
  whole.swizzle = DefaultSwizzleFromMask(RemoveOneZeroes(t.root->mask));
  Cofactor first[6], second[6];
  int firsts = 0, seconds = 0;
  FindFactors(t, t.root, whole, multiply, first, &firsts);
  FindFactors(t, product, outer, multiply, second, &seconds);
  for (int i = 0; i < firsts; ++i)
    for (int k = 0; k < seconds; ++k) {
      const Cofactor &a = first[i], &b = second[k];
      // Two terms with two cofactors each would need a further multiplication. One and one are
      // joined by an addition, one and two by a multiply-add.
      if (!AreAlike(a.factor, b.factor) || a.count + b.count > 3) continue;
      const bool isLong = a.count + b.count == 3;
      const Cofactor &product = a.count == 2 ? a : b, &number = a.count == 2 ? b : a;
      // Whether the second term is subtracted once the first term's factor is put in front: either
      // the term is negated or its factor has the opposite sign, but not both. For a * x + (-a) *
      // y the sum becomes x - y.
      const bool differs = b.negate != (b.factor.negate != a.factor.negate);
      IRInst* sum = t.New(isLong ? add : IrAddFloat);
      for (int n = 0; n < product.count; ++n) t.Read(sum, n + 1, product.rest[n]);
      t.Read(sum, sum->OperationInputs(), number.rest[0]);
      // A sign on input 1 negates the whole product of the cofactors, and one on the last input
      // negates the single number.
      t.Negate(sum, 1, &product == &a ? a.negate : differs);
      t.Negate(sum, sum->OperationInputs(), &number == &a ? a.negate : differs);
      t.root->SetOpCode(multiply);
      // The factor keeps the sign it has in the first term, which the signs inside the sum were
      // worked out against.
      t.Read(t.root, 1, a.factor);
      t.Read(t.root, 2, sum);
      return true;
    }
  return false;
}

// Whether the operation that computes an input can multiply its result with a power of two.
bool CanMultiplyResult(const Tree& t, const IRInst* x, int shift) {
  const HwLimits& chip = *t.cfg->chip;
  // The shift changes the result for whoever reads it, so there may be only one reader. A clamp
  // comes after the shift: 0.5 clamped and then times 4 is 2, but 0.5 * 4 clamped is 1. With a
  // partial-write input, some channels would miss the factor.
  return x && x->HasSingleUse() && x->destType == RegR && !x->clamp && !x->HasPWInput() && !x->precise &&
         (GivesFloat(x->op()) || CountProducts(x->op()) != 0) &&
         chip.IsLegalResultShift(x->shift + shift, x->op());
}

// x * y * 2 + z: the operation that computes a factor multiplies, so that the sum can take in the product.
bool ShiftIntoFactor(Tree& t) {
  if (!t.IsFast()) return false;
  for (const int i : {1, 2}) {
    // The parameter is taken directly, since the tree's own lookup turns down results that have a
    // shift.
    IRInst* product = t.root->GetParm(i);
    // Asking for the opposite shift checks that the product may go back to none.
    if (!product || (product->op() != IrMulFloat && product->op() != IrMulIEEE) || product->shift == 0 ||
        !CanMultiplyResult(t, product, -product->shift))
      continue;
    for (const int k : {1, 2}) {
      IRInst* factor = product->GetParm(k);
      if (!CanMultiplyResult(t, factor, product->shift)) continue;
      // (x * 2) * y equals (x * y) * 2, so the shift moves over whole; the root itself is not
      // touched.
      factor->shift = static_cast<int8_t>(factor->shift + product->shift);
      product->shift = 0;
      return true;
    }
  }
  return false;
}

// x * 4 + y, where the operation that computes x can multiply its result.
bool FactorIntoResult(Tree& t) {
  constexpr std::pair<uint32_t, int> kFactors[] = {{0x3F000000, -1}, {0x40000000, 1}, {0x40800000, 2}};
  if (!t.IsFast()) return false;
  for (const auto& [bits, shift] : kFactors) {
    // Negative constants match too; their sign ends up on x when the constant is gone.
    const bool isNegative = t.IsNumber(t.root, 2, bits | kSign);
    IRInst* x = t.root->GetParm(1);
    if ((!isNegative && !t.IsNumber(t.root, 2, bits)) || !CanMultiplyResult(t, x, shift)) continue;
    x->shift = static_cast<int8_t>(x->shift + shift);
    // The addend moves down to input 2 while the operation still has three inputs.
    t.Read(t.root, 2, t.root->In(3));
    t.root->SetOpCode(IrAddFloat);
    t.Negate(t.root, 1, isNegative);
    return true;
  }
  return false;
}

// (a > b ? 0.25 : 0) + (c > d ? 0.25 : 0), as the halves of two comparisons that give 1.0.
bool HalvesOfTruths(Tree& t) {
  constexpr std::pair<Op, Op> kTruths[] = {{IrSetE_Dx10, IrSetEFloat},
                                           {IrSetNE_Dx10, IrSetNEFloat},
                                           {IrSetGTDx10, IrSetGTFloat},
                                           {IrSetGE_Dx10, IrSetGEFloat}};
  const HwLimits& chip = *t.cfg->chip;
  // The halving is split between the comparisons and the sum, so both kinds of operation must
  // allow one more step down.
  if (!chip.IsLegalResultShift(t.root->shift - 1, IrAddFloat)) return false;
  const std::pair<Op, Op>* rows[2];
  // Both inputs are checked before anything is built, so a mismatch in the second leaves the tree
  // as it was.
  for (const int i : {1, 2}) {
    const IRInst* masked = t.OwnDef(t.root, i, IrAndInt);
    const IRInst* truth = masked && t.IsNumber(masked, 2, kQuarter) ? t.OwnDef(masked, 1) : nullptr;
    const auto* row = std::begin(kTruths);
    while (truth && row != std::end(kTruths) && row->first != truth->op()) ++row;
    if (!truth || row == std::end(kTruths) || (truth->op() == IrSetNE_Dx10 && !t.IsFast()) ||
        !chip.IsLegalResultShift(-1, row->second))
      return false;
    rows[i - 1] = row;
  }
  for (const int i : {1, 2}) {
    const Operand outer = t.root->In(i);
    const IRInst* masked = outer.parm();
    const IRInst* truth = masked->GetParm(1);
    Operand through = outer;
    // The comparison is seen through two reads, the mask's and the root's, and its inputs need
    // both swizzles.
    through.swizzle = CombineSwizzle(masked->In(1).swizzle, outer.swizzle);
    IRInst* half = t.New(rows[i - 1]->second);
    for (const int k : {1, 2}) t.Read(half, k, truth->In(k), through);
    half->shift = -1;
    t.Read(t.root, i, half);
    t.Negate(t.root, i, outer.negate && !outer.absolute);
  }
  // Two true comparisons now give (0.5 + 0.5) / 2 = 0.5, the same as 0.25 + 0.25.
  --t.root->shift;
  return true;
}

// For one operation the rules are tried in this order, and the first that changes something ends
// the round.
constexpr TreeRule kRules[] = {
    {IrAddFloat, sc::SCFLAG_FLOAT_TRUTHS, HalvesOfTruths},
    {IrAddFloat, sc::SCFLAG_SUMS_INTO_PRODUCTS, SumIntoProducts},
    {IrMulAddFloat, sc::SCFLAG_REASSOCIATE, CommonFactor},
    {IrMulAddIEEE, sc::SCFLAG_REASSOCIATE, CommonFactor},
    {IrAddFloat, sc::SCFLAG_COMBINE_FLOATS, ShiftIntoFactor},
    {IrMulAddFloat, sc::SCFLAG_COMBINE_FLOATS, FactorIntoResult},
    {IrMulAddIEEE, sc::SCFLAG_COMBINE_FLOATS, FactorIntoResult},
};

}  // namespace

TreeRules SumRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
