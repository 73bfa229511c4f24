// Comparisons, what is computed from their results, and choices between two values.
#include <iterator>

#include "ilc/opt/rules/combination.h"

namespace ilc {
namespace {

// Simplifies comparisons, operations on their results, and choices, each by a small function that
// kRules lists under the opcodes it handles. A function looks at the current expression c.e and at
// what defines its terms or at their ranges, and either returns false or replaces the expression
// through Become. Truths are all ones or 0, while the float comparisons give 1.0 or 0.0, so many
// rules turn on which of the two forms a value has. Rewrites that would give another result for
// NaNs ask IsFast first.
constexpr uint32_t kOne = 0x3F800000;

Term Zero() { return Term::OfBits(0); }
Term Truth(bool holds) { return Term::OfBits(holds ? ~0u : 0); }
// Goes by the range alone, so a value needn't come from a comparison to count as a truth.
bool IsTruth(const Combination& c, const Term& term) { return c.RangeOf(term).LiesIn(Range::OfTruth()); }

// One row for each comparison that can be turned round. Not (a > b) is b >= a, hence the exchanged
// terms; for equality the exchange changes nothing. With a NaN both a > b and b >= a are false, so
// that the float orderings aren't exact, whereas one of two integer orderings holds in any case.
struct Comparison {
  Op op;
  Op opposite;    // with its terms exchanged
  Op floatTruth;  // the same with 1.0 for true
  bool isExact;   // the opposite is true where this one is false, for NaNs, too
};
constexpr Comparison kComparisons[] = {
    {IrSetE_Dx10, IrSetNE_Dx10, IrSetEFloat, true},
    {IrSetNE_Dx10, IrSetE_Dx10, IrSetNEFloat, true},
    {IrSetGTDx10, IrSetGE_Dx10, IrSetGTFloat, false},
    {IrSetGE_Dx10, IrSetGTDx10, IrSetGEFloat, false},
    {IrSetEInt, IrSetNEInt, IrNone, true},
    {IrSetNEInt, IrSetEInt, IrNone, true},
    {IrSetGTInt, IrSetGEInt, IrNone, true},
    {IrSetGEInt, IrSetGTInt, IrNone, true},
    {IrSetGTUint, IrSetGEUint, IrNone, true},
    {IrSetGEUint, IrSetGTUint, IrNone, true},
};
// Null is allowed and finds nothing, which lets FloatTruth pass on the result of Def unchecked.
const Comparison* FindComparison(const Expression* e) {
  for (const Comparison& row : kComparisons)
    if (e && e->op == row.op) return &row;
  return nullptr;
}

// ---- comparisons ----

bool NotOfComparison(Combination& c) {
  const Expression* inner = c.Def(c.e.in[0]);
  if (!inner) return false;
  // Two nots cancel out.
  if (inner->op == IrNotInt) return c.Become(IrMovFloat, inner->in[0]);
  const Comparison* row = FindComparison(inner);
  if (!row || (!row->isExact && !c.IsFast())) return false;
  const Expression compared = *inner;
  // Takes over the whole comparison first, so that its other fields, such as denormals, come along
  // and not those of the not. Become then puts in the operation and the terms.
  c.e = compared;
  return c.Become(row->opposite, compared.in[1], compared.in[0]);
}

bool FloatTruth(Combination& c) {
  const Expression* inner = c.Def(c.e.in[0]);
  const Comparison* row = FindComparison(inner);
  // All ones and the bits of 1.0 give 1.0, and 0 gives 0.0, which is just what the float form of
  // the comparison yields. Integer comparisons have no such form and stop here.
  if (!row || row->floatTruth == IrNone || !IsKnown(c.e.in[1], kOne)) return false;
  if (inner->op == IrSetNE_Dx10 && !c.IsFast()) return false;  // for NaNs the other one gives 0
  const Expression compared = *inner;
  c.e = compared;
  return c.Become(row->floatTruth, compared.in[0], compared.in[1]);
}

// The float of (x ? 1 : 0), where x is a truth.
bool ConvertedTruth(Combination& c) {
  // For x = ~0, x & 1 is 1 and converts to 1.0; x & bits of 1.0 gives the same without a
  // conversion. The result is then an integer operation, so the conversion may have neither shift
  // nor clamp.
  const Expression* one = c.Def(c.e.in[0], IrAndInt);
  return one && c.e.shift == 0 && !c.e.clamp && IsKnown(one->in[1], 1) && IsTruth(c, one->in[0]) &&
         c.Become(IrAndInt, one->in[0], Term::OfBits(kOne));
}

// Where the terms can't be equal, or the first can't be the smaller one.
bool DecidedByRange(Combination& c) {
  const Range a = c.RangeOf(c.e.in[0]), b = c.RangeOf(c.e.in[1]);
  const bool isUnsigned = c.e.op == IrSetGTUint || c.e.op == IrSetGEUint;
  // Ranges are signed. A negative number is a large one to an unsigned comparison, so the order of
  // the bounds would say nothing.
  if (isUnsigned && (a.MayBeNegative() || b.MayBeNegative())) return false;
  const bool isAbove = a.least > b.most, isBelow = a.most < b.least;
  switch (c.e.op) {
    case IrSetEInt:
    case IrSetNEInt:
      // Ranges that don't touch prove the terms unequal. Equality is never proved here, not even
      // for two ranges of one and the same number.
      return (isAbove || isBelow) && c.Become(IrMovFloat, Truth(c.e.op == IrSetNEInt));
    case IrSetGTInt:
    case IrSetGTUint:
      // With a in 0..4 and b in 4..9, a > b is false although both can be 4. If a is in 5..9 and b
      // in 1..4, isAbove makes it true.
      return (isAbove || a.most <= b.least) && c.Become(IrMovFloat, Truth(isAbove));
    default:
      // This is a >= b, where touching ranges decide for true: a in 4..9 and b in 0..4. Only a
      // range wholly below gives false.
      return (isBelow || a.least >= b.most) && c.Become(IrMovFloat, Truth(!isBelow));
  }
}

// What can't be negative compares as signed numbers do, for which the older chips have predicates.
bool SignedComparison(Combination& c) {
  if (c.RangeOf(c.e.in[0]).MayBeNegative() || c.RangeOf(c.e.in[1]).MayBeNegative()) return false;
  return c.Become(c.e.op == IrSetGTUint ? IrSetGTInt : IrSetGEInt, c.e.in[0], c.e.in[1]);
}

bool FloatsDecidedByRange(Combination& c) {
  FloatRange a, b;
  // The result becomes a constant's bits, to which a shift or clamp of the comparison would no
  // longer apply.
  if (!c.FindSureRange(c.e.in[0], &a) || !c.FindSureRange(c.e.in[1], &b) || c.e.shift != 0 || c.e.clamp)
    return false;
  const bool isUnlike = c.e.op == IrSetNEFloat || c.e.op == IrSetNE_Dx10;
  if (isUnlike || c.e.op == IrSetEFloat || c.e.op == IrSetE_Dx10) {
    // The true value depends on the form of the comparison: all ones for the Dx10 operations, 1.0
    // for the others. False is 0 in both.
    const uint32_t unlike = c.e.op == IrSetNE_Dx10 ? ~0u : kOne;
    return (a.least > b.most || a.most < b.least) &&
           c.Become(IrMovFloat, Term::OfBits(isUnlike ? unlike : 0));
  }
  const bool isGreater = c.e.op == IrSetGTDx10 || c.e.op == IrSetGTFloat;
  const uint32_t yes = c.e.op == IrSetGTDx10 || c.e.op == IrSetGE_Dx10 ? ~0u : kOne;
  // With a in 1..2 and b in 0..1, a >= b holds but a > b stays open, as both could be 1.
  // Overlapping ranges leave holds and fails both false.
  const bool holds = isGreater ? a.least > b.most : a.least >= b.most;
  const bool fails = isGreater ? a.most <= b.least : a.most < b.least;
  return (holds || fails) && c.Become(IrMovFloat, Term::OfBits(holds ? yes : 0));
}

bool FloatExtreme(Combination& c) {
  // Zeros have an order, too, which ranges don't know. It only matters for constants, and these are folded.
  if (c.e.in[0].value.IsConstant() && c.e.in[1].value.IsConstant()) return false;
  FloatRange a, b;
  if (!c.FindSureRange(c.e.in[0], &a) || !c.FindSureRange(c.e.in[1], &b)) return false;
  const bool isMaximum = c.e.op == IrMaxFloat || c.e.op == IrMaxDx10;
  // Ranges may touch: with a in 2..5 and b in 0..2 the maximum is a, and the minimum b, since at 2
  // they are the same.
  if (a.least >= b.most) return c.Become(IrMovFloat, c.e.in[isMaximum ? 0 : 1]);
  return a.most <= b.least && c.Become(IrMovFloat, c.e.in[isMaximum ? 1 : 0]);
}

// x == -1 and x != 0, where x is a truth.
bool TruthItself(Combination& c) {
  // If x is all ones, x == -1 gives all ones, and so does x != 0; if x is 0, both give 0. The
  // constant looked for therefore depends on the operation.
  return IsTruth(c, c.e.in[0]) && IsKnown(c.e.in[1], c.e.op == IrSetEInt ? ~0u : 0) &&
         c.Become(IrMovFloat, c.e.in[0]);
}

bool Extreme(Combination& c) {
  const Range a = c.RangeOf(c.e.in[0]), b = c.RangeOf(c.e.in[1]);
  const bool isMaximum = c.e.op == IrMaxInt;
  // The bounds are compared as signed numbers. For a in 3..8 and b in -1..3 the maximum is a and
  // the minimum is b.
  if (a.least >= b.most) return c.Become(IrMovFloat, c.e.in[isMaximum ? 0 : 1]);
  return a.most <= b.least && c.Become(IrMovFloat, c.e.in[isMaximum ? 1 : 0]);
}

// ---- choices ----

bool ChoiceByRange(Combination& c) {
  const Range tested = c.RangeOf(c.e.in[0]);
  // For integers x > 0 is x >= 1, so one bound serves both operations. A range of -3..0 is below 1
  // and selects the last input for x > 0, but leaves x >= 0 open.
  const int64_t bound = c.e.op == IrCndGTInt ? 1 : 0;
  if (c.e.op == IrCndEInt)
    return (tested.least > 0 || tested.IsNegative()) && c.Become(IrMovFloat, c.e.in[2]);
  if (tested.least >= bound) return c.Become(IrMovFloat, c.e.in[1]);
  return tested.most < bound && c.Become(IrMovFloat, c.e.in[2]);
}

bool FloatChoiceByRange(Combination& c) {
  FloatRange tested;
  if (!c.FindSureRange(c.e.in[0], &tested)) return false;
  // There is no next number to use as a bound, as there is for integers, so each operation has its
  // own test. A range of -2..0 decides x > 0, but not x == 0 or x >= 0.
  const bool isAbove = tested.least > 0, isBelow = tested.most < 0;
  switch (c.e.op) {
    case IrCndEFloat:
      return (isAbove || isBelow) && c.Become(IrMovFloat, c.e.in[2]);
    case IrCndGTFloat:
      return (isAbove || tested.most <= 0) && c.Become(IrMovFloat, c.e.in[isAbove ? 1 : 2]);
    default:
      return (isBelow || tested.least >= 0) && c.Become(IrMovFloat, c.e.in[isBelow ? 2 : 1]);
  }
}

// x == 0 ? b : c, where x is a truth itself or compares something with 0.
bool ChoiceByTruth(Combination& c) {
  const Term tested = c.e.in[0], ifZero = c.e.in[1], otherwise = c.e.in[2];
  if (IsTruth(c, tested) && IsKnown(ifZero, 0) && IsKnown(otherwise, ~0u))
    return c.Become(IrMovFloat, tested);
  // The comparison itself can give 1.0: see FloatTruth.
  if (IsTruth(c, tested) && IsKnown(ifZero, 0) && IsKnown(otherwise, kOne) && c.e.shift == 0 && !c.e.clamp)
    return c.Become(IrAndInt, tested, otherwise);
  const Expression* def = c.Def(tested);
  if (!def) return false;
  // An odd number keeps the lowest bit of a truth, so the result is 0 just where the truth is, and
  // the And needn't be looked at.
  if (def->op == IrAndInt && IsKnown(def->in[1]) && (def->in[1].Bits() & 1) && IsTruth(c, def->in[0]))
    return c.Become(IrCndEInt, def->in[0], ifZero, otherwise);
  if (def->op == IrNotInt && IsTruth(c, def->in[0]))
    return c.Become(IrCndEInt, def->in[0], otherwise, ifZero);
  // From here on the tested value must be a comparison with 0. It is 0 where that comparison
  // fails, so ifZero belongs to the failing side: (x > 0) == 0 ? b : c becomes x > 0 ? c : b. Only
  // for x != 0 does the order stay, because the new choice tests x == 0.
  if (!IsKnown(def->in[1], 0)) return false;
  switch (def->op) {
    case IrSetEInt:
      return c.Become(IrCndEInt, def->in[0], otherwise, ifZero);
    case IrSetNEInt:
      return c.Become(IrCndEInt, def->in[0], ifZero, otherwise);
    case IrSetGTInt:
      return c.Become(IrCndGTInt, def->in[0], otherwise, ifZero);
    case IrSetGEInt:
      return c.Become(IrCndGEInt, def->in[0], otherwise, ifZero);
    default:
      return false;
  }
}

// (x > 0 ? -1 : 0) == 0 ? b : c, where x is a float: the choice tests x. Both are false for a NaN.
bool ChoiceByFloat(Combination& c) {
  const Expression* def = c.Def(c.e.in[0]);
  if (!def || def->denormals != 0) return false;
  const Term ifFalse = c.e.in[1], ifTrue = c.e.in[2];
  // The shift drops the sign bit, so that -0.0 counts as zero, too.
  const auto isZero = [](const Term& term) { return IsKnown(term) && term.Bits() << 1 == 0; };
  const bool isReversed = !isZero(def->in[1]);
  if (isReversed && !isZero(def->in[0])) return false;
  Term tested = def->in[isReversed ? 1 : 0];
  if (tested.absolute || IsKnown(tested)) return false;  // the chip has none for three terms
  // With the zero in front, 0 > x is the same as -x > 0. The sign is flipped, not set: a term that
  // was already negated becomes plain again.
  tested.negate = tested.negate != isReversed;
  switch (def->op) {
    case IrSetE_Dx10:
    case IrSetEFloat:
      return c.Become(IrCndEFloat, tested, ifTrue, ifFalse);
    case IrSetNEFloat:
      if (!c.IsFast()) return false;  // it is false for NaNs, too
      [[fallthrough]];
    case IrSetNE_Dx10:
      return c.Become(IrCndEFloat, tested, ifFalse, ifTrue);
    case IrSetGTDx10:
    case IrSetGTFloat:
      return c.Become(IrCndGTFloat, tested, ifTrue, ifFalse);
    case IrSetGE_Dx10:
    case IrSetGEFloat:
      return c.Become(IrCndGEFloat, tested, ifTrue, ifFalse);
    default:
      return false;
  }
}

// ---- a comparison of a choice between 0.0 and 1.0 ----

struct TestOfChoice {
  Op test;  // 0 >= choice, or choice != 0
  Op choice;
  bool oneIfTrue;  // the choice gives 1.0 where its condition holds
  Op result;       // of the tested value and 0.0
  bool isReversed;
  bool isExact;  // for NaNs, too
};
constexpr TestOfChoice kTestsOfChoice[] = {
    {IrSetGEFloat, IrCndEFloat, false, IrSetEFloat, false, true},
    {IrSetGEFloat, IrCndEFloat, true, IrSetNEFloat, false, false},
    {IrSetGEFloat, IrCndGEFloat, false, IrSetGEFloat, false, true},
    {IrSetGEFloat, IrCndGTFloat, true, IrSetGEFloat, true, false},
    {IrSetNEFloat, IrCndGEFloat, false, IrSetGTFloat, true, false},
};

// Compares a value with 0.0; of a difference, one number with the other.
bool CompareWith0(Combination& c, Op op, const Term& tested, bool isReversed) {
  Term a = tested, b = Zero();
  const Expression* sum = c.Def(tested, IrAddFloat);
  // Needs IsFast because a difference can be a NaN where its terms compare well: infinity minus
  // infinity is one, yet infinity >= infinity holds.
  if (sum && c.IsFast() && c.HasModesOf(*sum))
    for (const int i : {1, 0}) {
      // The second term is tried first. x + -y against 0 becomes x against y, and x + 2.0 becomes
      // x against -2.0, by flipping the constant's sign bit. If neither term is negated or known,
      // the sum itself is compared with 0.0.
      Term subtracted = sum->in[i];
      if (!subtracted.negate && !IsKnown(subtracted)) continue;
      if (IsKnown(subtracted))
        subtracted = Term::OfBits(subtracted.Bits() ^ Term::kSign);
      else
        subtracted.negate = false;
      a = sum->in[1 - i];
      b = subtracted;
      break;
    }
  return isReversed ? c.Become(op, b, a) : c.Become(op, a, b);
}

bool TestOfChoiceIsComparison(Combination& c, const Expression& choice) {
  for (const TestOfChoice& row : kTestsOfChoice)
    if (c.e.op == row.test && choice.op == row.choice && (row.isExact || c.IsFast()) &&
        IsKnown(choice.in[row.oneIfTrue ? 1 : 2], kOne) && IsKnown(choice.in[row.oneIfTrue ? 2 : 1], 0))
      return CompareWith0(c, row.result, choice.in[0], row.isReversed);
  return false;
}

bool ChoiceIsNotAbove0(Combination& c) {
  if (!IsKnown(c.e.in[0]) || c.e.in[0].Bits() << 1 != 0) return false;
  const Expression* choice = c.Def(c.e.in[1]);
  if (!choice) return false;
  // 0 >= 1 - (a > b)
  if (choice->op == IrAddFloat && IsKnown(choice->in[1], kOne)) {
    // The comparison gives 1.0 or 0.0, so 1 - it is 0.0 just where it holds, and 0 >= that is the
    // comparison again. This is exact for NaNs, too, as the same comparison is kept.
    const Term test = choice->in[0];
    const Expression* compared = c.SignedDef(test);
    return test.negate && !test.absolute && compared && compared->op == IrSetGTFloat &&
           c.Become(IrSetGTFloat, compared->in[0], compared->in[1]);
  }
  // 0 >= (a > b)
  if (choice->op == IrSetGTFloat && c.IsFast()) return c.Become(IrSetGEFloat, choice->in[1], choice->in[0]);
  return TestOfChoiceIsComparison(c, *choice);
}

bool ChoiceIsNot0(Combination& c) {
  if (!IsKnown(c.e.in[1]) || c.e.in[1].Bits() << 1 != 0) return false;
  const Expression* choice = c.Def(c.e.in[0]);
  return choice && TestOfChoiceIsComparison(c, *choice);
}

// An operation may stand in several rows. Many functions treat their last operation as the default
// case, so a new row must not give them another one: DecidedByRange would take it for >=, and
// SignedComparison would turn it into a signed >=.
constexpr CombinationRule kRules[] = {
    {IrNotInt, sc::SCFLAG_REWRITE, NotOfComparison},
    {IrAndInt, sc::SCFLAG_FLOAT_TRUTHS, FloatTruth},
    {IrInt2F, sc::SCFLAG_REWRITE, ConvertedTruth},
    {IrUInt2F, sc::SCFLAG_REWRITE, ConvertedTruth},
    {IrSetEInt, sc::SCFLAG_REWRITE, TruthItself},
    {IrSetNEInt, sc::SCFLAG_REWRITE, TruthItself},
    {IrSetEInt, sc::SCFLAG_REWRITE, DecidedByRange},
    {IrSetNEInt, sc::SCFLAG_REWRITE, DecidedByRange},
    {IrSetGTInt, sc::SCFLAG_REWRITE, DecidedByRange},
    {IrSetGEInt, sc::SCFLAG_REWRITE, DecidedByRange},
    {IrSetGTUint, sc::SCFLAG_REWRITE, DecidedByRange},
    {IrSetGEUint, sc::SCFLAG_REWRITE, DecidedByRange},
    {IrSetGTUint, sc::SCFLAG_REWRITE, SignedComparison},
    {IrSetGEUint, sc::SCFLAG_REWRITE, SignedComparison},
    {IrMaxInt, sc::SCFLAG_REWRITE, Extreme},
    {IrMinInt, sc::SCFLAG_REWRITE, Extreme},
    {IrCndEInt, sc::SCFLAG_REWRITE, ChoiceByRange},
    {IrCndGTInt, sc::SCFLAG_REWRITE, ChoiceByRange},
    {IrCndGEInt, sc::SCFLAG_REWRITE, ChoiceByRange},
    {IrCndEInt, sc::SCFLAG_REWRITE, ChoiceByTruth},
    {IrCndEInt, sc::SCFLAG_REWRITE, ChoiceByFloat},
    {IrSetGEFloat, sc::SCFLAG_REWRITE, ChoiceIsNotAbove0},
    {IrSetNEFloat, sc::SCFLAG_REWRITE, ChoiceIsNot0},
    {IrSetGEFloat, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetGTFloat, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetGE_Dx10, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetGTDx10, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetEFloat, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetNEFloat, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetE_Dx10, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrSetNE_Dx10, sc::SCFLAG_REWRITE, FloatsDecidedByRange},
    {IrMaxFloat, sc::SCFLAG_REWRITE, FloatExtreme},
    {IrMinFloat, sc::SCFLAG_REWRITE, FloatExtreme},
    {IrMaxDx10, sc::SCFLAG_REWRITE, FloatExtreme},
    {IrMinDx10, sc::SCFLAG_REWRITE, FloatExtreme},
    {IrCndEFloat, sc::SCFLAG_REWRITE, FloatChoiceByRange},
    {IrCndGTFloat, sc::SCFLAG_REWRITE, FloatChoiceByRange},
    {IrCndGEFloat, sc::SCFLAG_REWRITE, FloatChoiceByRange},
};

}  // namespace

CombinationRules TruthRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
