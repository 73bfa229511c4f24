// Quotients and remainders of 32 bits in lanes: by a product with the divisor's reciprocal.

#include "sc/ir/inst_classes.h"
#include "sc/lower/expansions.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- constant divisors ----

namespace {

struct Multiplier {
  uint64_t factor;  // may need 33 bits
  uint32_t shift;
  uint32_t bits;  // that the divisor needs, less one for powers of two
};

// From "Division by Invariant Integers using Multiplication" by Granlund and Montgomery: the smallest factor
// that is exact for all dividends of `precision` bits.
Multiplier ChooseMultiplier(uint32_t divisor, uint32_t precision) {
  uint32_t bits = 0;
  while ((uint64_t{1} << bits) < divisor) ++bits;

  const uint64_t excess = ((uint64_t{1} << bits) - divisor) << 32;
  uint64_t low = excess / divisor + (uint64_t{1} << 32);
  uint64_t high = (excess + (uint64_t{1} << (32 + bits - precision))) / divisor + (uint64_t{1} << 32);
  uint32_t shift = bits;
  for (; shift > 0 && low / 2 < high / 2; --shift) {
    low /= 2;
    high /= 2;
  }
  return {high, shift, bits};
}

}  // namespace

DivisionByConstant::DivisionByConstant(uint32_t divisor) {
  assert(divisor != 0 && !IsPowerOf2(divisor));
  Multiplier chosen = ChooseMultiplier(divisor, 32);
  shiftAfter = chosen.shift;
  if (chosen.factor >> 32 != 0) {
    if (divisor % 2 != 0) {
      has33Bits = true;
      shiftAfter = chosen.bits - 1;
    } else {
      shiftBefore = static_cast<uint32_t>(__builtin_ctz(divisor));
      chosen = ChooseMultiplier(divisor >> shiftBefore, 32 - shiftBefore);
      shiftAfter = chosen.shift;
    }
  }
  factor = static_cast<uint32_t>(chosen.factor);
}

SCSource VectorConstant(SCBuilder& b, uint32_t value) {
  if (b.block()->cfg->compiler->target->CanEncodeImmediate32(value)) return value;
  return b.vop(op::v_mov_b32, value);
}

namespace {

SCInst* DivideByConstant(SCBuilder& b, const SCSource& n, uint32_t d) {
  if (d == 0) return b.vop(op::v_mov_b32, ~0u);
  if (IsPowerOf2(d)) return b.vop(op::v_lshr_b32, n, Log2(d));

  const DivisionByConstant how(d);
  const SCSource factor = VectorConstant(b, how.factor);
  if (how.has33Bits) {
    SCInst* high = b.vop(op::v_mul_hi_u32, n, factor);
    SCInst* half = b.vop(op::v_lshrrev_b32, 1, b.vop(op::v_sub_i32, n, high));
    return b.vop(op::v_lshrrev_b32, how.shiftAfter, b.vop(op::v_add_i32, half, high));
  }
  const SCSource scaled = how.shiftBefore ? b.vop(op::v_lshrrev_b32, how.shiftBefore, n) : n;
  SCInst* high = b.vop(op::v_mul_hi_u32, scaled, factor);
  return how.shiftAfter ? b.vop(op::v_lshrrev_b32, how.shiftAfter, high) : high;
}

SCInst* RemainderByConstant(SCBuilder& b, const SCSource& n, uint32_t d) {
  if (d == 0) return b.vop(op::v_mov_b32, ~0u);
  if (IsPowerOf2(d)) return b.vop(op::v_and_b32, n, d - 1);
  SCInst* quotient = DivideByConstant(b, n, d);
  return b.vop(op::v_sub_i32, n, b.vop(op::v_mul_lo_u32, d, quotient));
}

}  // namespace

// ---- variable divisors ----

