#include "sc/brig/arithmetic.h"
#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"

using namespace HSAIL_ASM;

// ---- rounding ----

namespace {

SCRoundMode RoundModeOf(uint32_t round) {
  switch (round) {
    case BRIG_ROUND_FLOAT_ZERO:
      return SCROUND_ZERO;
    case BRIG_ROUND_FLOAT_PLUS_INFINITY:
      return SCROUND_UP;
    case BRIG_ROUND_FLOAT_MINUS_INFINITY:
      return SCROUND_DOWN;
    default:
      return SCROUND_NEAREST;
  }
}

}  // namespace

BrigRoundScope::BrigRoundScope(BrigTranslator& t, uint32_t round)
    : t_(t), mode_(RoundModeOf(round)), last_(t.curBlock->insts.Last()) {
  t.roundMode = mode_;
}

BrigRoundScope::~BrigRoundScope() {
  t_.roundMode = SCROUND_NEAREST;
  if (mode_ == SCROUND_NEAREST) return;
  SCInst* inst = last_ ? last_->Next() : t_.curBlock->insts.First();
  for (; inst; inst = inst->Next())
    if (SCInstVectorAlu* alu = inst->AsSCInstVectorAlu(); alu && inst->Info().outputType == SCTYPE_FLOAT)
      alu->roundMode = mode_;
}

namespace {

constexpr uint32_t kSignF32 = 0x80000000;
constexpr uint64_t kSignF64 = uint64_t{1} << 63;
constexpr uint32_t kSignF16 = 0x8000;

// Instructions in it neither see nor make denormals.
class NoDenormalsScope {
 public:
  explicit NoDenormalsScope(BrigTranslator& t) : t_(t), mode_(t.floatMode) { t.floatMode = FloatMode::None; }
  ~NoDenormalsScope() { t_.floatMode = mode_; }
  NoDenormalsScope(const NoDenormalsScope&) = delete;

 private:
  BrigTranslator& t_;
  FloatMode mode_;
};

// ---- operations on one type ----

// Maximum and minimum hand denormals through, whatever their mode.
AnyOperand GenFlushDenorms(BrigTranslator& t, const AnyOperand& src) {
  return src.size() == 8 ? t.GenOp(VTemp(8), op::v_mul_f64, src, 1.0)
                         : t.GenOp(VTemp(4), op::v_mul_f32, src, 1.0f);
}

SCInst* GenMaxOrMin(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& a,
                    const AnyOperand& b) {
  if (t.floatMode != FloatMode::Flush) return t.GenOp(dst, opcode, a, b, SCIEEE_OFF);
  const AnyOperand flushedB = GenFlushDenorms(t, b);
  const AnyOperand flushedA = GenFlushDenorms(t, a);
  return t.GenOp(dst, opcode, flushedA, flushedB, SCIEEE_OFF);
}

SCInst* GenDivF32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b) {
  // Fast division is a little wrong, so it can't round in a given direction.
  if (t.floatMode != FloatMode::Flush || t.roundMode != SCROUND_NEAREST)
    return t.GenOp(dst, op::v_div_ieee_f32, a, b);
  constexpr struct {
    float dividend;
    SCOutputModifier modifier;
  } kSimple[] = {{1.0f, SCOMOD_NONE}, {0.5f, SCOMOD_DIV2}, {2.0f, SCOMOD_MUL2}, {4.0f, SCOMOD_MUL4}};
  for (const auto& simple : kSimple) {
    if (!a.IsImmed(AnyOperand(simple.dividend).immed())) continue;
    SCInst* reciprocal = t.GenOp(dst, op::v_rcp_f32, b);
    reciprocal->AsSCInstVectorAlu()->outputModifier = simple.modifier;
    return reciprocal;
  }
  return t.GenOp(dst, op::v_div_f32, a, b);
}

SCInst* GenArithmeticF32(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                         const ArithmeticSources& src) {
  const AnyOperand& a = src[0];
  const AnyOperand& b = src[1];
  switch (opcode) {
    case BRIG_OPCODE_ADD:
      return t.GenOp(dst, op::v_add_f32, a, b);
    case BRIG_OPCODE_SUB:
      return t.GenOp(dst, op::v_add_f32, a, -b);
    case BRIG_OPCODE_MUL:
      return t.GenOp(dst, op::v_mul_f32, a, b);
    case BRIG_OPCODE_DIV:
      return GenDivF32(t, dst, a, b);
    case BRIG_OPCODE_FMA:
      return t.GenOp(dst, op::v_fma_f32, a, b, src[2]);
    case BRIG_OPCODE_NFMA:
      return t.GenOp(dst, op::v_mad_f32, a, b, src[2]);
    case BRIG_OPCODE_MAX:
      return GenMaxOrMin(t, dst, op::v_max_f32, a, b);
    case BRIG_OPCODE_MIN:
      return GenMaxOrMin(t, dst, op::v_min_f32, a, b);
    case BRIG_OPCODE_ABS:
      return a.IsImmed() ? t.GenOp(dst, op::v_mov_b32, static_cast<uint32_t>(a.immed()) & ~kSignF32)
                         : t.GenOp(dst, op::v_and_b32, a, ~kSignF32);
    case BRIG_OPCODE_NEG:
      return t.GenOp(dst, op::v_mov_b32, -a);
    case BRIG_OPCODE_COPYSIGN:
      return t.GenOp(dst, op::v_bfi_b32, kSignF32, b, a);
    default:
      return nullptr;
  }
}

