// Chooses arguments, runs a function on them in the wave executor, and compares with MPFR.
#include "accuracy.h"

#include <climits>
#include <cmath>
#include <limits>
#include <random>
#include <regex>
#include <sstream>

#include "clang.h"
#include "digits.h"
#include "runtime.h"

namespace accuracy {
namespace {

template <class T>
using Limits = std::numeric_limits<T>;

// Errors are told as they are on the chips, in all of the program.
[[maybe_unused]] const bool hasChipsErrors = wave::hasChipDigits = true;

// The chip flushes denormal floats.
template <class T>
constexpr bool kFlushes = sizeof(T) == 4;

// The word boundaries keep a variable apart from letters in a function's name: "n" isn't found in
// sin(x), but is in pown(x, n).
bool reads(const MathFunction& function, const std::string& variable) {
  return std::regex_search(function.expression, std::regex("\\b" + variable + "\\b"));
}

// Fills the lists in three rounds: special values, neighbourhoods of branch points, random
// numbers. One index into x, y, z and n makes one case, so everything goes through add(), which
// extends all four lists or none.
template <class T>
class Cases {
 public:
  Cases(const MathFunction& function, size_t randomCount) : function_(function) {
    const std::vector<T> specials =
        withBothSigns({0, Limits<T>::denorm_min(), Limits<T>::min(), T(1e-20), 0.5, 1, 1.5, 2, 2.5, 3, 1e20,
                       Limits<T>::max(), INFINITY, NAN});
    const bool readsY = reads(function, "y"), readsN = reads(function, "n");
    for (T a : specials) {
      // Specials are paired only if the expression reads y: 28 signed values make up to 784 pairs,
      // against 28 cases otherwise.
      for (T b : readsY ? specials : std::vector<T>{1}) add(a, b, a, 1);
      for (int count : {0, 1, -1, 2, -2, 3, -3, 1000, INT_MAX, INT_MIN})
        if (readsN) add(a, 1, 1, count);
    }
    // The second nextafter aims at twice the point, so it steps away from zero for either sign.
    for (T point : withBothSigns(branchPoints()))
      for (T a : {std::nextafter(point, T(0)), point, std::nextafter(point, 2 * point)}) addWithPartners(a);
    while (randomCount-- > 0) addWithPartners(anyNumber());
  }

  std::vector<T> x, y, z;
  std::vector<int> n;

 private:
  static std::vector<T> withBothSigns(std::vector<T> values) {
    // The index counts down from the old size, so the growth doesn't prolong the loop. {a, b}
    // becomes {a, b, -b, -a}, and 0 brings -0.
    for (size_t i = values.size(); i-- > 0;) values.push_back(-values[i]);
    return values;
  }

  static std::vector<T> branchPoints() {
    const double lowest = Limits<T>::min(), highest = Limits<T>::max(), epsilon = Limits<T>::epsilon();
    std::vector<double> points{0.25,      0.5,       0.75,    1,       1.25,   1.75,   2,      2.25,  8,
                               9.1,       10,        19.25,   26.5,    27.2,   35.04,  171.6,  177.5, M_SQRT2,
                               M_SQRT1_2, M_LN2 / 2, 0x1p-12, 0x1p-27, 0x1p12, 0x1p17, 0x1p27, 0x1p30};
    // Adding ln 2 gives the argument at which half an exponential meets the limit, since e^(ln m +
    // ln 2) / 2 = m.
    for (double limit : {lowest, lowest * epsilon, highest})
      points.insert(points.end(),
                    {std::log(limit), std::log2(limit), std::log10(limit), std::log(limit) + M_LN2});
    for (double scale : {0.25, 0.5, 1.0, 2.0})
      points.insert(points.end(), {scale * epsilon, scale / epsilon});
    for (double multiple : {1, 2, 3, 4, 5, 29, 58, 161, 322, 7547, 33433, 83443, 1 << 20, 1 << 29})
      points.push_back(multiple * M_PI_2);
    // Of all floats, and of all doubles, these lie nearest to a multiple of pi/2.
    points.push_back(kFlushes<T> ? std::ldexp(16367173, 72) : std::ldexp(6381956970095103, 797));
    return {points.begin(), points.end()};
  }

