#include "sc/brig/arithmetic.h"
#include "sc/brig/handlers.h"

using namespace HSAIL_ASM;

namespace {

bool IsLong(uint32_t type) { return type == BRIG_TYPE_U64 || type == BRIG_TYPE_S64; }

bool IsPowerOf2(uint64_t value) { return value != 0 && (value & (value - 1)) == 0; }
uint32_t Log2(uint64_t value) { return static_cast<uint32_t>(__builtin_ctzll(value)); }

// ---- sums ----

struct SumOpcodes {
  SCOpcode low;
  SCOpcode high;
};
constexpr SumOpcodes kAdd = {op::v_add_i32, op::v_addc_u32};
constexpr SumOpcodes kSub = {op::v_sub_i32, op::v_subb_u32};

// The instruction whose carry is that of the whole sum.
SCInst* GenHighestSum(BrigTranslator& t, SumOpcodes opcodes, const AnyOperand& a, const AnyOperand& b,
                      bool isLong, SCInst** low = nullptr) {
  SCInst* sum = t.GenOp(VTemp(4), opcodes.low, a.lo32(), b.lo32());
  if (low) *low = sum;
  return isLong ? t.GenOp(VTemp(4), opcodes.high, a.hi32(), b.hi32(), t.CarryOut(sum)) : sum;
}

SCInst* GenCarryOrBorrow(BrigTranslator& t, const AnyOperand& dst, SumOpcodes opcodes, const AnyOperand& a,
                         const AnyOperand& b, uint32_t type) {
  const AnyOperand carry = t.CarryOut(GenHighestSum(t, opcodes, a, b, IsLong(type)));
  return IsLong(type) ? t.GenCndMask(dst, carry, uint64_t{0}, uint64_t{1}) : t.GenCndMask(dst, carry, 0, 1);
}

// Which lanes of a signed sum or difference leave the type's range, and whether downwards.
struct Overflow {
  AnyOperand happens;
  AnyOperand isNegative;
};
Overflow GenOverflow(BrigTranslator& t, const AnyOperand& result, const AnyOperand& a, const AnyOperand& b,
                     bool subtract) {
  SCInst* resultIsNegative = t.GenOp(op::v_cmp_i32, result, 0, SCCMP_LT);
  SCInst* aIsNegative = t.GenOp(op::v_cmp_i32, a, 0, SCCMP_LT);
  SCInst* bPullsDown = t.GenOp(op::v_cmp_i32, b, 0, subtract ? SCCMP_GE : SCCMP_LT);
  SCInst* wrongSign = t.GenOp(op::s_xor_b64, bPullsDown, resultIsNegative);
  SCInst* bothPull = t.GenOp(op::s_xnor_b64, aIsNegative, bPullsDown);
  return {t.GenOp(op::s_and_b64, bothPull, wrongSign), bPullsDown};
}

// ---- products ----

// The low or high dword of a * b, plus c.
AnyOperand GenMulAddU32(BrigTranslator& t, bool high, const AnyOperand& a, const AnyOperand& b,
                        const AnyOperand& c) {
  if (a.IsImmed(0) || b.IsImmed(0)) return c;
  const auto shifted = [&](const AnyOperand& value, uint64_t factor) -> AnyOperand {
    const uint32_t bits = Log2(factor);
    return high ? t.GenOp(op::v_lshr_b32, value, 32 - bits) : t.GenOp(op::v_lshl_b32, value, bits);
  };
  AnyOperand product;
  if (a.IsImmed(1) || b.IsImmed(1)) {
    if (high) return c;
    product = a.IsImmed(1) ? b : a;
  } else if (a.IsImmed() && IsPowerOf2(a.immed())) {
    product = shifted(b, a.immed());
  } else if (b.IsImmed() && IsPowerOf2(b.immed())) {
    product = shifted(a, b.immed());
  } else {
    product = t.GenOp(high ? op::v_mul_hi_u32 : op::v_mul_lo_u32, a, b);
  }
  return c.IsImmed(0) ? product : t.GenOp(op::v_add_i32, product, c);
}

// The low 64 bits, which are the same for signed and unsigned factors.
SCInst* GenMulAdd64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                    const AnyOperand& c) {
  AnyOperand high = GenMulAddU32(t, true, a.lo32(), b.lo32(), 0);
  high = GenMulAddU32(t, false, a.hi32(), b.lo32(), high);
  high = GenMulAddU32(t, false, a.lo32(), b.hi32(), high);
  const AnyOperand low = GenMulAddU32(t, false, a.lo32(), b.lo32(), 0);
  if (c.IsImmed(0)) return t.GenOp(dst, op::merge, low, high);
  SCInst* lowSum = t.GenOp(op::v_add_i32, low, c.lo32());
  SCInst* highSum = t.GenOp(op::v_addc_u32, high, c.hi32(), t.CarryOut(lowSum));
  return t.GenOp(dst, op::merge, lowSum, highSum);
}

