// What the operations compute.
#include <algorithm>
#include <cmath>

#include "interp.h"

namespace ilc {
namespace {

float F(uint32_t bits) { return NumberRep{bits}.AsFloat(); }
uint32_t B(float number) { return NumberRep::OfFloat(number).bits; }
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
    OP(IrMaxFloat, B(std::fmax(F(a), F(b)))),
    OP(IrMinFloat, B(std::fmin(F(a), F(b)))),
    OP(IrMaxDx10, B(std::fmax(F(a), F(b)))),
    OP(IrMinDx10, B(std::fmin(F(a), F(b)))),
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
    OP(IrRecipFF, F(a) == 0 ? 0 : B(1 / F(a))),
    OP(IrRecipClamp, F(a) == 0 ? B(std::copysign(3.402823466e+38f, F(a))) : B(1 / F(a))),
    OP(IrRecipSqrtIEEE, B(1 / std::sqrt(F(a)))),
    OP(IrRecipSqrtFF, F(a) == 0 ? 0 : B(1 / std::sqrt(F(a)))),
    OP(IrRecipSqrtClamp, F(a) == 0 ? B(std::copysign(3.402823466e+38f, F(a))) : B(1 / std::sqrt(F(a)))),
    OP(IrSqrt, B(std::sqrt(F(a)))),
    OP(IrSqrtIEEE, B(std::sqrt(F(a)))),
    OP(IrDiv, B(F(a) / F(b))),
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
};
#undef OP

struct AtomicRow {
  Op ops[3];  // of UAVs, of group memory without and with the old value
  AtomicOp compute;
};
#define OP(uav, lds, ldsRead, ...)                                                      \
  {                                                                                     \
    {uav, lds, ldsRead}, [](uint32_t a, uint32_t b) -> uint32_t { return __VA_ARGS__; } \
  }
constexpr AtomicRow kAtomics[] = {
    OP(IrUavAdd, IrLDSAdd, IrLDSReadAdd, a + b),
    OP(IrUavSub, IrLDSSub, IrLDSReadSub, a - b),
    OP(IrUavRsub, IrLDSRSub, IrLDSReadRSub, b - a),
    OP(IrUavMin, IrLDSMin, IrLDSReadMin, U(std::min(S(a), S(b)))),
    OP(IrUavMax, IrLDSMax, IrLDSReadMax, U(std::max(S(a), S(b)))),
    OP(IrUavUmin, IrLDSUMin, IrLDSReadUMin, std::min(a, b)),
    OP(IrUavUmax, IrLDSUMax, IrLDSReadUMax, std::max(a, b)),
    OP(IrUavAnd, IrLDSAnd, IrLDSReadAnd, a& b),
    OP(IrUavOr, IrLDSOr, IrLDSReadOr, a | b),
    OP(IrUavXor, IrLDSXor, IrLDSReadXor, a ^ b),
    OP(IrUavIncUint, IrLDSInc, IrLDSReadInc, a >= b ? 0 : a + 1),
    OP(IrUavDecUint, IrLDSDec, IrLDSReadDec, a == 0 || a > b ? b : a - 1),
    OP(IrUavReadXchg, IrNone, IrLDSReadXchg, (void(a), b)),
    OP(IrUavReadNop, IrNone, IrNone, (void(b), a)),
};
#undef OP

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

AtomicOp FindAtomicOp(Op op) {
  for (const AtomicRow& row : kAtomics)
    if (op != IrNone && (row.ops[0] == op || row.ops[1] == op || row.ops[2] == op)) return row.compute;
  return nullptr;
}

}  // namespace ilc
