// The operations that numbering understands, with the chip's own arithmetic.
#include "ilc/opt/values/operations.h"

#include <array>
#include <cmath>

#include "ilc/ir/cfg.h"
#include "sc/core/eval/functions.h"

namespace ilc {
namespace {

using sc::eval::FloatUnit;
using sc::eval::Relation;

struct Operation {
  Op op;
  uint8_t floats;  // inputs that are floats; bit 0 is the first
  bool isFloat;    // so is the result
  bool commutes;
  uint32_t (*compute)(const FloatUnit& f, uint32_t a, uint32_t b, uint32_t c);
};

int32_t S(uint32_t x) { return static_cast<int32_t>(x); }
uint32_t U(int64_t x) { return static_cast<uint32_t>(x); }
int64_t S24(uint32_t x) { return sc::eval::SignExtend(x, 24); }
uint64_t U24(uint32_t x) { return x & 0xFFFFFF; }
uint32_t Truth(bool holds) { return holds ? ~0u : 0; }
uint32_t One(bool holds) { return holds ? 0x3F800000 : 0; }
uint32_t Integer(const FloatUnit& f, uint32_t x, sc::RoundMode round, bool isSigned = true) {
  return U(isSigned ? f.ToInteger(x, round, INT32_MIN, INT32_MAX) : f.ToInteger(x, round, 0, UINT32_MAX));
}

// Between four bytes and four others.
uint32_t SumOfDistances(uint32_t a, uint32_t b) {
  uint32_t sum = 0;
  for (int i = 0; i < 32; i += 8) sum += U(std::abs(S(a >> i & 255) - S(b >> i & 255)));
  return sum;
}
// Half the sum of each two bytes, which is rounded up where c says so.
uint32_t Averages(uint32_t a, uint32_t b, uint32_t c) {
  uint32_t result = 0;
  for (int i = 0; i < 32; i += 8) result |= ((a >> i & 255) + (b >> i & 255) + (c >> i & 1)) / 2 << i;
  return result;
}

// The older forms of minimum and maximum choose the first of two zeros, or the second.
constexpr uint32_t kUnsure = 0x7FC00000;
bool AreUnlikeZeros(const FloatUnit& f, uint32_t a, uint32_t b) {
  return f.IsZero(a) && f.IsZero(b) && a != b;
}

// Functions of known numbers are as exact as floats can be: a quotient by the chip's reciprocal of 3 would be
// too small for its floor.
double InverseRoot(double x) { return 1 / std::sqrt(x); }
double SineOfTurns(double turns) {
  turns = std::remainder(turns, 1.0);
  if (std::fabs(turns) > 0.25) turns = std::copysign(0.5, turns) - turns;
  return std::sin(2 * M_PI * turns);
}
double CosineOfTurns(double turns) { return SineOfTurns(std::remainder(turns, 1.0) + 0.25); }
template <double (*function)(double)>
uint32_t Rounded(uint32_t x) {
  return NumberRep::OfFloat(static_cast<float>(function(double{NumberRep{x}.AsFloat()}))).bits;
}

// Some chips have the next smaller number where the difference is rounded to 1.
uint32_t Fraction(const FloatUnit& f, uint32_t x) {
  const auto fraction = static_cast<uint32_t>(f.Fract(x));
  return fraction == f.One() ? kUnsure : fraction;
}

constexpr uint8_t kAll = 7;
constexpr bool kFloat = true, kBits = false, kCommutes = true, kOrdered = false;
#define OP(name, floats, isFloat, commutes, ...)                                         \
  {                                                                                      \
    name, floats, isFloat, commutes,                                                     \
        [](const FloatUnit& f, uint32_t a, uint32_t b, uint32_t c) -> uint32_t {         \
          return (void)f, (void)a, (void)b, (void)c, static_cast<uint32_t>(__VA_ARGS__); \
        }                                                                                \
  }
#define FLOATS(name, commutes, ...) OP(name, kAll, kFloat, commutes, __VA_ARGS__)
#define TEST(name, commutes, ...) OP(name, kAll, kBits, commutes, __VA_ARGS__)
#define BITS(name, commutes, ...) OP(name, 0, kBits, commutes, __VA_ARGS__)
#define UNKNOWN(name) \
  { name, 0, kBits, kOrdered, nullptr }
#define EQ (f.Compare(a, b) == Relation::Equal)
#define GT (f.Compare(a, b) == Relation::Greater)

constexpr Operation kOperations[] = {
    BITS(IrMovFloat, kOrdered, a),
    BITS(IrMov, kOrdered, a),

    FLOATS(IrAddFloat, kCommutes, f.Add(a, b)),
    FLOATS(IrAdd, kCommutes, f.Add(a, b)),
    FLOATS(IrSub, kOrdered, f.Add(a, f.Negate(b))),
    FLOATS(IrMulFloat, kCommutes, f.LegacyMultiply(a, b)),
    FLOATS(IrMulIEEE, kCommutes, f.Multiply(a, b)),
    FLOATS(IrMul, kCommutes, f.Multiply(a, b)),
    FLOATS(IrMulAddFloat, kCommutes, f.Add(f.LegacyMultiply(a, b), c)),
    FLOATS(IrMulAddIEEE, kCommutes, f.Add(f.Multiply(a, b), c)),
    FLOATS(IrFMA, kCommutes, f.Fma(a, b, c)),
    FLOATS(IrMaxFloat, kOrdered, AreUnlikeZeros(f, a, b) ? kUnsure : f.Max(a, b)),
    FLOATS(IrMinFloat, kOrdered, AreUnlikeZeros(f, a, b) ? kUnsure : f.Min(a, b)),
    FLOATS(IrMaxDx10, kCommutes, f.Max(a, b)),
    FLOATS(IrMinDx10, kCommutes, f.Min(a, b)),
    FLOATS(IrFloorFloat, kOrdered, f.RoundToIntegral(a, sc::SCROUND_DOWN)),
    FLOATS(IrFloor, kOrdered, f.RoundToIntegral(a, sc::SCROUND_DOWN)),
    FLOATS(IrCeil, kOrdered, f.RoundToIntegral(a, sc::SCROUND_UP)),
    FLOATS(IrTruncFloat, kOrdered, f.RoundToIntegral(a, sc::SCROUND_ZERO)),
    FLOATS(IrRoundNearestEven, kOrdered, f.RoundToIntegral(a, sc::SCROUND_NEAREST)),
    FLOATS(IrFractFloat, kOrdered, Fraction(f, a)),
    FLOATS(IrFract, kOrdered, Fraction(f, a)),

    FLOATS(IrRecipIEEE, kOrdered, f.Divide(f.One(), a)),
    FLOATS(IrRecipClamp, kOrdered, Clamped(f, f.Divide(f.One(), a))),
    FLOATS(IrRecipFF, kOrdered, Legacy(f, f.Divide(f.One(), a))),
    FLOATS(IrRecipSqrtIEEE, kOrdered, Rounded<InverseRoot>(a)),
    FLOATS(IrRecipSqrtClamp, kOrdered, Clamped(f, Rounded<InverseRoot>(a))),
    FLOATS(IrRecipSqrtFF, kOrdered, Legacy(f, Rounded<InverseRoot>(a))),
    FLOATS(IrSqrt, kOrdered, f.SquareRoot(a)),
    FLOATS(IrDiv, kOrdered, f.Multiply(a, f.Divide(f.One(), b))),
    FLOATS(IrDivClamp, kOrdered, f.LegacyMultiply(a, Clamped(f, f.Divide(f.One(), b)))),
    FLOATS(IrDivFF, kOrdered, f.Multiply(a, Legacy(f, f.Divide(f.One(), b)))),
    FLOATS(IrExp, kOrdered, Rounded<std::exp2>(a)),
    FLOATS(IrLogIEEE, kOrdered, Rounded<std::log2>(a)),
    FLOATS(IrLogClamp, kOrdered, f.IsInfinite(a) ? kUnsure : Clamped(f, Rounded<std::log2>(a))),
    FLOATS(IrSin, kOrdered, Rounded<SineOfTurns>(a)),
    FLOATS(IrCos, kOrdered, Rounded<CosineOfTurns>(a)),

    TEST(IrF2Int, kOrdered, Integer(f, a, sc::SCROUND_ZERO)),
    TEST(IrF2IntFloor, kOrdered, Integer(f, a, sc::SCROUND_DOWN)),
    TEST(IrF2UInt, kOrdered, Integer(f, a, sc::SCROUND_ZERO, false)),
    OP(IrInt2F, 0, kFloat, kOrdered, f.FromInteger(S(a))),
    OP(IrUInt2F, 0, kFloat, kOrdered, f.FromInteger(a)),
    OP(IrUnpack0, 0, kFloat, kOrdered, f.FromInteger(a & 255)),
    OP(IrUnpack1, 0, kFloat, kOrdered, f.FromInteger(a >> 8 & 255)),
    OP(IrUnpack2, 0, kFloat, kOrdered, f.FromInteger(a >> 16 & 255)),
    OP(IrUnpack3, 0, kFloat, kOrdered, f.FromInteger(a >> 24)),

    TEST(IrSetEFloat, kCommutes, One(EQ)),
    TEST(IrSetNEFloat, kCommutes, One(!EQ)),
    TEST(IrSetGTFloat, kOrdered, One(GT)),
    TEST(IrSetGEFloat, kOrdered, One(GT || EQ)),
    TEST(IrSetE_Dx10, kCommutes, Truth(EQ)),
    TEST(IrSetNE_Dx10, kCommutes, Truth(!EQ)),
    TEST(IrSetGTDx10, kOrdered, Truth(GT)),
    TEST(IrSetGE_Dx10, kOrdered, Truth(GT || EQ)),
    BITS(IrSetEInt, kCommutes, Truth(a == b)),
    BITS(IrSetNEInt, kCommutes, Truth(a != b)),
    BITS(IrSetGTInt, kOrdered, Truth(S(a) > S(b))),
    BITS(IrSetGEInt, kOrdered, Truth(S(a) >= S(b))),
    BITS(IrSetGTUint, kOrdered, Truth(a > b)),
    BITS(IrSetGEUint, kOrdered, Truth(a >= b)),
    OP(IrCndEFloat, 1, kBits, kOrdered, f.IsZero(a) ? b : c),
    OP(IrCndGTFloat, 1, kBits, kOrdered, f.Rank(a) > 0 ? b : c),
    OP(IrCndGEFloat, 1, kBits, kOrdered, f.Rank(a) >= 0 ? b : c),
    BITS(IrCndEInt, kOrdered, a == 0 ? b : c),
    BITS(IrCndGTInt, kOrdered, S(a) > 0 ? b : c),
    BITS(IrCndGEInt, kOrdered, S(a) >= 0 ? b : c),

    BITS(IrAndInt, kCommutes, a& b),
    BITS(IrOrInt, kCommutes, a | b),
    BITS(IrXorInt, kCommutes, a ^ b),
    BITS(IrNotInt, kOrdered, ~a),
    BITS(IrAddInt, kCommutes, a + b),
    BITS(IrSubInt, kOrdered, a - b),
    BITS(IrMaxInt, kCommutes, std::max(S(a), S(b))),
    BITS(IrMinInt, kCommutes, std::min(S(a), S(b))),
    BITS(IrMaxUInt, kCommutes, std::max(a, b)),
    BITS(IrMinUInt, kCommutes, std::min(a, b)),
    BITS(IrMulLowInt, kCommutes, a* b),
    BITS(IrMulLowUInt, kCommutes, a* b),
    BITS(IrMulHiInt, kCommutes, int64_t{S(a)} * S(b) >> 32),
    BITS(IrMulHiUInt, kCommutes, uint64_t{a} * b >> 32),
    BITS(IrMadUInt, kCommutes, a* b + c),
    BITS(IrMulUint24, kCommutes, U24(a) * U24(b)),
    BITS(IrMulUintHi24, kCommutes, U24(a) * U24(b) >> 32),
    BITS(IrMulInt24, kCommutes, S24(a) * S24(b)),
    BITS(IrMulIntHi24, kCommutes, S24(a) * S24(b) >> 32),
    BITS(IrMulAddUint24, kCommutes, U24(a) * U24(b) + c),
    BITS(IrMulAddInt24, kCommutes, S24(a) * S24(b) + c),
    BITS(IrDivU32, kOrdered, sc::eval::Divide(a, b)),
    BITS(IrModU32, kOrdered, sc::eval::Remainder(a, b)),
    BITS(IrUDivPreVn, kOrdered, sc::eval::Divide(a, b)),
    BITS(IrUModPreVn, kOrdered, sc::eval::Remainder(a, b)),
    BITS(IrLshlInt, kOrdered, a << (b & 31)),
    BITS(IrLshrInt, kOrdered, a >> (b & 31)),
    BITS(IrShrUInt, kOrdered, a >> (b & 31)),
    BITS(IrAshrInt, kOrdered, S(a) >> (b & 31)),
    BITS(IrCountbitsInt, kOrdered, sc::eval::CountOnes(a)),
    BITS(IrFirstbitLowInt, kOrdered, sc::eval::FirstOneFromBottom(a)),
    BITS(IrFirstbitHighUint, kOrdered, sc::eval::FirstOneFromTop(a, 32)),
    BITS(IrFirstbitHighInt, kOrdered, sc::eval::FirstUnlikeSign(a, 32)),
    BITS(IrBitReverseUint, kOrdered, sc::eval::ReverseBits(a, 32)),
    BITS(IrBitMaskUint, kOrdered, ((1u << (a & 31)) - 1) << (b & 31)),
    BITS(IrBitInsertUint, kOrdered, (a & b) | (~a & c)),
    BITS(IrBitExtractUint, kOrdered, sc::eval::ExtractField(a, b & 31, c & 31, 32, false)),
    BITS(IrBitExtractInt, kOrdered, sc::eval::ExtractField(a, b & 31, c & 31, 32, true)),
    BITS(IrBitAlign, kOrdered, (uint64_t{a} << 32 | b) >> (c & 31)),
    BITS(IrByteAlign, kOrdered, (uint64_t{a} << 32 | b) >> 8 * (c & 3)),
    BITS(IrCarryInt, kCommutes, uint64_t{a} + b > ~0u),
    BITS(IrBorrowInt, kOrdered, b > a),
    BITS(IrSad, kOrdered, SumOfDistances(a, b) + c),
    BITS(IrSadHi, kOrdered, (SumOfDistances(a, b) << 16) + c),
    BITS(IrU4lerp, kOrdered, Averages(a, b, c)),

    // The results of the following are only found equal, not computed.
    UNKNOWN(IrDivIEEE),
    UNKNOWN(IrSqrtIEEE),
    UNKNOWN(IrF2IntRpi),
    UNKNOWN(IrDivI32),
    UNKNOWN(IrModI32),
    UNKNOWN(IrMsad),
    UNKNOWN(IrClass),
};
#undef OP
#undef FLOATS
#undef TEST
#undef BITS
#undef UNKNOWN
#undef EQ
#undef GT

// By opcode: the row's number, from 1 on.
constexpr std::array<uint8_t, kOpCount> kRows = [] {
  std::array<uint8_t, kOpCount> rows{};
  uint8_t number = 0;
  for (const Operation& operation : kOperations) rows[operation.op] = ++number;
  return rows;
}();

const Operation* Find(Op op) {
  const uint8_t row = kRows[op];
  return row ? &kOperations[row - 1] : nullptr;
}

bool IsOrdinary(const FloatUnit& unit, uint32_t x) {
  return !unit.IsNan(x) && (unit.Field(x) != 0 || unit.IsZero(x));
}

}  // namespace

bool IsFunctionOfChannels(Op op) { return Find(op); }
bool GivesFloat(Op op) {
  if (op == IrCndEFloat || op == IrCndGTFloat || op == IrCndGEFloat) return true;
  return Find(op) && Find(op)->isFloat;
}
bool Commutes(Op op) { return Find(op) && Find(op)->commutes; }

// Operations of the scalar slot read fixed positions, whatever they write.
int PositionRead(const IRInst* inst, int i, int channel) {
  constexpr int kPositions[] = {3, 0, 1};
  return inst->cfg->ops().IsScalarOp(inst->op()) ? kPositions[i - 1] : channel;
}

Expression OperationOf(const IRInst* inst) {
  return {inst->op(),     static_cast<int8_t>(inst->OperationInputs()),
          inst->shift,    inst->clamp,
          inst->rounding, inst->denormals,
          inst->precise,  {}};
}

bool Evaluate(const Expression& expression, uint32_t* result) {
  const Operation* operation = Find(expression.op);
  if (!operation || !operation->compute) return false;
  const auto round = static_cast<sc::RoundMode>(expression.rounding);
  const FloatUnit unit(sc::eval::kSingle,
                       {round == sc::SCROUND_ANY ? sc::SCROUND_NEAREST : round, true, true});
  const auto compute = [&](const FloatUnit& f, const uint32_t(&in)[3]) {
    const uint32_t bits = operation->compute(f, in[0], in[1], in[2]);
    return expression.shift == 0 ? bits : static_cast<uint32_t>(f.Ldexp(bits, expression.shift));
  };
  uint32_t in[3] = {};
  for (int i = 0; i < expression.count; ++i) {
    const Term& term = expression.in[i];
    if (!term.value.IsConstant()) return false;
    in[i] = term.value.bits;
    if (term.absolute) in[i] &= 0x7FFFFFFF;
    if (term.negate) in[i] ^= 0x80000000;
    if (operation->floats >> i & 1 && !IsOrdinary(unit, in[i])) return false;
  }
  // A product on its way to a sum is rounded, or isn't, as the chip likes it.
  if (expression.op == IrMulAddFloat || expression.op == IrMulAddIEEE) {
    const auto product = static_cast<uint32_t>(unit.Multiply(in[0], in[1]));
    const bool isExact = unit.IsZero(unit.Fma(in[0], in[1], unit.Negate(product)));
    if (!IsOrdinary(unit, product) || !isExact) return false;
  }
  // Denormal numbers on the way there may count as zeros, too.
  const uint32_t bits = compute(unit, in);
  if (bits != compute(unit.WithoutDenormals(), in)) return false;
  if ((operation->isFloat || expression.shift != 0 || expression.clamp) && !IsOrdinary(unit, bits))
    return false;
  *result = expression.clamp ? static_cast<uint32_t>(unit.Clamp(bits)) : bits;
  return true;
}

}  // namespace ilc
