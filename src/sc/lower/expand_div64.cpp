// Quotients and remainders of 64 bits: by a product with the divisor's reciprocal, and corrections for the
// lanes that need them.

#include "sc/ir/structure.h"
#include "sc/lower/expansions.h"

namespace sc {
namespace {

constexpr uint64_t kSmallestLong = 0x8000000000000000;
constexpr uint64_t kLargestLong = 0x7fffffffffffffff;

// ---- constant divisors ----

// Null for constants that the road for variables serves as well.
SCInst* DivideByConstant(SCBuilder& b, const SCSource& n, uint64_t d) {
  if (d == 0) return b.vop(op::v_mov_b64, ~uint64_t{0});
  if (d == 1) return b.vop(op::v_mov_b64, n);
  return IsPowerOf2(d) ? b.vop(op::v_lshr_b64, n, Log2(d)) : nullptr;
}

SCInst* DivideScalarByConstant(SCBuilder& b, const SCSource& n, uint64_t d) {
  if (d == 0) return b.sop(op::s_mov_b64, ~uint64_t{0});
  if (d == 1) return b.sop(op::s_mov_b64, n);
  return IsPowerOf2(d) ? b.sop(op::s_lshr_b64, n, Log2(d)) : nullptr;
}

SCInst* IsNegative(SCBuilder& b, const SCSource& x) { return b.cmp(op::v_cmp_i32, SCCMP_LT, x.Hi(), 0); }

SCSource Select(SCBuilder& b, SCInst* mask, const SCSource& then, const SCSource& otherwise) {
  return b.vop(op::v_cndmask_b32, mask, otherwise, then);
}
Halves Select(SCBuilder& b, SCInst* mask, const Halves& then, const Halves& otherwise) {
  const SCSource low = Select(b, mask, then.lo, otherwise.lo);
  return {low, Select(b, mask, then.hi, otherwise.hi)};
}

SCInst* Merge(SCBuilder& b, const Halves& x) { return b.merge(SCREG_VTEMP, {x.lo, x.hi}); }
Halves Constant(uint64_t value) { return Halves(SCSource(value)); }

// Powers of two that are positive as signed numbers.
bool IsPositivePowerOf2(uint64_t value) { return IsPowerOf2(value) && value != kSmallestLong; }

SCInst* DivideSignedByConstant(SCBuilder& b, const SCSource& n, uint64_t d) {
  if (d == 0) return Merge(b, Select(b, IsNegative(b, n), Constant(kSmallestLong), Constant(kLargestLong)));
  if (d == 1) return b.vop(op::v_mov_b64, n);
  if (!IsPositivePowerOf2(d)) return nullptr;
  const Halves raised = GenerateAddU64(b, Constant(d - 1), Halves(n));
  SCInst* towardsZero = Merge(b, Select(b, IsNegative(b, n), raised, Halves(n)));
  return b.vop(op::v_ashr_i64, towardsZero, Log2(d));
}

SCInst* DivideScalarSignedByConstant(SCBuilder& b, const SCSource& n, uint64_t d) {
  if (d == 1) return b.sop(op::s_mov_b64, n);
  if (d != 0 && !IsPositivePowerOf2(d)) return nullptr;
  SCInst* sign = b.sop(op::s_ashr_i32, n.Hi(), 31);
  if (d == 0) {
    SCInst* low = b.sop(op::s_xor_b32, sign, ~0u);
    return b.merge(SCREG_STEMP, {low, b.sop(op::s_xor_b32, sign, kLargestInt)});
  }
  // d - 1 for negative numbers. The carry is found by a comparison, since nothing would keep it in SCC.
  const SCSource bias = b.sop(op::s_lshr_b64, b.merge(SCREG_STEMP, {sign, sign}), 64 - Log2(d));
  SCInst* low = b.sop(op::s_add_u32, n.Lo(), bias.Lo());
  SCInst* carry = b.sop(op::s_cmpsel_u32, low, bias.Lo(), 1, 0);
  carry->cond = SCCMP_LT;
  SCInst* high = b.sop(op::s_add_u32, b.sop(op::s_add_u32, n.Hi(), bias.Hi()), carry);
  return b.sop(op::s_ashr_i64, b.merge(SCREG_STEMP, {low, high}), Log2(d));
}

}  // namespace

// ---- variable divisors ----

namespace {

// 2^64 / d, nearly as exact as single floats allow. It must not be too large, or the product with the divisor
// would leave 64 bits. So it is lowered by as much as the chip's estimate and the roundings can be wrong.
Halves GenerateReciprocalU64(SCBuilder& b, const Halves& d) {
  constexpr float kScale = 0x1.fffff8p63f;
  SCInst* low = b.vop(op::v_cvt_f32_u32, d.lo);
  SCInst* divisor = b.vop(op::v_madmk_f32, b.vop(op::v_cvt_f32_u32, d.hi), 0x1p32f, low);
  SCInst* estimate = b.vop(op::v_mul_f32, b.vop(op::v_rcp_f32, divisor), kScale);
  SCInst* upper = b.vop(op::v_trunc_f32, b.vop(op::v_mul_f32, estimate, 0x1p-32f));
  SCInst* lower = b.vop(op::v_madmk_f32, upper, -0x1p32f, estimate);
  SCInst* lowerHalf = b.vop(op::v_cvt_u32_f32, lower);
  return {lowerHalf, b.vop(op::v_cvt_u32_f32, upper)};
}

// One step of Newton's method: r + r * (2^64 - d * r) / 2^64.
Halves Refine(SCBuilder& b, const Halves& reciprocal, const Halves& negatedDivisor) {
  const Halves error = GenerateMultiplyLowU64(b, negatedDivisor, reciprocal);
  return GenerateAddU64(b, reciprocal, GenerateMultiplyHighU64(b, reciprocal, error));
}

enum class Wanted { Quotient, Rest };

// Writes a division for all lanes, or with branches for the whole wave when it is uniform.
class Division {
 public:
  Division(SCInst* position, const SCSource& divisor, Wanted wanted)
      : b_(position->block->cfg->compiler),
        position_(position),
        d_(divisor),
        divisor_(divisor),
        wanted_(wanted),
        uniform_(position->IsScalar()) {}

