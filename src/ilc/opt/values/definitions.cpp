// Ranges follow from an operation and the ranges of its terms. What may pass the ends of 32 bits has none.
#include "ilc/opt/values/definitions.h"

#include <algorithm>

#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

// A result past either end may wrap, so nothing is kept of it, instead of cutting it off at the
// end. {0, INT32_MAX} plus {1, 1} would reach 2147483648, and gives the full range.
Range Checked(int64_t least, int64_t most) {
  return least >= Range::kLeast && most <= Range::kMost ? Range{least, most} : Range();
}
Range Around(std::initializer_list<int64_t> numbers) { return Checked(std::min(numbers), std::max(numbers)); }
Range Union(const Range& a, const Range& b) { return {std::min(a.least, b.least), std::max(a.most, b.most)}; }

// The result fits into as many bits as both operands do, signs included.
Range OfBitwise(const Range& a, const Range& b) {
  // For {0, 5} and {0, 3} this stops at 4 bits, {-8, 7}, and the sign test below makes it {0, 7}.
  // It ends at 32 bits at the latest, since no range leaves those of an int32_t.
  int bits = 1;
  while (!a.LiesIn(Range::OfSigned(bits)) || !b.LiesIn(Range::OfSigned(bits))) ++bits;
  Range range = Range::OfSigned(bits);
  if (!a.MayBeNegative() && !b.MayBeNegative()) range.least = 0;
  return range;
}
Range OfAnd(const Range& a, const Range& b) {
  if (a.MayBeNegative() && b.MayBeNegative()) return OfBitwise(a, b);
  // An operand that can't be negative clears the sign, and the result has no bits that it lacks.
  // So {-8, 7} and {0, 15} give {0, 15}, where the most of the negative side must not count.
  return {0, a.MayBeNegative() ? b.most : b.MayBeNegative() ? a.most : std::min(a.most, b.most)};
}

// The extremes of a product lie at the ends of its factors. With ends of 32 bits none passes 2^62,
// so int64_t holds them until they are checked.
Range OfProduct(const Range& a, const Range& b) {
  return Around({a.least * b.least, a.least * b.most, a.most * b.least, a.most * b.most});
}

Range OfShift(Op op, const Range& a, int count) {
  if (count == 0) return a;
  // Multiplies because the ends may be negative. The count is at most 31, which keeps this within
  // int64_t.
  if (op == IrLshlInt) return Checked(a.least * (int64_t{1} << count), a.most * (int64_t{1} << count));
  // A logical shift brings zeros in above a negative number: -1 shifted by 28 is 15, the most of
  // {0, 15}. Without a sign both right shifts agree, and the last line serves them.
  if (op == IrLshrInt && a.MayBeNegative()) return Range::OfUnsigned(32 - count);
  return {a.least >> count, a.most >> count};
}

// What the chip tells a work-item of its place.
Range OfInput(const IRInst* load, int channel) {
  constexpr int kGroupBits = 23;
  const CFG* cfg = load->cfg;
  if (load->op() != IrLoadTemp || cfg->shaderType != ShaderType::Compute) return {};
  if (load->destType == RegT_BID) return Range::OfUnsigned(kGroupBits);
  // A group size of 64 gives {0, 63}. A size that isn't positive tells nothing.
  const int32_t size = load->destType == RegI_TID && channel < 3 ? cfg->compute.groupSize[channel] : 0;
  return size > 0 ? Range{0, size - 1} : Range();
}

}  // namespace

// Four slots for each instruction, so ids must stay below the count given to the constructor. Only
// a value of kind Channel may come here, as the leader is read.
uint32_t Definitions::SlotOf(const Value& value) {
  return 4 * static_cast<uint32_t>(value.leader->id) + value.channel;
}

// The ranges are computed once, from what is known of the terms now. Terms that are set later
// don't narrow them any more, so definitions should come before their uses.
void Definitions::Set(const Value& leader, const Expression& expression) {
  bySlot_[SlotOf(leader)] =
      arena_->New<Definition>(Definition{expression, Compute(expression), ComputeFloat(expression)});
}

Range Definitions::RangeOf(const Value& value) const {
  if (value.IsConstant()) return Range::OfNumber(value.bits);
  if (value.kind != Value::Channel) return {};
  const Definition* definition = Slot(value);
  return definition ? definition->range : OfInput(value.leader, value.channel);
}

