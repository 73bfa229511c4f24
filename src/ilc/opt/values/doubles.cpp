/*
 * Computes operations on doubles whose inputs are known numbers. FindDoubleOperation picks a row
 * of the table, and Evaluate applies the input modifiers and runs the row's function on software
 * float units. It does so twice, with denormal numbers and without, and gives a result only if
 * both runs agree. A row can also refuse by returning a NaN, which the last check of Evaluate
 * turns into false.
 */
#include "ilc/opt/values/doubles.h"

#include "sc/core/eval/functions.h"

namespace ilc {

using sc::eval::FloatUnit;
using sc::eval::Relation;

// A row of the table. Its source says how inputs are modified and checked, its result how the
// outcome is checked.
struct DoubleOperation {
  enum Result : uint8_t { Double, Float, Bits };
  enum Source : uint8_t { Doubles, OneFloat, OneInteger };

  Op op;
  Source source;
  Result result;
  uint64_t (*compute)(const FloatUnit& d, const FloatUnit& f, uint64_t a, uint64_t b, uint64_t c);
};

namespace {

// Results of 32 bits stand in both channels.
uint64_t Both(uint64_t bits) { return (bits & ~0u) * 0x100000001; }
// All 64 bits, so that each channel of the pair holds -1 or 0.
uint64_t Truth(bool holds) { return holds ? ~uint64_t{0} : 0; }

// Some chips choose the smaller one of two zeros, others the second. A NaN stands for what isn't known.
bool AreOppositeZeros(const FloatUnit& d, uint64_t a, uint64_t b) {
  // Two zeros with different bits have different signs. The NaN that the max and min rows return
  // then makes Evaluate fail, so no choice between the zeros is made here.
  return d.IsZero(a) && d.IsZero(b) && a != b;
}

constexpr auto Doubles = DoubleOperation::Doubles;
constexpr auto OneFloat = DoubleOperation::OneFloat;
constexpr auto OneInteger = DoubleOperation::OneInteger;
constexpr auto Double = DoubleOperation::Double;
constexpr auto Float = DoubleOperation::Float;
constexpr auto Bits = DoubleOperation::Bits;
// The expression comes last and variadic, since it may contain commas. The lambda captures nothing
// and so converts to the plain function pointer of the row; the casts to void quiet warnings where
// a row leaves parameters unused.
#define OP(name, source, result, ...)                                                                \
  {                                                                                                  \
    name, source, result,                                                                            \
        [](const FloatUnit& d, const FloatUnit& f, uint64_t a, uint64_t b, uint64_t c) -> uint64_t { \
          return (void)d, (void)f, (void)a, (void)b, (void)c, static_cast<uint64_t>(__VA_ARGS__);    \
        }                                                                                            \
  }
#define EQ (d.Compare(a, b) == Relation::Equal)
#define GT (d.Compare(a, b) == Relation::Greater)
// Integer sources are read from 64 bits: the signed row cuts them to int32_t first, so 0xFFFFFFFF
// becomes -1, while the unsigned row gives 4294967295 and needs the upper half to be 0.
constexpr DoubleOperation kOperations[] = {
    OP(IrAddFlt64, Doubles, Double, d.Add(a, b)),
    OP(IrMulFlt64, Doubles, Double, d.Multiply(a, b)),
    OP(IrFma64, Doubles, Double, d.Fma(a, b, c)),
    OP(IrMaxFlt64, Doubles, Double, AreOppositeZeros(d, a, b) ? d.CanonicalNan() : d.Max(a, b)),
    OP(IrMinFlt64, Doubles, Double, AreOppositeZeros(d, a, b) ? d.CanonicalNan() : d.Min(a, b)),
    OP(IrSqrt64, Doubles, Double, d.SquareRoot(a)),
    OP(IrSqrtIEEE64, Doubles, Double, d.SquareRoot(a)),
    OP(IrRcp64, Doubles, Double, d.Divide(d.One(), a)),
    OP(IrRcpClamped64, Doubles, Double, Clamped(d, d.Divide(d.One(), a))),
    OP(IrRsq64, Doubles, Double, d.Divide(d.One(), d.SquareRoot(a))),
    OP(IrRsqClamped64, Doubles, Double, Clamped(d, d.Divide(d.One(), d.SquareRoot(a)))),
    OP(IrFlt32To64, OneFloat, Double, d.Convert(f, a)),
    OP(IrIntToFlt64, OneInteger, Double, d.FromInteger(static_cast<int32_t>(a))),
    OP(IrUIntToFlt64, OneInteger, Double, d.FromInteger(static_cast<int64_t>(a))),
    OP(IrFlt64To32, Doubles, Float, Both(f.Convert(d, a))),
    OP(IrFlt64ToInt, Doubles, Bits, Both(d.ToInteger(a, sc::SCROUND_ZERO, INT32_MIN, INT32_MAX))),
    OP(IrFlt64ToUInt, Doubles, Bits, Both(d.ToInteger(a, sc::SCROUND_ZERO, 0, UINT32_MAX))),
    OP(IrSetE64, Doubles, Bits, Truth(EQ)),
    OP(IrSetNE64, Doubles, Bits, Truth(!EQ)),
    OP(IrSetGT64, Doubles, Bits, Truth(GT)),
    OP(IrSetGE64, Doubles, Bits, Truth(GT || EQ)),
};
#undef OP
#undef EQ
#undef GT

// Zeros and denormal numbers both have a field of 0, and of these only zeros pass.
bool IsOrdinary(const FloatUnit& unit, uint64_t x) {
  return !unit.IsNan(x) && (unit.Field(x) != 0 || unit.IsZero(x));
}

}  // namespace

// Null for an operation that has no row; callers must test for it before they use the result.
const DoubleOperation* FindDoubleOperation(Op op) {
  for (const DoubleOperation& row : kOperations)
    if (row.op == op) return &row;
  return nullptr;
}

bool IsNarrow(const DoubleOperation& operation) { return operation.source != Doubles; }

bool Evaluate(const DoubleOperation& operation, const IRInst* inst, const uint64_t (&in)[3],
              uint64_t* result) {
  // The table knows nothing of the shift and clamp on a result, so such instructions are left
  // alone.
  if (inst->shift != 0 || inst->clamp) return false;
  const auto mode = static_cast<sc::RoundMode>(inst->rounding);
  // Where any rounding is allowed, the nearest number is taken.
  const sc::RoundMode round = mode == sc::SCROUND_ANY ? sc::SCROUND_NEAREST : mode;
  const FloatUnit d(sc::eval::kDouble, {round, true, true}), f(sc::eval::kSingle, {round, true, true});
  // Picks the sign bit and the checks for the input's width. For integers it has no effect, as
  // modifiers on them are refused and they aren't checked.
  const FloatUnit& sources = operation.source == Doubles ? d : f;
  // Inputs that the operation doesn't have stay 0; the functions take three in any case.
  uint64_t values[3] = {};
  for (int i = 0; i < inst->OperationInputs(); ++i) {
    const Operand& input = inst->In(i + 1);
    // Flipping the top bit doesn't negate an integer.
    if (operation.source == OneInteger && (input.negate || input.absolute)) return false;
    values[i] = in[i];
    // The sign is cleared before it is flipped, so that both modifiers together give -|x|.
    if (input.absolute) values[i] &= ~sources.SignBit();
    if (input.negate) values[i] ^= sources.SignBit();
    if (operation.source != OneInteger && !IsOrdinary(sources, values[i])) return false;
  }
  *result = operation.compute(d, f, values[0], values[1], values[2]);
  // Denormal numbers on the way there may count as zeros, too.
  if (*result !=
      operation.compute(d.WithoutDenormals(), f.WithoutDenormals(), values[0], values[1], values[2]))
    return false;
  // Integers and truths have no NaN to look for. A float stands in both halves, so the upper copy
  // is masked off before the check.
  return operation.result == Bits ||
         IsOrdinary(operation.result == Double ? d : f, operation.result == Double ? *result : *result & ~0u);
}

}  // namespace ilc
