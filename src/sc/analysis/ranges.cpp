// Between which numbers the result of an integer operation lies, given the same for its sources.
#include "sc/analysis/ranges.h"

#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

namespace sc {
namespace {

// Ends are held in 64 bits, so that sums and products of words come out exact before Between wraps
// them.
constexpr int64_t kWordBits = 32, kWords = int64_t{1} << kWordBits;

// The words that numbers become when they wrap around.
ValueRange Between(int64_t least, int64_t most) {
  // A span of 2^32 numbers or more reaches every word, so nothing is known.
  if (most - least >= kWords - 1) return {};
  // This rounds down to a multiple of 2^32, also below 0: for -8 to -3 it is -2^32, and the words
  // are 0xfffffff8 to 0xfffffffd.
  const int64_t turns = least & -kWords;
  if (most - turns < kWords) return {least - turns, most - turns};
  // The span crosses a multiple of 2^32, so without a sign it would fall into two pieces. As
  // signed numbers it may be one: 0xfffffffc to 0x100000003 becomes -4 to 3. If that doesn't fit a
  // signed word, the full range is left.
  const ValueRange aroundZero = {least - turns - kWords, most - turns - kWords};
  return aroundZero.LiesIn(INT32_MIN, INT32_MAX) ? aroundZero : ValueRange{};
}

ValueRange OfBits(int64_t bits, bool isSigned) {
  return isSigned ? ValueRange{-(int64_t{1} << (bits - 1)), (int64_t{1} << (bits - 1)) - 1}
                  : ValueRange{0, (int64_t{1} << bits) - 1};
}

// Both ranges must hold for the same word. Then either is right, and the smaller one tells more.
ValueRange Narrower(const ValueRange& a, const ValueRange& b) {
  return a.most - a.least <= b.most - b.least ? a : b;
}

ValueRange Around(const ValueRange& a, const ValueRange& b) {
  return Between(std::min(a.least, b.least), std::max(a.most, b.most));
}
// Covers both ranges, once without signs and once with them. For 5 and 0xffffffff the first way
// gives 5 to 0xffffffff, the second only -1 to 5.
ValueRange Either(const ValueRange& a, const ValueRange& b) {
  return Narrower(Around(a.Unsigned(), b.Unsigned()), Around(a.Signed(), b.Signed()));
}

ValueRange Sum(const ValueRange& a, const ValueRange& b) {
  return Between(a.least + b.least, a.most + b.most);
}

// Factors must be signed words or narrower, so that no product leaves 64 bits. With signs any pair
// of ends may give the extremes: -2 to 3 times 4 to 5 gives -10 to 15. Dropping low bits
// afterwards rounds down and keeps the order.
ValueRange Product(const ValueRange& a, const ValueRange& b, int64_t droppedBits = 0) {
  const auto [least, most] =
      std::minmax({a.least * b.least, a.least * b.most, a.most * b.least, a.most * b.most});
  return Between(least >> droppedBits, most >> droppedBits);
}
// The operation takes only so many low bits of its factors.
ValueRange NarrowProduct(ValueRange a, ValueRange b, bool isSigned, int64_t droppedBits = 0) {
  constexpr int64_t kFactorBits = 24;
  const ValueRange all = OfBits(kFactorBits, isSigned);
  for (ValueRange* factor : {&a, &b}) {
    if (isSigned) *factor = factor->Signed();
    // Upper bits are ignored, so a factor that may not fit can become any number of 24 bits.
    // Cutting its ends instead would be wrong, as the numbers between them wrap.
    if (!factor->LiesIn(all.least, all.most)) *factor = all;
  }
  return Product(a, b, droppedBits);
}

// Shifts take the low five bits of their amount. One that may be above 31 can thus act as any from
// 0 to 31.
ValueRange AmountOf(const ValueRange& by) {
  return by.LiesIn(0, kWordBits - 1) ? by : ValueRange{0, kWordBits - 1};
}

// The fewest low bits, all set, of which each number has some; for those below 0 it is what their sign
// doesn't tell.
int64_t BitsOf(const ValueRange& a, const ValueRange& b) {
  uint64_t bits = 0;
  // The ends are enough, as no number between them needs more bits. For -3 to 4 this joins 2 and 4
  // to 6, and the next line fills it up to 7.
  for (int64_t end : {a.least, a.most, b.least, b.most}) bits |= static_cast<uint64_t>(end < 0 ? ~end : end);
  // Counting leading zeros is undefined for 0, which needs no bits anyway.
  return bits ? INT64_MAX >> (__builtin_clzll(bits) - 1) : 0;
}
ValueRange AnySignedBitsOf(const ValueRange& a, const ValueRange& b) {
  const int64_t bits = BitsOf(a.Signed(), b.Signed());
  return {~bits, bits};
}
// Holds for and, or and xor alike: none sets a bit above the highest of both sources, or, seen
// with signs, above where both only repeat their sign. Sources of 0 to 7 give 0 to 7, those of -8
// to 7 give -8 to 7.
ValueRange AnyBitsOf(const ValueRange& a, const ValueRange& b) {
  return Narrower({0, BitsOf(a.Unsigned(), b.Unsigned())}, AnySignedBitsOf(a, b));
}

// Part of a word, whose highest bit is its sign.
ValueRange SignedField(const ValueRange& of, int64_t bits) {
  // A field of no width gives 0, which the range of one bit, -1 to 0, contains. OfBits can't take
  // 0 bits with a sign, as it would shift by -1.
  return Narrower(OfBits(std::max<int64_t>(bits, 1), true), AnySignedBitsOf(of, of));
}
// The scalar unit has a field's place and its width in one operand.
int64_t FieldBitsOf(const ValueRange& field) {
  // The width is in bits 16 to 22: 0x80010 means 8 bits from bit 16. Unless the operand is a
  // single known number, the field may be the whole word.
  return field.least == field.most ? std::min(field.least >> 16 & 0x7f, kWordBits) : kWordBits;
}

// A kernel's inputs in vector registers are its work-item's numbers in the group.
ValueRange RangeOfInput(const SCInst* inst) {
  constexpr int64_t kLargestGroup = 1024;
  const bool isNumber = inst->Dst()->IsVector() && inst->block->cfg->compiler->kernel;
  return isNumber ? ValueRange{0, kLargestGroup - 1} : ValueRange{};
}

}  // namespace

// Words from 2^31 on become negative: 0xfffffff0 to 0xffffffff is -16 to -1. A range with words on
// both sides of 2^31 would be torn apart, so it becomes all signed words.
ValueRange ValueRange::Signed() const {
  if (most <= INT32_MAX) return *this;
  return least > INT32_MAX ? ValueRange{least - kWords, most - kWords} : ValueRange{INT32_MIN, INT32_MAX};
}

ValueRange RangeOfResult(const SCInst* inst, const std::array<ValueRange, 3>& sources) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  // These change the result after the operation or write only part of the dword, so the opcode
  // alone no longer bounds it.
  if (alu && (alu->clamp || alu->outputModifier != SCOMOD_NONE || alu->dstWidth != 4)) return {};
  const auto& [a, b, c] = sources;
  const ValueRange x = a.Unsigned(), y = b.Unsigned();
  switch (inst->Opcode()) {
    case op::ds_read_u8:
    case op::ds_read_u16:
    case op::buffer_load_ubyte:
    case op::buffer_load_ushort:
    case op::flat_load_ubyte:
    case op::flat_load_ushort:
      return OfBits(8 * inst->GetMemReadWidth(), false);
    case op::ds_read_i8:
    case op::ds_read_i16:
    case op::buffer_load_sbyte:
    case op::buffer_load_sshort:
    case op::flat_load_sbyte:
    case op::flat_load_sshort:
      return OfBits(8 * inst->GetMemReadWidth(), true);
    case op::sys_input:
      return RangeOfInput(inst);
    case op::s_mov_b32:
    case op::v_mov_b32:
    case op::v_readfirstlane_b32:
      return a;
    case op::v_cndmask_b32:
      return Either(b, c);
    case op::s_min_u32:
    case op::v_min_u32:
      return {std::min(x.least, y.least), std::min(x.most, y.most)};
    case op::s_max_u32:
    case op::v_max_u32:
      return {std::max(x.least, y.least), std::max(x.most, y.most)};
    case op::s_min_i32:
    case op::v_min_i32:
    case op::s_max_i32:
    case op::v_max_i32:
      // The result is one of the two sources, so what covers both covers it.
      return Either(a, b);
    case op::s_add_i32:
    case op::s_add_u32:
    case op::v_add_i32:
      return Sum(a, b);
    case op::s_sub_i32:
    case op::s_sub_u32:
    case op::v_sub_i32:
      return Between(a.least - b.most, a.most - b.least);
    case op::s_mul_i32:
    case op::v_mul_lo_i32:
    case op::v_mul_lo_u32:
      // The low word of a product is the same with and without signs. The signed view keeps the
      // factors small enough for Product.
      return Product(a.Signed(), b.Signed());
    case op::v_mul_u32_u24:
      return NarrowProduct(a, b, false);
    case op::v_mul_i32_i24:
      return NarrowProduct(a, b, true);
    case op::v_mad_u32_u24:
      return Sum(NarrowProduct(a, b, false), c);
    case op::v_mad_i32_i24:
      return Sum(NarrowProduct(a, b, true), c);
    case op::v_mul_hi_u32:
      // Two words without a sign may have a product of almost 2^64, too large for int64_t, so this
      // doesn't go through Product.
      return {
          static_cast<int64_t>(static_cast<uint64_t>(x.least) * static_cast<uint64_t>(y.least) >> kWordBits),
          static_cast<int64_t>(static_cast<uint64_t>(x.most) * static_cast<uint64_t>(y.most) >> kWordBits)};
    case op::v_mul_hi_i32:
      return Product(a.Signed(), b.Signed(), kWordBits);
    case op::v_mul_hi_u32_u24:
      return NarrowProduct(a, b, false, kWordBits);
    case op::v_mul_hi_i32_i24:
      return NarrowProduct(a, b, true, kWordBits);
    case op::s_lshl_b32:
    case op::v_lshl_b32: {
      const ValueRange by = AmountOf(b);
      // A shift to the left is a product with a power of two, so Between handles the bits that
      // fall out.
      return Product(a.Signed(), {int64_t{1} << by.least, int64_t{1} << by.most});
    }
    case op::s_lshr_b32:
    case op::v_lshr_b32: {
      const ValueRange by = AmountOf(b);
      // The least result comes from the largest shift: 64 to 255 shifted by 1 to 4 gives 4 to 127.
      return {x.least >> by.most, x.most >> by.least};
    }
    case op::s_ashr_i32:
    case op::v_ashr_i32: {
      const ValueRange by = AmountOf(b), n = a.Signed();
      // Shifting moves negative numbers up and others down, so which amount gives the extreme
      // depends on the end's sign. Both are tried.
      return Between(std::min(n.least >> by.least, n.least >> by.most),
                     std::max(n.most >> by.least, n.most >> by.most));
    }
    case op::s_and_b32:
    case op::v_and_b32:
      return Narrower({0, std::min(x.most, y.most)}, AnyBitsOf(a, b));
    case op::s_or_b32:
    case op::v_or_b32:
    case op::s_xor_b32:
    case op::v_xor_b32:
      return AnyBitsOf(a, b);
    case op::v_bfe_u32:
      // The field's place doesn't matter, as moving it down never makes the number larger.
      return {0, std::min(x.most, OfBits(AmountOf(c).most, false).most)};
    case op::s_bfe_u32:
      return {0, std::min(x.most, OfBits(FieldBitsOf(b), false).most)};
    case op::v_bfe_i32:
      return SignedField(a, AmountOf(c).most);
    case op::s_bfe_i32:
      return SignedField(a, FieldBitsOf(b));
    case op::s_mod_u32:
    case op::v_mod_u32:
      // A remainder is below the divisor and not above the dividend: up to 100 modulo 1 to 8 gives
      // 0 to 7. When the divisor may be 0, nothing is claimed.
      return y.least > 0 ? ValueRange{0, std::min(x.most, y.most - 1)} : ValueRange{};
    default:
      return {};
  }
}

