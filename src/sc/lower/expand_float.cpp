// The chip's reciprocals and roots are a little wrong. Newton's method makes them exact: each step finds what
// is missing with fused multiply-adds, which round only once. Operands are scaled where something on the way
// would become a denormal value or infinite.
#include <cmath>
#include <cstring>
#include <optional>

#include "sc/core/eval/functions.h"
#include "sc/lower/expansions.h"

namespace sc {

namespace {

constexpr uint32_t kSign = 0x80000000;
constexpr uint32_t kInfinity = 0x7f800000;
constexpr uint32_t kLowestFloat = 0xff7fffff;
constexpr uint64_t kDoubleSign = uint64_t{1} << 63;
constexpr uint64_t kDoubleInfinity = 0x7ff0000000000000;

float FloatOf(uint32_t bits) {
  float value;
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}
double DoubleOf(uint64_t bits) {
  double value;
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}

// What the class tests of the chip ask for.
constexpr uint32_t kMinusInfinity = 1 << 2;
constexpr uint32_t kMinusZero = 1 << 5;
constexpr uint32_t kPlusZero = 1 << 6;
constexpr uint32_t kPlusInfinity = 1 << 9;

// ---- fields of instructions ----

const SCInstVectorAlu& Alu(const SCInst* inst) { return *inst->AsSCInstVectorAlu(); }

SCInst* WithDenorms(DenormModeEnum mode, SCInst* inst) {
  inst->AsSCInstVectorAlu()->denormMode = mode;
  return inst;
}

// A step on the way to an exact result.
template <class... Sources>
SCInst* Exact(SCBuilder& b, SCOpcode opcode, const Sources&... sources) {
  return WithDenorms(DENORM_KEEP_KEEP, b.vop(opcode, sources...));
}

// Rounds as the expanded instruction was told to. Steps on the way to the result round to nearest.
SCInst* Rounding(const SCInst* expanded, SCInst* inst) {
  inst->AsSCInstVectorAlu()->roundMode = Alu(expanded).roundMode;
  return inst;
}

// Scales and clamps as the expanded instruction was told to.
SCInst* Finish(const SCInst* expanded, SCInst* inst) {
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  alu->clamp = Alu(expanded).clamp;
  alu->outputModifier = Alu(expanded).outputModifier;
  return inst;
}

bool FlushesInputs(const SCInst* inst) {
  const DenormModeEnum mode = Alu(inst).denormMode;
  return mode == DENORM_FLUSH_FLUSH || mode == DENORM_KEEP_FLUSH || mode == DENORM_ANY_FLUSH;
}
// For the last step, whose inputs may be denormal values of its own.
DenormModeEnum ResultDenorms(const SCInst* inst) {
  const DenormModeEnum mode = Alu(inst).denormMode;
  const bool flushes = mode == DENORM_FLUSH_FLUSH || mode == DENORM_FLUSH_KEEP || mode == DENORM_FLUSH_ANY;
  return flushes ? DENORM_FLUSH_KEEP : DENORM_KEEP_KEEP;
}

// ---- operands ----

uint64_t ImmediateOf(const SCInst* inst, uint32_t i, uint64_t signBit) {
  uint64_t bits = inst->GetSrcImmed(i);
  if (Alu(inst).GetSrcAbsVal(i)) bits &= ~signBit;
  if (Alu(inst).GetSrcNegate(i)) bits ^= signBit;
  return bits;
}
uint32_t FloatImmediateOf(const SCInst* inst, uint32_t i) {
  return static_cast<uint32_t>(ImmediateOf(inst, i, kSign));
}
uint64_t DoubleImmediateOf(const SCInst* inst, uint32_t i) { return ImmediateOf(inst, i, kDoubleSign); }

SCInst* Maximum(SCBuilder& b, const SCSource& x) {
  SCInst* inst = b.vop(x.size() == 8 ? op::v_max_f64 : op::v_max_f32, x, x);
  inst->AsSCInstVectorAlu()->ieeeMode = SCIEEE_OFF;
  return inst;
}

// A source for operations that read it several times: its modifiers are applied, a constant is in a register.
SCSource Prepare(SCBuilder& b, const SCInst* inst, uint32_t i) {
  const bool isDouble = inst->GetInputWidth(i) == 8;
  if (inst->SrcIsImmed(i))
    return isDouble ? b.vop(op::v_mov_b64, DoubleImmediateOf(inst, i))
                    : b.vop(op::v_mov_b32, FloatImmediateOf(inst, i));
  const SCSource x(inst, i);
  const bool isModified = Alu(inst).GetSrcNegate(i) || Alu(inst).GetSrcAbsVal(i);
  return isModified ? WithDenorms(Alu(inst).denormMode, Maximum(b, x)) : x;
}

SCInst* Select(SCBuilder& b, SCInst* mask, const SCSource& then, const SCSource& otherwise) {
  if (then.size() != 8) return b.vop(op::v_cndmask_b32, mask, otherwise, then);
  SCInst* low = b.vop(op::v_cndmask_b32, mask, otherwise.Lo(), then.Lo());
  return b.merge(SCREG_VTEMP, {low, b.vop(op::v_cndmask_b32, mask, otherwise.Hi(), then.Hi())});
}

// Selects copy bits. A result that comes from one gets its scaling and its clamp from another instruction.
void ReplaceBySelected(SCBuilder& b, SCInst* inst, SCInst* selected) {
  if (Alu(inst).clamp || Alu(inst).outputModifier != SCOMOD_NONE)
    selected = Finish(inst, WithDenorms(ResultDenorms(inst), Maximum(b, selected)));
  ReplaceInst(inst, selected);
}

// The infinities stand right behind the largest finite numbers. What is no number stays so.
SCInst* ClampToFinite(SCBuilder& b, SCInst* value) {
  SCInst* isInfinite = b.mask(op::v_cmp_class_f32, value, kMinusInfinity | kPlusInfinity);
  return Select(b, isInfinite, b.vop(op::v_add_i32, ~0u, value), value);
}

}  // namespace

// ---- fast division of single floats ----

// Fast division serves programs that have their denormal values flushed.
namespace {

SCOpcode ReciprocalFor(const SCInst* division) {
  return division->Is(op::v_div_clamp_f32) ? op::v_rcp_clamp_f32
         : division->Is(op::v_div_ff_f32)  ? op::v_rcp_legacy_f32
                                           : op::v_rcp_f32;
}

uint32_t ReciprocalOf(SCOpcode opcode, uint32_t divisor) {
  const eval::FloatUnit unit(eval::kSingle, {});
  const eval::FloatBits reciprocal = unit.Divide(unit.One(), divisor);
  return static_cast<uint32_t>(opcode == op::v_rcp_clamp_f32    ? Clamped(unit, reciprocal)
                               : opcode == op::v_rcp_legacy_f32 ? Legacy(unit, reciprocal)
                                                                : reciprocal);
}

}  // namespace

void ExpandVectorFloatDivide(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const SCSource n(inst, 0), d(inst, 1);
  const SCOpcode reciprocal = ReciprocalFor(inst);
  const SCOpcode multiply = inst->Is(op::v_div_clamp_f32) ? op::v_mul_legacy_f32 : op::v_mul_f32;
  SCInst* result;
  const float constant = inst->SrcIsImmed(0) ? FloatOf(FloatImmediateOf(inst, 0)) : 0;
  if (inst->SrcIsImmed(1))
    result = b.vop(multiply, n, ReciprocalOf(reciprocal, FloatImmediateOf(inst, 1)));
  else if (std::fabs(constant) == 1)
    result = b.vop(reciprocal, constant < 0 ? -d : d);
  else
    result = b.vop(multiply, n, b.vop(reciprocal, d));
  ReplaceInst(inst, Finish(inst, WithDenorms(DENORM_FLUSH_FLUSH, result)));
}

// ---- exact division ----

void ExpandVectorIeeeDivide(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const DenormModeEnum mode = Alu(inst).denormMode;
  if (inst->SrcIsImmed(1) && FloatOf(FloatImmediateOf(inst, 1)) == 0) {
    SCInst* infinity = b.vop(op::v_mov_b32, FloatImmediateOf(inst, 1) | kInfinity);
    SCInst* quotient = b.vop(op::v_mul_f32, SCSource(inst, 0), infinity);
    return ReplaceInst(inst, Finish(inst, WithDenorms(mode, quotient)));
  }
  const SCSource d = Prepare(b, inst, 1);
  const SCSource n = Prepare(b, inst, 0);
  SCInst* divisor = WithDenorms(mode, b.vop(op::v_div_scale_f32, d, d, n));
  SCInst* dividend = WithDenorms(mode, b.vop(op::v_div_scale_f32, n, d, n));
  SCOperand* isScaled = b.add(dividend, SCREG_BOOL, 8);

  const SCSource minusD = -SCSource(divisor);
  SCInst* r = b.vop(op::v_rcp_f32, divisor);
  r = Exact(b, op::v_fma_f32, Exact(b, op::v_fma_f32, minusD, r, 1.0f), r, r);
  SCInst* q = Exact(b, op::v_mul_f32, dividend, r);
  q = Exact(b, op::v_fma_f32, Exact(b, op::v_fma_f32, minusD, q, dividend), r, q);
  SCInst* missing = Exact(b, op::v_fma_f32, minusD, q, dividend);
  q = Rounding(inst, WithDenorms(mode, b.vop(op::v_div_fmas_f32, missing, r, q, isScaled)));
  q = Rounding(inst, WithDenorms(mode, b.vop(op::v_div_fixup_f32, q, d, n)));
  ReplaceInst(inst, Finish(inst, q));
}

namespace {

// True for doubles that are some float's value.
bool ComesFromFloat(const SCInst* inst, uint32_t i) {
  if (!inst->SrcIsImmed(i)) {
    const SCInst* def = inst->GetSrcDef(i);
    return def && def->Is(op::v_cvt_f64_f32);
  }
  const double value = std::fabs(DoubleOf(inst->GetSrcImmed(i)));
  return value >= 0x1p-126 && value <= 0x1p127 && value == static_cast<float>(value);
}

}  // namespace

void ExpandVectorDoubleDivide(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  if (inst->SrcIsImmed(1) && (DoubleImmediateOf(inst, 1) & ~kDoubleSign) == 0) {
    SCInst* infinity = b.vop(op::v_mov_b64, DoubleImmediateOf(inst, 1) | kDoubleInfinity);
    SCInst* quotient = b.vop(op::v_mul_f64, Prepare(b, inst, 0), infinity);
    return ReplaceInst(inst, Finish(inst, WithDenorms(Alu(inst).denormMode, quotient)));
  }
  // The steps keep denormal values, so operands that shall lose theirs do so first.
  const auto prepare = [&](uint32_t i) -> SCSource {
    const SCSource x = Prepare(b, inst, i);
    return FlushesInputs(inst) ? WithDenorms(DENORM_KEEP_FLUSH, b.vop(op::v_mul_f64, x, 1.0)) : x;
  };
  const SCSource d = prepare(1);
  const SCSource n = prepare(0);
  // Floats lie between 2^-149 and 2^128, so neither their quotient nor a step on the way leaves the range of
  // normal doubles. Zeros, infinities and NaNs are left to the last step, scaled or not.
  const bool areFloats = ComesFromFloat(inst, 0) && ComesFromFloat(inst, 1);
  SCSource divisor = d, dividend = n;
  SCInst* isScaled = nullptr;
  if (!areFloats) {
    divisor = Exact(b, op::v_div_scale_f64, d, d, n);
    dividend = Exact(b, op::v_div_scale_f64, n, d, n);
    // Not every chip tells rightly whether the quotient has to be scaled back: it does when only one of the
    // two was scaled.
    SCInst* sameDivisor = b.cmp(op::v_cmp_i32, SCCMP_EQ, d.Hi(), divisor.Hi());
    SCInst* sameDividend = b.cmp(op::v_cmp_i32, SCCMP_EQ, n.Hi(), dividend.Hi());
    isScaled = b.mask(op::s_xor_b64, sameDivisor, sameDividend);
  }

  const SCSource minusD = -divisor;
  SCInst* r = Exact(b, op::v_rcp_f64, divisor);
  r = Exact(b, op::v_fma_f64, r, Exact(b, op::v_fma_f64, minusD, r, 1.0), r);
  r = Exact(b, op::v_fma_f64, r, Exact(b, op::v_fma_f64, minusD, r, 1.0), r);
  SCInst* q = Exact(b, op::v_mul_f64, dividend, r);
  SCInst* missing = Exact(b, op::v_fma_f64, minusD, q, dividend);
  const bool mayBeDenormal = !areFloats && ResultDenorms(inst) == DENORM_KEEP_KEEP;
  if (Alu(inst).roundMode != SCROUND_NEAREST || mayBeDenormal) {
    // A quotient that needs no rounding has to be found first, or it would be rounded away from. So has one
    // that lies just between two denormal values, or it would go to the odd one as often as to the even one.
    q = Exact(b, op::v_fma_f64, missing, r, q);
    missing = Exact(b, op::v_fma_f64, minusD, q, dividend);
  }
  q = isScaled ? Exact(b, op::v_div_fmas_f64, missing, r, q, isScaled)
               : Exact(b, op::v_fma_f64, missing, r, q);
  q = Rounding(inst, q);
  q = Rounding(inst, WithDenorms(ResultDenorms(inst), b.vop(op::v_div_fixup_f64, q, d, n)));
  ReplaceInst(inst, Finish(inst, q));
}

// Single floats have enough digits. But the conversion cuts some off, so a quotient that fell just short of a
// half float has to be lifted to it.
void ExpandVectorF16Divide(SCInst* inst) {
  SCBuilder b = WriteBefore(inst);
  const auto half = [](SCInst* value) { return SCSource(value).Bytes(0, 2); };
  const SCSource n(inst, 0);
  SCSource d(inst, 1);
  if (inst->SrcIsImmed(1)) {
    const auto divisor = static_cast<uint32_t>(ImmediateOf(inst, 1, 0x8000));
    const bool isZero = (divisor & 0x7fff) == 0;
    d = half(b.vop(op::v_mov_b32, isZero ? divisor | 0x7c00 : divisor));
    if (isZero) return ReplaceInst(inst, Finish(inst, b.vop(op::v_mul_f16, n, d)));
  }
  SCInst* dividend = b.vop(op::v_cvt_f32_f16, n);
  SCInst* divisor = b.vop(op::v_cvt_f32_f16, d);
  const SCSource minusD = -SCSource(divisor);
  SCInst* r = b.vop(op::v_rcp_f32, divisor);
  SCInst* q = b.vop(op::v_mul_f32, dividend, r);
  q = b.vop(op::v_mad_f32, b.vop(op::v_mad_f32, minusD, q, dividend), r, q);
  SCInst* missing = b.vop(op::v_mul_f32, r, b.vop(op::v_mad_f32, minusD, q, dividend));
  q = b.vop(op::v_add_f32, q, b.vop(op::v_and_b32, kSign | kInfinity, missing));
  q = b.vop(op::v_div_fixup_f16, half(b.vop(op::v_cvt_pkrtz_f16_f32, q, 0.0f)), d, n);
  ReplaceInst(inst, Finish(inst, WithDenorms(DENORM_KEEP_KEEP, q)));
}

// ---- exact roots ----

namespace {

struct RootSteps {
  SCOpcode move, compare, scale, estimate, multiply, fma;
  uint64_t sign, infinity;
  uint64_t smallest;  // below it, the input is scaled
  int exponent;       // by so many powers of two
  uint64_t half;
  int corrections;
};
constexpr RootSteps kFloatRoot = {op::v_mov_b32,   op::v_cmp_f32,
                                  op::v_ldexp_f32, op::v_rsq_f32,
                                  op::v_mul_f32,   op::v_fma_f32,
                                  kSign,           kInfinity,
                                  0x0f800000,      32,
                                  0x3f000000,      1};
constexpr RootSteps kDoubleRoot = {op::v_mov_b64,      op::v_cmp_f64, op::v_ldexp_f64,    op::v_rsq_f64,
                                   op::v_mul_f64,      op::v_fma_f64, kDoubleSign,        kDoubleInfinity,
                                   0x1000000000000000, 256,           0x3fe0000000000000, 2};

SCSource ConstantLike(const SCSource& x, uint64_t bits) { return SCSource(bits).Bytes(0, x.size() == 8 ? 8 : 4); }

// Of a number that is neither small nor infinite.
SCInst* FindRoot(SCBuilder& b, const SCInst* inst, const RootSteps& use, const SCSource& x) {
  const SCSource half = ConstantLike(x, use.half);
  SCInst* estimate = Exact(b, use.estimate, x);
  SCInst* root = Exact(b, use.multiply, x, estimate);
  SCInst* h = Exact(b, use.multiply, half, estimate);  // half of the reciprocal root
  SCInst* error = Exact(b, use.fma, -SCSource(h), root, half);
  root = Exact(b, use.fma, root, error, root);
  h = Exact(b, use.fma, h, error, h);
  for (int i = 0; i < use.corrections; ++i)
    root = Exact(b, use.fma, Exact(b, use.fma, -SCSource(root), root, x), h, root);
  return Rounding(inst, root);
}

// Null for constants that have to be treated as variables are.
SCInst* FindRootOfConstant(SCBuilder& b, const SCInst* inst, const RootSteps& use, const SCSource& source) {
  const uint64_t bits = ImmediateOf(inst, 0, use.sign);
  if ((bits & ~use.sign) == 0 || bits == use.infinity) return b.vop(use.move, source);
  return bits >= use.smallest && bits < use.infinity ? FindRoot(b, inst, use, source) : nullptr;
}

void ExpandSqrt(SCInst* inst, const RootSteps& use) {
  SCBuilder b = WriteBefore(inst);
  const SCSource source = Prepare(b, inst, 0);
  if (inst->SrcIsImmed(0))
    if (SCInst* root = FindRootOfConstant(b, inst, use, source)) return ReplaceBySelected(b, inst, root);

  const DenormModeEnum mode = Alu(inst).denormMode;
  SCInst* smallest = b.vop(use.move, ConstantLike(source, use.smallest));
  SCInst* isSmall = WithDenorms(mode, b.cmp(use.compare, SCCMP_LT, source, smallest));
  SCInst* x = WithDenorms(mode, b.vop(use.scale, source, Select(b, isSmall, use.exponent, 0)));
  SCInst* root = FindRoot(b, inst, use, x);

  SCInst* isZero = WithDenorms(DENORM_KEEP_KEEP, b.cmp(use.compare, SCCMP_EQ, ConstantLike(x, 0), x));
  SCInst* infinity = b.vop(use.move, ConstantLike(x, use.infinity));
  SCInst* isInfinite = WithDenorms(DENORM_KEEP_KEEP, b.cmp(use.compare, SCCMP_EQ, infinity, x));
  SCInst* isItsRoot = b.mask(op::s_or_b64, isZero, isInfinite);
  root = b.vop(use.scale, root, Select(b, isSmall, -use.exponent / 2, 0));
  ReplaceBySelected(b, inst, Select(b, isItsRoot, x, WithDenorms(ResultDenorms(inst), root)));
}

}  // namespace

void ExpandVectorFloatSqrt(SCInst* inst) { ExpandSqrt(inst, kFloatRoot); }
void ExpandVectorDoubleSqrt(SCInst* inst) { ExpandSqrt(inst, kDoubleRoot); }

// ---- operations of older chips ----

namespace {

// For results whose infinities become the largest finite values.
void ExpandClamped(SCInst* inst, SCOpcode opcode) {
  SCBuilder b = WriteBefore(inst);
  ReplaceBySelected(b, inst, ClampToFinite(b, b.vop(opcode, SCSource(inst, 0))));
}

// For operations that give something else for zero: for results whose infinities become zeros, its sign.
void ExpandExceptZero(SCInst* inst, SCOpcode opcode, std::optional<uint32_t> forZero = {}) {
  SCBuilder b = WriteBefore(inst);
  const SCSource x(inst, 0);
  SCInst* result = b.vop(opcode, x);
  SCInst* isZero = b.cmp(op::v_cmp_f32, SCCMP_EQ, x, 0.0f);
  ReplaceBySelected(
      b, inst, Select(b, isZero, forZero ? SCSource(*forZero) : b.vop(op::v_and_b32, kSign, result), result));
}

}  // namespace

void ExpandVectorFloatRcp(SCInst* inst) { ExpandClamped(inst, op::v_rcp_f32); }
void ExpandVectorFloatRsq(SCInst* inst) { ExpandClamped(inst, op::v_rsq_f32); }
void ExpandVectorFloatRcpLegacy(SCInst* inst) { ExpandExceptZero(inst, op::v_rcp_f32); }
void ExpandVectorFloatRsqLegacy(SCInst* inst) { ExpandExceptZero(inst, op::v_rsq_f32); }
void ExpandVectorFloatLog(SCInst* inst) { ExpandExceptZero(inst, op::v_log_f32, kLowestFloat); }

// Infinite results become the largest finite ones.
void ExpandVectorDoubleRcp(SCInst* inst) {
  constexpr uint64_t kLargest = 0x7fefffffffffffff;
  SCBuilder b = WriteBefore(inst);
  SCInst* result = b.vop(op::v_rcp_f64, SCSource(inst, 0));
  SCInst* isLowest = b.mask(op::v_cmp_class_f64, result, kMinusInfinity);
  SCInst* isLargest = b.mask(op::v_cmp_class_f64, result, kPlusInfinity);
  result = Select(b, isLowest, kLargest | kDoubleSign, result);
  ReplaceBySelected(b, inst, Select(b, isLargest, kLargest, result));
}

void ExpandVectorDoubleRsq(SCInst* inst) {
  constexpr uint64_t kLargest = 0x7f7fffffffffffff;
  SCBuilder b = WriteBefore(inst);
  const SCSource x(inst, 0);
  SCInst* result = b.vop(op::v_rsq_f64, x);
  result = Select(b, b.mask(op::v_cmp_class_f64, x, kMinusZero), kLargest | kDoubleSign, result);
  result = Select(b, b.mask(op::v_cmp_class_f64, x, kPlusZero), kLargest, result);
  ReplaceBySelected(b, inst, result);
}

// To a whole number.
void ExpandVectorDoubleRound(SCInst* inst) {
  // Sums with this number have no digits for a fraction, and larger numbers have no fraction.
  constexpr double kNoFraction = 0x1p52;
  SCBuilder b = WriteBefore(inst);
  const SCSource x = Prepare(b, inst, 0);
  const auto withSign = [&](const SCSource& value) {
    return b.merge(SCREG_VTEMP, {value.Lo(), b.vop(op::v_bfi_b32, ~kSign, value.Hi(), x.Hi())});
  };
  SCInst* sum = Exact(b, op::v_add_f64, x.Abs(), kNoFraction);
  SCInst* result = Exact(b, op::v_add_f64, sum, -kNoFraction);
  if (inst->Is(op::v_trunc_f64)) {
    SCInst* isTooLarge = b.cmp(op::v_cmp_f64, SCCMP_GT, result, x.Abs());
    result = Select(b, isTooLarge, Exact(b, op::v_add_f64, result, -1.0), result);
  }
  result = withSign(result);
  if (inst->Is(op::v_ceil_f64, op::v_floor_f64)) {
    const bool up = inst->Is(op::v_ceil_f64);
    SCInst* isWrongSide = b.cmp(op::v_cmp_f64, up ? SCCMP_LT : SCCMP_GT, result, x);
    result = withSign(Select(b, isWrongSide, Exact(b, op::v_add_f64, result, up ? 1.0 : -1.0), result));
  }
  SCInst* hasFraction = b.cmp(op::v_cmp_f64, SCCMP_LT, x.Abs(), kNoFraction);
  ReplaceBySelected(b, inst, Select(b, hasFraction, result, x));
}

// A product for lighting: the lowest number unless both the second factor and the exponent are usable.
void ExpandVectorFloatMullit(SCInst* inst) {
  constexpr uint32_t kUnusableFactor = 0x17;
  constexpr uint32_t kUnusableExponent = 0x7f;  // not above zero
  SCBuilder b = WriteBefore(inst);
  const SCSource factor(inst, 1);
  SCInst* result = b.vop(op::v_mul_legacy_f32, SCSource(inst, 0), factor);
  WithDenorms(Alu(inst).denormMode, result);
  SCInst* isLowest = b.cmp(op::v_cmp_f32, SCCMP_EQ, factor, kLowestFloat);
  result = Select(b, isLowest, kLowestFloat, result);
  SCInst* isUnusable = b.mask(op::v_cmp_class_f32, factor, kUnusableFactor);
  result = Select(b, isUnusable, kLowestFloat, result);
  isUnusable = b.mask(op::v_cmp_class_f32, SCSource(inst, 2), kUnusableExponent);
  ReplaceBySelected(b, inst, Select(b, isUnusable, kLowestFloat, result));
}

}  // namespace sc
