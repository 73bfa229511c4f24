// Shifts, masks and bit fields. Counts, places and widths are taken modulo 32.
#include <algorithm>
#include <iterator>
#include <utility>

#include "ilc/opt/rules/combination.h"

namespace ilc {
namespace {

constexpr uint32_t kBits = 32;

Term Number(uint32_t bits) { return Term::OfBits(bits); }
// A shift by 32 is undefined in C++, so the full mask is a case of its own: 8 gives 0xFF, 32 gives
// 0xFFFFFFFF.
uint32_t LowBits(uint32_t count) { return count >= kBits ? ~0u : (1u << count) - 1; }
// A run of ones from bit 0 shares no bit with its successor: 0x0F & 0x10 is 0, while 0x0C & 0x0D
// is not. Zero would pass this test too and is refused apart.
bool IsLowMask(uint32_t mask) { return mask != 0 && (mask & (mask + 1)) == 0; }
uint32_t WidthOf(uint32_t lowMask) { return static_cast<uint32_t>(__builtin_popcount(lowMask)); }

bool IsRightShift(Op op) { return op == IrLshrInt || op == IrAshrInt; }
// A shift by a known count.
bool IsFixedShift(const Expression* e) {
  return e && (IsRightShift(e->op) || e->op == IrLshlInt) && IsKnown(e->in[1]);
}
// Reads the count as a number, so callers check IsFixedShift first.
uint32_t CountOf(const Expression& shift) { return shift.in[1].Bits() % kBits; }
bool IsFixedField(const Expression& e) { return IsKnown(e.in[1]) && IsKnown(e.in[2]); }

bool Supports(const Combination& c, Op op) { return c.cfg->ops().IsOpcodeSupported(op); }

// ---- shifts ----

bool ShiftOfShift(Combination& c) {
  const Expression* inner = c.Def(c.e.in[0]);
  if (!IsFixedShift(&c.e) || !IsFixedShift(inner)) return false;
  const uint32_t count = CountOf(c.e), before = CountOf(*inner);
  const Term x = inner->in[0];
  const Op op = c.e.op;
  // Counts of one direction add up, to 62 at most. From 32 on, the other shifts would have to give
  // zero and are left alone, but an arithmetic one has only copies of the sign left by then, which
  // a count of 31 gives as well.
  if (op == inner->op) {
    const uint32_t sum = count + before;
    if (sum >= kBits && op != IrAshrInt) return false;
    return c.Become(op, x, Number(std::min(sum, kBits - 1)));
  }
  // Right and back left by the same count only clears the low bits, whichever right shift it was:
  // a count of 4 leaves x & 0xFFFFFFF0.
  if (op == IrLshlInt) return count == before && c.Become(IrAndInt, x, Number(~0u << count));
  if (inner->op != IrLshlInt) return false;
  if (op == IrLshrInt && count == before) return c.Become(IrAndInt, x, Number(~0u >> count));
  const Op extract = op == IrAshrInt ? IrBitExtractInt : IrBitExtractUint;
  // A count of 0 would ask for a width of 32, which is taken as 0. With a smaller count than
  // before, the bits would end up left of their old place, where no extract puts them. Otherwise x
  // << 8 >> 24 is the field at 16 of width 8.
  if (count == 0 || count < before || !Supports(c, extract)) return false;
  return c.Become(extract, x, Number(count - before), Number(kBits - count));
}

// Back to where the field was.
bool ShiftOfField(Combination& c) {
  const Expression* field = c.Def(c.e.in[0], IrBitExtractUint);
  if (!field || !IsFixedShift(&c.e) || !IsFixedField(*field)) return false;
  const uint32_t place = field->in[1].Bits() % kBits, width = field->in[2].Bits() % kBits;
  // The field at 8 of width 8, shifted left by 8, is x & 0xFF00. Where a field reaches past bit
  // 31, the shift of the mask drops the excess.
  return place == CountOf(c.e) && c.Become(IrAndInt, field->in[0], Number(LowBits(width) << place));
}

// Where the mask clears only what the shift loses, or the value was shifted right by as much before.
bool ShiftOfMask(Combination& c) {
  const Expression* masked = c.Def(c.e.in[0], IrAndInt);
  if (!masked || !IsFixedShift(&c.e) || !IsKnown(masked->in[1])) return false;
  const uint32_t mask = masked->in[1].Bits(), count = CountOf(c.e);
  const Expression* inner = c.Def(masked->in[0]);
  // ((x >> 4) & 0xF) << 4 is x & 0xF0. An arithmetic shift will do as well, because the sign's
  // copies are in the high bits that the left shift loses.
  if (IsFixedShift(inner) && IsRightShift(inner->op) && CountOf(*inner) == count)
    return c.Become(IrAndInt, inner->in[0], Number(mask << count));
  // These bits survive the shift, 0x00FFFFFF for a count of 8. A mask that has all of them changes
  // nothing in the result.
  const uint32_t kept = LowBits(kBits - count);
  return (mask & kept) == kept && c.Become(IrLshlInt, masked->in[0], c.e.in[1]);
}

// ---- fields ----

bool FieldOfShift(Combination& c) {
  // The kinds have to agree, signed with arithmetic and unsigned with logical.
  const Expression* inner = c.Def(c.e.in[0], c.e.op == IrBitExtractInt ? IrAshrInt : IrLshrInt);
  if (!IsFixedShift(inner) || !IsFixedField(c.e)) return false;
  const uint32_t place = c.e.in[1].Bits() % kBits + CountOf(*inner), width = c.e.in[2].Bits() % kBits;
  // Past bit 31 the field would hold bits that the shift filled in, not bits of x. The second test
  // matters for a width of 0, where a place of 32 passes the first one but would wrap to 0.
  if (place + width > kBits || place >= kBits) return false;
  return c.Become(c.e.op, inner->in[0], Number(place), Number(width));
}

// ---- masks ----

bool MaskOfShift(Combination& c) {
  const Expression* inner = c.Def(c.e.in[0]);
  if (!IsKnown(c.e.in[1]) || !IsFixedShift(inner) || !IsRightShift(inner->op)) return false;
  const uint32_t mask = c.e.in[1].Bits(), count = CountOf(*inner);
  // The shift only copied the sign to bits that the mask clears.
  const Expression* left = c.Def(inner->in[0], IrLshlInt);
  if (IsFixedShift(left) && CountOf(*left) == count && (mask & ~LowBits(kBits - count)) == 0)
    return c.Become(IrAndInt, left->in[0], c.e.in[1]);
  // (x >> 8) & 0xFF becomes the field at 8 of width 8. A width of 32 would be taken as 0, and a
  // mask that reaches past the shifted bits could keep copies of the sign, which an unsigned field
  // doesn't have.
  if (!IsLowMask(mask) || WidthOf(mask) == kBits || WidthOf(mask) + count > kBits) return false;
  return Supports(c, IrBitExtractUint) &&
         c.Become(IrBitExtractUint, inner->in[0], Number(count), Number(WidthOf(mask)));
}

bool MaskOfField(Combination& c) {
  const Expression* inner = c.Def(c.e.in[0], IrBitExtractInt);
  if (!IsKnown(c.e.in[1]) || !inner || !IsFixedField(*inner)) return false;
  const uint32_t mask = c.e.in[1].Bits(), place = inner->in[1].Bits() % kBits,
                 width = inner->in[2].Bits() % kBits;
  // At place 0, the bits within the width are those of x itself, so a mask that stays inside them
  // can read x directly.
  if (place == 0 && (mask & ~LowBits(width)) == 0) return c.Become(IrAndInt, inner->in[0], c.e.in[1]);
  // A mask of exactly the field's width removes the copies of the sign and nothing else, which
  // makes the field unsigned.
  return mask == LowBits(width) && place + width <= kBits &&
         c.Become(IrBitExtractUint, inner->in[0], Number(place), Number(width));
}

bool UnionOfMasks(Combination& c) {
  const Expression *a = c.Def(c.e.in[0], IrAndInt), *b = c.Def(c.e.in[1], IrAndInt);
  if (!a || !b || !IsKnown(a->in[1]) || !IsKnown(b->in[1])) return false;
  const uint32_t mask = a->in[1].Bits(), other = b->in[1].Bits();
  // This holds for a union only, hence no rows for sums: with x = 1, (x & 3) + (x & 1) is 2, but x
  // & 3 is 1.
  if (a->in[0] == b->in[0]) return c.Become(IrAndInt, a->in[0], Number(mask | other));
  // Complementary masks, such as 0xFFFF0000 and 0x0000FFFF, take each bit from one side: from a
  // where the mask is set, from b elsewhere.
  return mask == ~other && Supports(c, IrBitInsertUint) &&
         c.Become(IrBitInsertUint, Number(mask), a->in[0], b->in[0]);
}

// ---- unions of bits that don't meet: sums and differences are the same ----

// Bits that two shifts bring together.
bool UnionOfShifts(Combination& c) {
  const Expression *a = c.Def(c.e.in[0]), *b = c.Def(c.e.in[1]);
  if (!IsFixedShift(a) || !IsFixedShift(b)) return false;
  // Puts the left shift first. Two shifts of the same direction fail the test below either way.
  if (a->op != IrLshlInt) std::swap(a, b);
  // x << 24 | y >> 8 is the pair x, y shifted right by 8. As counts are below 32, a sum of 32
  // means that neither is 0. An arithmetic shift is refused, since its sign copies would overlap
  // the bits of a.
  return a->op == IrLshlInt && b->op == IrLshrInt && CountOf(*a) + CountOf(*b) == kBits &&
         Supports(c, IrBitAlign) && c.Become(IrBitAlign, a->in[0], b->in[0], Number(CountOf(*b)));
}

// x & y | ~x & z
bool UnionOfChoices(Combination& c) {
  const Expression* masks[] = {c.Def(c.e.in[0], IrAndInt), c.Def(c.e.in[1], IrAndInt)};
  if (!masks[0] || !masks[1] || !Supports(c, IrBitInsertUint)) return false;
  // Both operations commute, so x may stand in eight arrangements. Bit 0 of i picks the side with
  // x, bit 1 the input that is x, and bit 2 the input of the other side that is ~x; the
  // complemented bits pick y and z. For i = 5, x and y are inputs 0 and 1 of the second mask, ~x
  // and z inputs 1 and 0 of the first.
  for (int i = 0; i < 8; ++i) {
    const Expression &chosen = *masks[i & 1], &other = *masks[~i & 1];
    const Term x = chosen.in[i >> 1 & 1];
    const Expression* inverted = c.Def(other.in[i >> 2], IrNotInt);
    if (inverted && inverted->in[0] == x)
      return c.Become(IrBitInsertUint, x, chosen.in[~i >> 1 & 1], other.in[~i >> 2 & 1]);
  }
  return false;
}

constexpr CombinationRule kRules[] = {
    {IrLshlInt, sc::SCFLAG_COMBINE_BITS, ShiftOfShift},
    {IrLshrInt, sc::SCFLAG_COMBINE_BITS, ShiftOfShift},
    {IrAshrInt, sc::SCFLAG_COMBINE_BITS, ShiftOfShift},
    {IrLshlInt, sc::SCFLAG_COMBINE_BITS, ShiftOfMask},
    {IrLshlInt, sc::SCFLAG_COMBINE_BITS, ShiftOfField},
    {IrBitExtractInt, sc::SCFLAG_COMBINE_BITS, FieldOfShift},
    {IrBitExtractUint, sc::SCFLAG_COMBINE_BITS, FieldOfShift},
    {IrAndInt, sc::SCFLAG_COMBINE_BITS, MaskOfShift},
    {IrAndInt, sc::SCFLAG_COMBINE_BITS, MaskOfField},
    {IrOrInt, sc::SCFLAG_COMBINE_BITS, UnionOfMasks},
    {IrOrInt, sc::SCFLAG_COMBINE_BITS, UnionOfShifts},
    {IrXorInt, sc::SCFLAG_COMBINE_BITS, UnionOfShifts},
    {IrAddInt, sc::SCFLAG_COMBINE_BITS, UnionOfShifts},
    {IrOrInt, sc::SCFLAG_COMBINE_BITS, UnionOfChoices},
    {IrXorInt, sc::SCFLAG_COMBINE_BITS, UnionOfChoices},
    {IrAddInt, sc::SCFLAG_COMBINE_BITS, UnionOfChoices},
};

}  // namespace

// The table keeps pointers to these rows, which is fine because the array lives as long as the
// program.
CombinationRules BitRules() { return {std::begin(kRules), std::end(kRules)}; }

}  // namespace ilc