SCInst* GenMagnitudeF64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  return t.GenOp(dst, op::merge, src.lo32(), t.GenOp(op::v_and_b32, src.hi32(), ~kSignF32));
}
SCInst* GenWithSignF64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& value,
                       const AnyOperand& sign) {
  return t.GenOp(dst, op::merge, value.lo32(), t.GenOp(op::v_bfi_b32, kSignF32, sign.hi32(), value.hi32()));
}

SCInst* GenArithmeticF64(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                         const ArithmeticSources& src) {
  const AnyOperand& a = src[0];
  const AnyOperand& b = src[1];
  switch (opcode) {
    case BRIG_OPCODE_ADD:
      return t.GenOp(dst, op::v_add_f64, a, b);
    case BRIG_OPCODE_SUB:
      return t.GenOp(dst, op::v_add_f64, a, -b);
    case BRIG_OPCODE_MUL:
      return t.GenOp(dst, op::v_mul_f64, a, b);
    case BRIG_OPCODE_DIV:
      return t.GenOp(dst, op::v_div_f64, a, b);
    case BRIG_OPCODE_FMA:
    case BRIG_OPCODE_NFMA:
      return t.GenOp(dst, op::v_fma_f64, a, b, src[2]);
    case BRIG_OPCODE_MAX:
      return GenMaxOrMin(t, dst, op::v_max_f64, a, b);
    case BRIG_OPCODE_MIN:
      return GenMaxOrMin(t, dst, op::v_min_f64, a, b);
    case BRIG_OPCODE_ABS:
      if (a.IsImmed()) return t.GenOp(dst, op::v_mov_b64, a.immed() & ~kSignF64);
      return GenMagnitudeF64(t, dst, a);
    case BRIG_OPCODE_NEG:
      return t.GenOp(dst, op::v_mov_b64, -a);
    case BRIG_OPCODE_COPYSIGN:
      return GenWithSignF64(t, dst, a, b);
    default:
      return nullptr;
  }
}

// ---- half precision ----

// A single float doesn't always hold enough of a sum of product and addend to be rounded again.
SCInst* GenFmaF16(BrigTranslator& t, const AnyOperand& dst, const ArithmeticSources& singles) {
  AnyOperand wide[3];
  for (size_t i = 0; i < 3; ++i) wide[i] = t.GenOp(VTemp(8), op::v_cvt_f64_f32, singles[i]);
  return GenF64ToF16(t, dst, t.GenOp(op::v_fma_f64, wide[0], wide[1], wide[2]));
}

// Single precision has more than twice the digits of half precision, so rounding twice does no harm.
SCInst* GenArithmeticF16(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                         const ArithmeticSources& src) {
  switch (opcode) {
    case BRIG_OPCODE_ABS:
      return t.GenOp(dst, op::v_and_b32, src[0], kSignF16 - 1);
    case BRIG_OPCODE_NEG:
      return t.GenOp(dst, op::v_xor_b32, src[0], kSignF16);
    case BRIG_OPCODE_COPYSIGN:
      return t.GenOp(dst, op::v_bfi_b32, kSignF16, src[1], src[0]);
    default:
      break;
  }
  ArithmeticSources wide;
  for (size_t i = 0; i < 3; ++i)
    if (!src[i].IsNone()) wide[i] = t.GenOp(VTemp(4), op::v_cvt_f32_f16, src[i]);
  if (opcode == BRIG_OPCODE_FMA) return GenFmaF16(t, dst, wide);
  SCInst* result;
  {
    NoDenormalsScope none(t);
    result = GenArithmeticF32(t, opcode, VTemp(4), wide);
  }
  return result ? t.GenOp(dst, op::v_cvt_f16_f32, result) : nullptr;
}

// ---- operations with one source ----

