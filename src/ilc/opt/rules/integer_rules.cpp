// Sums and products of integers, and what floats compute that were integers.
#include <iterator>
#include <utility>

#include "ilc/opt/rules/combination.h"
#include "ilc/opt/values/operations.h"

namespace ilc {
namespace {

// Bits are taken as they are, so sums and differences worked out in uint32_t wrap at 2^32 just as
// the integer operations do.
Term Number(uint32_t bits) { return Term::OfBits(bits); }

// ---- constants ----

// With few registers, x shouldn't live on for the sake of x + 8, which x + 4 can give as well.
bool HasFewRegisters(const CFG* cfg) {
  constexpr int32_t kFew = 8;
  return cfg->chip->Registers(cfg).temps <= kFew;
}

// Whether the operation only chooses a term. For a NaN the known one counts, before and after.
bool IsExtreme(Op op) { return op == IrMaxFloat || op == IrMinFloat || op == IrMaxDx10 || op == IrMinDx10; }

// (x op 3) op 4. Floats are grouped anew where the program doesn't mind.
bool ConstantOfChain(Combination& c) {
  // The known number is looked for in the second place of both operations, where Simplify puts it
  // before it calls Combine. For (x + 3) + 4, `constants` is a copy of the inner operation with 4
  // put in for x. It evaluates to 4 + 3 = 7, and x + 7 takes the place of the outer sum.
  const Expression* inner = c.Def(c.e.in[0], c.e.op);
  if (!inner || !IsKnown(c.e.in[1]) || !IsKnown(inner->in[1])) return false;
  const bool isFloat = !c.cfg->ops().GetINSTFlag(c.e.op, InstInt);
  // Grouping floats anew may change how they round, so that needs the fast mode. A maximum or
  // minimum rounds nothing and passes without it. Either way both operations must have the same
  // modes, since one has to stand for two.
  if (isFloat && ((!c.IsFast() && !IsExtreme(c.e.op)) || !c.HasModesOf(*inner))) return false;
  Expression constants = *inner;
  constants.in[0] = c.e.in[1];
  uint32_t bits;
  return Evaluate(constants, &bits) && (c.IsReadOnce(c.e.in[0]) || !HasFewRegisters(c.cfg)) &&
         c.Become(c.e.op, inner->in[0], Number(bits));
}

// ---- sums ----

bool SumOfDifference(Combination& c) {
  // A sum commutes, so the difference is looked for on both sides. (0 - y) + z becomes z - y, and
  // (5 - y) + 3 becomes 8 - y.
  for (int i = 0; i < 2; ++i) {
    const Term other = c.e.in[1 - i];
    const Expression* inner = c.Def(c.e.in[i]);
    if (!inner) continue;
    if (inner->op == IrSubInt && IsKnown(inner->in[0])) {
      if (inner->in[0].Bits() == 0) return c.Become(IrSubInt, other, inner->in[1]);
      if (IsKnown(other)) return c.Become(IrSubInt, Number(inner->in[0].Bits() + other.Bits()), inner->in[1]);
    }
    // A truth is -1.
    if (inner->op == IrAndInt && IsKnown(inner->in[1], 1) && c.RangeOf(inner->in[0]).LiesIn(Range::OfTruth()))
      return c.Become(IrSubInt, other, inner->in[0]);
  }
  return false;
}

// Differences from a known number turn into sums, x - 5 into x + 0xFFFFFFFB, so that
// ConstantOfChain, which has no row for IrSubInt, can go on with them.
bool DifferenceOfSum(Combination& c) {
  const Term first = c.e.in[0], second = c.e.in[1];
  if (IsKnown(second)) return c.Become(IrAddInt, first, Number(0 - second.Bits()));
  const Expression* inner = c.Def(second);
  if (!inner) return false;
  // a - (0 - y) is a + y.
  if (inner->op == IrSubInt && IsKnown(inner->in[0], 0)) return c.Become(IrAddInt, first, inner->in[1]);
  // 0 - (a - b) is b - a, which holds for wrapped numbers too.
  if (inner->op == IrSubInt && IsKnown(first, 0)) return c.Become(IrSubInt, inner->in[1], inner->in[0]);
  // 10 - (y + 3) is 7 - y: one operation, and y is the one term left to read.
  if (inner->op == IrAddInt && IsKnown(first) && IsKnown(inner->in[1]))
    return c.Become(IrSubInt, Number(first.Bits() - inner->in[1].Bits()), inner->in[0]);
  return false;
}

// ---- products ----

bool ShortProduct(Combination& c) {
  // Factors that fit in 24 bits with their sign lose nothing when the short multiplication cuts
  // them to that size, so the low 32 bits of the product stay the same. Both ranges have to be
  // proven; one wide factor is enough to refuse.
  const Range kShort = Range::OfSigned(24);
  return c.cfg->chip->facts.signed24BitMultiply && c.RangeOf(c.e.in[0]).LiesIn(kShort) &&
         c.RangeOf(c.e.in[1]).LiesIn(kShort) && c.Become(IrMulInt24, c.e.in[0], c.e.in[1]);
}

// ---- conversions ----

// The integer that a float was made of, if the float has all its bits.
bool WasInteger(const Combination& c, const Term& term, int bits, Term* integer) {
  // `integer` is set before its range is checked, so callers may use it only if the result is
  // true.
  const Expression* def = c.Def(term);
  if (!def || (def->op != IrInt2F && def->op != IrUInt2F)) return false;
  *integer = def->in[0];
  return c.RangeOf(*integer).LiesIn(def->op == IrInt2F ? Range::OfSigned(bits) : Range::OfUnsigned(bits));
}
// Like WasInteger, but a known float counts as well if it is whole. It is converted there and back
// and has to return with the same bits: 3.0 gives 3 and 3.0 again, while 2.5 gives 2 and then 2.0,
// which is refused. So is -0.0, which comes back as +0.0.
bool IsInteger(const Combination& c, const Term& term, int bits, Term* integer) {
  if (!IsKnown(term)) return WasInteger(c, term, bits, integer);
  Expression conversion = {IrF2Int, 1, 0, false, 0, 0, false, {term, {}, {}}}, back = conversion;
  uint32_t number, same;
  if (!Evaluate(conversion, &number)) return false;
  back.op = IrInt2F;
  back.in[0] = *integer = Number(number);
  return Evaluate(back, &same) && same == term.Bits() &&
         Range::OfNumber(number).LiesIn(Range::OfSigned(bits));
}

// Whole numbers leave nothing to round, so one function serves the conversions that truncate,
// round down or round otherwise.
bool IntegerOfFloat(Combination& c) {
  // A 32-bit float holds integers of up to 24 bits exactly. Beyond that the conversion to float
  // may have rounded, and the integer before it would be another one.
  constexpr int kExactBits = 24;
  const bool mustBePositive = c.e.op == IrF2UInt;
  Term a, b;
  if (WasInteger(c, c.e.in[0], kExactBits, &a))
    return (!mustBePositive || !c.RangeOf(a).MayBeNegative()) && c.Become(IrMovFloat, a);
  const Expression* sum = c.Def(c.e.in[0], IrAddFloat);
  // Each term gets one bit less, so that the float sum is exact too: two terms of 8388607 give
  // 16777214, still below 2^24.
  if (!sum || !IsInteger(c, sum->in[0], kExactBits - 1, &a) || !IsInteger(c, sum->in[1], kExactBits - 1, &b))
    return false;
  // Only ranges are known here, so 5 + -3 is refused although its sum is positive.
  if (mustBePositive && (c.RangeOf(a).MayBeNegative() || c.RangeOf(b).MayBeNegative())) return false;
  return c.Become(IrAddInt, a, b);
}

// An operation may have several rows under different flags, as IrAddInt has. Rows with
// ConstantOfChain need an operation whose terms can be both swapped and regrouped, because it
// folds the outer constant in the place of x.
constexpr CombinationRule kRules[] = {
    {IrAddInt, sc::SCFLAG_CHAINS, ConstantOfChain},     {IrMulLowInt, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrMulLowUInt, sc::SCFLAG_CHAINS, ConstantOfChain}, {IrAndInt, sc::SCFLAG_COMBINE_BITS, ConstantOfChain},
    {IrOrInt, sc::SCFLAG_CHAINS, ConstantOfChain},      {IrXorInt, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrMaxInt, sc::SCFLAG_CHAINS, ConstantOfChain},     {IrMinInt, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrMaxUInt, sc::SCFLAG_CHAINS, ConstantOfChain},    {IrMinUInt, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrMaxFloat, sc::SCFLAG_CHAINS, ConstantOfChain},   {IrMinFloat, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrMaxDx10, sc::SCFLAG_CHAINS, ConstantOfChain},    {IrMinDx10, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrAddFloat, sc::SCFLAG_CHAINS, ConstantOfChain},   {IrMulFloat, sc::SCFLAG_CHAINS, ConstantOfChain},
    {IrMulIEEE, sc::SCFLAG_CHAINS, ConstantOfChain},    {IrAddInt, sc::SCFLAG_REWRITE, SumOfDifference},
    {IrSubInt, sc::SCFLAG_REWRITE, DifferenceOfSum},    {IrMulLowInt, sc::SCFLAG_COMBINE_BITS, ShortProduct},
    {IrF2Int, sc::SCFLAG_REWRITE, IntegerOfFloat},      {IrF2IntFloor, sc::SCFLAG_REWRITE, IntegerOfFloat},
    {IrF2IntRpi, sc::SCFLAG_REWRITE, IntegerOfFloat},   {IrF2UInt, sc::SCFLAG_REWRITE, IntegerOfFloat},
};

}  // namespace

CombinationRules IntegerRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
