// Arithmetic on integers, and the operations that they share with floats.
#include "sc/brig/arithmetic.h"
#include "sc/brig/compares.h"
#include "sc/brig/handlers.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// Turns BRIG arithmetic into machine instructions for 32-bit and 64-bit integers, and handles the
// opcodes shared with floats. Arithmetic is the handler for each opcode in the table at the end:
// it fetches the operands, sets the rounding and calls GenArithmetic, which picks a generator by
// opcode and type. Operations on 64 bits that lack an instruction are put together from dwords,
// with the carry of one sum feeding the next. A generator returns the instruction that writes the
// destination, or null for a combination it doesn't support, which Arithmetic then reports.
bool IsLong(uint32_t type) { return type == BRIG_TYPE_U64 || type == BRIG_TYPE_S64; }

// Makes an immediate as wide as the type. Narrower types drop the upper dword, so all ones becomes
// 0xFFFFFFFF for S32.
AnyOperand ValueOfType(uint64_t bits, uint32_t type) {
  return BrigTranslator::GetTypeBits(type) == 64 ? AnyOperand(bits) : AnyOperand(static_cast<uint32_t>(bits));
}

// One operation for the types of 32 and 64 bits; op::none where it takes more than an instruction.
struct TypedOpcodes {
  SCOpcode u32, s32, u64, s64, f32, f64;

  // Any float type but F64 gets the f32 opcode, so GenArithmetic has to branch off F16 before a
  // table is asked.
  SCOpcode For(uint32_t type) const {
    if (isFloatType(type)) return type == BRIG_TYPE_F64 ? f64 : f32;
    if (IsLong(type)) return isSignedType(type) ? s64 : u64;
    return isSignedType(type) ? s32 : u32;
  }
};
// 64-bit products have no entry, since GenMul and the MAD case send them to GenMulAdd64.
constexpr TypedOpcodes kMul = {op::v_mul_lo_u32, op::v_mul_lo_i32, op::none,
                               op::none,         op::v_mul_f32,    op::v_mul_f64};
// GenDiv sends F32 to GenDivF32 and doesn't look it up here.
constexpr TypedOpcodes kDiv = {op::v_div_u32, op::v_div_i32, op::v_div_u64,
                               op::v_div_i64, op::none,      op::v_div_f64};
constexpr TypedOpcodes kRem = {op::v_mod_u32, op::v_mod_i32, op::v_mod_u64,
                               op::v_mod_i64, op::none,      op::none};
// For 64-bit integers GenMax and GenMin compare and select instead.
constexpr TypedOpcodes kMax = {op::v_max_u32, op::v_max_i32, op::none,
                               op::none,      op::v_max_f32, op::v_max_f64};
constexpr TypedOpcodes kMin = {op::v_min_u32, op::v_min_i32, op::none,
                               op::none,      op::v_min_f32, op::v_min_f64};

// Taking 1 away flips the lowest set bit and those below it, so the AND is zero if no other bit
// was set: 8 & 7 is 0, but 12 & 11 is 8. Zero would pass that test too and is excluded by hand.
bool IsPowerOf2(uint64_t value) { return value != 0 && (value & (value - 1)) == 0; }
// Counts trailing zeros, so it is a logarithm for powers of 2 only, and zero is not allowed.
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
  // For 64 bits this is just the lower half. Its carry goes into the high sum, whose own carry
  // then stands for all 64 bits; a caller who needs the full sum takes this half through `low`.
  SCInst* sum = t.GenOp(VTemp(4), opcodes.low, a.lo32(), b.lo32());
  if (low) *low = sum;
  return isLong ? t.GenOp(VTemp(4), opcodes.high, a.hi32(), b.hi32(), t.CarryOut(sum)) : sum;
}

SCInst* GenCarryOrBorrow(BrigTranslator& t, const AnyOperand& dst, SumOpcodes opcodes, const AnyOperand& a,
                         const AnyOperand& b, uint32_t type) {
  // Only the carry of the sum is used. For U32, 0xFFFFFFFF + 1 gives 1, and so does the borrow of
  // 0 - 1.
  const AnyOperand carry = t.CarryOut(GenHighestSum(t, opcodes, a, b, IsLong(type)));
  // GenCndMask takes the value for a clear condition first and the one for a set condition second.
  // The constants are as wide as the destination.
  return IsLong(type) ? t.GenCndMask(dst, carry, uint64_t{0}, uint64_t{1}) : t.GenCndMask(dst, carry, 0, 1);
}