// Products with simple constants need no multiplication. Null for all others.
SCInst* GenMulHi64ByConstant(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, uint64_t factor,
                             bool isSigned) {
  if (factor == 0) return t.GenOp(dst, op::v_mov_b64, uint64_t{0});
  if (factor == 1)
    return isSigned ? t.GenOp(dst, op::v_ashr_i64, a, 63) : t.GenOp(dst, op::v_mov_b64, uint64_t{0});
  if (isSigned || !IsPowerOf2(factor)) return nullptr;
  return t.GenOp(dst, op::v_lshr_b64, a, 64 - Log2(factor));
}

// What a negative `a` takes off the high dword of its unsigned product with b.
AnyOperand GenSignCorrection(BrigTranslator& t, const AnyOperand& a, const AnyOperand& b, bool isSigned) {
  if (!isSigned) return 0;
  SCInst* sign = t.GenOp(op::v_ashr_i32, a, 31);
  return t.GenOp(op::v_sub_i32, 0, t.GenOp(op::v_and_b32, b, sign));
}

// Bits 64 to 127 of the product.
SCInst* GenMulHi64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& x, const AnyOperand& y,
                   bool isSigned) {
  const bool swap = x.IsImmed();
  const AnyOperand& a = swap ? y : x;
  const AnyOperand& b = swap ? x : y;
  if (b.IsImmed())
    if (SCInst* simple = GenMulHi64ByConstant(t, dst, a, b.immed(), isSigned)) return simple;
  const auto signOf = [&](const AnyOperand& value) -> AnyOperand {
    return isSigned ? AnyOperand(t.GenOp(op::v_ashr_i32, value, 31)) : AnyOperand(0);
  };
  // Both products of a high and a low dword, whose low halves only matter for their carries.
  SCInst* lowest = t.GenOp(op::v_mul_hi_u32, a.lo32(), b.lo32());
  SCInst* low = t.GenOp(op::v_add_i32, t.GenOp(op::v_mul_lo_u32, a.hi32(), b.lo32()), lowest);
  AnyOperand carry = t.CarryOut(low);
  AnyOperand correction = GenSignCorrection(t, a.hi32(), b.lo32(), isSigned);
  SCInst* cross1 = t.GenOp(op::v_addc_u32, t.GenOp(op::v_mul_hi_u32, a.hi32(), b.lo32()), correction, carry);
  carry = t.CarryOut(t.GenOp(op::v_add_i32, t.GenOp(op::v_mul_lo_u32, a.lo32(), b.hi32()), low));
  correction = GenSignCorrection(t, b.hi32(), a.lo32(), isSigned);
  SCInst* cross2 = t.GenOp(op::v_addc_u32, t.GenOp(op::v_mul_hi_u32, a.lo32(), b.hi32()), correction, carry);

  AnyOperand extension = signOf(cross1);
  SCInst* part = t.GenOp(op::v_add_i32, t.GenOp(op::v_mul_lo_u32, a.hi32(), b.hi32()), cross1);
  SCInst* highest = t.GenOp(isSigned ? op::v_mul_hi_i32 : op::v_mul_hi_u32, a.hi32(), b.hi32());
  SCInst* partHigh = t.GenOp(op::v_addc_u32, highest, extension, t.CarryOut(part));
  SCInst* resultLow = t.GenOp(op::v_add_i32, part, cross2);
  extension = signOf(cross2);
  SCInst* resultHigh = t.GenOp(op::v_addc_u32, partHigh, extension, t.CarryOut(resultLow));
  return t.GenOp(dst, op::merge, resultLow, resultHigh);
}

// ---- one operation on 64 bits ----

SCInst* GenAbs64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  if (src.IsImmed()) {
    const uint64_t value = src.immed();
    return t.GenOp(dst, op::v_mov_b64, value >> 63 ? 0 - value : value);
  }
  SCInst* sign = t.GenOp(op::v_ashr_i64, src, 63);
  SCInst* sum = t.GenOpWithCarry(VTemp(8), op::v_add_i32, op::v_addc_u32, src, sign);
  return t.GenOpHalves(dst, op::v_xor_b32, sign, sum);
}

