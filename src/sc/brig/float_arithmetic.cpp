// Arithmetic that only floats have, their roundings, and half floats.
#include "sc/brig/arithmetic.h"
#include "sc/brig/handlers.h"
#include "sc/target/target_info.h"

namespace sc {

using namespace HSAIL_ASM;

// ---- rounding ----

namespace {

// Translates float arithmetic: rounding to whole numbers, roots, sines and logarithms, division,
// fused multiply-add, tests of a number's class, and the work on half floats. Operations with one
// source go through kNativeOps to GenNativeFloatOp, others through the switch in
// GenFloatArithmetic, and GenArithmeticF16 widens halves, computes and narrows again. Rounding
// direction and denormal mode aren't arguments but state of the translator, which BrigRoundScope
// and NoDenormalsScope set for a stretch of code. A scope must therefore be open before the
// instructions meant for it are generated. The dispatching functions return null for an opcode
// that they don't know.
RoundMode RoundModeOf(uint32_t round) {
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

// Passes over whatever isn't a vector ALU instruction with a float result, so the scope's
// destructor can call it for each instruction of a range, integer ones included.
void SetFloatRoundingMode(SCInst* inst, RoundMode mode) {
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (alu && inst->Info().outputType == SCTYPE_FLOAT) alu->roundMode = mode;
}

}  // namespace

// Remembers the block's last instruction, so that the destructor can tell which ones came later.
// The translator's mode is set as well because generators choose by it: GenDivF32 takes
// v_div_ieee_f32 unless the mode is SCROUND_NEAREST.
BrigRoundScope::BrigRoundScope(BrigTranslator& t, uint32_t round)
    : t_(t), mode_(RoundModeOf(round)), last_(t.curBlock->insts.Last()) {
  t.roundMode = mode_;
}

// Sets the rounding of the instructions that were added since the constructor ran. The translator
// goes back to nearest, not to the mode it had before, so these scopes mustn't be nested: the end
// of an inner one would end the outer one's mode, too.
BrigRoundScope::~BrigRoundScope() {
  t_.roundMode = SCROUND_NEAREST;
  if (mode_ == SCROUND_NEAREST) return;
  // Without a last instruction the block was empty when the scope began, so the walk starts at its
  // first one. Either way it covers a single block, so code inside the scope mustn't move on to
  // another.
  SCInst* inst = last_ ? last_->Next() : t_.curBlock->insts.First();
  for (; inst; inst = inst->Next()) SetFloatRoundingMode(inst, mode_);
}

namespace {

constexpr uint32_t kSignF32 = 0x80000000;
constexpr uint64_t kSignF64 = uint64_t{1} << 63;
constexpr uint32_t kSignF16 = 0x8000;

// Instructions in it neither see nor make denormals.
class NoDenormalsScope {
 public:
  explicit NoDenormalsScope(BrigTranslator& t) : t_(t), mode_(t.floatMode) { t.floatMode = FloatMode::None; }
  // Restores the mode that it found, so unlike BrigRoundScope it may be nested.
  ~NoDenormalsScope() { t_.floatMode = mode_; }
  NoDenormalsScope(const NoDenormalsScope&) = delete;

