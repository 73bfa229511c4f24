/*
 * Fills the table with the operations that lowered code consists of: shifts with the count first,
 * estimates of reciprocals and roots, legacy products and the steps of a division. Reciprocals and
 * inverse roots pass through BeWrong, so code that wants exact results has to refine them. In a
 * division DivScale moves operands into a comfortable range and reports a flag, DivFmas takes the
 * scaling back where its own flag source is set, and DivFixup settles the sign and the special
 * cases from the operands it is given.
 */
#include <algorithm>
#include <cmath>

#include "interp.h"

// What those operations compute that no program asks for, but the code that it is lowered to.

namespace {

template <class T>
bool IsDenormal(T value) {
  return std::fpclassify(value) == FP_SUBNORMAL;
}

// The chip's estimates are wrong by up to one digit of a single float, somewhere else for each value.
float BeWrong(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  // Denormal results become zeros that keep their sign; zeros, infinities and NaNs pass unchanged.
  if (!std::isnormal(value)) return IsDenormal(value) ? std::copysign(0.0f, value) : value;
  // The error is -1, 0 or 1 and depends on the bits alone, so runs can be repeated. For 1.0f the
  // product's upper half is 26496, which 3 divides, so the error is -1.
  const int error = static_cast<int>(bits * 2654435761u >> 16) % 3 - 1;
  // The target is 0, the value itself or twice the value, so the step goes towards zero, nowhere
  // or away from it, whatever the sign. 1.0f becomes the float just below.
  return std::nextafter(value, value + static_cast<float>(error) * value);
}
double BeWrong(double value) {
  if (!std::isnormal(value)) return value;
  uint64_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  // Clears the lower 29 of the 52 fraction bits, which leaves about the precision of a float.
  bits &= ~uint64_t{0x1fffffff};
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}

// Right for fractions of all ones, where Newton's method would stay on the wrong side.
float Reciprocal(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return (bits & 0x7fffff) == 0x7fffff ? 1 / value : BeWrong(1 / value);
}
double Reciprocal(double value) {
  uint64_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return (bits & 0xfffffffffffff) == 0xfffffffffffff ? 1 / value : BeWrong(1 / value);
}

// Divisions scale their operands so that no step leaves the range of normal numbers.
template <class T>
struct Limits;
template <>
struct Limits<float> {
  // kDigits and kMostExponent are compared with an exponent as ExponentField gives it, kFar and
  // kUnderflow with the difference of two, where the bias cancels out. kScale is a power of two.
  static constexpr int kFar = 96, kDigits = 24, kBias = 127, kMostExponent = 252, kScale = 64,
                       kUnderflow = -150;
};
template <>
struct Limits<double> {
  static constexpr int kFar = 768, kDigits = 53, kBias = 1023, kMostExponent = 2044, kScale = 128,
                       kUnderflow = -1075;
};

// As it stands in the number: 0 for denormal values.
template <class T>
int ExponentField(T value) {
  // 1.0f gives 127; infinity and NaN give the field of all ones, 255 for floats. Zero gives 0 like
  // the denormal values.
  return std::isnormal(value)   ? std::ilogb(value) + Limits<T>::kBias
         : std::isfinite(value) ? 0
                                : 2 * Limits<T>::kBias + 1;
}

template <class T>
void DivScale(IROp& o, T x, T d, T n) {
  using L = Limits<T>;
  const int ed = ExponentField(d);
  const int en = ExponentField(n);
  // The operand to scale is a copy of d or n, and its bits tell which. If both are equal it counts
  // as the divisor.
  const bool isDivisor = std::memcmp(&x, &d, sizeof(T)) == 0;
  int scale = 0;
  bool flag = false;
  // The quotient would be huge, so just the divisor grows. For n = 2^100 and d = 1 the fields
  // differ by 100, d becomes 2^64 and the flag asks for the way back.
  if (en - ed >= L::kFar) {
    flag = true;
    scale = isDivisor ? L::kScale : 0;
  } else if (ed == 0) {
    scale = L::kScale;
  } else if (ed > L::kMostExponent) {
    // A divisor this large has a reciprocal below the normal numbers. Both operands shrink, or the
    // divisor alone if the quotient is tiny too.
    flag = en - ed < 1 - L::kFar;
    scale = !flag || isDivisor ? -L::kScale : 0;
  } else if (en - ed >= 1 - L::kFar) {
    // Without the flag both operands are scaled alike, which leaves the quotient as it is.
    scale = en <= L::kDigits ? L::kScale : 0;
  } else {
    flag = true;
    scale = isDivisor ? 0 : L::kScale;
  }
  // A zero operand gives NaN here; DivFixup later ignores such a quotient and decides from the
  // operands.
  o.Set(d == 0 || n == 0 ? std::numeric_limits<T>::quiet_NaN() : std::ldexp(x, scale));
  if (o.inst.NumDsts() > 1) o.SetBit(flag, 1);
}

// Rounds once, behind the scaling.
template <class T>
void DivFmas(IROp& o, T x, T y, T z) {
  if (!std::isfinite(x * y + z) || !o.Bit(3)) return o.Set(std::fma(x, y, z));
  // The size of z tells which way DivScale went. In the example above z is about 2^36, more than
  // 1, so the result is multiplied by 2^64 and comes back to 2^100.
  const T scale =
      std::ldexp(T{1}, ExponentField(z) > Limits<T>::kBias ? Limits<T>::kScale : -Limits<T>::kScale);
  // The 113 bits of a __float128 hold the product of two doubles exactly, so only the sum can lose
  // something.
  const __float128 product = static_cast<__float128>(x) * y;
  __float128 sum = product + z;
  // Whatever doesn't fit into the sum still has to decide where it lies half-way between two results.
  const __float128 lost = product - (sum - z);
  if (lost != 0) sum += (lost > 0) == (sum > 0) ? sum * 0x1p-111 : -sum * 0x1p-111;
  // The cast is the one rounding to T. Rounding before the scaling would round a denormal result
  // twice.
  o.Set(static_cast<T>(sum * scale));
}

template <class T>
void DivFixup(IROp& o, T q, T d, T n) {
  const T sign = std::copysign(T{1}, n) * std::copysign(T{1}, d);
  // The order matters: NaNs go first, then the pairs without a value, and only then may a lone
  // zero or infinity decide.
  if (std::isnan(n)) return o.Set(n);
  if (std::isnan(d)) return o.Set(d);
  if ((d == 0 && n == 0) || (std::isinf(d) && std::isinf(n)))
    return o.Set(std::numeric_limits<T>::quiet_NaN());
  if (d == 0 || std::isinf(n)) return o.Set(std::copysign(std::numeric_limits<T>::infinity(), sign));
  if (std::isinf(d) || n == 0) return o.Set(std::copysign(T{0}, sign));
  // Such a quotient is less than half of the smallest denormal value, 2^-150 for floats, and
  // rounds to 0.
  if (ExponentField(n) - ExponentField(d) < Limits<T>::kUnderflow) return o.Set(std::copysign(T{0}, sign));
  o.Set(std::copysign(std::isfinite(q) ? q : std::numeric_limits<T>::infinity(), sign));
}

template <class T>
bool IsInClass(T value, uint32_t mask) {
  // Bits 2 to 5 stand for negative infinity, normal, denormal and zero, bits 6 to 9 for the
  // positive ones in reverse. Either of the two lowest bits accepts any NaN. A mask of 0x204 thus
  // asks for both infinities.
  const bool negative = std::signbit(value);
  switch (std::fpclassify(value)) {
    case FP_NAN:
      return mask & 3;
    case FP_INFINITE:
      return mask >> (negative ? 2 : 9) & 1;
    case FP_NORMAL:
      return mask >> (negative ? 3 : 8) & 1;
    case FP_SUBNORMAL:
      return mask >> (negative ? 4 : 7) & 1;
    default:
      return mask >> (negative ? 5 : 6) & 1;
  }
}

}  // namespace