FloatRange Definitions::FloatRangeOf(const Term& term) const {
  FloatRange range;
  if (term.value.IsConstant()) {
    const float number = NumberRep{term.value.bits}.AsFloat();
    // A constant NaN keeps the unbounded range, as it has no place in the order.
    if (!std::isnan(number)) range = {number, number};
  } else if (const Definition* definition = Slot(term.value)) {
    range = definition->floatRange;
  }
  // Absolute comes before negate, as in -|x|: {-3, 2} becomes {0, 3}, then {-3, 0}.
  if (term.absolute) range = range.Absolute();
  return term.negate ? range.Negated() : range;
}

FloatRange Definitions::ComputeFloat(const Expression& e) const {
  FloatRange range;
  if (e.op == IrInt2F) {
    const Range number = RangeOf(e.in[0]);
    range = {static_cast<float>(number.least), static_cast<float>(number.most)};
  } else {
    range = RangeOfResult(e, {FloatRangeOf(e.in[0]), FloatRangeOf(e.in[1]), FloatRangeOf(e.in[2])});
  }
  // The shift scales before the clamp cuts: {0, 1} with a shift of 1 is {0, 2}, and clamped {0, 1}
  // again.
  range = range.Scaled(e.shift);
  return e.clamp ? range.Clamped() : range;
}

Range Definitions::Compute(const Expression& e) const {
  if (e.shift != 0 || e.clamp) return {};
  // A term with modifiers gets the full range here, since its sign bit is changed as that of a
  // float.
  const Range a = RangeOf(e.in[0]), b = RangeOf(e.in[1]), c = RangeOf(e.in[2]);
  const bool isKnown = e.in[1].value.IsConstant();
  // Shifts take the low five bits of their count, so 33 acts as 1.
  const int count = isKnown ? static_cast<int>(e.in[1].Bits() & 31) : 0;
  // 32 stands for a width that isn't known; a known one is at most 31.
  const int width = e.in[2].value.IsConstant() ? static_cast<int>(e.in[2].Bits() & 31) : 32;
  switch (e.op) {
    case IrMovFloat:
    case IrMov:
      return a;
    case IrSetE_Dx10:
    case IrSetNE_Dx10:
    case IrSetGTDx10:
    case IrSetGE_Dx10:
    case IrSetEInt:
    case IrSetNEInt:
    case IrSetGTInt:
    case IrSetGEInt:
    case IrSetGTUint:
    case IrSetGEUint:
      return Range::OfTruth();
    case IrAndInt:
      return OfAnd(a, b);
    case IrOrInt:
    case IrXorInt:
      return OfBitwise(a, b);
    case IrNotInt:
      // ~x is -1 - x, which turns the order around: {0, 5} gives {-6, -1}.
      return {-1 - a.most, -1 - a.least};
    case IrAddInt:
      return Checked(a.least + b.least, a.most + b.most);
    case IrSubInt:
      return Checked(a.least - b.most, a.most - b.least);
    case IrMaxInt:
      return {std::max(a.least, b.least), std::max(a.most, b.most)};
    case IrMinInt:
      return {std::min(a.least, b.least), std::min(a.most, b.most)};
    case IrMulLowInt:
    case IrMulLowUInt:
      // The low 32 bits are the same for signed and unsigned factors, so one rule serves both
      // while the product fits.
      return OfProduct(a, b);
    case IrMulInt24:
      return a.LiesIn(Range::OfSigned(24)) && b.LiesIn(Range::OfSigned(24)) ? OfProduct(a, b) : Range();
    case IrLshlInt:
    case IrLshrInt:
    case IrAshrInt:
      if (isKnown) return OfShift(e.op, a, count);
      // Whatever the count, a right shift can't make a number larger that isn't negative.
      return e.op == IrLshlInt || a.MayBeNegative() ? Range() : Range{0, a.most};
    case IrBitExtractUint:
      return width < 32 ? Range::OfUnsigned(width) : Range();
    case IrBitExtractInt:
      // A width of 0 is taken as 1, because OfSigned(0) would shift by -1. Its {-1, 0} still holds
      // the 0.
      return width < 32 ? Range::OfSigned(std::max(width, 1)) : Range();
    case IrCndEInt:
    case IrCndGTInt:
    case IrCndGEInt:
    case IrCndEFloat:
    case IrCndGTFloat:
    case IrCndGEFloat:
      return Union(b, c);
    case IrCountbitsInt:
      return {0, 32};
    default:
      return {};
  }
}

}  // namespace ilc