 private:
  BrigTranslator& t_;
  FloatMode mode_;
};

// ---- operations on one type ----

// Maximum and minimum hand denormals through, whatever their mode.
AnyOperand GenFlushDenorms(BrigTranslator& t, const AnyOperand& src) {
  // Multiplying by 1 leaves normal numbers as they are but obeys the denormal mode, so it turns
  // denormals into zeros where that mode flushes them.
  return src.size() == 8 ? t.GenOp(VTemp(8), op::v_mul_f64, src, 1.0)
                         : t.GenOp(VTemp(4), op::v_mul_f32, src, 1.0f);
}

SCInst* GenFma(BrigTranslator& t, const AnyOperand& dst, const ArithmeticSources& src, uint32_t type) {
  return t.GenOp(dst, type == BRIG_TYPE_F64 ? op::v_fma_f64 : op::v_fma_f32, src[0], src[1], src[2]);
}

SCInst* GenCopysign(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& value, const AnyOperand& sign,
                    uint32_t type) {
  // v_bfi_b32 takes the bits that are set in its first source from the second and the rest from
  // the third, here the sign from `sign` and all else from `value`. A double has its sign in the
  // upper dword, so the lower one goes into the merge unchanged.
  if (type == BRIG_TYPE_F32) return t.GenOp(dst, op::v_bfi_b32, kSignF32, sign, value);
  return t.GenOp(dst, op::merge, value.lo32(), t.GenOp(op::v_bfi_b32, kSignF32, sign.hi32(), value.hi32()));
}

}  // namespace

SCInst* GenFloatMaxOrMin(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& a,
                         const AnyOperand& b) {
  // Only Flush needs the two multiplications. IEEE mode is off on both paths, as OneInstruction in
  // extensions.cpp has it for the vendor's max and min.
  if (t.floatMode != FloatMode::Flush) return t.GenOp(dst, opcode, a, b, SCIEEE_OFF);
  const AnyOperand flushedB = GenFlushDenorms(t, b);
  const AnyOperand flushedA = GenFlushDenorms(t, a);
  return t.GenOp(dst, opcode, flushedA, flushedB, SCIEEE_OFF);
}

SCInst* GenDivF32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b) {
  // Fast division is a little wrong, so it can't round in a given direction.
  if (t.floatMode != FloatMode::Flush || t.roundMode != SCROUND_NEAREST)
    return t.GenOp(dst, op::v_div_ieee_f32, a, b);
  // Output modifiers can halve, double or quadruple a result, so these dividends cost a single
  // reciprocal: 4 / b becomes v_rcp_f32 of b with SCOMOD_MUL4. The chip ignores such modifiers
  // when denormals are kept, which the test above has ruled out.
  constexpr struct {
    float dividend;
    OutputModifier modifier;
  } kSimple[] = {{1.0f, SCOMOD_NONE}, {0.5f, SCOMOD_DIV2}, {2.0f, SCOMOD_MUL2}, {4.0f, SCOMOD_MUL4}};
  for (const auto& simple : kSimple) {
    // Compares bits, so -1 doesn't match 1 and goes on to v_div_f32.
    if (!a.IsImmed(AnyOperand(simple.dividend).immed())) continue;
    SCInst* reciprocal = t.GenOp(dst, op::v_rcp_f32, b);
    reciprocal->AsSCInstVectorAlu()->outputModifier = simple.modifier;
    return reciprocal;
  }
  return t.GenOp(dst, op::v_div_f32, a, b);
}

SCInst* GenFloatAbs(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  // Constants are folded at once, with a mask of their own width: 0xbf800000, which is -1, becomes
  // 0x3f800000.
  if (src.kind() == ANYOPND_IMMED32) return t.GenMov(dst, static_cast<uint32_t>(src.immed()) & ~kSignF32);
  if (src.kind() == ANYOPND_IMMED64) return t.GenMov(dst, src.immed() & ~kSignF64);
  // As a modifier it can go on to whoever reads the value.
  SCInst* move = t.GenOp(dst, src.size() == 4 ? op::v_mov_b32 : op::v_mov_b64, src);
  move->AsSCInstVectorAlu()->SetSrcAbsVal(0, true);
  return move;
}

// ---- half precision ----

// Single precision has more than twice the digits of half precision, so rounding twice does no harm.
SCInst* GenArithmeticF16(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                         const ArithmeticSources& src) {
  // The first three work on bits alone, so denormals and NaNs keep their payload, which a trip
  // through single precision might change. kSignF16 - 1 is 0x7fff, every bit but the sign.
  switch (opcode) {
    case BRIG_OPCODE_ABS:
      return t.GenOp(dst, op::v_and_b32, src[0], kSignF16 - 1);
    case BRIG_OPCODE_NEG:
      return t.GenOp(dst, op::v_xor_b32, src[0], kSignF16);
    case BRIG_OPCODE_COPYSIGN:
      return t.GenOp(dst, op::v_bfi_b32, kSignF16, src[1], src[0]);
    case BRIG_OPCODE_FRACT:
      // Keeps the type F16, because the test for a fraction of 1 must follow the narrowing:
      // 0.99999 is a fine single but rounds to 1 as a half.
      return GenFloatArithmetic(t, opcode, dst, src, BRIG_TYPE_F16);
    default:
      break;
  }
  // Sources that the operation lacks stay none, so the loop serves one to three of them.
  ArithmeticSources wide;
  for (size_t i = 0; i < 3; ++i)
    if (!src[i].IsNone()) wide[i] = GenF16ToF32(t, VTemp(4), src[i]);
  // A single float doesn't always hold enough of a sum of product and addend to be rounded again.
  if (opcode == BRIG_OPCODE_FMA) {
    // For example, 3 * (683/2048) + 2^-24 is 1 + 2^-11 + 2^-24. A single would drop the last term,
    // and the tie that is left would round to 1 instead of 1 + 2^-10. A double holds the whole
    // sum, and widening the sources to it loses nothing.
    for (AnyOperand& value : wide) value = t.GenOp(VTemp(8), op::v_cvt_f64_f32, value);
    return GenF64ToF16(t, dst, GenFma(t, VTemp(8), wide, BRIG_TYPE_F64));
  }
  SCInst* result;
  {
    // Even the smallest denormal half, 2^-24, is a normal single, since those go down to 2^-126.
    // So the computation needn't care for denormals, and GenFloatMaxOrMin, for one, leaves out its
    // flushing multiplications.
    NoDenormalsScope none(t);
    result = GenArithmetic(t, opcode, VTemp(4), wide, BRIG_TYPE_F32);
  }
  // Null means that the opcode is unknown, and it is handed on for the caller to deal with.
  return result ? GenF32ToF16(t, dst, result) : nullptr;
}

// ---- operations with one source ----

namespace {

struct NativeOp {
  uint32_t opcode;
  SCOpcode single;
  SCOpcode twice;  // none: computed in single precision
};
// Where `twice` is none, GenNativeFloatOp converts a double to single, computes there and widens
// the result, which then has no more than a single's precision. FindNativeOp searches row by row,
// so the order is free.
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
  // The chip's sine and cosine count in turns, while the source is in radians: pi becomes 0.5.
  constexpr float kTurnsPerRadian = 0.15915494309189535f;
  return t.GenOp(dst, opcode, t.GenOp(VTemp(4), op::v_mul_f32, kTurnsPerRadian, src));
}

}  // namespace

