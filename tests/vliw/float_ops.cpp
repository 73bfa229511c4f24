// Arithmetic on single-precision numbers.
#include <cmath>
#include <limits>

#include "vliw/lanes.h"
#include "wave/half.h"

namespace vliw {
namespace {

using i32 = int32_t;
using u32 = uint32_t;

// The comparisons of the DX10 kind give a mask of all bits, the older ones the number 1.0 from
// `one`.
constexpr u32 all(bool condition) { return condition ? ~0u : 0; }
constexpr float one(bool condition) { return condition ? 1.0f : 0.0f; }

// Zero times anything is zero.
float product(float a, float b) { return a == 0 || b == 0 ? 0.0f : a * b; }

// Zeros are ordered by their signs.
float larger(float a, float b) { return a == b ? (std::signbit(a) ? b : a) : b < a ? a : b; }
// Of two equal numbers the one with its sign set is the smaller, so 0 and -0 give -0 in either
// order. If either is NaN, no comparison holds and the result is b; the DX10 forms therefore look
// for NaN first.
float smaller(float a, float b) { return a == b ? (std::signbit(a) ? a : b) : a < b ? a : b; }

// Cuts off the fraction, gives 0 for NaN and the nearest limit for numbers out of range. The
// limits are tested before the cast because a cast out of range is undefined in C++. 3e9 gives
// 2147483647 as i32, but 3000000000 as u32.
template <class T>
T toInteger(float x) {
  // The first number too large, 2^31 or 2^32. It stands in for the maximum, which has no exact
  // float: 2147483647 would be rounded up to 2^31.
  constexpr float kEnd = sizeof(T) == 4 && std::is_signed_v<T> ? 2147483648.0f : 4294967296.0f;
  if (std::isnan(x)) return 0;
  if (x >= kEnd) return std::numeric_limits<T>::max();
  // For unsigned types this takes all numbers up to 0, so -0.5 gives 0.
  if (x <= static_cast<float>(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
  return static_cast<T>(x);
}

constexpr float kMax = std::numeric_limits<float>::max();
// The forms for old programs give the largest number, or 0, for an infinity.
float clamped(float x) { return std::isinf(x) ? std::copysign(kMax, x) : x; }
// The zero keeps the sign of the infinity: the inverse of -0 gives -0.
float withoutInfinity(float x) { return std::isinf(x) ? std::copysign(0.0f, x) : x; }

// In double precision, so that only the result is rounded.
float inverseRoot(float x) { return static_cast<float>(1 / std::sqrt(double{x})); }
float power(float x) { return static_cast<float>(std::exp2(double{x})); }
float logarithm(float x) { return static_cast<float>(std::log2(double{x})); }
float sine(float x) {
  // The remainder is exact and lies within half a turn, so large angles lose nothing before the
  // multiplication by pi.
  const double turns = std::remainder(double{x}, 1.0);
  // Folds the angle into a quarter turn either side of 0, where the sine is the same: 0.4 turns
  // become 0.1. Half a turn becomes 0 and gives exactly 0, which sin(M_PI) would not.
  const double half = std::fabs(turns) > 0.25 ? std::copysign(0.5, turns) - turns : turns;
  return static_cast<float>(std::sin(2 * M_PI * half));
}
float cosine(float x) { return static_cast<float>(std::cos(2 * M_PI * std::remainder(double{x}, 1.0))); }

// MUL and the MULADD forms without _e go through `product`, so 0 times infinity counts as 0; the
// _e forms multiply as IEEE has it and get NaN.
void addArithmetic(Table2& t, Table3& t3) {
  t[Op2::ADD] = lanes([](float a, float b) { return a + b; });
  t[Op2::MUL] = lanes([](float a, float b) { return product(a, b); });
  t[Op2::MUL_e] = lanes([](float a, float b) { return a * b; });
  t[Op2::MAX] = lanes([](float a, float b) { return larger(a, b); });
  t[Op2::MIN] = lanes([](float a, float b) { return smaller(a, b); });
  // A NaN gives way to the other operand, so the result is NaN only if both are.
  t[Op2::MAX_DX10] = lanes([](float a, float b) {
    return std::isnan(a) ? b : std::isnan(b) ? a : larger(a, b);
  });
  t[Op2::MIN_DX10] = lanes([](float a, float b) {
    return std::isnan(a) ? b : std::isnan(b) ? a : smaller(a, b);
  });
  t[Op2::FRACT] = lanes([](float a) { return a - std::floor(a); });
  t[Op2::TRUNC] = lanes([](float a) { return std::trunc(a); });
  t[Op2::CEIL] = lanes([](float a) { return std::ceil(a); });
  // Follows the current rounding mode, which by default takes ties to the even number: 2.5 gives 2
  // and 3.5 gives 4.
  t[Op2::RNDNE] = lanes([](float a) { return std::nearbyint(a); });
  t[Op2::FLOOR] = lanes([](float a) { return std::floor(a); });
  t3[Op3::MULADD] = lanes([](float a, float b, float c) { return product(a, b) + c; });
  // The factor applies to the whole sum: 2 * 3 + 1 gives 14 here and 3.5 in the d2 form.
  t3[Op3::MULADD_x2] = lanes([](float a, float b, float c) { return (product(a, b) + c) * 2; });
  t3[Op3::MULADD_x4] = lanes([](float a, float b, float c) { return (product(a, b) + c) * 4; });
  t3[Op3::MULADD_d2] = lanes([](float a, float b, float c) { return (product(a, b) + c) / 2; });
  t3[Op3::MULADD_e] = lanes([](float a, float b, float c) { return a * b + c; });
  t3[Op3::MULADD_e_x2] = lanes([](float a, float b, float c) { return (a * b + c) * 2; });
  t3[Op3::MULADD_e_x4] = lanes([](float a, float b, float c) { return (a * b + c) * 4; });
  t3[Op3::MULADD_e_d2] = lanes([](float a, float b, float c) { return (a * b + c) / 2; });
  // Unlike the MULADD forms, this is sure to round only once, after the sum.
  t3[Op3::FMA] = lanes([](float a, float b, float c) { return std::fma(a, b, c); });
}

// The forms of one function differ in what they make of infinities. The inverse of 0 is infinity
// in RCP_e, the largest float in RCP_sat and 0 in RCP_FF; the logarithm of 0 is the lowest float
// in LOG_sat.
void addTranscendentals(Table2& t) {
  t[Op2::EXP_e] = lanes([](float a) { return power(a); });
  t[Op2::LOG_e] = lanes([](float a) { return logarithm(a); });
  t[Op2::LOG_sat] = lanes([](float a) { return clamped(logarithm(a)); });
  t[Op2::RCP_e] = lanes([](float a) { return 1 / a; });
  t[Op2::RCP_sat] = lanes([](float a) { return clamped(1 / a); });
  t[Op2::RCP_FF] = lanes([](float a) { return withoutInfinity(1 / a); });
  t[Op2::RSQ_e] = lanes([](float a) { return inverseRoot(a); });
  t[Op2::RSQ_sat] = lanes([](float a) { return clamped(inverseRoot(a)); });
  t[Op2::RSQ_FF] = lanes([](float a) { return withoutInfinity(inverseRoot(a)); });
  t[Op2::SQRT_e] = lanes([](float a) { return std::sqrt(a); });
}

// Angles are turns, but on the first generation.
void addAngles(Table2& t, sc::ChipGeneration generation) {
  // Here the program supplies radians. On all other generations 0.25 is a quarter turn, whose sine
  // is 1.
  if (generation == sc::SCGEN_DOVR) {
    t[Op2::SIN] = lanes([](float a) { return std::sin(a); });
    t[Op2::COS] = lanes([](float a) { return std::cos(a); });
  } else {
    t[Op2::SIN] = lanes([](float a) { return sine(a); });
    t[Op2::COS] = lanes([](float a) { return cosine(a); });
  }
}

void addConversions(Table2& t) {
  t[Op2::FLT32_TO_FLT16_RTZ_GM] =
      lanes([](float a) { return uint32_t{wave::toHalf(a, wave::Rounding::Zero, true).bits}; });
  // Only the low 16 bits count. The way through double loses nothing, since every half has an
  // exact float.
  t[Op2::FLT16_TO_FLT32] =
      lanes([](u32 a) { return static_cast<float>(wave::toDouble({static_cast<uint16_t>(a)})); });
  t[Op2::F_TO_I] = lanes([](float a) { return toInteger<i32>(a); });
  t[Op2::F_TO_U] = lanes([](float a) { return toInteger<u32>(a); });
  t[Op2::F_TO_I_FLOOR] = lanes([](float a) { return toInteger<i32>(std::floor(a)); });
  // Halves go up, also below zero: 2.5 gives 3 and -2.5 gives -2. F_TO_I cuts -2.5 to -2 as well,
  // but F_TO_I_FLOOR gives -3.
  t[Op2::F_TO_I_RPI] = lanes([](float a) { return toInteger<i32>(std::floor(a + 0.5f)); });
  t[Op2::I_TO_F] = lanes([](i32 a) { return static_cast<float>(a); });
  t[Op2::U_TO_F] = lanes([](u32 a) { return static_cast<float>(a); });
  t[Op2::UBYTE0_FLT] = lanes([](u32 a) { return static_cast<float>(a & 255); });
  t[Op2::UBYTE1_FLT] = lanes([](u32 a) { return static_cast<float>(a >> 8 & 255); });
  t[Op2::UBYTE2_FLT] = lanes([](u32 a) { return static_cast<float>(a >> 16 & 255); });
  // Needs no mask, as the shift of an unsigned word leaves just the top byte.
  t[Op2::UBYTE3_FLT] = lanes([](u32 a) { return static_cast<float>(a >> 24); });
}

void addChoices(Table2& t, Table3& t3) {
  t[Op2::SETE] = lanes([](float a, float b) { return one(a == b); });
  t[Op2::SETGT] = lanes([](float a, float b) { return one(a > b); });
  t[Op2::SETGE] = lanes([](float a, float b) { return one(a >= b); });
  // Written as two comparisons so that NaN gives 0, as it does in SETE. SETNE_DX10 uses != and is
  // true for NaN.
  t[Op2::SETNE] = lanes([](float a, float b) { return one(a < b || a > b); });
  t[Op2::SETE_DX10] = lanes([](float a, float b) { return all(a == b); });
  t[Op2::SETGT_DX10] = lanes([](float a, float b) { return all(a > b); });
  t[Op2::SETGE_DX10] = lanes([](float a, float b) { return all(a >= b); });
  t[Op2::SETNE_DX10] = lanes([](float a, float b) { return all(a != b); });
  // What they choose keeps its bits, but counts as a float.
  t3[Op3::CNDE] = lanes([](float a, u32 b, u32 c) { return a == 0 ? b : c; });
  // NaN fails the test and so chooses c, as it does in the two others.
  t3[Op3::CNDGT] = lanes([](float a, u32 b, u32 c) { return a > 0 ? b : c; });
  t3[Op3::CNDGE] = lanes([](float a, u32 b, u32 c) { return a >= 0 ? b : c; });
  // The functions return u32 to keep the bits intact, so their type doesn't show that the result
  // is a float; the flag says it.
  for (const Op3 op : {Op3::CNDE, Op3::CNDGT, Op3::CNDGE}) t3[op].givesFloat = true;
}

}  // namespace

// Fills in the tables that the executor looks operations up in. The helpers set different entries,
// so their order doesn't matter, and only the angles depend on the generation.
void addFloatOperations(Table2& two, Table3& three, sc::ChipGeneration generation) {
  addAngles(two, generation);
  addArithmetic(two, three);
  addTranscendentals(two);
  addConversions(two);
  addChoices(two, three);
}

}  // namespace vliw