SCInst* GenChoice64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                    uint32_t type, SCCmpCond takeB) {
  SCInst* isB = t.GenOp(type == BRIG_TYPE_S64 ? op::v_cmp_i64 : op::v_cmp_u64, a, b, takeB);
  return t.GenCndMask(dst, isB, a, b);
}

SCInst* GenArithmetic64(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const AnyOperand& a,
                        const AnyOperand& b, const AnyOperand& c, uint32_t type) {
  const bool isSigned = type == BRIG_TYPE_S64;
  switch (opcode) {
    case BRIG_OPCODE_ADD:
      return t.GenOpWithCarry(dst, kAdd.low, kAdd.high, a, b);
    case BRIG_OPCODE_SUB:
      return t.GenOpWithCarry(dst, kSub.low, kSub.high, a, b);
    case BRIG_OPCODE_MUL:
      return GenMulAdd64(t, dst, a, b, uint64_t{0});
    case BRIG_OPCODE_MULHI:
      return GenMulHi64(t, dst, a, b, isSigned);
    case BRIG_OPCODE_MAD:
      return GenMulAdd64(t, dst, a, b, c);
    case BRIG_OPCODE_DIV:
      return t.GenOp(dst, isSigned ? op::v_div_i64 : op::v_div_u64, a, b);
    case BRIG_OPCODE_REM:
      return t.GenOp(dst, isSigned ? op::v_mod_i64 : op::v_mod_u64, a, b);
    case BRIG_OPCODE_MAX:
      return GenChoice64(t, dst, a, b, type, SCCMP_LT);
    case BRIG_OPCODE_MIN:
      return GenChoice64(t, dst, a, b, type, SCCMP_GT);
    case BRIG_OPCODE_ABS:
      return isSigned ? GenAbs64(t, dst, a) : nullptr;
    case BRIG_OPCODE_NEG:
      if (!isSigned) return nullptr;
      if (a.IsImmed()) return t.GenOp(dst, op::v_mov_b64, 0 - a.immed());
      return t.GenOpWithCarry(dst, kSub.low, kSub.high, uint64_t{0}, a);
    default:
      return nullptr;
  }
}

SCInst* GenAbs32(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src) {
  if (!src.IsImmed()) return t.GenOp(dst, op::v_max_i32, src, t.GenOp(op::v_sub_i32, 0, src));
  const auto value = static_cast<uint32_t>(src.immed());
  return t.GenOp(dst, op::v_mov_b32, value >> 31 ? 0 - value : value);
}

SCInst* GenArithmetic32(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const AnyOperand& a,
                        const AnyOperand& b, const AnyOperand& c, uint32_t type) {
  const bool isSigned = type == BRIG_TYPE_S32;
  const auto one = [&](SCOpcode forSigned, SCOpcode forUnsigned) {
    return t.GenOp(dst, isSigned ? forSigned : forUnsigned, a, b);
  };
  switch (opcode) {
    case BRIG_OPCODE_ADD:
      return t.GenOp(dst, op::v_add_i32, a, b);
    case BRIG_OPCODE_SUB:
      return t.GenOp(dst, op::v_sub_i32, a, b);
    case BRIG_OPCODE_MUL:
      return one(op::v_mul_lo_i32, op::v_mul_lo_u32);
    case BRIG_OPCODE_MULHI:
      return one(op::v_mul_hi_i32, op::v_mul_hi_u32);
    case BRIG_OPCODE_MAD:
      return t.GenOp(dst, op::v_add_i32, t.GenOp(isSigned ? op::v_mul_lo_i32 : op::v_mul_lo_u32, a, b), c);
    case BRIG_OPCODE_DIV:
      return one(op::v_div_i32, op::v_div_u32);
    case BRIG_OPCODE_REM:
      return one(op::v_mod_i32, op::v_mod_u32);
    case BRIG_OPCODE_MAX:
      return one(op::v_max_i32, op::v_max_u32);
    case BRIG_OPCODE_MIN:
      return one(op::v_min_i32, op::v_min_u32);
    case BRIG_OPCODE_MUL24:
      return one(op::v_mul_i32_i24, op::v_mul_u32_u24);
    case BRIG_OPCODE_MUL24HI:
      return one(op::v_mul_hi_i32_i24, op::v_mul_hi_u32_u24);
    case BRIG_OPCODE_MAD24:
      return t.GenOp(dst, isSigned ? op::v_mad_i32_i24 : op::v_mad_u32_u24, a, b, c);
    case BRIG_OPCODE_MAD24HI:
      return t.GenOp(dst, op::v_add_i32,
                     t.GenOp(isSigned ? op::v_mul_hi_i32_i24 : op::v_mul_hi_u32_u24, a, b), c);
    case BRIG_OPCODE_ABS:
      return isSigned ? GenAbs32(t, dst, a) : nullptr;
    case BRIG_OPCODE_NEG:
      if (!isSigned) return nullptr;
      if (a.IsImmed()) return t.GenOp(dst, op::v_mov_b32, 0 - static_cast<uint32_t>(a.immed()));
      return t.GenOp(dst, op::v_sub_i32, 0, a);
    default:
      return nullptr;
  }
}

}  // namespace