  // The result in front of the instruction; `forZero` when the divisor is zero.
  Halves Write(const SCSource& dividend, uint64_t forZero) {
    const Halves n(dividend);
    IfThenElse* isNotOne = InsertIfThenElseBefore(position_->block, position_);
    BranchIf(isNotOne->header, SCCMP_NE, uint64_t{1}, divisor_);
    SCBlock* block = ThenOf(isNotOne);
    b_.AtEnd(block);

    const Halves negated = GenerateSubU64(b_, Constant(0), d_);
    const Halves estimate = Refine(b_, GenerateReciprocalU64(b_, d_), negated);
    const Halves quotient = GenerateMultiplyHighU64(b_, n, Refine(b_, estimate, negated));
    const Halves rest = GenerateSubU64(b_, n, GenerateMultiplyLowU64(b_, d_, quotient));

    const Halves result = Correct(block, {wanted_ == Wanted::Quotient ? quotient : rest, rest}, 2);
    SCInst* valid = b_.cmp(op::v_cmp_u64, SCCMP_NE, uint64_t{0}, divisor_);
    const Halves checked = Select(b_, valid, result, Constant(forZero));
    return Join(isNotOne, checked, wanted_ == Wanted::Quotient ? n : Constant(0));
  }

 private:
  struct State {
    Halves result;
    Halves rest;
  };

  // The quotient may be too small, by one or two: then the rest is no less than the divisor.
  Halves Correct(SCBlock* block, const State& now, int times) {
    if (times == 0) return now.result;
    b_.AtEnd(block);
    SCInst* rest = Merge(b_, now.rest);
    IfThenElse* isTooSmall = InsertIfThenElseBefore(block, nullptr);
    BranchIf(isTooSmall->header, SCCMP_GE, rest, divisor_);
    SCBlock* correction = ThenOf(isTooSmall);
    b_.AtEnd(correction);
    State next = now;
    if (times > 1 || wanted_ == Wanted::Rest) next.rest = GenerateSubU64(b_, now.rest, d_);
    next.result = wanted_ == Wanted::Quotient ? GenerateAddU64(b_, now.result, Constant(1)) : next.rest;
    return Join(isTooSmall, Correct(correction, next, times - 1), now.result);
  }

  void BranchIf(SCBlock* header, SCCmpCond cond, const SCSource& x, const SCSource& y) {
    b_.AtEnd(header);
    SCInst* branch =
        uniform_ ? b_.run(op::if_wv_u64, x, y) : b_.run(op::if_th_bit1, b_.cmp(op::v_cmp_u64, cond, x, y));
    if (uniform_) branch->cond = cond;
    header->cfg->AddToRootSet(branch);
  }

