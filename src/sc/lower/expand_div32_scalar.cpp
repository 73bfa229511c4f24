// Quotients and remainders of 32 bits for the whole wave. The scalar unit has only the lower half of a
// product, and branches for the whole wave.
#include "sc/ir/structure.h"
#include "sc/lower/expansions.h"

namespace sc {

// ---- constant divisors ----

namespace {

// Replaces 32-bit scalar divisions by scalar instructions, in one of two ways. A constant divisor
// needs no branches: beyond the simple cases, the dividend is multiplied by a fixed factor, and
// the product's upper half is put together from 16-bit pieces. A variable divisor becomes branches
// around a long division with one quotient bit per step, which yields quotient and rest together,
// so the caller picks one. Signed operations with a variable divisor send the magnitudes through
// that division and set the sign behind the blocks it adds.
SCSource GenerateScalarMultiply(SCBuilder& b, const SCSource& x, uint32_t factor) {
  if (factor == 0) return 0;
  if (factor == 1) return x;
  return IsPowerOf2(factor) ? b.sop(op::s_lshl_b32, x, Log2(factor)) : b.sop(op::s_mul_i32, x, factor);
}

// The top bits of a factor's halves. They are left out of the middle products, whose sum then fits 32 bits.
constexpr uint32_t kTopOfLow = 1u << 15, kTopOfHigh = 1u << 31;

// Adds what was left out of the middle products, and gives what they carry into the upper half.
SCInst* GeneratePartialProductAdjustment(SCBuilder& b, SCInst* middle, uint32_t factor, SCInst* xHigh,
                                         SCInst* xLow) {
  if (!(factor & (kTopOfLow | kTopOfHigh))) return b.sop(op::s_lshr_b32, middle, 16);
  // Each product left out is a 16-bit piece times 2^15, so at this scale it is the piece itself.
  // The 15 bits shifted out can't change the result, but adding before the shift could exceed 32
  // bits.
  SCInst* sum = b.sop(op::s_lshr_b32, middle, 15);
  // The factor's low half is multiplied by xHigh in the middle products, so its top bit brings in
  // xHigh, not xLow.
  if (factor & kTopOfLow) sum = b.sop(op::s_add_u32, sum, xHigh);
  if (factor & kTopOfHigh) sum = b.sop(op::s_add_u32, sum, xLow);
  return b.sop(op::s_lshr_b32, sum, 1);
}

// The upper half of a product, from products of 16-bit pieces.
SCInst* MultiplyHigh(SCBuilder& b, const SCSource& x, uint32_t factor) {
  SCInst* xLow = b.sop(op::s_and_b32, x, 0xffff);
  SCInst* xHigh = b.sop(op::s_lshr_b32, x, 16);
  const SCSource low = GenerateScalarMultiply(b, xLow, factor & 0xffff);
  // With 15 bits of the factor, a middle product is at most 65535 * 32767 = 2147385345. Two of
  // them and the carry from the low product, at most 65534, make 4294836224, just below 2^32.
  const SCSource middle1 = GenerateScalarMultiply(b, xLow, factor >> 16 & 0x7fff);
  const SCSource middle2 = GenerateScalarMultiply(b, xHigh, factor & 0x7fff);
  const SCSource high = GenerateScalarMultiply(b, xHigh, factor >> 16);
  SCInst* middle = b.sop(op::s_add_u32, middle1, middle2);
  middle = b.sop(op::s_add_u32, b.sop(op::s_lshr_b32, low, 16), middle);
  return b.sop(op::s_add_u32, GeneratePartialProductAdjustment(b, middle, factor, xHigh, xLow), high);
}

SCInst* DivideByConstant(SCBuilder& b, const SCSource& n, uint32_t d) {
  if (d == 0) return b.sop(op::s_mov_b32, ~0u);
  if (IsPowerOf2(d)) return b.sop(op::s_lshr_b32, n, Log2(d));

  const DivisionByConstant how(d);
  if (how.has33Bits) {
    // The factor's 33rd bit stands for one more n. Since n + high could overflow, half of that sum
    // is formed as (n - high) / 2 + high. For 100 / 7 the factor is 613566757: high = 14, half =
    // 43, and (43 + 14) >> 2 = 14.
    SCInst* high = MultiplyHigh(b, n, how.factor);
    SCInst* half = b.sop(op::s_lshr_b32, b.sop(op::s_sub_i32, n, high), 1);
    return b.sop(op::s_lshr_b32, b.sop(op::s_add_i32, half, high), how.shiftAfter);
  }
  // Taking the twos out of an even divisor first leaves a smaller dividend, for which a 32-bit
  // factor is enough. 100 / 14 becomes 50 / 7: with the factor 2454267027, high = 28, and 28 >> 2
  // = 7.
  const SCSource scaled = how.shiftBefore ? b.sop(op::s_lshr_b32, n, how.shiftBefore) : n;
  SCInst* high = MultiplyHigh(b, scaled, how.factor);
  return how.shiftAfter ? b.sop(op::s_lshr_b32, high, how.shiftAfter) : high;
}

SCInst* RemainderByConstant(SCBuilder& b, const SCSource& n, uint32_t d) {
  if (d == 0) return b.sop(op::s_mov_b32, ~0u);
  if (IsPowerOf2(d)) return b.sop(op::s_and_b32, n, d - 1);
  SCInst* quotient = DivideByConstant(b, n, d);
  return b.sop(op::s_sub_u32, n, b.sop(op::s_mul_i32, quotient, d));
}

}  // namespace

// ---- variable divisors ----

namespace {

// One bit of a quotient: with rest >= divisor, the quotient is one more and the rest is less by the divisor.
struct Step {
  // The caller doubles the quotient and places the divisor beforehand. The results are told apart
  // by their order: quotient, rest, then two scratch registers.
  Step(SCBuilder& b, const SCSource& quotientBefore, const SCSource& restBefore, const SCSource& divisor) {
    SCInst* step = b.run(op::div_step_u32, quotientBefore, restBefore, divisor);
    step->Set(SCINST_ALLOC_COPY);
    quotient = b.add(step, SCREG_STEMP, 4);
    SCOperand* restAfter = b.add(step, SCREG_STEMP, 4);
    for (int scratch = 0; scratch < 2; ++scratch) b.add(step, SCREG_STEMP, 4);
    rest = b.sop(op::s_mov_b32, restAfter)->Dst();
  }