// Which lanes of a signed sum or difference leave the type's range, and whether downwards.
struct Overflow {
  AnyOperand happens;
  AnyOperand isNegative;
};
Overflow GenOverflow(BrigTranslator& t, const AnyOperand& result, const AnyOperand& a, const AnyOperand& b,
                     bool subtract) {
  // Only signs are looked at, so for 64-bit types the high dwords are enough.
  SCInst* resultIsNegative = t.GenOp(op::v_cmp_i32, result, 0, SCCMP_LT);
  SCInst* aIsNegative = t.GenOp(op::v_cmp_i32, a, 0, SCCMP_LT);
  // Subtracting a value that isn't negative pulls down just as adding a negative one does. Zero
  // does no harm, as the result then keeps the sign of a.
  SCInst* bPullsDown = t.GenOp(op::v_cmp_i32, b, 0, subtract ? SCCMP_GE : SCCMP_LT);
  SCInst* wrongSign = t.GenOp(op::s_xor_b64, bPullsDown, resultIsNegative);
  // A sum can leave the range only if a already lies on the side that b pulls towards, and it did
  // if the result has the other sign. In S32, 0x7FFFFFFF + 1 gives 0x80000000: both pull up and
  // the result is negative, so the lane overflows upwards.
  SCInst* bothPull = t.GenOp(op::s_xnor_b64, aIsNegative, bPullsDown);
  return {t.GenOp(op::s_and_b64, bothPull, wrongSign), bPullsDown};
}

// ---- products ----

// The low or high dword of a * b, plus c.
AnyOperand GenMulAddU32(BrigTranslator& t, bool high, const AnyOperand& a, const AnyOperand& b,
                        const AnyOperand& c) {
  // A zero factor leaves only c, which may itself be the immediate 0 that callers test for to save
  // an addition.
  if (a.IsImmed(0) || b.IsImmed(0)) return c;
  const auto shifted = [&](const AnyOperand& value, uint64_t factor) -> AnyOperand {
    const uint32_t bits = Log2(factor);
    // For the factor 8, the low dword of the product is value << 3 and the high dword is value >>
    // 29.
    return high ? t.GenOp(op::v_lshr_b32, value, 32 - bits) : t.GenOp(op::v_lshl_b32, value, bits);
  };
  AnyOperand product;
  // The factor 1 is a power of 2 as well but must be caught here: its high dword would need a
  // shift by 32, which the hardware takes as a shift by 0.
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
  // The high dword is the high half of lo * lo plus the low halves of both mixed products; hi * hi
  // starts at bit 64 and drops out. With b = 8, b.hi32() is 0, so what remains is (a.lo >> 29) +
  // (a.hi << 3) above a.lo << 3.
  AnyOperand high = GenMulAddU32(t, true, a.lo32(), b.lo32(), 0);
  high = GenMulAddU32(t, false, a.hi32(), b.lo32(), high);
  high = GenMulAddU32(t, false, a.lo32(), b.hi32(), high);
  const AnyOperand low = GenMulAddU32(t, false, a.lo32(), b.lo32(), 0);
  if (c.IsImmed(0)) return t.GenOp(dst, op::merge, low, high);
  // The low sum must come first, as its carry goes into the high one.
  SCInst* lowSum = t.GenOp(op::v_add_i32, low, c.lo32());
  SCInst* highSum = t.GenOp(op::v_addc_u32, high, c.hi32(), t.CarryOut(lowSum));
  return t.GenOp(dst, op::merge, lowSum, highSum);
}

// Products with simple constants need no multiplication. Null for all others.
SCInst* GenMulHi64ByConstant(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, uint64_t factor,
                             bool isSigned) {
  // The results for 0 and 1 are plain: nothing reaches bit 64 except, for a signed a times 1,
  // copies of its sign.
  if (factor == 0) return t.GenOp(dst, op::v_mov_b64, uint64_t{0});
  if (factor == 1)
    return isSigned ? t.GenOp(dst, op::v_ashr_i64, a, 63) : t.GenOp(dst, op::v_mov_b64, uint64_t{0});
  // A logical shift is right for unsigned values only, since a signed a would need its sign in the
  // upper bits. For the factor 16 the result is a >> 60.
  if (isSigned || !IsPowerOf2(factor)) return nullptr;
  return t.GenOp(dst, op::v_lshr_b64, a, 64 - Log2(factor));
}

// What a negative `a` takes off the high dword of its unsigned product with b.
AnyOperand GenSignCorrection(BrigTranslator& t, const AnyOperand& a, const AnyOperand& b, bool isSigned) {
  if (!isSigned) return 0;
  // Read as unsigned, a negative a is too large by 2^32, which makes the high dword of the product
  // too large by b. For a = -1 and b = 5 the unsigned high dword is 4, and 4 - 5 = -1 is the high
  // dword of -5. The mask makes the correction zero where a isn't negative.
  SCInst* sign = t.GenOp(op::v_ashr_i32, a, 31);
  return t.GenOp(op::v_sub_i32, 0, t.GenOp(op::v_and_b32, b, sign));
}