namespace {

// Compilers put 1 in place of a divisor that has no quotient. What such a select keeps from a division needs
// no result.
struct Guard {
  bool zero = false;      // no divisor is 0
  bool overflow = false;  // nor -1 under the smallest number
};

bool IsPlain(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return !alu || !(alu->negateMask | alu->absMask | alu->signExtendMask);
}

// Whether the instruction, a compare or a select with one, compares source i of `user` with the number.
bool Compares(const SCInst* inst, SCCmpCond cond, const SCInst* user, uint32_t i, uint32_t number) {
  const auto isNumber = [&](uint32_t src) {
    return inst->SrcIsImmed(src) && static_cast<uint32_t>(inst->GetSrcImmed(src)) == number;
  };
  const auto isValue = [&](uint32_t src) {
    return inst->GetSrcOperand(src) == user->GetSrcOperand(i) &&
           inst->GetSrcSubLoc(src) == user->GetSrcSubLoc(i) && inst->GetSrcSize(src) == 4 &&
           user->GetSrcSize(i) == 4;
  };
  return inst->cond == cond && IsPlain(inst) && ((isNumber(0) && isValue(1)) || (isNumber(1) && isValue(0)));
}

bool IsTest(const SCInst* mask, const SCInst* user, uint32_t i, uint32_t number, SCCmpCond cond = SCCMP_EQ) {
  return mask && (mask->Is(op::v_cmp_u32) || mask->Is(op::v_cmp_i32)) &&
         Compares(mask, cond, user, i, number);
}

// Whether `test` holds for the two masks in one order or the other.
template <class Test>
bool HoldsForSources(const SCInst* mask, Test test) {
  return test(mask->GetSrcDef(0), mask->GetSrcDef(1)) || test(mask->GetSrcDef(1), mask->GetSrcDef(0));
}

Guard FindGuard(const SCInst* division) {
  const SCInst* select = division->GetSrcDef(1);
  if (!select || !IsPlain(select) || !IsPlain(division)) return {};
  const auto isOne = [&](uint32_t i) { return select->SrcIsImmed(i) && select->GetSrcImmed(i) == 1; };
  if (select->Is(op::s_cmpsel_u32) || select->Is(op::s_cmpsel_i32))
    return {isOne(2) && Compares(select, SCCMP_EQ, select, 3, 0)};
  if (!select->Is(op::v_cndmask_b32)) return {};

  const SCInst* mask = select->GetSrcDef(0);
  if (isOne(1)) return {IsTest(mask, select, 2, 0, SCCMP_NE)};
  if (!isOne(2)) return {};
  const auto isOverflow = [&](const SCInst* ofDivisor, const SCInst* ofDividend) {
    return IsTest(ofDivisor, select, 1, ~0u) && IsTest(ofDividend, division, 0, kSmallestInt);
  };
  Guard found{IsTest(mask, select, 1, 0)};
  if (mask && mask->Is(op::s_or_b64))
    HoldsForSources(mask, [&](const SCInst* ofZero, const SCInst* other) {
      if (!IsTest(ofZero, select, 1, 0)) return false;
      found = {true, other && other->Is(op::s_and_b64) && HoldsForSources(other, isOverflow)};
      return true;
    });
  return found;
}

// A divisor, which is done once for all lanes where they share it.
struct Divisor {
  explicit Divisor(const SCInst* division)
      : value(division, 1), isShared(division->GetSrcOperand(1)->IsScalar() && IsPlain(division)) {}
  Divisor(const SCSource& value, bool isShared) : value(value), isShared(isShared) {}

  SCInst* Negated(SCBuilder& b) const {
    return isShared ? b.sop(op::s_sub_i32, 0, value) : b.vop(op::v_sub_i32, 0, value);
  }

  SCSource value;
  bool isShared;
};

// 2^32 / d, less than two too small, and never too large.
SCInst* GenerateReciprocal(SCBuilder& b, const Divisor& d) {
  // 2^32, less by what three results in a row may be too large.
  constexpr float kScale = 0x1.fffff2p31f;
  SCInst* estimate = b.vop(op::v_rcp_f32, b.vop(op::v_cvt_f32_u32, d.value));
  SCInst* r = b.vop(op::v_cvt_u32_f32, b.vop(op::v_mul_f32, kScale, estimate));
  // d * r should be 2^32. The part that is missing, times r, is the error of r.
  SCInst* missing = b.vop(op::v_mul_lo_u32, d.Negated(b), r);
  return b.vop(op::v_add_i32, r, b.vop(op::v_mul_hi_u32, missing, r));
}

// A quotient that may be too small, and what it leaves of the dividend.
struct Estimate {
  Estimate(SCBuilder& b, const SCSource& n, const Divisor& d)
      : quotient(b.vop(op::v_mul_hi_u32, GenerateReciprocal(b, d), n)),
        rest(b.vop(op::v_sub_i32, n, b.vop(op::v_mul_lo_u32, quotient, d.value))) {}

  SCInst* quotient;
  SCInst* rest;
};

// What an estimated quotient lacks at most.
constexpr int kMissing = 2;

// Takes the divisor from the rest if it is in there. Else the difference wraps around, and is larger.
struct Correction {
  Correction(SCBuilder& b, const SCSource& rest, const Divisor& d)
      : difference(b.vop(op::v_sub_i32, rest, d.value)), borrow(b.add(difference, SCREG_BOOL, 8)) {}