ValueRange RangeSearch::RangeOf(const SCInst* reader, uint32_t src) {
  const SCInst::src_desc& read = reader->Srcs()[src];
  const SCInstVectorAlu* alu = reader->AsSCInstVectorAlu();
  if (alu && (alu->GetSrcNegate(src) || alu->GetSrcAbsVal(src))) return {};
  if (alu && read.size < 4 && alu->GetSrcExtend(src) != SCEXTEND_NONE)
    return OfBits(8 * read.size, alu->GetSrcExtend(src) == SCEXTEND_SIGN);
  if (read.size != 4) return {};
  if (read.operand->IsImmed())
    return ValueRange::Of(static_cast<uint32_t>(BytesOfImmed(read.operand->Immed(), read.subLoc, read.size)));
  const SCInst* def = read.operand->Def();
  // RangeOfResult speaks of the first dword of the first result only. Other results and later
  // dwords get the full range.
  return def && def->Dst() == read.operand && read.subLoc == 0 ? RangeOfValue(def, reader) : ValueRange{};
}

ValueRange RangeSearch::RangeOfValue(const SCInst* def, const SCInst* reader) {
  constexpr uint32_t kDeepest = 6;
  // Giving up is right at any depth, since the full range holds for every word. The limit keeps
  // long chains of operations cheap.
  if (!def->block || depth_ == kDeepest) return {};
  ++depth_;
  std::optional<ValueRange> range = RangeOfSpecial(def, reader);
  if (!range) {
    // Sources start with the full range and keep it for instructions that aren't ALU operations. A
    // load's range thus comes from its opcode, without a walk through its address.
    std::array<ValueRange, 3> sources;
    for (uint32_t i = 0; i < sources.size() && i < def->NumSrcs() && def->IsAlu(); ++i)
      sources[i] = RangeOf(def, i);
    range = RangeOfResult(def, sources);
  }
  --depth_;
  return *range;
}

bool IsZeroExtended(const SCInst* reader, uint32_t src, uint32_t bits) {
  return RangeSearch().RangeOf(reader, src).LiesIn(0, OfBits(bits, false).most);
}
bool IsSignExtended(const SCInst* reader, uint32_t src, uint32_t bits) {
  const ValueRange range = OfBits(bits, true);
  // The signed view is needed here: 0xffffff80 to 0xffffffff is -128 to -1, which fits 8 bits.
  return RangeSearch().RangeOf(reader, src).Signed().LiesIn(range.least, range.most);
}

}  // namespace sc