SCInst* GenRoundF64(BrigTranslator& t, const AnyOperand& dst, SCOpcode opcode, const AnyOperand& src) {
  // In any mode these make 1 or -1 of denormals.
  const bool seesDenormals = opcode == op::v_ceil_f64 || opcode == op::v_floor_f64;
  // In Flush mode the ceiling of 2^-1074 has to be 0, but v_ceil_f64 alone would make it 1.
  // Truncation and rounding to nearest give zero for a denormal anyway, so they need no flush.
  const bool flushes = seesDenormals && t.floatMode == FloatMode::Flush;
  return t.GenOp(dst, opcode, flushes ? GenFlushDenorms(t, src) : src);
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
    // The fraction lies between 0 and 1, and in that range only 1 itself has the upper dword
    // 0x3ff00000, so comparing one dword is enough. GenCndMask takes the value for false first,
    // then the one for true, here the largest double below 1.
    SCInst* isOne = t.GenOp(op::v_cmp_u32, fraction.hi32(), AnyOperand(1.0).hi32(), SCCMP_EQ);
    return t.GenCndMask(dst, isOne, fraction, 0x1.fffffffffffffp-1);
  }
  // The bits of 1 in either format. One less gives the next smaller number: 0x3f7fffff for a
  // single, and 0x3bff, which is 0.99951171875, for a half.
  const uint32_t one = type == BRIG_TYPE_F16 ? 0x3c00 : 0x3f800000;
  SCInst* fraction = t.GenNativeFloatOp(VTemp(4), src, type, op::v_fract_f32, op::none);
  SCInst* isOne = t.GenOp(op::v_cmp_u32, fraction, one, SCCMP_EQ);
  return t.GenCndMask(dst, isOne, fraction, one - 1);
}

}  // namespace