struct NativeOp {
  uint32_t opcode;
  SCOpcode single;
  SCOpcode twice;  // none: computed in single precision
};
constexpr NativeOp kNativeOps[] = {
    {BRIG_OPCODE_CEIL, op::v_ceil_f32, op::v_ceil_f64},
    {BRIG_OPCODE_FLOOR, op::v_floor_f32, op::v_floor_f64},
    {BRIG_OPCODE_RINT, op::v_rndne_f32, op::v_rndne_f64},
    {BRIG_OPCODE_SQRT, op::v_sqrt_ieee_f32, op::v_sqrt_ieee_f64},
    {BRIG_OPCODE_TRUNC, op::v_trunc_f32, op::v_trunc_f64},
    {BRIG_OPCODE_NCOS, op::v_cos_f32, op::none},
    {BRIG_OPCODE_NEXP2, op::v_exp_f32, op::none},
    {BRIG_OPCODE_NLOG2, op::v_log_f32, op::none},
    {BRIG_OPCODE_NRCP, op::v_rcp_f32, op::v_rcp_f64},
    {BRIG_OPCODE_NRSQRT, op::v_rsq_f32, op::v_rsq_f64},
    {BRIG_OPCODE_NSIN, op::v_sin_f32, op::none},
    {BRIG_OPCODE_NSQRT, op::v_sqrt_f32, op::v_sqrt_f64},
};

const NativeOp* FindNativeOp(uint32_t opcode) {
  for (const NativeOp& row : kNativeOps)
    if (row.opcode == opcode) return &row;
  return nullptr;
}

SCInst* GenNativeF32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src, SCOpcode opcode) {
  if (opcode != op::v_cos_f32 && opcode != op::v_sin_f32) return t.GenOp(dst, opcode, src);
  constexpr float kTurnsPerRadian = 0.15915494309189535f;
  return t.GenOp(dst, opcode, t.GenOp(VTemp(4), op::v_mul_f32, kTurnsPerRadian, src));
}

}  // namespace

SCInst* GenRoundF64(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& src) {
  if (t.compiler->target->OpcodeIsSupported(opcode)) {
    // In any mode these make 1 or -1 of denormals.
    const bool seesDenormals = opcode == op::v_ceil_f64 || opcode == op::v_floor_f64;
    const bool flushes = seesDenormals && t.floatMode == FloatMode::Flush;
    return t.GenOp(dst, opcode, flushes ? GenFlushDenorms(t, src) : src);
  }
  const AnyOperand magnitude = GenMagnitudeF64(t, VTemp(8), src);
  if (opcode == op::v_trunc_f64)
    return GenWithSignF64(t, dst, GenRoundF64(t, VTemp(8), op::v_floor_f64, magnitude), src);

  // Sums with this number have no digits for a fraction, and larger numbers have no fraction.
  constexpr double kNoFraction = 0x1p52;
  SCInst* sum = t.GenOp(op::v_add_f64, magnitude, kNoFraction);
  SCInst* result = GenWithSignF64(t, VTemp(8), t.GenOp(op::v_add_f64, sum, -kNoFraction), src);
  if (opcode != op::v_rndne_f64) {
    const bool up = opcode == op::v_ceil_f64;
    SCInst* isWrongSide = t.GenOp(op::v_cmp_f64, result, src, up ? SCCMP_LT : SCCMP_GT);
    SCInst* next = t.GenOp(op::v_add_f64, result, up ? 1.0 : -1.0);
    result = GenWithSignF64(t, VTemp(8), t.GenCndMask(VTemp(8), isWrongSide, result, next), src);
  }
  SCInst* hasFraction = t.GenOp(op::v_cmp_f64, magnitude, kNoFraction, SCCMP_LT);
  return t.GenCndMask(dst, hasFraction, src, result);
}

namespace {

bool RoundsF64(SCOpcode opcode) {
  return opcode == op::v_rndne_f64 || opcode == op::v_trunc_f64 || opcode == op::v_ceil_f64 ||
         opcode == op::v_floor_f64;
}

// No fraction may be 1, but that of a tiny negative number is rounded to it.
SCInst* GenFract(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src, uint32_t type) {
  if (type == BRIG_TYPE_F64) {
    const AnyOperand fraction = t.GenOp(VTemp(8), op::v_fract_f64, src);
    SCInst* isOne = t.GenOp(op::v_cmp_u32, fraction.hi32(), AnyOperand(1.0).hi32(), SCCMP_EQ);
    return t.GenCndMask(dst, isOne, fraction, 0x1.fffffffffffffp-1);
  }
  const uint32_t one = type == BRIG_TYPE_F16 ? 0x3c00 : 0x3f800000;
  SCInst* fraction = t.GenNativeFloatOp(VTemp(4), src, type, op::v_fract_f32, op::none);
  SCInst* isOne = t.GenOp(op::v_cmp_u32, fraction, one, SCCMP_EQ);
  return t.GenCndMask(dst, isOne, fraction, one - 1);
}

}  // namespace

