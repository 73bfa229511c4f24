// Products, sums and bit scans of 64 bits, from operations on their halves.

#include "sc/lower/expansions.h"

namespace sc {

// ---- 64-bit arithmetic in lanes ----

namespace {

// An operation on lower words together with its carry, or its borrow for a subtraction. `value`
// has to be declared before `carry`: members are initialized in that order, and the carry is added
// to the instruction in `value`.
struct Sum {
  Sum(SCBuilder& b, SCOpcode opcode, const SCSource& x, const SCSource& y)
      : value(b.vop(opcode, x, y)), carry(b.add(value, SCREG_BOOL, 8)) {}

  SCInst* value;
  SCOperand* carry;
};

}  // namespace

Halves GenerateAddU64(SCBuilder& b, const Halves& x, const Halves& y) {
  // For 0xffffffff + 1 the lower word becomes 0 and the carry adds 1 to the upper one. A carry out
  // of the upper word is dropped, so sums wrap at 2^64.
  const Sum low(b, op::v_add_i32, x.lo, y.lo);
  return {low.value, b.vop(op::v_addc_u32, x.hi, y.hi, low.carry)};
}

Halves GenerateSubU64(SCBuilder& b, const Halves& x, const Halves& y) {
  // The borrow goes the same way: 0x100000000 - 1 gives 0xffffffff below and 1 - 0 - 1 = 0 above.
  const Sum low(b, op::v_sub_i32, x.lo, y.lo);
  return {low.value, b.vop(op::v_subb_u32, x.hi, y.hi, low.carry)};
}

Halves GenerateMultiplyLowU64(SCBuilder& b, const Halves& x, const Halves& y) {
  // The crossed products count from bit 32 on, so just their lower words matter. The product of
  // both upper halves would begin at bit 64 and is left out, as are carries from these sums.
  SCInst* cross = b.vop(op::v_mul_lo_u32, x.lo, y.hi);
  cross = b.vop(op::v_add_i32, cross, b.vop(op::v_mul_lo_u32, x.hi, y.lo));
  SCInst* high = b.vop(op::v_add_i32, cross, b.vop(op::v_mul_hi_u32, x.lo, y.lo));
  return {b.vop(op::v_mul_lo_u32, x.lo, y.lo), high};
}

// Adds up the partial products word by word, and their carries in the word behind.
Halves GenerateMultiplyHighU64(SCBuilder& b, const Halves& x, const Halves& y) {
  // The lowest word of the product is not computed: nothing is added to it, so it can't carry.
  SCInst* lowProduct = b.vop(op::v_mul_hi_u32, x.lo, y.lo);
  const Sum word1(b, op::v_add_i32, lowProduct, b.vop(op::v_mul_lo_u32, x.hi, y.lo));
  // Turns the carry mask into a number, 0 or 1. The next sum of this word adds its own carry, so
  // up to 2 may pass to the word behind.
  SCInst* carries = b.vop(op::v_cndmask_b32, word1.carry, 0, 1);
  const Sum whole1(b, op::v_add_i32, word1.value, b.vop(op::v_mul_lo_u32, x.lo, y.hi));
  carries = b.vop(op::v_addc_u32, carries, 0, whole1.carry);

  const Sum begun2(b, op::v_add_i32, carries, b.vop(op::v_mul_hi_u32, x.hi, y.lo));
  carries = b.vop(op::v_cndmask_b32, begun2.carry, 0, 1);
  const Sum word2(b, op::v_add_i32, begun2.value, b.vop(op::v_mul_hi_u32, x.lo, y.hi));
  carries = b.vop(op::v_addc_u32, carries, 0, word2.carry);

  const Sum whole2(b, op::v_add_i32, word2.value, b.vop(op::v_mul_lo_u32, x.hi, y.hi));
  SCInst* highProduct = b.vop(op::v_mul_hi_u32, x.hi, y.hi);
  // The last carry goes straight into the top word, which can't overflow, as the whole product is
  // below 2^128. With all bits set in both factors, `whole2` is 0xfffffffe without a carry,
  // `carries` is 1, and the top word is 1 + 0xfffffffe = 0xffffffff.
  return {whole2.value, b.vop(op::v_addc_u32, carries, highProduct, whole2.carry)};
}

// ---- multiplication ----

namespace {

// The upper half is known to be zero.
bool IsZeroExtended(const SCInst* inst, uint32_t src) {
  // Recognizes just a merge of two parts, read from its start, with a constant zero as second
  // part. A false answer costs only a multiplication that adds zero.
  const SCInst* def = inst->GetSrcDef(src);
  return def && def->Is(op::merge) && def->NumSrcs() == 2 && inst->GetSrcSubLoc(src) == 0 &&
         def->GetSrcOperand(1)->IsImmed(0);
}

// Null for constants that gain nothing.
SCInst* MultiplyByConstant(SCBuilder& b, const SCInst* inst, uint64_t factor) {
  const SCSource n(inst, 0);
  if (factor == 0) return b.vop(op::v_mov_b64, uint64_t{0});
  if (factor == 1) return b.vop(op::v_mov_b64, n);
  if (IsPowerOf2(factor)) return b.vop(op::v_lshl_b64, n, Log2(factor));

  const auto low = static_cast<uint32_t>(factor);
  const auto high = static_cast<uint32_t>(factor >> 32);
  // The factor is a multiple of 2^32, so the upper half of `n` is shifted out: 5 times 0x300000000
  // has 0 below and 15 above.
  if (low == 0) return b.merge(SCREG_VTEMP, {0, b.vop(op::v_mul_lo_u32, n.Lo(), high)});
  if (high != 0) return nullptr;
  SCInst* upper = b.vop(op::v_mul_hi_u32, n.Lo(), low);
  // The upper half of `n` adds to the upper word only, and nothing if it is known to be zero.
  if (!IsZeroExtended(inst, 0)) upper = b.vop(op::v_add_i32, b.vop(op::v_mul_lo_u32, n.Hi(), low), upper);
  return b.merge(SCREG_VTEMP, {b.vop(op::v_mul_lo_u32, n.Lo(), low), upper});
}

SCInst* MultiplyScalarByConstant(SCBuilder& b, const SCSource& n, uint64_t factor) {
  if (factor == 0) return b.sop(op::s_mov_b64, uint64_t{0});
  if (factor == 1) return b.sop(op::s_mov_b64, n);
  if (IsPowerOf2(factor)) return b.sop(op::s_lshl_b64, n, Log2(factor));
  // Other factors with a lower half need the upper word of a 32-bit product, which takes the
  // general way, so they return null.
  if (static_cast<uint32_t>(factor) != 0) return nullptr;
  SCInst* upper = b.sop(op::s_mul_i32, n.Lo(), static_cast<uint32_t>(factor >> 32));
  return b.merge(SCREG_STEMP, {0, upper});
}

// The upper half of a 32-bit product, where the scalar unit has only the lower one: from four products of
// 16-bit pieces. Each one still fits 32 bits with what it takes over from the one before.
SCInst* GenerateScalarMultiplyHigh(SCBuilder& b, const SCSource& x, const SCSource& y) {
  SCInst* yLow = b.sop(op::s_and_b32, y, 0xffff);
  SCInst* yHigh = b.sop(op::s_lshr_b32, y, 16);
  SCInst* xLow = b.sop(op::s_and_b32, x, 0xffff);
  SCInst* xHigh = b.sop(op::s_lshr_b32, x, 16);
  // The largest product of two pieces is 0xffff * 0xffff = 0xfffe0001. With at most 0xffff added
  // it is 0xffff0000, so these sums don't overflow.
  SCInst* low = b.sop(op::s_lshr_b32, b.sop(op::s_mul_i32, xLow, yLow), 16);
  SCInst* middle1 = b.sop(op::s_add_u32, b.sop(op::s_mul_i32, xHigh, yLow), low);
  // Only the lower 16 bits go on to the second middle product; the upper ones are added to `high`
  // below. Passing on all of `middle1` could overflow the sum.
  SCInst* rest = b.sop(op::s_and_b32, middle1, 0xffff);
  SCInst* middle2 = b.sop(op::s_add_u32, b.sop(op::s_mul_i32, xLow, yHigh), rest);
  SCInst* high = b.sop(op::s_mul_i32, xHigh, yHigh);
  high = b.sop(op::s_add_u32, high, b.sop(op::s_lshr_b32, middle1, 16));
  return b.sop(op::s_add_u32, high, b.sop(op::s_lshr_b32, middle2, 16));
}

}  // namespace

void ExpandVectorU64Multiply(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  // Only a constant in source 1 is looked at; one in source 0 is multiplied like a variable.
  if (inst->SrcIsImmed(1))
    if (SCInst* product = MultiplyByConstant(b, inst, inst->GetSrcImmed(1)))
      return ReplaceInst(inst, product);
  const Halves product = GenerateMultiplyLowU64(b, Halves(SCSource(inst, 0)), Halves(SCSource(inst, 1)));
  ReplaceInst(inst, b.merge(SCREG_VTEMP, {product.lo, product.hi}));
}

void ExpandScalarU64Multiply(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const SCSource x(inst, 0);
  const SCSource y(inst, 1);
  if (inst->SrcIsImmed(1))
    if (SCInst* product = MultiplyScalarByConstant(b, x, inst->GetSrcImmed(1)))
      return ReplaceInst(inst, product);
  // As in lanes, the crossed products only reach the upper word. The signed opcodes do no harm,
  // since the lower 32 bits are the same for signed and unsigned factors.
  SCInst* cross = b.sop(op::s_mul_i32, x.Lo(), y.Hi());
  cross = b.sop(op::s_add_i32, cross, b.sop(op::s_mul_i32, x.Hi(), y.Lo()));
  SCInst* high = b.sop(op::s_add_i32, cross, GenerateScalarMultiplyHigh(b, x.Lo(), y.Lo()));
  ReplaceInst(inst, b.merge(SCREG_STEMP, {b.sop(op::s_mul_i32, x.Lo(), y.Lo()), high}));
}

// ---- scans ----

namespace {

SCInst* IsZero(SCBuilder& b, const SCSource& x) { return b.cmp(op::v_cmp_i32, SCCMP_EQ, 0, x); }

// Looks at one half first; when that is zero, the wanted bit lies 32 places on, in the other.
SCInst* FindBit(SCBuilder& b, SCOpcode scan, const SCSource& first, const SCSource& second) {
  SCInst* firstIsZero = IsZero(b, first);
  SCInst* bothAreZero = b.mask(op::s_and_b64, firstIsZero, IsZero(b, second));
  SCInst* near = b.vop(scan, first);
  // If the upper half is 0 and the lower one is 0x10000, a scan from the top finds 15 in the lower
  // half, and the result is 47.
  SCInst* far = b.vop(op::v_add_i32, 32, b.vop(scan, second));
  // A scan of zero gives -1, and 32 more would make it 31, which looks like a found bit. So the
  // case of two zero halves is chosen last and gives -1.
  return b.vop(op::v_cndmask_b32, bothAreZero, b.vop(op::v_cndmask_b32, firstIsZero, near, far), -1);
}

}  // namespace

void ExpandVectorU64FindFirstHigh(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const SCSource x(inst, 0);
  // Counts from the top bit, so the upper half is the near one.
  ReplaceInst(inst, FindBit(b, op::v_ffbh_u32, x.Hi(), x.Lo()));
}

void ExpandVectorB64FindFirstLow(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const SCSource x(inst, 0);
  // Counts from bit 0, so the lower half comes first: for 2^35 the scan of the upper half finds 3,
  // and the result is 35.
  ReplaceInst(inst, FindBit(b, op::v_ffbl_b32, x.Lo(), x.Hi()));
}

// The first bit that differs from the sign.
void ExpandVectorI64FindFirstHigh(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const SCSource x(inst, 0);
  // The upper half alone holds the sign, and both halves are inverted by it. The first differing
  // bit is then the first set one: -2 becomes 1 and gives 63. Both 0 and -1 become 0, have no such
  // bit and give -1.
  SCInst* negative = b.cmp(op::v_cmp_i32, SCCMP_GT, 0, x.Hi());
  SCInst* low = b.vop(op::v_cndmask_b32, negative, x.Lo(), b.vop(op::v_not_b32, x.Lo()));
  SCInst* high = b.vop(op::v_cndmask_b32, negative, x.Hi(), b.vop(op::v_not_b32, x.Hi()));
  ReplaceInst(inst, FindBit(b, op::v_ffbh_u32, high, low));
}

}  // namespace sc