SCInst* GenIntegerArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                             const ArithmeticSources& src, uint32_t type) {
  const bool isLong = IsLong(type);
  if (!isLong && type != BRIG_TYPE_U32 && type != BRIG_TYPE_S32) return nullptr;
  if (opcode == BRIG_OPCODE_CARRY) return GenCarryOrBorrow(t, dst, kAdd, src[0], src[1], type);
  if (opcode == BRIG_OPCODE_BORROW) return GenCarryOrBorrow(t, dst, kSub, src[0], src[1], type);
  return (isLong ? GenArithmetic64 : GenArithmetic32)(t, opcode, dst, src[0], src[1], src[2], type);
}

// ---- saturation ----

AnyOperand GetTypeMaxValue(uint32_t type) {
  const uint32_t bits = BrigTranslator::GetTypeBits(type);
  const uint64_t max = ~uint64_t{0} >> (64 - bits + BrigTranslator::IsSignedType(type));
  return bits == 64 ? AnyOperand(max) : AnyOperand(static_cast<uint32_t>(max));
}

AnyOperand GetTypeMinValue(uint32_t type) {
  const uint64_t min = BrigTranslator::IsSignedType(type) ? ~GetTypeMaxValue(type).immed() : 0;
  return BrigTranslator::GetTypeBits(type) == 64 ? AnyOperand(min) : AnyOperand(static_cast<uint32_t>(min));
}

SCInst* GenSaturatingAddOrSub(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a,
                              const AnyOperand& b, uint32_t type, bool subtract) {
  const bool isLong = IsLong(type);
  SCInst* low;
  SCInst* high = GenHighestSum(t, subtract ? kSub : kAdd, a, b, isLong, &low);
  const bool isSigned = BrigTranslator::IsSignedType(type);
  const AnyOperand overflow = isSigned ? AnyOperand() : t.CarryOut(high);
  SCInst* result = isLong ? t.GenOp(VTemp(8), op::merge, low, high) : low;
  if (!isSigned)
    return t.GenCndMask(dst, overflow, result, subtract ? GetTypeMinValue(type) : GetTypeMaxValue(type));
  const Overflow signedOverflow =
      GenOverflow(t, high, isLong ? a.hi32() : a, isLong ? b.hi32() : b, subtract);
  SCInst* limit = t.GenCndMask(VTemp(isLong ? 8 : 4), signedOverflow.isNegative, GetTypeMaxValue(type),
                               GetTypeMinValue(type));
  return t.GenCndMask(dst, signedOverflow.happens, result, limit);
}

// ---- handlers ----

SCInst* GenArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const ArithmeticSources& src,
                      uint32_t type) {
  return (isFloatType(type) ? GenFloatArithmetic : GenIntegerArithmetic)(t, opcode, dst, src, type);
}

void Arithmetic(BrigTranslator& t, Inst inst) {
  const ArithmeticSources sources = {t.genBrigOperand(inst, 1), t.genBrigOperand(inst, 2),
                                     t.genBrigOperand(inst, 3)};
  const InstMod mod = inst;
  const BrigRoundScope rounding(t, mod ? mod.modifier().round() : BRIG_ROUND_NONE);
  if (!GenArithmetic(t, inst.opcode(), t.genBrigOperand(inst, 0), sources, inst.type())) t.Unsupported(inst);
}

namespace {

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_ABS),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_ADD),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_BORROW),  BrigHandler::Of<Arithmetic>(BRIG_OPCODE_CARRY),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_DIV),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MAD),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MAX),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MIN),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MUL),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MULHI),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_NEG),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_REM),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_SUB),     BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MAD24),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MAD24HI), BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MUL24),
    BrigHandler::Of<Arithmetic>(BRIG_OPCODE_MUL24HI),
};

}  // namespace

const BrigHandlers kIntegerArithmeticHandlers = kRows;