SCInst* BrigTranslator::GenNativeFloatOp(const AnyOperand& dst, const AnyOperand& src, uint32_t type,
                                         SCOpcode opcode32, SCOpcode opcode64) {
  if (type == BRIG_TYPE_F64) {
    if (RoundsF64(opcode64)) return GenRoundF64(*this, dst, opcode64, src);
    if (opcode64 != op::none) return GenOp(dst, opcode64, src);
    SCInst* narrow = GenOp(VTemp(4), op::v_cvt_f32_f64, src);
    return GenOp(dst, op::v_cvt_f64_f32, GenNativeF32(*this, VTemp(4), narrow, opcode32));
  }
  if (type != BRIG_TYPE_F16) return GenNativeF32(*this, dst, src, opcode32);
  SCInst* wide = GenOp(VTemp(4), op::v_cvt_f32_f16, src);
  SCInst* result;
  {
    NoDenormalsScope none(*this);
    result = GenNativeF32(*this, VTemp(4), wide, opcode32);
  }
  return GenOp(dst, op::v_cvt_f16_f32, result);
}

SCInst* GenFloatArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                           const ArithmeticSources& src, uint32_t type) {
  if (opcode == BRIG_OPCODE_FRACT) return GenFract(t, dst, src[0], type);
  if (const NativeOp* native = FindNativeOp(opcode))
    return t.GenNativeFloatOp(dst, src[0], type, native->single, native->twice);
  switch (type) {
    case BRIG_TYPE_F16:
      return GenArithmeticF16(t, opcode, dst, src);
    case BRIG_TYPE_F32:
      return GenArithmeticF32(t, opcode, dst, src);
    case BRIG_TYPE_F64:
      return GenArithmeticF64(t, opcode, dst, src);
    default:
      return nullptr;
  }
}

namespace {

// A single float of the same class: a conversion would make normal numbers of denormal ones, and quiet NaNs
// of signalling ones.
AnyOperand GenSameClassF32(BrigTranslator& t, const AnyOperand& half) {
  constexpr uint32_t kInfinityF16 = 0x7c00, kUpperExponentF32 = 0x70000000;
  SCInst* magnitude = t.GenOp(op::v_and_b32, half, kSignF16 - 1);
  SCInst* isEndless = t.GenOp(op::v_cmp_u32, magnitude, kInfinityF16, SCCMP_GE);
  SCInst* upperExponent = t.GenCndMask(VTemp(4), isEndless, 0, kUpperExponentF32);
  SCInst* single = t.GenOp(op::v_or_b32, upperExponent, t.GenOp(op::v_lshl_b32, magnitude, 13));
  return t.GenOp(op::v_bfi_b32, kSignF32, t.GenOp(op::v_lshl_b32, half, 16), single);
}

void ClassF16(BrigTranslator& t, InstSourceType inst) {
  const AnyOperand dst = t.genBrigOperand(inst, 0);
  const AnyOperand half = t.genBrigOperand(inst, 1);
  const AnyOperand classes = t.genBrigOperand(inst, 2);
  if (t.compiler->target->OpcodeIsSupported(op::v_cmp_class_f16))
    t.GenOp(dst, op::v_cmp_class_f16, half, classes);
  else
    t.GenOp(dst, op::v_cmp_class_f32, GenSameClassF32(t, half), classes);
}

void Class(BrigTranslator& t, InstSourceType inst) {
  switch (inst.sourceType()) {
    case BRIG_TYPE_F32:
      t.GenBrigOp(op::v_cmp_class_f32, inst, 2);
      break;
    case BRIG_TYPE_F64:
      t.GenBrigOp(op::v_cmp_class_f64, inst, 2);
      break;
    case BRIG_TYPE_F16:
      ClassF16(t, inst);
      break;
    default:
      t.Unsupported(inst);
  }
}

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_CEIL),     BrigHandler::Of<Class>(BRIG_OPCODE_CLASS),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_COPYSIGN), BrigHandler::Of<Arithmetic>(BRIG_OPCODE_FLOOR),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_FMA),      BrigHandler::Of<Arithmetic>(BRIG_OPCODE_FRACT),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NCOS),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NEXP2),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NFMA),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NLOG2),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NRCP),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NRSQRT),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NSIN),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NSQRT),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_RINT),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_SQRT),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_TRUNC),
};

}  // namespace

const BrigHandlers kFloatArithmeticHandlers = kRows;