  SCInst* difference;
  SCOperand* borrow;
};

SCInst* Divide(SCBuilder& b, const SCSource& n, const Divisor& d) {
  Estimate e(b, n, d);
  for (int i = 1;; ++i) {
    const Correction correction(b, e.rest, d);
    e.quotient = b.vop(op::v_subb_u32, e.quotient, -1, correction.borrow);  // one more, less the borrow
    if (i == kMissing) return e.quotient;
    e.rest = b.vop(op::v_min_u32, e.rest, correction.difference);
  }
}

SCInst* Remainder(SCBuilder& b, const SCSource& n, const Divisor& d) {
  SCInst* rest = Estimate(b, n, d).rest;
  for (int i = 0; i < kMissing; ++i) rest = b.vop(op::v_min_u32, rest, Correction(b, rest, d).difference);
  return rest;
}

void ExpandUnsigned(SCInst* inst, SCInst* (*byConstant)(SCBuilder&, const SCSource&, uint32_t),
                    SCInst* (*byVariable)(SCBuilder&, const SCSource&, const Divisor&)) {
  SCBuilder b = WriteBefore(inst);
  if (inst->SrcIsImmed(1)) {
    const auto d = static_cast<uint32_t>(inst->GetSrcImmed(1));
    return ReplaceInst(inst, byConstant(b, SCSource(inst, 0), d));
  }
  const SCSource n = inst->SrcIsImmed(0) ? VectorConstant(b, static_cast<uint32_t>(inst->GetSrcImmed(0)))
                                         : SCSource(inst, 0);
  const Divisor d(inst);
  SCInst* result = byVariable(b, n, d);
  if (FindGuard(inst).zero) return ReplaceInst(inst, result);
  SCInst* valid = b.cmp(op::v_cmp_i32, SCCMP_NE, 0, d.value);
  ReplaceInst(inst, b.vop(op::v_cndmask_b32, valid, ~0u, result));
}

}  // namespace

void ExpandVectorUnsignedDivide(SCInst* inst) { ExpandUnsigned(inst, DivideByConstant, Divide); }
void ExpandVectorUnsignedRemainder(SCInst* inst) { ExpandUnsigned(inst, RemainderByConstant, Remainder); }

// ---- signed operations ----

uint32_t FoldSignedDivide(int32_t n, int32_t d) {
  if (d == 0) return n < 0 ? kSmallestInt : kLargestInt;
  if (d == -1 && static_cast<uint32_t>(n) == kSmallestInt) return kLargestInt;
  return static_cast<uint32_t>(n / d);
}

uint32_t FoldSignedRemainder(int32_t n, int32_t d) {
  if (d == 0) return n < 0 ? kSmallestInt : kLargestInt;
  return d == -1 ? 0 : static_cast<uint32_t>(n % d);
}

void ExpandSignedByConstant(SCInst* inst, uint32_t (*fold)(int32_t, int32_t),
                            SCInst* (*byConstant)(SCBuilder&, const SCSource&, int32_t)) {
  SCBuilder b = WriteBefore(inst);
  const auto d = static_cast<int32_t>(inst->GetSrcImmed(1));
  if (!inst->SrcIsImmed(0)) return ReplaceInst(inst, byConstant(b, SCSource(inst, 0), d));
  const uint32_t result = fold(static_cast<int32_t>(inst->GetSrcImmed(0)), d);
  ReplaceInst(inst, b.run(inst->IsScalar() ? op::s_mov_b32 : op::v_mov_b32, result));
}