// Bits 64 to 127 of the product.
SCInst* GenMulHi64(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& x, const AnyOperand& y,
                   bool isSigned) {
  // A constant factor is moved to b, so that only b has to be checked for simple constants.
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
  // Gathers bits 32 to 63. The sums themselves are not part of the result, but each of the two
  // additions can carry into bit 64, and the carries go to cross1 and cross2.
  SCInst* low = t.GenOp(op::v_add_i32, t.GenOp(op::v_mul_lo_u32, a.hi32(), b.lo32()), lowest);
  AnyOperand carry = t.CarryOut(low);
  AnyOperand correction = GenSignCorrection(t, a.hi32(), b.lo32(), isSigned);
  // The high half of a mixed product, signed by the correction. For -1 * -1 it is 0xFFFFFFFE + 1 +
  // 0 = 0xFFFFFFFF here, and 0xFFFFFFFE + 1 + 1 = 0 in cross2, whose addition did carry.
  SCInst* cross1 = t.GenOp(op::v_addc_u32, t.GenOp(op::v_mul_hi_u32, a.hi32(), b.lo32()), correction, carry);
  carry = t.CarryOut(t.GenOp(op::v_add_i32, t.GenOp(op::v_mul_lo_u32, a.lo32(), b.hi32()), low));
  correction = GenSignCorrection(t, b.hi32(), a.lo32(), isSigned);
  SCInst* cross2 = t.GenOp(op::v_addc_u32, t.GenOp(op::v_mul_hi_u32, a.lo32(), b.hi32()), correction, carry);

  // cross1 and cross2 are dwords added to a 64-bit product, so signed ones must be extended by
  // their sign. For -1 * -1, part is 1 + 0xFFFFFFFF = 0 with a carry, and partHigh is 0 +
  // 0xFFFFFFFF + 1 = 0; adding cross2 = 0 leaves 0, the upper half of 1.
  AnyOperand extension = signOf(cross1);
  SCInst* part = t.GenOp(op::v_add_i32, t.GenOp(op::v_mul_lo_u32, a.hi32(), b.hi32()), cross1);
  SCInst* highest = t.GenOp(isSigned ? op::v_mul_hi_i32 : op::v_mul_hi_u32, a.hi32(), b.hi32());
  SCInst* partHigh = t.GenOp(op::v_addc_u32, highest, extension, t.CarryOut(part));
  SCInst* resultLow = t.GenOp(op::v_add_i32, part, cross2);
  extension = signOf(cross2);
  SCInst* resultHigh = t.GenOp(op::v_addc_u32, partHigh, extension, t.CarryOut(resultLow));
  return t.GenOp(dst, op::merge, resultLow, resultHigh);
}

// ---- operations that integers and floats have ----

SCInst* GenMul(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
               uint32_t type) {
  if (IsLong(type)) return GenMulAdd64(t, dst, a, b, uint64_t{0});
  return t.GenOp(dst, kMul.For(type), a, b);
}

SCInst* GenDiv(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
               uint32_t type) {
  return type == BRIG_TYPE_F32 ? GenDivF32(t, dst, a, b) : t.GenOp(dst, kDiv.For(type), a, b);
}

SCInst* GenMax(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
               uint32_t type) {
  if (isFloatType(type)) return GenFloatMaxOrMin(t, dst, kMax.For(type), a, b);
  // Selects b where a < b, and a otherwise.
  if (IsLong(type)) return t.GenCndMask(dst, GenBoolCmp(t, BTemp(), a, b, type, BRIG_COMPARE_LT), a, b);
  return t.GenOp(dst, kMax.For(type), a, b);
}

SCInst* GenMin(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
               uint32_t type) {
  if (isFloatType(type)) return GenFloatMaxOrMin(t, dst, kMin.For(type), a, b);
  if (IsLong(type)) return t.GenCndMask(dst, GenBoolCmp(t, BTemp(), a, b, type, BRIG_COMPARE_GT), a, b);
  return t.GenOp(dst, kMin.For(type), a, b);
}

SCInst* GenNeg(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src, uint32_t type) {
  if (isFloatType(type)) return t.GenMov(dst, -src);
  // Null makes Arithmetic report the negation of an unsigned type as unsupported.
  if (!isSignedType(type)) return nullptr;
  // Constants are folded. The S32 value 5 becomes 0xFFFFFFFB, and the smallest value of a type
  // stays as it is.
  if (src.IsImmed()) return t.GenMov(dst, ValueOfType(0 - src.immed(), type));
  return t.GenOpWithCarry(dst, kSub.low, kSub.high, GetTypeZeroValue(type), src);
}

