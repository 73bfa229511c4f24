// A row for each mathematical function, and one more for each second result.
#include "math_functions.h"

#include <climits>
#include <cstdlib>

namespace accuracy {
namespace {

// References are rounded to nearest in the precision of r, which the caller chooses.
constexpr mpfr_rnd_t N = MPFR_RNDN;

// Gives MPFR's functions of one operand the signature that the table stores. The function is a
// template argument, so each one yields a distinct plain function pointer.
template <int (*function)(mpfr_ptr, mpfr_srcptr, mpfr_rnd_t)>
void unary(mpfr_ptr r, const Operands& a) {
  function(r, a.x, N);
}

template <int (*function)(mpfr_ptr, mpfr_srcptr, mpfr_srcptr, mpfr_rnd_t)>
void binary(mpfr_ptr r, const Operands& a) {
  function(r, a.x, a.y, N);
}

// The second operand is the integer n, as for ldexp, pown and rootn.
template <int (*function)(mpfr_ptr, mpfr_srcptr, long, mpfr_rnd_t)>
void withInt(mpfr_ptr r, const Operands& a) {
  function(r, a.x, a.n, N);
}

void reciprocal(mpfr_ptr r, const Operands& a) { mpfr_ui_div(r, 1, a.x, N); }

// MPFR makes +infinity of -0.
void inverseRoot(mpfr_ptr r, const Operands& a) {
  // The root of -0 is -0, so the division below gives -infinity. The result is rounded twice, once
  // in each step.
  mpfr_sqrt(r, a.x, N);
  mpfr_ui_div(r, 1, r, N);
}

// MPFR gives 1 for 1^NaN.
void powr(mpfr_ptr r, const Operands& a) {
  // The cast to void gives both branches one type, as mpfr_set_nan returns nothing.
  mpfr_nan_p(a.y) ? mpfr_set_nan(r) : (void)mpfr_powr(r, a.x, a.y, N);
}

void fma(mpfr_ptr r, const Operands& a) { mpfr_fma(r, a.x, a.y, a.z, N); }

// MPFR also reports the sign of gamma here; it is dropped, and signOfGamma supplies it for a row
// of its own.
void logGamma(mpfr_ptr r, const Operands& a) {
  int sign;
  mpfr_lgamma(r, &sign, a.x, N);
}

void signOfGamma(mpfr_ptr r, const Operands& a) {
  // Eight bits are enough, since only the sign is used.
  MPFR_DECL_INIT(rough, 8);
  int sign = 1;
  // Zeros, infinities and NaN skip the call and keep the sign 1 unless they count as poles below.
  if (mpfr_regular_p(a.x)) mpfr_lgamma(rough, &sign, a.x, N);
  // Zeros, negative integers and -infinity give 0. So -2 gives 0, -0.5 gives -1, and NaN gives 1.
  const bool isPole = mpfr_zero_p(a.x) || (mpfr_sgn(a.x) < 0 && (mpfr_integer_p(a.x) || mpfr_inf_p(a.x)));
  mpfr_set_si(r, isPole ? 0 : sign, N);
}

// Its lowest seven bits.
void remquoQuotient(mpfr_ptr r, const Operands& a) {
  long quotient = 0;
  mpfr_remquo(r, &quotient, a.x, a.y, N);
  // Until this line r holds the remainder, whose NaN marks operands without a quotient; those give
  // 0. The % keeps the sign, so -130 becomes -2.
  mpfr_set_si(r, mpfr_nan_p(r) ? 0 : quotient % 128, N);
}

// MPFR's significand lies in [1/2, 1), as frexp's does: 8 is 0.5 * 2^4 and gives 4. Zeros,
// infinities and NaN have no exponent to read and give 0, so frexpFraction returns them unchanged.
long exponentOf(mpfr_srcptr x) { return mpfr_regular_p(x) ? mpfr_get_exp(x) : 0; }
void frexpFraction(mpfr_ptr r, const Operands& a) { mpfr_div_2si(r, a.x, exponentOf(a.x), N); }
void frexpExponent(mpfr_ptr r, const Operands& a) { mpfr_set_si(r, exponentOf(a.x), N); }

void logb(mpfr_ptr r, const Operands& a) {
  mpfr_abs(r, a.x, N);
  // logb counts from a significand in [1, 2), hence the 1 less: 8 gives 3. For the rest the
  // logarithm has the right values: -infinity for zero, +infinity for infinities, and NaN for NaN.
  mpfr_regular_p(r) ? mpfr_set_si(r, exponentOf(r) - 1, N) : mpfr_log(r, r, N);
}

// With SPIR's value for NaN.
void ilogb(mpfr_ptr r, const Operands& a) {
  // Infinities share INT_MAX with NaN, while zeros give INT_MIN.
  mpfr_set_si(r, mpfr_regular_p(a.x) ? exponentOf(a.x) - 1 : mpfr_zero_p(a.x) ? INT_MIN : INT_MAX, N);
}

void modfFraction(mpfr_ptr r, const Operands& a) {
  // An infinity leaves a zero of its own sign. Finite values keep their sign too: -2.25 gives
  // -0.25.
  mpfr_inf_p(a.x) ? mpfr_set_zero(r, mpfr_sgn(a.x)) : (void)mpfr_frac(r, a.x, N);
}

// It never reaches 1.
void fract(mpfr_ptr r, const Operands& a) {
  // Zeros, infinities and NaN have no use for the floor: infinity minus infinity would be NaN
  // instead of zero.
  if (!mpfr_regular_p(a.x)) return modfFraction(r, a);
  mpfr_floor(r, a.x);
  // Subtracting the floor makes the fraction of negative values positive: -0.25 gives 0.75.
  mpfr_sub(r, a.x, r, N);
  // The largest value below 1 in the precision of x, not of r: for 24 bits it is 1 - 2^-24. A tiny
  // negative x such as -1e-30 would otherwise come out above it. The shift needs a precision below
  // 64.
  const double highest = 1 - 1.0 / (1ul << mpfr_get_prec(a.x));
  if (mpfr_cmp_d(r, highest) > 0) mpfr_set_d(r, highest, N);
}

// Direction 1 picks the operand of greater magnitude, -1 that of lesser. For -3 and 2 they give -3
// and 2.
template <int direction>
void byMagnitude(mpfr_ptr r, const Operands& a) {
  // A NaN counts as a tie, so the next line leaves it to mpfr_max or mpfr_min, which return the
  // other operand if that is a number. Equal magnitudes go there too: -2 and 2 give 2 for
  // direction 1 and -2 for direction -1.
  const int order = mpfr_unordered_p(a.x, a.y) ? 0 : mpfr_cmpabs(a.x, a.y) * direction;
  order != 0 ? mpfr_set(r, order > 0 ? a.x : a.y, N) : (direction > 0 ? mpfr_max : mpfr_min)(r, a.x, a.y, N);
}

// Sets the same limit for float and double; sqrt, whose limits differ, is written out in the
// table.
MathFunction both(const char* name, const char* expression, double limit,
                  void (*reference)(mpfr_ptr, const Operands&),
                  MathFunction::Trait trait = MathFunction::None) {
  return {name, expression, limit, limit, reference, trait};
}

// The half_ functions take only float, so the limit for double is kAbsent.
MathFunction half(const char* name, const char* expression, void (*reference)(mpfr_ptr, const Operands&),
                  MathFunction::Trait trait = MathFunction::None) {
  return {name, expression, 8192, kAbsent, reference, trait};
}

}  // namespace

// UNARY(cos, 4, mpfr_cos) becomes both("cos", "cos(x)", 4, unary<mpfr_cos>).
#define UNARY(name, limit, reference) both(#name, #name "(x)", limit, unary<reference>)
#define BINARY(name, limit, reference) both(#name, #name "(x, y)", limit, binary<reference>)
#define WITH_INT(name, limit, reference) both(#name, #name "(x, n)", limit, withInt<reference>)
// Pastes the name onto mpfr_, so it serves only where MPFR uses the same name; half_recip and
// half_divide, among others, are spelled out.
#define HALF(name) half("half_" #name, "half_" #name "(x)", unary<mpfr_##name>)

const std::vector<MathFunction>& mathFunctions() {
  // Built on the first call and shared by later ones. Expressions are device code over x, y, z and
  // n, with t and i to receive second results. A comma expression such as (modf(x, &t), t) makes
  // the call and then yields the second result, so that it can have its own row and reference.
  static const std::vector<MathFunction> functions = {
      UNARY(acos, 4, mpfr_acos),
      UNARY(acosh, 4, mpfr_acosh),
      UNARY(acospi, 5, mpfr_acospi),
      UNARY(asin, 4, mpfr_asin),
      UNARY(asinh, 4, mpfr_asinh),
      UNARY(asinpi, 5, mpfr_asinpi),
      UNARY(atan, 5, mpfr_atan),
      BINARY(atan2, 6, mpfr_atan2),
      BINARY(atan2pi, 6, mpfr_atan2pi),
      UNARY(atanh, 5, mpfr_atanh),
      UNARY(atanpi, 5, mpfr_atanpi),
      UNARY(cbrt, 2, mpfr_cbrt),
      UNARY(ceil, 0, mpfr_rint_ceil),
      UNARY(cos, 4, mpfr_cos),
      UNARY(cosh, 4, mpfr_cosh),
      UNARY(cospi, 4, mpfr_cospi),
      UNARY(erf, 16, mpfr_erf),
      UNARY(erfc, 16, mpfr_erfc),
      UNARY(exp, 3, mpfr_exp),
      UNARY(exp2, 3, mpfr_exp2),
      UNARY(exp10, 3, mpfr_exp10),
      UNARY(expm1, 3, mpfr_expm1),
      UNARY(fabs, 0, mpfr_abs),
      BINARY(fdim, 0, mpfr_dim),
      UNARY(floor, 0, mpfr_rint_floor),
      both("fma", "fma(x, y, z)", 0, fma),
      both("fmax", "fmax(x, y)", 0, binary<mpfr_max>, MathFunction::EitherZero),
      both("fmin", "fmin(x, y)", 0, binary<mpfr_min>, MathFunction::EitherZero),
      BINARY(fmod, 0, mpfr_fmod),
      both("fract", "fract(x, &t)", 0, fract),
      both("fract_whole", "(fract(x, &t), t)", 0, unary<mpfr_rint_floor>),
      both("frexp", "frexp(x, &i)", 0, frexpFraction),
      both("frexp_exponent", "(frexp(x, &i), i)", 0, frexpExponent),
      BINARY(hypot, 4, mpfr_hypot),
      both("ilogb", "ilogb(x)", 0, ilogb),
      WITH_INT(ldexp, 0, mpfr_mul_2si),
      // The standard sets no limit, and near the zeros of the negative side there is none here.
      both("lgamma", "lgamma(x)", 16, logGamma, MathFunction::PositiveArguments),
      both("lgamma_sign", "(lgamma_r(x, &i), i)", 0, signOfGamma),
      UNARY(log, 3, mpfr_log),
      UNARY(log2, 3, mpfr_log2),
      UNARY(log10, 3, mpfr_log10),
      UNARY(log1p, 2, mpfr_log1p),
      both("logb", "logb(x)", 0, logb),
      both("maxmag", "maxmag(x, y)", 0, byMagnitude<1>, MathFunction::EitherZero),
      both("minmag", "minmag(x, y)", 0, byMagnitude<-1>, MathFunction::EitherZero),
      both("modf", "modf(x, &t)", 0, modfFraction),
      both("modf_whole", "(modf(x, &t), t)", 0, unary<mpfr_rint_trunc>),
      BINARY(pow, 16, mpfr_pow),
      WITH_INT(pown, 16, mpfr_pow_si),
      both("powr", "powr(x, y)", 16, powr),
      BINARY(remainder, 0, mpfr_remainder),
      both("remquo", "remquo(x, y, &i)", 0, binary<mpfr_remainder>),
      both("remquo_quotient", "(remquo(x, y, &i), i)", 0, remquoQuotient),
      UNARY(rint, 0, mpfr_rint),
      WITH_INT(rootn, 16, mpfr_rootn_si),
      UNARY(round, 0, mpfr_rint_round),
      both("rsqrt", "rsqrt(x)", 2, inverseRoot),
      UNARY(sin, 4, mpfr_sin),
      both("sincos", "sincos(x, &t)", 4, unary<mpfr_sin>),
      both("sincos_cosine", "(sincos(x, &t), t)", 4, unary<mpfr_cos>),
      UNARY(sinh, 4, mpfr_sinh),
      UNARY(sinpi, 4, mpfr_sinpi),
      {"sqrt", "sqrt(x)", 3, 0, unary<mpfr_sqrt>},
      UNARY(tan, 5, mpfr_tan),
      UNARY(tanh, 5, mpfr_tanh),
      UNARY(tanpi, 6, mpfr_tanpi),
      UNARY(tgamma, 16, mpfr_gamma),
      UNARY(trunc, 0, mpfr_rint_trunc),
      {"precise_div", "__precise_fp32_div_f32(x, y)", 0, kAbsent, binary<mpfr_div>},
      {"precise_sqrt", "__precise_fp32_sqrt_f32(x)", 0, kAbsent, unary<mpfr_sqrt>},
      HALF(cos),
      half("half_divide", "half_divide(x, y)", binary<mpfr_div>),
      HALF(exp),
      HALF(exp2),
      HALF(exp10),
      HALF(log),
      HALF(log2),
      HALF(log10),
      half("half_powr", "half_powr(x, y)", powr),
      half("half_recip", "half_recip(x)", reciprocal),
      half("half_rsqrt", "half_rsqrt(x)", inverseRoot),
      HALF(sin),
      HALF(sqrt),
      HALF(tan),
  };
  return functions;
}

}  // namespace accuracy
