// What the operations compute.
#include <algorithm>
#include <cmath>

#include "../wave/half.h"
#include "interp.h"

namespace ilc {
namespace {

float F(uint32_t bits) { return NumberRep{bits}.AsFloat(); }
uint32_t B(float number) { return NumberRep::OfFloat(number).bits; }
// The chips order zeros, too: that with a sign is less.
float Larger(float a, float b) { return a != b ? std::fmax(a, b) : std::signbit(a) ? b : a; }
int32_t S(uint32_t bits) { return static_cast<int32_t>(bits); }
uint32_t U(int64_t number) { return static_cast<uint32_t>(number); }
double D(uint64_t bits) {
  double number;
  std::memcpy(&number, &bits, sizeof number);
  return number;
}
uint64_t W(double number) {
  uint64_t bits;
  std::memcpy(&bits, &number, sizeof bits);
  return bits;
}
uint32_t Truth(bool holds) { return holds ? ~0u : 0; }
// A result of one channel stands in both of the pair.
uint64_t Both(uint32_t bits) { return uint64_t{bits} << 32 | bits; }
uint32_t One(bool holds) { return holds ? 0x3F800000 : 0; }
float Legacy(float a, float b) { return a == 0 || b == 0 ? 0.0f : a * b; }
int32_t S24(uint32_t bits) { return S(bits << 8) >> 8; }
uint32_t ToInt(float x) {
  return x != x                ? 0
         : x >= 2147483648.0f  ? 0x7FFFFFFF
         : x <= -2147483648.0f ? 0x80000000
                               : U(static_cast<int32_t>(x));
}
uint32_t ToUint(float x) { return !(x > 0) ? 0 : x >= 4294967296.0f ? ~0u : static_cast<uint32_t>(x); }

// ---- bytes ----

template <class Combine>
uint32_t Bytewise(uint32_t a, uint32_t b, Combine&& combine) {
  uint32_t result = 0;
  for (int shift = 0; shift < 32; shift += 8)
    result |= (combine(a >> shift & 255, b >> shift & 255, shift) & 255) << shift;
  return result;
}
uint32_t Distance(uint32_t a, uint32_t b) { return a > b ? a - b : b - a; }
uint32_t SumOfDistances(uint32_t a, uint32_t b, bool skipsZeros = false) {
  uint32_t sum = 0;
  for (int shift = 0; shift < 32; shift += 8)
    if (!skipsZeros || (b >> shift & 255)) sum += Distance(a >> shift & 255, b >> shift & 255);
  return sum;
}
// The sums for four places of four bytes, one byte apart, each of 16 bits.
uint64_t ManyDistances(uint64_t a, uint32_t b, uint64_t c, bool skipsZeros) {
  uint64_t sums = 0;
  for (int i = 0; i < 4; ++i) {
    const uint64_t sum =
        SumOfDistances(static_cast<uint32_t>(a >> 8 * i), b, skipsZeros) + (c >> 16 * i & 0xFFFF);
    sums |= (sum & 0xFFFF) << 16 * i;
  }
  return sums;
}
uint32_t ToByte(float x) {
  return static_cast<uint32_t>(std::nearbyint(std::fmin(255.0f, std::fmax(0.0f, x))));
}
uint32_t WithByte(uint32_t old, uint32_t index, uint32_t byte) {
  const uint32_t shift = 8 * (index & 3);
  return (old & ~(255u << shift)) | byte << shift;
}
uint32_t Packed(int64_t low, int64_t high) { return (U(low) & 0xFFFF) | U(high) << 16; }
template <class T>
T Median(T a, T b, T c) {
  return std::max(std::min(a, b), std::min(std::max(a, b), c));
}

// ---- parts of floats ----

// One bit for each sort of number, as the mask of a class test has it.
uint32_t ClassOf(uint64_t bits, int width, int fractionBits) {
  const bool negative = bits >> (width - 1) & 1;
  const uint64_t fraction = bits & ((uint64_t{1} << fractionBits) - 1);
  const uint64_t highest = (uint64_t{1} << (width - 1 - fractionBits)) - 1,
                 exponent = bits >> fractionBits & highest;
  if (exponent == highest && fraction) return fraction >> (fractionBits - 1) ? 2 : 1;
  const int from0 = exponent == highest ? 3 : exponent ? 2 : fraction ? 1 : 0;
  return negative ? 1u << (5 - from0) : 1u << (6 + from0);
}
template <class T>
int Exponent(T x) {
  int exponent = 0;
  if (std::isfinite(x)) std::frexp(x, &exponent);
  return exponent;
}
template <class T>
T Mantissa(T x) {
  int exponent;
  return std::isfinite(x) ? std::frexp(x, &exponent) : x;
}

// ---- cube maps ----

struct CubeFace {
  float id, s, t, major;
};
CubeFace FaceOf(float x, float y, float z) {
  const float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
  if (az >= ax && az >= ay) return z < 0 ? CubeFace{5, -x, -y, 2 * z} : CubeFace{4, x, -y, 2 * z};
  if (ay >= ax) return y < 0 ? CubeFace{3, x, -z, 2 * y} : CubeFace{2, x, z, 2 * y};
  return x < 0 ? CubeFace{1, z, -y, 2 * x} : CubeFace{0, -z, -y, 2 * x};
}

// ---- halves ----

double H(uint32_t bits) { return wave::toDouble({static_cast<uint16_t>(bits)}); }
uint32_t N(double number, wave::Rounding rounding = wave::Rounding::NearestEven) {
  return wave::toHalf(number, rounding, true).bits;
}
int16_t S16(uint32_t bits) { return static_cast<int16_t>(bits); }
uint32_t U16(int64_t number) { return U(number) & 0xFFFF; }

struct ChannelRow {
  Op op;
  ChannelOp compute;
};
#define OP(name, ...)                                          \
  {                                                            \
    name, [](uint32_t a, uint32_t b, uint32_t c) -> uint32_t { \
      (void)a, (void)b, (void)c;                               \
      return __VA_ARGS__;                                      \
    }                                                          \
  }
constexpr ChannelRow kChannelOps[] = {
    OP(IrMovFloat, a),
    OP(IrMov, a),
    OP(IrSetCFIndex, a),
    OP(IrAddFloat, B(F(a) + F(b))),
    OP(IrAdd, B(F(a) + F(b))),
    OP(IrSub, B(F(a) - F(b))),
    OP(IrMulFloat, B(Legacy(F(a), F(b)))),
    OP(IrMul, B(F(a) * F(b))),
    OP(IrMulIEEE, B(F(a) * F(b))),
    OP(IrMulAddFloat, B(Legacy(F(a), F(b)) + F(c))),
    OP(IrMulAddIEEE, B(F(a) * F(b) + F(c))),
    OP(IrFMA, B(std::fma(F(a), F(b), F(c)))),
    OP(IrMaxFloat, B(Larger(F(a), F(b)))),
    OP(IrMinFloat, B(-Larger(-F(a), -F(b)))),
    OP(IrMaxDx10, B(Larger(F(a), F(b)))),
    OP(IrMinDx10, B(-Larger(-F(a), -F(b)))),
    OP(IrFloorFloat, B(std::floor(F(a)))),
    OP(IrFloor, B(std::floor(F(a)))),
    OP(IrFractFloat, B(F(a) - std::floor(F(a)))),
    OP(IrFract, B(F(a) - std::floor(F(a)))),
    OP(IrTruncFloat, B(std::trunc(F(a)))),
    OP(IrCeil, B(std::ceil(F(a)))),
    OP(IrRoundNearestEven, B(std::nearbyint(F(a)))),
    OP(IrExp, B(std::exp2(F(a)))),
    OP(IrLogIEEE, B(std::log2(F(a)))),
    OP(IrLogClamp, F(a) == 0 ? B(-3.402823466e+38f) : B(std::log2(F(a)))),
    OP(IrRecipIEEE, B(1 / F(a))),
    OP(IrRecipFF, F(a) == 0 ? a : B(1 / F(a))),
    OP(IrRecipClamp, F(a) == 0 ? B(std::copysign(3.402823466e+38f, F(a))) : B(1 / F(a))),
    OP(IrRecipSqrtIEEE, B(1 / std::sqrt(F(a)))),
    OP(IrRecipSqrtFF, F(a) == 0 ? a : B(1 / std::sqrt(F(a)))),
    OP(IrRecipSqrtClamp, F(a) == 0 ? B(std::copysign(3.402823466e+38f, F(a))) : B(1 / std::sqrt(F(a)))),
    OP(IrSqrt, B(std::sqrt(F(a)))),
    OP(IrSqrtIEEE, B(std::sqrt(F(a)))),
    OP(IrDiv, B(F(a) * (1 / F(b)))),
    OP(IrDivIEEE, B(F(a) / F(b))),
    // The angle counts turns.
    OP(IrSin, B(static_cast<float>(std::sin(6.283185307179586 * F(a))))),
    OP(IrCos, B(static_cast<float>(std::cos(6.283185307179586 * F(a))))),

    OP(IrSetEFloat, One(F(a) == F(b))),
    OP(IrSetGTFloat, One(F(a) > F(b))),
    OP(IrSetGEFloat, One(F(a) >= F(b))),
    OP(IrSetNEFloat, One(!(F(a) == F(b)))),
    OP(IrSetE_Dx10, Truth(F(a) == F(b))),
    OP(IrSetGTDx10, Truth(F(a) > F(b))),
    OP(IrSetGE_Dx10, Truth(F(a) >= F(b))),
    OP(IrSetNE_Dx10, Truth(!(F(a) == F(b)))),
    OP(IrSetEInt, Truth(a == b)),
    OP(IrSetNEInt, Truth(a != b)),
    OP(IrSetGTInt, Truth(S(a) > S(b))),
    OP(IrSetGEInt, Truth(S(a) >= S(b))),
    OP(IrSetGTUint, Truth(a > b)),
    OP(IrSetGEUint, Truth(a >= b)),
    OP(IrCndEFloat, F(a) == 0 ? b : c),
    OP(IrCndGTFloat, F(a) > 0 ? b : c),
    OP(IrCndGEFloat, F(a) >= 0 ? b : c),
    OP(IrCnd05, F(a) > 0.5f ? b : c),
    OP(IrCndEInt, a == 0 ? b : c),
    OP(IrCndGTInt, S(a) > 0 ? b : c),
    OP(IrCndGEInt, S(a) >= 0 ? b : c),

    OP(IrF2Int, ToInt(F(a))),
    OP(IrF2IntFloor, ToInt(std::floor(F(a)))),
    OP(IrF2IntRpi, ToInt(std::floor(F(a) + 0.5f))),
    OP(IrF2UInt, ToUint(F(a))),
    OP(IrInt2F, B(static_cast<float>(S(a)))),
    OP(IrUInt2F, B(static_cast<float>(a))),
    OP(IrUnpack0, B(static_cast<float>(a & 255))),
    OP(IrUnpack1, B(static_cast<float>(a >> 8 & 255))),
    OP(IrUnpack2, B(static_cast<float>(a >> 16 & 255))),
    OP(IrUnpack3, B(static_cast<float>(a >> 24))),

    OP(IrAndInt, a& b),
    OP(IrOrInt, a | b),
    OP(IrXorInt, a ^ b),
    OP(IrNotInt, ~a),
    OP(IrAddInt, a + b),
    OP(IrSubInt, a - b),
    OP(IrMaxInt, U(std::max(S(a), S(b)))),
    OP(IrMinInt, U(std::min(S(a), S(b)))),
    OP(IrMaxUInt, std::max(a, b)),
    OP(IrMinUInt, std::min(a, b)),
    OP(IrMulLowInt, a* b),
    OP(IrMulLowUInt, a* b),
    OP(IrMulHiInt, U((int64_t{S(a)} * S(b)) >> 32)),
    OP(IrMulHiUInt, static_cast<uint32_t>((uint64_t{a} * b) >> 32)),
    OP(IrMadUInt, a* b + c),
    OP(IrMulUint24, (a & 0xFFFFFF) * (b & 0xFFFFFF)),
    OP(IrMulAddUint24, (a & 0xFFFFFF) * (b & 0xFFFFFF) + c),
    OP(IrMulInt24, U(int64_t{S24(a)} * S24(b))),
    OP(IrMulAddInt24, U(int64_t{S24(a)} * S24(b)) + c),
    OP(IrMulIntHi24, U((int64_t{S24(a)} * S24(b)) >> 32)),
    OP(IrMulUintHi24, static_cast<uint32_t>((uint64_t{a & 0xFFFFFF} * (b & 0xFFFFFF)) >> 32)),
    OP(IrDivUInt, b ? a / b : ~0u),
    OP(IrModUInt, b ? a % b : ~0u),
    OP(IrDivU32, b ? a / b : ~0u),
    OP(IrModU32, b ? a % b : ~0u),
    OP(IrUDivPreVn, b ? a / b : ~0u),
    OP(IrUModPreVn, b ? a % b : ~0u),
    OP(IrLshlInt, a << (b & 31)),
    OP(IrLshrInt, a >> (b & 31)),
    OP(IrShrUInt, a >> (b & 31)),
    OP(IrAshrInt, U(S(a) >> (b & 31))),
    OP(IrCarryInt, uint64_t{a} + b > ~0u),
    OP(IrBorrowInt, b > a),
    OP(IrCountbitsInt, U(__builtin_popcount(a))),
    OP(IrFirstbitLowInt, a ? U(__builtin_ctz(a)) : ~0u),
    OP(IrFirstbitHighUint, a ? U(__builtin_clz(a)) : ~0u),
    OP(IrFirstbitHighInt, a == 0 || a == ~0u ? ~0u : U(__builtin_clz(S(a) < 0 ? ~a : a))),
    OP(IrBitReverseUint,
       [a] {
         uint32_t r = 0;
         for (int i = 0; i < 32; ++i) r |= (a >> i & 1) << (31 - i);
         return r;
       }()),
    OP(IrBitMaskUint, ((1u << (a & 31)) - 1) << (b & 31)),
    OP(IrBitInsertUint, (a & b) | (~a & c)),
    OP(IrBitExtractUint,
       (c & 31) == 0              ? 0
       : (c & 31) + (b & 31) < 32 ? a << (32 - (c & 31) - (b & 31)) >> (32 - (c & 31))
                                  : a >> (b & 31)),
    OP(IrBitExtractInt, (c & 31) == 0              ? 0
                        : (c & 31) + (b & 31) < 32 ? U(S(a << (32 - (c & 31) - (b & 31))) >> (32 - (c & 31)))
                                                   : U(S(a) >> (b & 31))),
    OP(IrBitAlign, static_cast<uint32_t>((uint64_t{a} << 32 | b) >> (c & 31))),
    OP(IrByteAlign, static_cast<uint32_t>((uint64_t{a} << 32 | b) >> 8 * (c & 3))),

    OP(IrDivClamp, B(Legacy(F(a), F(b) == 0 ? std::copysign(3.402823466e+38f, F(b)) : 1 / F(b)))),
    OP(IrDivFF, B(F(a) * (F(b) == 0 ? F(b) : 1 / F(b)))),
    OP(IrDivI32, b          ? U(int64_t{S(a)} / S(b))
                 : S(a) < 0 ? 0x80000001
                            : 0x7FFFFFFF),
    OP(IrModI32, b          ? U(int64_t{S(a)} % S(b))
                 : S(a) < 0 ? 0x80000001
                            : 0x7FFFFFFF),
    OP(IrRecipUInt, a ? static_cast<uint32_t>(std::min(4294967295.0, 4294967296.0 / a)) : ~0u),
    OP(IrMin3, B(std::fmin(std::fmin(F(a), F(b)), F(c)))),
    OP(IrMax3, B(std::fmax(std::fmax(F(a), F(b)), F(c)))),
    OP(IrMed3, B(Median(F(a), F(b), F(c)))),
    OP(IrMin3Int, U(std::min({S(a), S(b), S(c)}))),
    OP(IrMax3Int, U(std::max({S(a), S(b), S(c)}))),
    OP(IrMed3Int, U(Median(S(a), S(b), S(c)))),
    OP(IrMin3UInt, std::min({a, b, c})),
    OP(IrMax3UInt, std::max({a, b, c})),
    OP(IrMed3UInt, Median(a, b, c)),

    OP(IrU4lerp,
       Bytewise(a, b, [c](uint32_t x, uint32_t y, int shift) { return (x + y + (c >> shift & 1)) >> 1; })),
    OP(IrSad, SumOfDistances(a, b) + c),
    OP(IrSadHi, (SumOfDistances(a, b) << 16) + c),
    OP(IrMsad, SumOfDistances(a, b, true) + c),
    OP(IrSadU16, Distance(a & 0xFFFF, b & 0xFFFF) + Distance(a >> 16, b >> 16) + c),
    OP(IrSadU32, Distance(a, b) + c),
    OP(IrF2uByte, WithByte(c, b, ToByte(F(a)))),
    OP(IrPkFlt32U8To32, WithByte(c, b, ToByte(F(a)))),
    OP(IrPkInt16To32, Packed(std::clamp(S(a), -32768, 32767), std::clamp(S(b), -32768, 32767))),
    OP(IrPkUint16To32, Packed(std::min(a, 65535u), std::min(b, 65535u))),
    OP(IrPkSnorm16To32, Packed(std::lrint(32767 * std::clamp(F(a), -1.0f, 1.0f)),
                               std::lrint(32767 * std::clamp(F(b), -1.0f, 1.0f)))),
    OP(IrPkUnorm16To32, Packed(std::lrint(65535 * std::clamp(F(a), 0.0f, 1.0f)),
                               std::lrint(65535 * std::clamp(F(b), 0.0f, 1.0f)))),
    OP(IrPkFlt16To32, Packed(N(F(a), wave::Rounding::Zero), N(F(b), wave::Rounding::Zero))),

    OP(IrClass, Truth(ClassOf(a, 32, 23) & b)),
    OP(IrLDEXP, B(std::ldexp(F(a), S(b)))),
    OP(IrFREXPExp, U(Exponent(F(a)))),
    OP(IrFREXPMant, B(Mantissa(F(a)))),
    OP(IrCubeid, B(FaceOf(F(a), F(b), F(c)).id)),
    OP(IrCubesc, B(FaceOf(F(a), F(b), F(c)).s)),
    OP(IrCubetc, B(FaceOf(F(a), F(b), F(c)).t)),
    OP(IrCubema, B(FaceOf(F(a), F(b), F(c)).major)),

    OP(IrFlt32ToFlt16, N(F(a), wave::Rounding::Zero)),
    OP(IrFlt32ToFlt16Near, N(F(a))),
    OP(IrFlt32ToFlt16NegInf, N(F(a), wave::Rounding::Down)),
    OP(IrFlt32ToFlt16PlusInf, N(F(a), wave::Rounding::Up)),
    OP(IrFlt16ToFlt32, B(static_cast<float>(H(a)))),
    OP(IrMov16, a & 0xFFFF),
    OP(IrAddFlt16, N(H(a) + H(b))),
    OP(IrMulFlt16, N(H(a) * H(b))),
    OP(IrDivFlt16, N(H(a) / H(b))),
    OP(IrMaxFlt16, N(std::fmax(H(a), H(b)))),
    OP(IrMinFlt16, N(std::fmin(H(a), H(b)))),
    OP(IrFmaF16, N(std::fma(H(a), H(b), H(c)))),
    OP(IrMadF16, N(H(N(H(a) * H(b))) + H(c))),
    OP(IrRcpF16, N(1 / H(a))),
    OP(IrRsqF16, N(1 / std::sqrt(H(a)))),
    OP(IrSqrtF16, N(std::sqrt(H(a)))),
    OP(IrExpF16, N(std::exp2(H(a)))),
    OP(IrLogF16, N(std::log2(H(a)))),
    OP(IrSineF16, N(std::sin(6.283185307179586 * H(a)))),
    OP(IrCosF16, N(std::cos(6.283185307179586 * H(a)))),
    OP(IrFractFlt16, N(H(a) - std::floor(H(a)))),
    OP(IrFloorF16, N(std::floor(H(a)))),
    OP(IrRoundNegInf_F16, N(std::floor(H(a)))),
    OP(IrCeilF16, N(std::ceil(H(a)))),
    OP(IrRoundPlusInf_F16, N(std::ceil(H(a)))),
    OP(IrTruncF16, N(std::trunc(H(a)))),
    OP(IrRoundZ_F16, N(std::trunc(H(a)))),
    OP(IrRoundNear_F16, N(std::nearbyint(H(a)))),
    OP(IrLdExpF16, N(std::ldexp(H(a), S16(b)))),
    OP(IrFREXPExpF16, U16(Exponent(H(a)))),
    OP(IrFREXPMantF16, N(Mantissa(H(a)))),
    OP(IrClassF16, Truth(ClassOf(a & 0xFFFF, 16, 10) & b)),
    OP(IrSetE_F16, Truth(H(a) == H(b))),
    OP(IrSetNE_F16, Truth(!(H(a) == H(b)))),
    OP(IrSetGT_F16, Truth(H(a) > H(b))),
    OP(IrSetGE_F16, Truth(H(a) >= H(b))),
    OP(IrFlt16ToInt16, U16(H(a) != H(a) ? 0 : static_cast<int64_t>(std::clamp(H(a), -32768.0, 32767.0)))),
    OP(IrFlt16ToUInt16, U16(H(a) != H(a) ? 0 : static_cast<int64_t>(std::clamp(H(a), 0.0, 65535.0)))),
    OP(IrInt16ToFlt16, N(S16(a))),
    OP(IrUInt16ToFlt16, N(a & 0xFFFF)),
    OP(IrI16shl, U16(a << (b & 15))),
    OP(IrI16shr, U16(S16(a) >> (b & 15))),
    OP(IrU16shr, (a & 0xFFFF) >> (b & 15)),
    OP(IrMaxInt16, U16(std::max(S16(a), S16(b)))),
    OP(IrMinInt16, U16(std::min(S16(a), S16(b)))),
    OP(IrMaxUint16, std::max(a & 0xFFFF, b & 0xFFFF)),
    OP(IrMinUint16, std::min(a & 0xFFFF, b & 0xFFFF)),
    OP(IrAddUint16, U16(int64_t{a} + b)),
    OP(IrSubUint16, U16(int64_t{a} - b)),
    OP(IrMulLowU16, U16(int64_t{S16(a)} * S16(b))),
    OP(IrMadU16, U16(int64_t{S16(a)} * S16(b) + S16(c))),
    OP(IrMadI16, U16(int64_t{S16(a)} * S16(b) + S16(c))),
    OP(IrSetE_I16, Truth(S16(a) == S16(b))),
    OP(IrSetNE_I16, Truth(S16(a) != S16(b))),
    OP(IrSetGT_I16, Truth(S16(a) > S16(b))),
    OP(IrSetGE_I16, Truth(S16(a) >= S16(b))),
    OP(IrSetGT_U16, Truth((a & 0xFFFF) > (b & 0xFFFF))),
    OP(IrSetGE_U16, Truth((a & 0xFFFF) >= (b & 0xFFFF))),
};
#undef OP

struct WideRow {
  Op op;
  WideOp compute;
};
#define OP(name, ...)                                          \
  {                                                            \
    name, [](uint64_t a, uint64_t b, uint64_t c) -> uint64_t { \
      (void)a, (void)b, (void)c;                               \
      return __VA_ARGS__;                                      \
    }                                                          \
  }
constexpr WideRow kWideOps[] = {
    OP(IrMov64, a),
    OP(IrAddFlt64, W(D(a) + D(b))),
    OP(IrMulFlt64, W(D(a) * D(b))),
    OP(IrMuladd64, W(std::fma(D(a), D(b), D(c)))),
    OP(IrFma64, W(std::fma(D(a), D(b), D(c)))),
    OP(IrMaxFlt64, W(std::fmax(D(a), D(b)))),
    OP(IrMinFlt64, W(std::fmin(D(a), D(b)))),
    OP(IrFractFlt64, W(D(a) - std::floor(D(a)))),
    OP(IrSqrt64, W(std::sqrt(D(a)))),
    OP(IrSqrtIEEE64, W(std::sqrt(D(a)))),
    OP(IrRcp64, W(1 / D(a))),
    OP(IrFlt32To64, W(F(static_cast<uint32_t>(a)))),
    OP(IrFlt64To32, Both(B(static_cast<float>(D(a))))),
    OP(IrIntToFlt64, W(S(static_cast<uint32_t>(a)))),
    OP(IrUIntToFlt64, W(static_cast<uint32_t>(a))),
    OP(IrFlt64ToInt,
       Both(D(a) != D(a) ? 0
                         : U(static_cast<int64_t>(std::fmax(-2147483648.0, std::fmin(2147483647.0, D(a))))))),
    OP(IrFlt64ToUInt, Both(!(D(a) > 0) ? 0 : static_cast<uint32_t>(std::fmin(4294967295.0, D(a))))),
    OP(IrSetE64, Both(Truth(D(a) == D(b)))),
    OP(IrSetNE64, Both(Truth(!(D(a) == D(b))))),
    OP(IrSetGT64, Both(Truth(D(a) > D(b)))),
    OP(IrSetGE64, Both(Truth(D(a) >= D(b)))),
    OP(IrI64ShlInt, a << (b & 63)),
    OP(IrU64ShrInt, a >> (b & 63)),
    OP(IrI64ShrInt, static_cast<uint64_t>(static_cast<int64_t>(a) >> (b & 63))),
    OP(IrU64MulInt, a* b),
    OP(IrU64DivInt, b ? a / b : ~uint64_t{0}),
    OP(IrU64ModInt, b ? a % b : ~uint64_t{0}),
    OP(IrI64EqInt, Both(Truth(a == b))),
    OP(IrI64NeInt, Both(Truth(a != b))),
    OP(IrU64LtInt, Both(Truth(a < b))),
    OP(IrU64GeInt, Both(Truth(a >= b))),
    OP(IrI64LtInt, Both(Truth(static_cast<int64_t>(a) < static_cast<int64_t>(b)))),
    OP(IrI64GeInt, Both(Truth(static_cast<int64_t>(a) >= static_cast<int64_t>(b)))),

    OP(IrDiv64, W(D(a) / D(b))),
    OP(IrRcpClamped64, W(D(a) == 0 ? std::copysign(1.7976931348623157e+308, D(a)) : 1 / D(a))),
    OP(IrRsq64, W(1 / std::sqrt(D(a)))),
    OP(IrRsqClamped64, W(D(a) == 0 ? std::copysign(1.7976931348623157e+308, D(a)) : 1 / std::sqrt(D(a)))),
    OP(IrDoubleRoundZ, W(std::trunc(D(a)))),
    OP(IrDoubleRoundPlusInf, W(std::ceil(D(a)))),
    OP(IrDoubleRoundNear, W(std::nearbyint(D(a)))),
    OP(IrDoubleRoundNegInf, W(std::floor(D(a)))),
    OP(IrLDEXP64, W(std::ldexp(D(a), S(static_cast<uint32_t>(b))))),
    OP(IrFREXPExp64, Both(U(Exponent(D(a))))),
    OP(IrFREXPMant64, W(Mantissa(D(a)))),
    OP(IrClass64, Both(Truth(ClassOf(a, 64, 52) & b))),
    OP(IrI64DivInt,
       b ? static_cast<uint64_t>(__int128{static_cast<int64_t>(a)} / static_cast<int64_t>(b)) : ~uint64_t{0}),
    OP(IrI64ModInt,
       b ? static_cast<uint64_t>(__int128{static_cast<int64_t>(a)} % static_cast<int64_t>(b)) : ~uint64_t{0}),
    OP(IrQsad, ManyDistances(a, static_cast<uint32_t>(b), c, false)),
    OP(IrMqsad, ManyDistances(a, static_cast<uint32_t>(b), c, true)),
    OP(IrMadU64U32, uint64_t{static_cast<uint32_t>(a)} * static_cast<uint32_t>(b) + c),
    OP(IrMadI64I32,
       static_cast<uint64_t>(int64_t{S(static_cast<uint32_t>(a))} * S(static_cast<uint32_t>(b))) + c),
    OP(IrU64FirstBitLow, Both(a ? U(__builtin_ctzll(a)) : ~0u)),
    OP(IrU64FirstBitHigh, Both(a ? U(__builtin_clzll(a)) : ~0u)),
    OP(IrI64FirstBitHigh, Both(a == 0 || a == ~uint64_t{0} ? ~0u : U(__builtin_clzll(a >> 63 ? ~a : a)))),
};
#undef OP

// `T` is as wide as what lies there.
#define COMPUTE(type, ...)                                                         \
  [](uint64_t o, uint64_t x, uint64_t y) -> uint64_t {                             \
    using T = type;                                                                \
    const T old = static_cast<T>(o), a = static_cast<T>(x), b = static_cast<T>(y); \
    using S [[maybe_unused]] = std::make_signed_t<T>;                              \
    return (void)old, (void)a, (void)b, static_cast<T>(__VA_ARGS__);               \
  }
#define SHARED(name, returning, gds, gdsReturning, ...)                 \
  {IrLDS##name, 4, false, COMPUTE(uint32_t, __VA_ARGS__)},              \
      {IrLDS##returning, 4, false, COMPUTE(uint32_t, __VA_ARGS__)},     \
      {IrGDS##gds, 4, false, COMPUTE(uint32_t, __VA_ARGS__)},           \
      {IrGDS##gdsReturning, 4, false, COMPUTE(uint32_t, __VA_ARGS__)},  \
      {IrLDS##name##64, 8, false, COMPUTE(uint64_t, __VA_ARGS__)},      \
      {IrLDS##returning##64, 8, false, COMPUTE(uint64_t, __VA_ARGS__)}, \
      {IrGDS##gds##64, 8, false, COMPUTE(uint64_t, __VA_ARGS__)}, {     \
    IrGDS##gdsReturning##64, 8, false, COMPUTE(uint64_t, __VA_ARGS__)   \
  }
#define ATOMIC(name, ...) SHARED(name, Read##name, name, Read##name, __VA_ARGS__)
#define LOAD(name, bytes, isSigned) \
  {IrLDS##name, bytes, isSigned, nullptr}, { IrGDS##name, bytes, isSigned, nullptr }
#define STORE(name, type) \
  {IrLDS##name, sizeof(type), false, COMPUTE(type, a)}, { IrGDS##name, sizeof(type), false, COMPUTE(type, a) }
constexpr SharedAccess kSharedAccesses[] = {
    LOAD(Read, 4, false),
    LOAD(Read64, 8, false),
    LOAD(ReadByte, 1, true),
    LOAD(ReadUByte, 1, false),
    LOAD(ReadShort, 2, true),
    LOAD(ReadUShort, 2, false),
    STORE(Write, uint32_t),
    STORE(Write64, uint64_t),
    STORE(WriteByte, uint8_t),
    STORE(WriteShort, uint16_t),
    ATOMIC(Add, old + a),
    ATOMIC(Sub, old - a),
    ATOMIC(RSub, a - old),
    ATOMIC(Min, std::min(S(old), S(a))),
    ATOMIC(Max, std::max(S(old), S(a))),
    ATOMIC(UMin, std::min(old, a)),
    ATOMIC(UMax, std::max(old, a)),
    ATOMIC(And, old& a),
    ATOMIC(Or, old | a),
    ATOMIC(Xor, old ^ a),
    ATOMIC(Inc, old >= a ? 0 : old + 1),
    ATOMIC(Dec, old == 0 || old > a ? a : old - 1),
    ATOMIC(Mskor, (old & ~a) | b),
    SHARED(Cmp, CmpXchg, CmpStore, CmpXchg, old == a ? b : old),
    {IrLDSReadXchg, 4, false, COMPUTE(uint32_t, a)},
    {IrGDSReadXchg, 4, false, COMPUTE(uint32_t, a)},
    {IrLDSReadXchg64, 8, false, COMPUTE(uint64_t, a)},
    {IrGDSReadXchg64, 8, false, COMPUTE(uint64_t, a)},
    {IrLDSWrapRtnB32, 4, false, COMPUTE(uint32_t, old >= a ? old - a : old + b)},
    {IrGDSWrapRtnB32, 4, false, COMPUTE(uint32_t, old >= a ? old - a : old + b)},
};
#undef COMPUTE
#undef SHARED
#undef ATOMIC
#undef LOAD
#undef STORE

constexpr Op kUavAtomics[][3] = {
    {IrUavAdd, IrLDSAdd, IrLDSAdd64},
    {IrUavSub, IrLDSSub, IrLDSSub64},
    {IrUavRsub, IrLDSRSub, IrLDSRSub64},
    {IrUavMin, IrLDSMin, IrLDSMin64},
    {IrUavMax, IrLDSMax, IrLDSMax64},
    {IrUavUmin, IrLDSUMin, IrLDSUMin64},
    {IrUavUmax, IrLDSUMax, IrLDSUMax64},
    {IrUavAnd, IrLDSAnd, IrLDSAnd64},
    {IrUavOr, IrLDSOr, IrLDSOr64},
    {IrUavXor, IrLDSXor, IrLDSXor64},
    {IrUavIncUint, IrLDSInc, IrLDSInc64},
    {IrUavDecUint, IrLDSDec, IrLDSDec64},
    {IrUavReadXchg, IrLDSReadXchg, IrLDSReadXchg64},
    {IrUavCmpSt, IrLDSCmp, IrLDSCmp64},
    {IrUavReadNop, IrLDSRead, IrLDSRead64},
};

}  // namespace

ChannelOp FindChannelOp(Op op) {
  for (const ChannelRow& row : kChannelOps)
    if (row.op == op) return row.compute;
  return nullptr;
}

WideOp FindWideOp(Op op) {
  for (const WideRow& row : kWideOps)
    if (row.op == op) return row.compute;
  return nullptr;
}

const SharedAccess* FindSharedAccess(Op op) {
  for (const SharedAccess& row : kSharedAccesses)
    if (row.op == op) return &row;
  return nullptr;
}

Op SharedAccessOf(Op uavOp, bool wide) {
  for (const auto& row : kUavAtomics)
    if (row[0] == uavOp) return row[wide ? 2 : 1];
  return IrNone;
}

}  // namespace ilc