namespace {

SCInst* IsNegative(SCBuilder& b, const SCSource& x) { return b.cmp(op::v_cmp_i32, SCCMP_LT, x, 0); }

// Right for the smallest number, too, when it is read as unsigned.
SCInst* Magnitude(SCBuilder& b, const SCSource& x) {
  return b.vop(op::v_max_i32, x, b.vop(op::v_sub_i32, 0, x));
}
Divisor Magnitude(SCBuilder& b, const Divisor& d) {
  return {d.isShared ? b.sop(op::s_max_i32, d.value, d.Negated(b)) : Magnitude(b, d.value), d.isShared};
}

// The divisor with as little of its guard as the code here needs: the smallest number divided by -1 gives
// what it gives divided by 1.
Divisor GuardedDivisor(SCBuilder& b, const SCInst* division, const Guard& guard) {
  if (!guard.overflow) return Divisor(division);
  const SCInst* select = division->GetSrcDef(1);
  const SCSource d(select, 1);
  if (!select->GetSrcOperand(1)->IsScalar())
    return {b.vop(op::v_cndmask_b32, b.cmp(op::v_cmp_u32, SCCMP_EQ, d, 0), d, 1), false};
  SCInst* shared = b.sop(op::s_cmpsel_u32, d, 0, 1, d);
  shared->cond = SCCMP_EQ;
  return {shared, true};
}

SCInst* DivideSignedByConstant(SCBuilder& b, const SCSource& n, int32_t d) {
  if (d == 0) return b.vop(op::v_cndmask_b32, IsNegative(b, n), kLargestInt, kSmallestInt);
  if (d == -1) {
    SCInst* negated = b.vop(op::v_sub_i32, 0, n);
    SCInst* overflows = b.cmp(op::v_cmp_i32, SCCMP_EQ, n, kSmallestInt);
    return b.vop(op::v_cndmask_b32, overflows, negated, kLargestInt);
  }
  if (d > 0 && IsPowerOf2(static_cast<uint32_t>(d))) {
    SCInst* raised = b.vop(op::v_add_i32, d - 1, n);
    SCInst* towardsZero = b.vop(op::v_cndmask_b32, IsNegative(b, n), n, raised);
    return b.vop(op::v_ashr_i32, towardsZero, Log2(static_cast<uint32_t>(d)));
  }
  SCInst* negative = IsNegative(b, n);
  SCInst* quotient = DivideByConstant(b, Magnitude(b, n), MagnitudeOf(d));
  SCInst* negated = b.vop(op::v_sub_i32, 0, quotient);
  return d > 0 ? b.vop(op::v_cndmask_b32, negative, quotient, negated)
               : b.vop(op::v_cndmask_b32, negative, negated, quotient);
}

SCInst* RemainderSignedByConstant(SCBuilder& b, const SCSource& n, int32_t d) {
  SCInst* negative = IsNegative(b, n);
  if (d == 0) return b.vop(op::v_cndmask_b32, negative, kLargestInt, kSmallestInt);
  SCInst* rest = RemainderByConstant(b, Magnitude(b, n), MagnitudeOf(d));
  return b.vop(op::v_cndmask_b32, negative, rest, b.vop(op::v_sub_i32, 0, rest));
}

// Gives the unsigned result its sign, and the results that have none their value: those of zero divisors and,
// when 2^31 can't be represented, the largest number.
SCInst* AddSign(SCBuilder& b, SCInst* result, const SCSource& d, SCInst* negative, const Guard& guard) {
  SCInst* negated = b.vop(op::v_sub_i32, 0, result);
  if (guard.zero && guard.overflow) return b.vop(op::v_cndmask_b32, negative, result, negated);
  SCInst* fits = b.cmp(op::v_cmp_i32, SCCMP_NE, kSmallestInt, result);
  if (guard.zero)
    return b.vop(op::v_cndmask_b32, negative, b.vop(op::v_cndmask_b32, fits, kLargestInt, result), negated);
  SCInst* valid = b.cmp(op::v_cmp_i32, SCCMP_NE, 0, d);
  SCInst* below = b.vop(op::v_cndmask_b32, valid, kSmallestInt, negated);
  SCInst* above = b.vop(op::v_cndmask_b32, b.mask(op::s_and_b64, valid, fits), kLargestInt, result);
  return b.vop(op::v_cndmask_b32, negative, above, below);
}

}  // namespace

void ExpandVectorSignedDivide(SCInst* inst) {
  if (inst->SrcIsImmed(1)) return ExpandSignedByConstant(inst, FoldSignedDivide, DivideSignedByConstant);
  SCBuilder b = WriteBefore(inst);
  const SCSource n(inst, 0);
  const Guard guard = FindGuard(inst);
  const Divisor d = GuardedDivisor(b, inst, guard);
  SCInst* signsDiffer = IsNegative(b, b.vop(op::v_xor_b32, n, d.value));
  SCInst* nMagnitude = Magnitude(b, n);
  SCInst* quotient = Divide(b, nMagnitude, Magnitude(b, d));
  ReplaceInst(inst, AddSign(b, quotient, d.value, signsDiffer, guard));
}

void ExpandVectorSignedRemainder(SCInst* inst) {
  if (inst->SrcIsImmed(1))
    return ExpandSignedByConstant(inst, FoldSignedRemainder, RemainderSignedByConstant);
  SCBuilder b = WriteBefore(inst);
  const SCSource n(inst, 0);
  const Guard guard = FindGuard(inst);
  const Divisor d = GuardedDivisor(b, inst, guard);
  SCInst* negative = IsNegative(b, n);
  SCInst* nMagnitude = Magnitude(b, n);
  SCInst* rest = Remainder(b, nMagnitude, Magnitude(b, d));
  // No rest is as large as 2^31.
  ReplaceInst(inst, AddSign(b, rest, d.value, negative, {guard.zero, true}));
}

}  // namespace sc