SCInst* GenAbs(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& src, uint32_t type) {
  if (isFloatType(type)) return GenFloatAbs(t, dst, src);
  if (!isSignedType(type)) return nullptr;
  // As raw bits, a negative constant is larger than the type's maximum: -5 in S32 is 0xFFFFFFFB,
  // above 0x7FFFFFFF.
  if (src.IsImmed())
    return src.immed() > GetTypeMaxValue(type).immed() ? GenNeg(t, dst, src, type) : t.GenMov(dst, src);
  if (!IsLong(type)) return t.GenOp(dst, op::v_max_i32, src, t.GenOp(op::v_sub_i32, 0, src));
  // The sign is 0 or -1, and (src + sign) ^ sign is the absolute value. For -5 the sum is -6, and
  // flipping all its bits gives 5; with a sign of 0 both steps change nothing.
  SCInst* sign = t.GenOp(op::v_ashr_i64, src, 63);
  SCInst* sum = t.GenOpWithCarry(VTemp(8), kAdd.low, kAdd.high, src, sign);
  return t.GenOpHalves(dst, op::v_xor_b32, sign, sum);
}

// ---- those that only integers have ----

SCInst* GenMulhi(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                 uint32_t type) {
  if (IsLong(type)) return GenMulHi64(t, dst, a, b, isSignedType(type));
  return t.GenOp(dst, isSignedType(type) ? op::v_mul_hi_i32 : op::v_mul_hi_u32, a, b);
}

// Products of the low 24 bits. Null for other opcodes.
SCInst* GenMul24(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const ArithmeticSources& src,
                 bool isSigned) {
  const auto& [a, b, c] = src;
  const SCOpcode high = isSigned ? op::v_mul_hi_i32_i24 : op::v_mul_hi_u32_u24;
  switch (opcode) {
    case BRIG_OPCODE_MUL24:
      return t.GenOp(dst, isSigned ? op::v_mul_i32_i24 : op::v_mul_u32_u24, a, b);
    case BRIG_OPCODE_MUL24HI:
      return t.GenOp(dst, high, a, b);
    case BRIG_OPCODE_MAD24:
      return t.GenOp(dst, isSigned ? op::v_mad_i32_i24 : op::v_mad_u32_u24, a, b, c);
    case BRIG_OPCODE_MAD24HI:
      // No single instruction adds to the high part of a 24-bit product, so this takes two.
      return t.GenOp(dst, op::v_add_i32, t.GenOp(high, a, b), c);
    default:
      return nullptr;
  }
}

SCInst* GenIntegerArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst,
                             const ArithmeticSources& src, uint32_t type) {
  const auto& [a, b, c] = src;
  switch (opcode) {
    case BRIG_OPCODE_CARRY:
      return GenCarryOrBorrow(t, dst, kAdd, a, b, type);
    case BRIG_OPCODE_BORROW:
      return GenCarryOrBorrow(t, dst, kSub, a, b, type);
    case BRIG_OPCODE_MULHI:
      return GenMulhi(t, dst, a, b, type);
    case BRIG_OPCODE_MAD:
      if (IsLong(type)) return GenMulAdd64(t, dst, a, b, c);
      return t.GenOp(dst, op::v_add_i32, t.GenOp(kMul.For(type), a, b), c);
    case BRIG_OPCODE_REM:
      return t.GenOp(dst, kRem.For(type), a, b);
    default:
      // The 24-bit operations exist for 32-bit types only; with a 64-bit type these opcodes end up
      // as unsupported.
      return IsLong(type) ? nullptr : GenMul24(t, opcode, dst, src, isSignedType(type));
  }
}

}  // namespace

// ---- limits and sums ----

AnyOperand GetTypeMaxValue(uint32_t type) {
  // Shifts all ones down to the bits of the type, less one for a sign: by 32 for U32, giving
  // 0xFFFFFFFF, and by 33 for S32, giving 0x7FFFFFFF.
  return ValueOfType(~uint64_t{0} >> (64 - BrigTranslator::GetTypeBits(type) + isSignedType(type)), type);
}

AnyOperand GetTypeMinValue(uint32_t type) {
  // In two's complement the smallest value is the complement of the largest: ~0x7FFFFFFF, cut to
  // 32 bits, is 0x80000000.
  return ValueOfType(isSignedType(type) ? ~GetTypeMaxValue(type).immed() : 0, type);
}