void AddLoweredOps(IROpTable& table) {
  table[op::v_lshlrev_b32] = [](IROp& o) { o.Set(o.U32(1) << (o.U32(0) & 31)); };
  table[op::v_lshrrev_b32] = [](IROp& o) { o.Set(o.U32(1) >> (o.U32(0) & 31)); };
  table[op::v_ashrrev_i32] = [](IROp& o) { o.Set(o.S32(1) >> (o.U32(0) & 31)); };
  table[op::v_lshlrev_b64] = [](IROp& o) { o.Set(o.U64(1) << (o.U32(0) & 63)); };
  table[op::v_lshrrev_b64] = [](IROp& o) { o.Set(o.U64(1) >> (o.U32(0) & 63)); };
  table[op::v_ashrrev_i64] = [](IROp& o) { o.Set(o.S64(1) >> (o.U32(0) & 63)); };
  table[op::v_subrev_f32] = [](IROp& o) { o.Set(o.F32(1) - o.F32(0)); };
  table[op::s_flbit_i32_b32] = [](IROp& o) { o.Set(o.U32(0) ? __builtin_clz(o.U32(0)) : -1); };
  // One step of a long division: subtracts if it can and counts that in the quotient. Sources 4,
  // 10 and 7 give 5, 3, 3 and 1; sources 4, 5 and 7 give 4, 5, the wrapped 0xfffffffe and 0.
  table[op::div_step_u32] = [](IROp& o) {
    const uint32_t enough = o.U32(1) >= o.U32(2);
    const uint32_t rest = o.U32(1) - o.U32(2);
    o.Set(o.U32(0) + enough, 0);
    o.Set(enough ? rest : o.U32(1), 1);
    o.Set(rest, 2);
    o.Set(enough, 3);
  };

  table[op::v_rcp_f32] = [](IROp& o) { o.Set(Reciprocal(o.F32(0))); };
  table[op::v_rcp_f64] = [](IROp& o) { o.Set(Reciprocal(o.F64(0))); };
  table[op::v_rcp_clamp_f32] = [](IROp& o) {
    constexpr float kLargest = std::numeric_limits<float>::max();
    const float result = Reciprocal(o.F32(0));
    o.Set(std::isinf(result) ? std::copysign(kLargest, result) : result);
  };
  table[op::v_rcp_legacy_f32] = [](IROp& o) {
    const float result = Reciprocal(o.F32(0));
    o.Set(std::isinf(result) ? std::copysign(0.0f, result) : result);
  };
  table[op::v_rsq_f32] = [](IROp& o) { o.Set(BeWrong(1 / std::sqrt(o.F32(0)))); };
  table[op::v_rsq_f64] = [](IROp& o) { o.Set(BeWrong(1 / std::sqrt(o.F64(0)))); };
  table[op::v_log_f32] = [](IROp& o) { o.Set(std::log2(o.F32(0))); };
  // A zero factor wins even over infinity and NaN, where a plain product would be NaN.
  table[op::v_mul_legacy_f32] = [](IROp& o) {
    const float a = o.F32(0), b = o.F32(1);
    o.Set(a == 0 || b == 0 ? 0.0f : a * b);
  };
  table[op::v_mad_f32] = [](IROp& o) { o.Set(o.F32(0) * o.F32(1) + o.F32(2)); };
  // Copies an entry, so it has to stay behind the line that sets v_mad_f32.
  table[op::v_madmk_f32] = table[op::v_madak_f32] = table[op::v_mad_f32];
  table[op::v_mad_legacy_f32] = [](IROp& o) {
    const float a = o.F32(0), b = o.F32(1);
    o.Set((a == 0 || b == 0 ? 0.0f : a * b) + o.F32(2));
  };
  table[op::v_ldexp_f32] = [](IROp& o) { o.Set(std::ldexp(o.F32(0), o.S32(1))); };
  table[op::v_ldexp_f64] = [](IROp& o) { o.Set(std::ldexp(o.F64(0), o.S32(1))); };
  table[op::v_div_scale_f32] = [](IROp& o) { DivScale(o, o.F32(0), o.F32(1), o.F32(2)); };
  table[op::v_div_scale_f64] = [](IROp& o) { DivScale(o, o.F64(0), o.F64(1), o.F64(2)); };
  table[op::v_div_fmas_f32] = [](IROp& o) { DivFmas(o, o.F32(0), o.F32(1), o.F32(2)); };
  table[op::v_div_fmas_f64] = [](IROp& o) { DivFmas(o, o.F64(0), o.F64(1), o.F64(2)); };
  table[op::v_div_fixup_f32] = [](IROp& o) { DivFixup(o, o.F32(0), o.F32(1), o.F32(2)); };
  table[op::v_div_fixup_f64] = [](IROp& o) { DivFixup(o, o.F64(0), o.F64(1), o.F64(2)); };
  table[op::v_med3_f32] = [](IROp& o) {
    const float a = o.F32(0), b = o.F32(1), c = o.F32(2);
    const bool hasNan = std::isnan(a) || std::isnan(b) || std::isnan(c);
    // fmin skips NaNs, so NaN, 5 and 3 give 3; std::min and std::max would depend on the order of
    // the sources.
    o.Set(hasNan ? std::fmin(std::fmin(a, b), c) : std::max(std::min(a, b), std::min(std::max(a, b), c)));
  };
  table[op::v_cmp_class_f32] = [](IROp& o) { o.SetBit(IsInClass(o.F32(0), o.U32(1))); };
  table[op::v_cmp_class_f64] = [](IROp& o) { o.SetBit(IsInClass(o.F64(0), o.U32(1))); };
}