  int between(int low, int high) { return std::uniform_int_distribution(low, high)(random_); }
  T withExponent(int low, int high) {
    return std::ldexp(std::uniform_real_distribution(1.0, 2.0)(random_), between(low, high)) *
           (between(0, 2) ? 1 : -1);
  }

  // Of every exponent, or of everyday size, or near 1 or a small multiple of 1/2.
  T anyNumber() {
    switch (between(0, 7)) {
      case 0:
      case 1:
        // The lowest exponent is that of the least denormal: -125 - 24 = -149 for floats.
        return withExponent(Limits<T>::min_exponent - Limits<T>::digits, Limits<T>::max_exponent - 1);
      case 2:
        return withExponent(-30, 32);
      case 3:
        return (between(0, 1) ? 1 : between(-40, 40) / T(2)) + withExponent(-Limits<T>::digits, -2);
      default:
        return withExponent(-3, 9);
    }
  }

  // Some exponents take a power to the ends of the range; some addends cancel a product.
  void addWithPartners(T a) {
    // |a|^steep is 2^e for the drawn e: a = 8 and e = 120 give 40. For a = 1 or -1 the logarithm
    // is 0 and the quotient infinite or NaN; the comparison with INT_MAX then fails, which also
    // keeps int(steep) defined.
    const double steep = between(-Limits<T>::max_exponent, Limits<T>::max_exponent) / std::log2(std::fabs(a));
    const bool isSteep = between(0, 2) == 0 && std::fabs(steep) < INT_MAX;
    const T b = isSteep ? T(steep) : between(0, 2) ? anyNumber() : between(-9, 9);
    const int count = isSteep ? int(steep) : between(0, 1) ? between(-9, 9) : between(-2200, 2200);
    // With z = -a * b, already rounded to T, a fused x * y + z leaves just the product's rounding
    // error.
    add(a, b, between(0, 1) ? -a * b : anyNumber(), count);
  }

  // One denormal float drops the whole case, so there may be fewer cases than were asked for.
  void add(T a, T b, T c, int count) {
    for (T value : {a, b, c})
      if (kFlushes<T> && std::fpclassify(value) == FP_SUBNORMAL) return;
    x.push_back(function_.trait == MathFunction::PositiveArguments ? std::fabs(a) : a);
    y.push_back(b);
    z.push_back(c);
    n.push_back(count);
  }

  const MathFunction& function_;
  // Seeded by default, so a run repeats the same arguments, and a larger randomCount only appends
  // to them.
  std::mt19937_64 random_;
};

// Owns one MPFR value. Copying is deleted because both copies would clear the same memory.
class Number {
 public:
  explicit Number(mpfr_prec_t digits, double value = 0) {
    mpfr_init2(value_, digits);
    mpfr_set_d(value_, value, MPFR_RNDN);
  }
  ~Number() { mpfr_clear(value_); }
  Number(const Number&) = delete;
  mpfr_ptr get() { return value_; }