AnyOperand GetTypeZeroValue(uint32_t type) { return ValueOfType(0, type); }

SCInst* GenAddOrSub(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                    uint32_t type, bool subtract, bool saturate) {
  // Floats subtract by adding the negated b, and `saturate` has no effect on them.
  if (isFloatType(type))
    return t.GenOp(dst, type == BRIG_TYPE_F64 ? op::v_add_f64 : op::v_add_f32, a, subtract ? -b : b);
  const SumOpcodes opcodes = subtract ? kSub : kAdd;
  if (!saturate) return t.GenOpWithCarry(dst, opcodes.low, opcodes.high, a, b);

  const bool isLong = IsLong(type);
  SCInst* low;
  SCInst* high = GenHighestSum(t, opcodes, a, b, isLong, &low);
  const bool isSigned = BrigTranslator::IsSignedType(type);
  const AnyOperand overflow = isSigned ? AnyOperand() : t.CarryOut(high);
  SCInst* result = isLong ? t.GenOp(VTemp(8), op::merge, low, high) : low;
  // An unsigned overflow is a carry or borrow out of the top. A sum then sticks to the maximum and
  // a difference to 0, so 5 - 7 in U32 gives 0.
  if (!isSigned)
    return t.GenCndMask(dst, overflow, result, subtract ? GetTypeMinValue(type) : GetTypeMaxValue(type));
  const Overflow signedOverflow =
      GenOverflow(t, high, isLong ? a.hi32() : a, isLong ? b.hi32() : b, subtract);
  // The limit is chosen in every lane, but the last select uses it only where the overflow
  // happens. In S32, 0x80000000 - 1 wraps to 0x7FFFFFFF; b pulls down, so the lane gets the
  // minimum.
  SCInst* limit = t.GenCndMask(VTemp(isLong ? 8 : 4), signedOverflow.isNegative, GetTypeMaxValue(type),
                               GetTypeMinValue(type));
  return t.GenCndMask(dst, signedOverflow.happens, result, limit);
}

// ---- handlers ----

SCInst* GenArithmetic(BrigTranslator& t, uint32_t opcode, const AnyOperand& dst, const ArithmeticSources& src,
                      uint32_t type) {
  // This has to precede the lookups by type, which would treat F16 as F32.
  if (type == BRIG_TYPE_F16) return GenArithmeticF16(t, opcode, dst, src);
  // Of the integers only the 32-bit and 64-bit types pass. Without this check, narrower ones would
  // silently get 32-bit opcodes.
  if (!isFloatType(type) && !IsLong(type) && type != BRIG_TYPE_U32 && type != BRIG_TYPE_S32) return nullptr;
  switch (opcode) {
    case BRIG_OPCODE_ADD:
    case BRIG_OPCODE_SUB:
      return GenAddOrSub(t, dst, src[0], src[1], type, opcode == BRIG_OPCODE_SUB, false);
    case BRIG_OPCODE_MUL:
      return GenMul(t, dst, src[0], src[1], type);
    case BRIG_OPCODE_DIV:
      return GenDiv(t, dst, src[0], src[1], type);
    case BRIG_OPCODE_MAX:
      return GenMax(t, dst, src[0], src[1], type);
    case BRIG_OPCODE_MIN:
      return GenMin(t, dst, src[0], src[1], type);
    case BRIG_OPCODE_ABS:
      return GenAbs(t, dst, src[0], type);
    case BRIG_OPCODE_NEG:
      return GenNeg(t, dst, src[0], type);
    default:
      // Opcodes not handled above go to the generator for floats or the one for integers, which
      // may return null in turn.
      return (isFloatType(type) ? GenFloatArithmetic : GenIntegerArithmetic)(t, opcode, dst, src, type);
  }
}

void Arithmetic(BrigTranslator& t, Inst inst) {
  const ArithmeticSources sources = {t.GenBrigOperand(inst, 1), t.GenBrigOperand(inst, 2),
                                     t.GenBrigOperand(inst, 3)};
  const InstMod mod = inst;
  // The scope lasts until the function ends, so the instructions generated below fall under this
  // rounding. Instructions without a modifier use BRIG_ROUND_NONE.
  const BrigRoundScope rounding(t, mod ? mod.modifier().round() : BRIG_ROUND_NONE);
  if (!GenArithmetic(t, inst.opcode(), t.GenBrigOperand(inst, 0), sources, inst.type()))
    t.UnsupportedType(inst);
}

namespace {

// All rows lead to the same handler, which tells the opcodes apart itself. A new opcode needs a
// row here as well as a case in one of the generators.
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

}  // namespace sc