  Halves Join(const IfThenElse* region, const Halves& then, const Halves& otherwise) {
    b_.AtEnd(region->exit);
    SCInst* low = b_.vop(op::phi, otherwise.lo, then.lo);
    return {low, b_.vop(op::phi, otherwise.hi, then.hi)};
  }

  static SCBlock* ThenOf(const CFRegion* region) { return region->header->GetSuccessor(0); }

  SCBuilder b_;
  SCInst* position_;
  Halves d_;
  SCSource divisor_;
  Wanted wanted_;
  bool uniform_;
};

// Puts a result where an instruction wants it: a scalar one reads it from any lane.
void ReplaceBy(SCBuilder& b, SCInst* inst, const Halves& result) {
  if (!inst->IsScalar()) return ReplaceInst(inst, Merge(b, result));
  SCInst* low = b.sop(op::v_readfirstlane_b32, result.lo);
  ReplaceInst(inst, b.merge(SCREG_STEMP, {low, b.sop(op::v_readfirstlane_b32, result.hi)}));
}

void ExpandUnsigned(SCInst* inst, Wanted wanted) {
  const Halves result = Division(inst, SCSource(inst, 1), wanted).Write(SCSource(inst, 0), ~uint64_t{0});
  SCBuilder b = WriteBefore(inst);
  ReplaceBy(b, inst, result);
}

// Right for the smallest number, too, when it is read as unsigned.
SCInst* GenerateVectorAbsI64(SCBuilder& b, const SCSource& x) {
  const Halves negated = GenerateSubU64(b, Constant(0), Halves(x));
  return Merge(b, Select(b, IsNegative(b, x), negated, Halves(x)));
}

// The quotient is negative when the signs differ, the rest when the dividend is.
void ExpandSigned(SCInst* inst, Wanted wanted) {
  SCBuilder b = WriteBefore(inst);
  const SCSource n(inst, 0);
  const SCSource d(inst, 1);
  SCInst* dividend = GenerateVectorAbsI64(b, n);
  SCInst* divisor = GenerateVectorAbsI64(b, d);
  const Halves result = Division(inst, divisor, wanted).Write(dividend, kLargestLong);

  b.Before(inst);
  const SCSource sign = wanted == Wanted::Quotient ? b.vop(op::v_xor_b32, n.Hi(), d.Hi()) : n.Hi();
  SCInst* negative = b.cmp(op::v_cmp_i32, SCCMP_LT, sign, 0);
  SCInst* dIsZero = b.cmp(op::v_cmp_u64, SCCMP_EQ, d, uint64_t{0});
  Halves negated = GenerateSubU64(b, Constant(0), result);
  // That makes the smallest number of what a zero divisor gives.
  negated.lo = Select(b, dIsZero, 0, negated.lo);
  ReplaceBy(b, inst, Select(b, negative, negated, result));
}

void ExpandDivide(SCInst* inst, SCInst* (*byConstant)(SCBuilder&, const SCSource&, uint64_t),
                  void (*byVariable)(SCInst*, Wanted)) {
  SCBuilder b = WriteBefore(inst);
  if (inst->SrcIsImmed(1))
    if (SCInst* quotient = byConstant(b, SCSource(inst, 0), inst->GetSrcImmed(1)))
      return ReplaceInst(inst, quotient);
  byVariable(inst, Wanted::Quotient);
}

}  // namespace

void ExpandVectorU64Divide(SCInst* inst) { ExpandDivide(inst, DivideByConstant, ExpandUnsigned); }
void ExpandScalarU64Divide(SCInst* inst) { ExpandDivide(inst, DivideScalarByConstant, ExpandUnsigned); }
void ExpandVectorI64Divide(SCInst* inst) { ExpandDivide(inst, DivideSignedByConstant, ExpandSigned); }
void ExpandScalarI64Divide(SCInst* inst) { ExpandDivide(inst, DivideScalarSignedByConstant, ExpandSigned); }

void ExpandVectorU64Remainder(SCInst* inst) { ExpandUnsigned(inst, Wanted::Rest); }
void ExpandVectorI64Remainder(SCInst* inst) { ExpandSigned(inst, Wanted::Rest); }

}  // namespace sc
