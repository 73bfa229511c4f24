// Multiply-adds and result modifiers. Where a program asks for IEEE numbers, only what gives the same
// bits.
#include <cmath>
#include <iterator>

#include "ilc/opt/rules/combination.h"
#include "ilc/opt/values/operations.h"
#include "sc/core/eval/float_modes.h"

namespace ilc {
namespace {

constexpr uint32_t kOne = 0x3F800000, kMinusOne = 0xBF800000, kHalf = 0x3F000000;

Term Negated(Term term, bool negate = true) {
  term.negate = term.negate != negate;
  return term;
}
bool IsFloatZero(const Term& term) { return IsKnown(term) && term.Bits() << 1 == 0; }
// With the other sign, a number that is rounded up or down goes the other way.
bool RoundsBySign(const Expression& e) {
  return e.rounding == sc::SCROUND_UP || e.rounding == sc::SCROUND_DOWN;
}

// ---- multiply-adds ----

bool FusesIeee(const Combination& c) {
  return c.cfg->chip->facts.generation >= Generation::Marb && c.e.shift == 0 &&
         !c.cfg->compiler->OptFlagIsOn(sc::SCFLAG_KEEP_DENORMALS_F32);
}

// The chip has no absolute values for three terms.
bool ProductIntoSum(Combination& c) {
  const bool fusesIeee = FusesIeee(c);
  for (int i = 0; i < 2; ++i) {
    const Term product = c.e.in[i], addend = c.e.in[1 - i];
    const Expression* def = c.SignedDef(product);
    if (!def || !c.IsReadOnce(product) || !c.HasModesOf(*def)) continue;
    if (product.negate && RoundsBySign(*def)) continue;
    if (product.absolute || addend.absolute || def->in[0].absolute || def->in[1].absolute) continue;
    // An older product that is zero has no sign, so that -0.0 - a * b may lose its own.
    const bool isOlder = def->op == IrMulFloat;
    if (!isOlder && (def->op != IrMulIEEE || !fusesIeee)) continue;
    const Op fused = isOlder ? IrMulAddFloat : IrMulAddIEEE;
    if (!c.cfg->chip->IsLegalResultShift(c.e.shift, fused)) continue;
    return c.Become(fused, Negated(def->in[0], product.negate), def->in[1], addend);
  }
  return false;
}

// y + x, where x was moved and multiplied with a power of two on its way.
bool ShiftedTerm(Combination& c) {
  if (!c.IsFast() && !FusesIeee(c)) return false;
  for (int i = 0; i < 2; ++i) {
    const Term term = c.e.in[i], addend = c.e.in[1 - i];
    const Expression* move = c.AnyDef(term);
    if (c.e.shift != 0 || !move || move->op != IrMovFloat || move->shift == 0 || move->clamp ||
        term.absolute || addend.absolute || move->in[0].absolute)
      continue;
    return c.Become(c.IsFast() ? IrMulAddFloat : IrMulAddIEEE, Negated(move->in[0], term.negate),
                    Term::OfBits(NumberRep::OfFloat(std::ldexp(1.0f, move->shift)).bits), addend);
  }
  return false;
}

// x + x
bool DoubledTerm(Combination& c) {
  if (!c.IsFast() || !(c.e.in[0] == c.e.in[1]) || !c.cfg->chip->IsLegalResultShift(c.e.shift + 1, IrMovFloat))
    return false;
  ++c.e.shift;
  return c.Become(IrMovFloat, c.e.in[0]);
}

// y * (x + 1)
bool ProductWithSumOfOne(Combination& c) {
  if (!c.IsFast()) return false;
  for (int i = 0; i < 2; ++i) {
    const Term sum = c.e.in[i], factor = c.e.in[1 - i];
    const Expression* def = c.SignedDef(sum);
    if (!def || def->op != IrAddFloat || sum.absolute || factor.absolute || def->in[0].absolute ||
        !c.IsReadOnce(sum) || !c.HasModesOf(*def))
      continue;
    if (!IsKnown(def->in[1], kOne) && !IsKnown(def->in[1], kMinusOne)) continue;
    const Op fused = c.e.op == IrMulFloat ? IrMulAddFloat : IrMulAddIEEE;
    if (!c.cfg->chip->IsLegalResultShift(c.e.shift, fused)) continue;
    return c.Become(fused, Negated(def->in[0], sum.negate), factor,
                    Negated(factor, sum.negate != (def->in[1].Bits() == kMinusOne)));
  }
  return false;
}

// (p + q) / 2 - p
bool HalfOfSumWithoutTerm(Combination& c) {
  const Term sum = c.e.in[0], rest = c.e.in[2];
  const Expression* def = c.SignedDef(sum);
  if (!c.IsFast() || !IsKnown(c.e.in[1], kHalf) || !def || def->op != IrAddFloat || sum.absolute ||
      !c.HasModesOf(*def) || !c.cfg->chip->IsLegalResultShift(c.e.shift - 1, IrAddFloat))
    return false;
  for (int i = 0; i < 2; ++i) {
    const Term p = Negated(def->in[i], sum.negate), q = Negated(def->in[1 - i], sum.negate);
    if (!(Negated(p) == rest)) continue;
    --c.e.shift;
    return c.Become(IrAddFloat, q, Negated(p));
  }
  return false;
}

// ---- what is done to results ----

// The operation that computed the term does it itself.
bool ModifyResult(Combination& c, const Term& term, int shift, bool clamp) {
  const Expression* def = c.AnyDef(term);
  if (!def || !term.IsPlain() || def->clamp || def->op == IrMovFloat || !c.IsReadOnce(term)) return false;
  const HwLimits& chip = *c.cfg->chip;
  const int sum = def->shift + shift;
  if (!GivesFloat(def->op) || !chip.IsLegalResultShift(sum, def->op) ||
      (clamp && !chip.IsLegalResultClamp(def->op)))
    return false;
  c.e = *def;
  c.e.shift = static_cast<int8_t>(sum);
  c.e.clamp = clamp;
  return true;
}

// Of what lies between 0 and 1 anyway. Of others, a NaN would become 0.
bool IdleClamp(Combination& c) {
  const FloatRange range = c.FloatRangeOf(c.e.in[0]);
  if (!c.e.clamp || c.e.shift != 0 || range.least < 0 || range.most > 1) return false;
  const Expression* def = c.AnyDef(c.e.in[0]);
  const bool isNumber = def && (def->clamp || def->op == IrSetEFloat || def->op == IrSetNEFloat ||
                                def->op == IrSetGTFloat || def->op == IrSetGEFloat);
  if (!isNumber && !c.IsFast()) return false;
  c.e.clamp = false;
  return true;
}

bool ModifiedMove(Combination& c) {
  return (c.e.shift != 0 || c.e.clamp) && ModifyResult(c, c.e.in[0], c.e.shift, c.e.clamp);
}

// Whoever computed the other factor multiplies it; else a move does, which needs no number.
bool ProductWithPowerOfTwo(Combination& c) {
  const float factor = IsKnown(c.e.in[1]) ? NumberRep{c.e.in[1].Bits()}.AsFloat() : 0;
  int exponent;
  if (std::frexp(std::fabs(factor), &exponent) != 0.5f || exponent == 1 || c.e.precise) return false;
  const int shift = c.e.shift + exponent - 1;
  if (factor > 0 && (c.e.op == IrMulIEEE || c.IsFast()) && ModifyResult(c, c.e.in[0], shift, c.e.clamp))
    return true;
  if (!c.IsFast() || !c.cfg->chip->IsLegalResultShift(shift, IrMovFloat)) return false;
  c.e.shift = static_cast<int8_t>(shift);
  return c.Become(IrMovFloat, Negated(c.e.in[0], factor < 0));
}

// Of what such a move has multiplied.
bool ProductWithShifted(Combination& c) {
  const Expression* move = c.AnyDef(c.e.in[0]);
  if (!c.IsFast() || !IsKnown(c.e.in[1]) || !move || move->op != IrMovFloat || move->shift == 0 ||
      move->clamp || !c.e.in[0].IsPlain())
    return false;
  const float factor = std::ldexp(NumberRep{c.e.in[1].Bits()}.AsFloat(), move->shift);
  return std::isnormal(factor) &&
         c.Become(c.e.op, move->in[0], Term::OfBits(NumberRep::OfFloat(factor).bits));
}

bool Clamp(Combination& c) {
  // A NaN becomes 0, as it does where the maximum comes first.
  const bool isMinimum = c.e.op == IrMinFloat;
  const Expression* inner = c.Def(c.e.in[0], isMinimum ? IrMaxFloat : IrMinFloat);
  if (!inner || c.e.shift != 0 || c.e.clamp || (!isMinimum && !c.IsFast())) return false;
  const Term &outerBound = c.e.in[1], &innerBound = inner->in[1];
  if (isMinimum ? !IsKnown(outerBound, kOne) || !IsFloatZero(innerBound)
                : !IsFloatZero(outerBound) || !IsKnown(innerBound, kOne))
    return false;
  const Term x = inner->in[0];
  c.e.clamp = true;
  return c.Become(IrMovFloat, x);
}

// ---- signs ----

// Moves that change a sign are left out: their readers do it.
bool SignOfMove(Combination& c) {
  const bool readsAbsolute = c.e.count < 3;
  for (int i = 0; i < c.e.count; ++i) {
    Term& term = c.e.in[i];
    const Expression* def = c.SignedDef(term);
    if (!def || def->op != IrMovFloat || def->in[0].IsPlain() || (def->in[0].absolute && !readsAbsolute))
      continue;
    const Term source = def->in[0];
    term = {source.value, term.absolute ? term.negate : term.negate != source.negate,
            term.absolute || source.absolute};
    return true;
  }
  return false;
}

// A move that changes a sign for those who can't: the operation that computed the value does it itself.
bool SignIntoSource(Combination& c) {
  const Term moved = c.e.in[0];
  const Expression* def = c.AnyDef(moved);
  if (moved.IsPlain() || c.e.shift != 0 || c.e.clamp || !def || def->clamp || !c.IsReadOnce(moved) ||
      RoundsBySign(*def))
    return false;
  int first = 0, last = 0;
  switch (def->op) {
    case IrMulFloat:  // a zero has no sign there
      if (!c.IsFast()) return false;
      [[fallthrough]];
    case IrMulIEEE:
      last = moved.absolute ? 1 : 0;
      break;
    case IrCndEFloat:
    case IrCndGEFloat:
    case IrCndGTFloat:
      if (moved.absolute) return false;  // the chip has none for three terms
      first = 1;
      last = 2;
      break;
    case IrRecipIEEE:
      break;
    default:
      return false;
  }
  c.e = *def;
  for (int i = first; i <= last; ++i) {
    Term& term = c.e.in[i];
    if (moved.absolute) term = {term.value, false, true};
    // Of two factors, one is enough.
    if (i == 0 || first == 1) term.negate = term.negate != moved.negate;
  }
  return true;
}

constexpr CombinationRule kRules[] = {
    {IrMovFloat, sc::SCFLAG_SIMPLIFY, IdleClamp},
    {IrMovFloat, sc::SCFLAG_COMBINE_FLOATS, ModifiedMove},
    {IrMovFloat, sc::SCFLAG_COMBINE_FLOATS, SignIntoSource},
    {IrMulIEEE, sc::SCFLAG_COMBINE_FLOATS, ProductWithShifted},
    {IrMulFloat, sc::SCFLAG_COMBINE_FLOATS, ProductWithShifted},
    {IrMulIEEE, sc::SCFLAG_COMBINE_FLOATS, ProductWithPowerOfTwo},
    {IrMulFloat, sc::SCFLAG_COMBINE_FLOATS, ProductWithPowerOfTwo},
    {IrMulAddFloat, sc::SCFLAG_COMBINE_FLOATS, HalfOfSumWithoutTerm},
    {IrMulAddIEEE, sc::SCFLAG_COMBINE_FLOATS, HalfOfSumWithoutTerm},
    {IrMulFloat, sc::SCFLAG_DISTRIBUTE, ProductWithSumOfOne},
    {IrMulIEEE, sc::SCFLAG_DISTRIBUTE, ProductWithSumOfOne},
    {IrMinFloat, sc::SCFLAG_CLAMP, Clamp},
    {IrMaxFloat, sc::SCFLAG_CLAMP, Clamp},
    {IrAddFloat, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrMulFloat, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrMulIEEE, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrMulAddFloat, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrMulAddIEEE, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrMaxFloat, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrMinFloat, sc::SCFLAG_COMBINE_FLOATS, SignOfMove},
    {IrAddFloat, sc::SCFLAG_COMBINE_FLOATS, ProductIntoSum},
    {IrAddFloat, sc::SCFLAG_COMBINE_FLOATS, ShiftedTerm},
    {IrAddFloat, sc::SCFLAG_SIMPLIFY, DoubledTerm},
};

}  // namespace

CombinationRules FloatRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