 private:
  mpfr_t value_;
};

// An infinity counts as the power of two behind the largest number.
template <class T>
double errorOf(T result, mpfr_ptr exact, const MathFunction& function, bool isRoundedCorrectly) {
  // Rounds the exact value once to T. The next checks settle the cases where a distance in ULP has
  // no meaning: NaN, and an exact zero or infinity.
  const T rounded = kFlushes<T> ? mpfr_get_flt(exact, MPFR_RNDN) : mpfr_get_d(exact, MPFR_RNDN);
  if (std::isnan(result) || std::isnan(rounded))
    return std::isnan(result) == std::isnan(rounded) ? 0 : INFINITY;
  if (!mpfr_regular_p(exact)) {
    // Equality tells the infinities apart but not 0 from -0, so the sign bit is compared too,
    // unless the function may give either zero.
    const bool hasSign =
        std::signbit(result) == std::signbit(rounded) || function.trait == MathFunction::EitherZero;
    return result == rounded && hasSign ? 0 : INFINITY;
  }
  // For the other functions an equal result is still measured, as it may lie up to half a ULP from
  // the exact value.
  if (result == rounded && (isRoundedCorrectly || std::isinf(result))) return 0;
  if (kFlushes<T> && result == 0 && std::fabs(rounded) <= Limits<T>::min()) return 0;
  Number difference(mpfr_get_prec(exact), result);
  if (std::isinf(result))
    mpfr_set_si_2exp(difference.get(), result > 0 ? 1 : -1, Limits<T>::max_exponent, MPFR_RNDN);
  // A flushed result may have been any denormal one.
  if (kFlushes<T> && result == 0)
    mpfr_set_d(difference.get(), std::copysign(Limits<T>::min(), rounded), MPFR_RNDN);
  mpfr_sub(difference.get(), difference.get(), exact, MPFR_RNDN);
  // mpfr_get_exp and Limits both take the mantissa from [1/2, 1), so a ULP is 2^(exponent -
  // digits). An exact 1 has exponent 1, and for floats its difference is multiplied by 2^23. The
  // clamp keeps the ULP of denormal floats at 2^-149.
  const long exponent =
      std::clamp<long>(mpfr_get_exp(exact), Limits<T>::min_exponent, Limits<T>::max_exponent);
  mpfr_mul_2si(difference.get(), difference.get(), Limits<T>::digits - exponent, MPFR_RNDN);
  return std::fabs(mpfr_get_d(difference.get(), MPFR_RNDN));
}

// The expression is pasted in as it stands and may use x, y, z, n and the scratch variables t and
// i. The names must agree with those that Cases passes to reads().
std::string kernelFor(const MathFunction& function, const char* type) {
  return std::string("typedef ") + type + R"( T;
    float __precise_fp32_div_f32(float, float), __precise_fp32_sqrt_f32(float);
    kernel void run(global T* out, global const T* xs, global const T* ys, global const T* zs, global const int* ns) {
      const size_t id = get_global_id(0);
      T x = xs[id], y = ys[id], z = zs[id], t;
      int n = ns[id], i;
      out[id] = )" +
         function.expression + ";\n}";
}

constexpr uint32_t kWave = 64;

template <class T>
uint64_t countInstructions(wave::Executable& program) {
  // All lanes get equal arguments, so they don't part at a branch; y serves as zs too.
  std::vector<T> out(kWave), x(kWave, T(0.7)), y(kWave, T(0.3));
  std::vector<int> n(kWave, 3);
  program.run("run", {{kWave}, {kWave}}, {out, x, y, y, n});
  return program.instructions;
}

}  // namespace

template <class T>
Measurement measure(const MathFunction& function, wave::Chip chip, size_t randomCount) {
  wave::Executable program(wave::Language::Spir,
                           spirOf(kernelFor(function, kFlushes<T> ? "float" : "double")), {chip});
  Measurement measurement;
  measurement.instructions = countInstructions<T>(program);
  measurement.vectorRegisters = program.deviceCode("run").vectorRegisters;

  Cases<T> cases(function, randomCount);
  std::vector<T> results(cases.x.size());
  program.run("run", {{uint32_t(results.size())}, {kWave}}, {results, cases.x, cases.y, cases.z, cases.n});

  // With enough digits for any sum, nothing is rounded twice.
  const bool isRoundedCorrectly = (kFlushes<T> ? function.floatLimit : function.doubleLimit) == 0;
  // A product of two doubles has bits from 2^-2148 to below 2^2048, 4196 in all, so 4400 hold it
  // together with an addend.
  Number exact(isRoundedCorrectly ? 4400 : Limits<T>::digits + 24);
  for (size_t i = 0; i < results.size(); ++i) {
    Number x(Limits<T>::digits, cases.x[i]), y(Limits<T>::digits, cases.y[i]),
        z(Limits<T>::digits, cases.z[i]);
    function.reference(exact.get(), {x.get(), y.get(), z.get(), cases.n[i]});
    const double error = errorOf(results[i], exact.get(), function, isRoundedCorrectly);
    if (error <= measurement.worstError) continue;
    measurement.worstError = error;
    std::ostringstream text;
    text << std::hexfloat << function.expression << " with x = " << cases.x[i] << ", y = " << cases.y[i]
         << ", z = " << cases.z[i] << ", n = " << cases.n[i] << " gives " << results[i] << " for "
         << mpfr_get_d(exact.get(), MPFR_RNDN);
    measurement.worstCase = text.str();
  }
  mpfr_free_cache();
  return measurement;
}

// The template's body is in this file, so other files can link to these two types alone.
template Measurement measure<float>(const MathFunction&, wave::Chip, size_t);
template Measurement measure<double>(const MathFunction&, wave::Chip, size_t);

}  // namespace accuracy