  SCOperand* quotient;
  SCOperand* rest;
};
using StepResult = SCOperand* Step::*;

// Successor 0 of the block is the side where the condition holds. The comparison must be unsigned,
// since the magnitude of a signed number can be 2^31.
void BranchIf(SCBlock* header, SCCmpCond cond, const SCSource& x, const SCSource& y) {
  SCCFG* cfg = header->cfg;
  SCInst* branch = SCBuilder(cfg->compiler).AtEnd(header).run(op::if_wv_u32, x, y);
  branch->cond = cond;
  cfg->AddToRootSet(branch);
}

SCBlock* ThenOf(const CFRegion* region) { return region->header->GetSuccessor(0); }
SCBlock* ElseOf(const CFRegion* region) { return region->header->GetSuccessor(1); }

// The phi takes the value of the else side first, the reverse of the parameters.
SCInst* Join(const IfThenElse* region, const SCSource& then, const SCSource& otherwise) {
  return SCBuilder(region->exit->cfg->compiler).AtEnd(region->exit).sop(op::phi, otherwise, then);
}

// Where a long division stands behind the quotient's highest possible bit.
struct FirstStep {
  SCInst* bitsLeft;
  SCInst* divisor;  // shifted to that bit
  Step step;
};

FirstStep GenerateScalarDividePreLoop(SCBlock* block, const SCSource& n, const SCSource& d) {
  SCBuilder b(block->cfg->compiler);
  // The difference in leading zeros lines up the top bits. Neither number may be 0, for which
  // s_flbit gives -1, and n >= d keeps the shift from 0 to 31. For 100 / 7 it is 29 - 25 = 4, so
  // the first step tries 112 and leaves quotient 0 and rest 100.
  SCInst* spareBits = b.AtEnd(block).sop(op::s_flbit_i32_b32, d);
  SCInst* shift = b.sop(op::s_sub_i32, spareBits, b.sop(op::s_flbit_i32_b32, n));
  SCInst* divisor = b.sop(op::s_lshl_b32, d, shift);
  return {shift, divisor, Step(b, 0, n, divisor)};
}

// An iteration for each of the other bits. Returns the step of the last one.
Step GenerateScalarDivideLoop(WhileLoop* loop, const FirstStep& first) {
  SCBuilder b(loop->header->cfg->compiler);
  // Source 0 of these phis is the value on entry. Source 1 comes from the previous iteration and
  // is set at the end, once the body has produced it.
  SCInst* bitsBefore = b.AtEnd(loop->header).sop(op::phi, first.bitsLeft);
  SCInst* divisorBefore = b.sop(op::phi, first.divisor);
  SCInst* quotientBefore = b.sop(op::phi, first.step.quotient);
  SCInst* restBefore = b.sop(op::phi, first.step.rest);

  SCBlock* body = ThenOf(loop);
  // In 100 / 7, the divisors 56, 28, 14 and 7 give the quotients 1, 3, 7 and 14 and the rests 44,
  // 16, 2 and 2. Halving loses no set bit, as it only takes back the first shift.
  SCInst* doubled = b.AtEnd(body).sop(op::s_add_u32, quotientBefore, quotientBefore);
  SCInst* halved = b.sop(op::s_lshr_b32, divisorBefore, 1);
  const Step step(b, doubled, restBefore, halved);
  SCInst* bits = b.sop(op::s_add_i32, bitsBefore, -1);
  BranchIf(InsertIfBreakBefore(loop, body, nullptr)->header, SCCMP_EQ, bits, 0);

  bitsBefore->SetSrcOperand(1, bits->Dst());
  divisorBefore->SetSrcOperand(1, halved->Dst());
  quotientBefore->SetSrcOperand(1, step.quotient);
  restBefore->SetSrcOperand(1, step.rest);
  return step;
}

// Long division. The dividend isn't smaller than the divisor.
SCInst* DivideBitByBit(SCBlock* block, const SCSource& n, const SCSource& d, StepResult wanted) {
  const FirstStep first = GenerateScalarDividePreLoop(block, n, d);
  // With no bits left, the first step was the whole division. The loop must then be skipped: it
  // counts down before it tests, so it would step past 0.
  IfThenElse* hasOneBit = InsertIfThenElseBefore(block, nullptr);
  BranchIf(hasOneBit->header, SCCMP_EQ, 0, first.bitsLeft);
  const Step last = GenerateScalarDivideLoop(InsertLoopBefore(ElseOf(hasOneBit), nullptr, false), first);
  return Join(hasOneBit, first.step.*wanted, last.*wanted);
}

// The quotient or the rest, in front of an instruction. A zero divisor gives `forZero`.
SCInst* DivideByVariable(SCInst* position, const SCSource& dividend, const SCSource& divisor,
                         StepResult wanted, uint32_t forZero) {
  SCBuilder b = WriteBefore(position);
  SCInst* n = b.sop(op::s_mov_b32, dividend);
  SCInst* d = b.sop(op::s_mov_b32, divisor);

  // Both tests are needed before the long division. A zero divisor is never larger than n, so the
  // second test alone would let it through.
  IfThenElse* isZero = InsertIfThenElseBefore(position->block, position);
  BranchIf(isZero->header, SCCMP_EQ, 0, d);
  IfThenElse* isLarger = InsertIfThenElseBefore(ElseOf(isZero), nullptr);
  BranchIf(isLarger->header, SCCMP_GT, d, n);

  SCInst* result = DivideBitByBit(ElseOf(isLarger), n, d, wanted);
  // A dividend below the divisor, 0 included, has quotient 0 and is its own rest.
  result = Join(isLarger, wanted == &Step::quotient ? SCSource(0) : n, result);
  return Join(isZero, forZero, result);
}

}  // namespace

void ExpandScalarUnsignedDivide(SCInst* inst) {
  const SCSource n(inst, 0);
  if (!inst->SrcIsImmed(1))
    return ReplaceInst(inst, DivideByVariable(inst, n, SCSource(inst, 1), &Step::quotient, ~0u));
  SCBuilder b = WriteBefore(inst);
  ReplaceInst(inst, DivideByConstant(b, n, static_cast<uint32_t>(inst->GetSrcImmed(1))));
}

void ExpandScalarUnsignedRemainder(SCInst* inst) {
  const SCSource n(inst, 0);
  if (!inst->SrcIsImmed(1))
    return ReplaceInst(inst, DivideByVariable(inst, n, SCSource(inst, 1), &Step::rest, ~0u));
  SCBuilder b = WriteBefore(inst);
  ReplaceInst(inst, RemainderByConstant(b, n, static_cast<uint32_t>(inst->GetSrcImmed(1))));
}

// ---- signed operations ----

namespace {

SCInst* Select(SCBuilder& b, const SCSource& x, SCCmpCond cond, const SCSource& y, const SCSource& then,
               const SCSource& otherwise) {
  SCInst* inst = b.sop(op::s_cmpsel_i32, x, y, then, otherwise);
  inst->cond = cond;
  return inst;
}

SCInst* Negate(SCBuilder& b, const SCSource& x) { return b.sop(op::s_sub_i32, 0, x); }
// Right for the smallest number, too, when it is read as unsigned.
SCInst* Magnitude(SCBuilder& b, const SCSource& x) { return b.sop(op::s_max_i32, x, Negate(b, x)); }

SCInst* DivideSignedByConstant(SCBuilder& b, const SCSource& n, int32_t d) {
  if (d == 0) return Select(b, n, SCCMP_LT, 0, kSmallestInt, kLargestInt);
  // Negating the smallest number wraps around to itself, so it gets the largest number instead.
  if (d == -1) return Select(b, n, SCCMP_EQ, kSmallestInt, kLargestInt, Negate(b, n));
  if (d > 0 && IsPowerOf2(static_cast<uint32_t>(d))) {
    // An arithmetic shift rounds down, so negative dividends are raised first: -7 / 4 becomes (-7
    // + 3) >> 2 = -1, where -7 >> 2 would be -2.
    SCInst* towardsZero = Select(b, n, SCCMP_LT, 0, b.sop(op::s_add_i32, d - 1, n), n);
    return b.sop(op::s_ashr_i32, towardsZero, Log2(static_cast<uint32_t>(d)));
  }
  SCInst* quotient = DivideByConstant(b, Magnitude(b, n), MagnitudeOf(d));
  // The quotient is negated where the signs differ: for a negative divisor, that is when n isn't
  // negative. 7 / -2 gives 3, then -3.
  return Select(b, n, d > 0 ? SCCMP_LT : SCCMP_GE, 0, Negate(b, quotient), quotient);
}

SCInst* RemainderSignedByConstant(SCBuilder& b, const SCSource& n, int32_t d) {
  if (d == 0) return Select(b, n, SCCMP_LT, 0, kSmallestInt, kLargestInt);
  // Only the dividend's sign counts: -7 leaves 3, then -3, for both 4 and -4.
  SCInst* rest = RemainderByConstant(b, Magnitude(b, n), MagnitudeOf(d));
  return Select(b, n, SCCMP_LT, 0, Negate(b, rest), rest);
}

}  // namespace

void ExpandScalarSignedDivide(SCInst* inst) {
  if (inst->SrcIsImmed(1)) return ExpandSignedByConstant(inst, FoldSignedDivide, DivideSignedByConstant);
  SCBuilder b = WriteBefore(inst);
  const SCSource n(inst, 0);
  const SCSource d(inst, 1);
  SCInst* nMagnitude = Magnitude(b, n);
  SCInst* dMagnitude = Magnitude(b, d);
  SCInst* quotient = DivideByVariable(inst, nMagnitude, dMagnitude, &Step::quotient, kLargestInt);
  // The division has put blocks in front of the instruction, and its quotient exists only behind
  // them, so the builder is placed anew.
  b.Before(inst);
  // With d = 0 the xor has the sign of n, so negative dividends end up here. Negating the largest
  // number would give -2147483647, one above the smallest.
  SCInst* below = Select(b, d, SCCMP_EQ, 0, kSmallestInt, Negate(b, quotient));
  // With equal signs, 2^31 comes only from the smallest number divided by -1. Divided by 1 the
  // signs differ, and the negation wraps to the right result.
  SCInst* above = Select(b, quotient, SCCMP_EQ, kSmallestInt, kLargestInt, quotient);
  ReplaceInst(inst, Select(b, b.sop(op::s_xor_b32, n, d), SCCMP_LT, 0, below, above));
}

void ExpandScalarSignedRemainder(SCInst* inst) {
  if (inst->SrcIsImmed(1))
    return ExpandSignedByConstant(inst, FoldSignedRemainder, RemainderSignedByConstant);
  SCBuilder b = WriteBefore(inst);
  const SCSource n(inst, 0);
  const SCSource d(inst, 1);
  SCInst* nMagnitude = Magnitude(b, n);
  SCInst* dMagnitude = Magnitude(b, d);
  SCInst* rest = DivideByVariable(inst, nMagnitude, dMagnitude, &Step::rest, kLargestInt);
  b.Before(inst);
  ReplaceInst(inst, Select(b, n, SCCMP_LT, 0, Negate(b, rest), rest));
}

}  // namespace sc