SCInst* BrigTranslator::GenNativeFloatOp(const AnyOperand& dst, const AnyOperand& src, uint32_t type,
                                         SCOpcode opcode32, SCOpcode opcode64) {
  if (type == BRIG_TYPE_F64) {
    // Must be asked before the general case below, which would emit a ceiling or floor without the
    // flush that GenRoundF64 adds.
    if (RoundsF64(opcode64)) return GenRoundF64(*this, dst, opcode64, src);
    if (opcode64 != op::none) return GenOp(dst, opcode64, src);
    SCInst* narrow = GenOp(VTemp(4), op::v_cvt_f32_f64, src);
    return GenOp(dst, op::v_cvt_f64_f32, GenNativeF32(*this, VTemp(4), narrow, opcode32));
  }
  // Whatever is neither F64 nor F16 is taken for F32, so the caller answers for the type.
  if (type != BRIG_TYPE_F16) return GenNativeF32(*this, dst, src, opcode32);
  SCInst* wide = GenF16ToF32(*this, VTemp(4), src);
  SCInst* result;
  {
    // Covers just the computation. Both conversions are generated in the translator's own mode.
    NoDenormalsScope none(*this);
    result = GenNativeF32(*this, VTemp(4), wide, opcode32);
  }
  return GenF32ToF16(*this, dst, result);
}

SCInst* GenFloatArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                           const ArithmeticSources& src, uint32_t type) {
  if (const NativeOp* native = FindNativeOp(opcode))
    return t.GenNativeFloatOp(dst, src[0], type, native->single, native->twice);
  switch (opcode) {
    case BRIG_OPCODE_FRACT:
      return GenFract(t, dst, src[0], type);
    case BRIG_OPCODE_COPYSIGN:
      return GenCopysign(t, dst, src[0], src[1], type);
    case BRIG_OPCODE_NFMA:
      // For singles v_mad_f32 will do, which isn't fused. Doubles fall through to the same
      // v_fma_f64 as fma.
      if (type == BRIG_TYPE_F32) return t.GenOp(dst, op::v_mad_f32, src[0], src[1], src[2]);
      [[fallthrough]];
    case BRIG_OPCODE_FMA:
      return GenFma(t, dst, src, type);
    default:
      return nullptr;
  }
}

namespace {

// A single float of the same class: a conversion would make normal numbers of denormal ones, and quiet NaNs
// of signalling ones.
AnyOperand GenSameClassF32(BrigTranslator& t, const AnyOperand& half) {
  // Shifting by 13 puts the half's exponent into the lower five bits of the single's eight, and
  // kUpperExponentF32 fills the other three. Infinities and NaNs need them: 0x7c00 becomes
  // 0x0f800000 and then 0x7f800000, infinity. The rest go without: 0x0001 becomes 0x2000, still
  // denormal, and 0x3c00 becomes 0x07800000, a normal number. The value changes, but its class
  // doesn't.
  constexpr uint32_t kInfinityF16 = 0x7c00, kUpperExponentF32 = 0x70000000;
  SCInst* magnitude = t.GenOp(op::v_and_b32, half, kSignF16 - 1);
  SCInst* isEndless = t.GenOp(op::v_cmp_u32, magnitude, kInfinityF16, SCCMP_GE);
  SCInst* upperExponent = t.GenCndMask(VTemp(4), isEndless, 0, kUpperExponentF32);
  SCInst* single = t.GenOp(op::v_or_b32, upperExponent, t.GenOp(op::v_lshl_b32, magnitude, 13));
  // The shift by 16 moves the half's sign from bit 15 to bit 31, and the mask takes nothing else
  // from it.
  return t.GenOp(op::v_bfi_b32, kSignF32, t.GenOp(op::v_lshl_b32, half, 16), single);
}

void ClassF16(BrigTranslator& t, InstSourceType inst) {
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  const AnyOperand half = t.GenBrigOperand(inst, 1);
  const AnyOperand classes = t.GenBrigOperand(inst, 2);
  if (t.compiler->target->OpcodeIsSupported(op::v_cmp_class_f16))
    t.GenOp(dst, op::v_cmp_class_f16, half, classes);
  else
    t.GenOp(dst, op::v_cmp_class_f32, GenSameClassF32(t, half), classes);
}

void Class(BrigTranslator& t, InstSourceType inst) {
  // The source's type decides, as the result's type says nothing about the float that is tested.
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
      t.UnsupportedSourceType(inst);
  }
}

// An operation with one source needs a row here as well as one in kNativeOps.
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

}  // namespace sc
