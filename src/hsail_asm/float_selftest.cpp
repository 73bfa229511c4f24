/*
 * Tests float conversions over a range of exponents and counts the failures. testc99 writes a
 * value as C99 text, reads it back and expects the same bits. testf16vsf32 rounds a single to a
 * half and accepts a small error. Failures are also written to the standard error stream.
 */
#include <cmath>
#include <iostream>

#include "hsail_asm/float_text.h"

// Checks that floats come back from their text and from halves.
namespace HSAIL_ASM {

namespace {
// Some significands with both signs: about 4/3 and 5/3, and others with mixed bits.
constexpr uint16_t kHalves[] = {0x3D55, 0x3EAA, 0xBD55, 0xBEAA, 0x3D7D, 0x3E82, 0xBD7D, 0xBE82};
constexpr uint32_t kSingles[] = {0x3FAAAAAA, 0x3FD55555, 0xBFAAAAAA, 0xBFD55555,
                                 0x3FAFAFAF, 0x3FD05050, 0xBFAFAFAF, 0xBFD05050};
constexpr uint64_t kDoubles[] = {0x3FF5555555555555, 0x3FFAAAAAAAAAAAAA, 0xBFF5555555555555,
                                 0xBFFAAAAAAAAAAAAA, 0x3FF5F5F5F5F5F5F5, 0x3FFA0A0A0A0A0A0A,
                                 0xBFF5F5F5F5F5F5F5, 0xBFFA0A0A0A0A0A0A};
// The argument just selects the overload. Returning a reference keeps the array type, which the
// range-based loop needs.
const auto& samplesOf(f16_t) { return kHalves; }
const auto& samplesOf(f32_t) { return kSingles; }
const auto& samplesOf(f64_t) { return kDoubles; }

f64_t widen(f16_t value) { return value.toFloat(); }
f64_t widen(f64_t value) { return value; }

// A half is scaled as a single and then rounded back. Being no template, this overload is
// preferred for f16_t.
f16_t scale(f16_t value, int exponent) { return f16_t::singles2halfp(std::ldexp(value.toFloat(), exponent)); }
template <class T>
T scale(T value, int exponent) {
  return std::ldexp(value, exponent);
}

// Returns 1 so that callers can add it to their count.
int reportFailure(const char* test, int exponent, f64_t value) {
  std::cerr << test << " test failed on e=" << exponent << ", value=" << value << std::endl;
  return 1;
}
}  // namespace

template <class T>
int testc99() {
  using Traits = IEEE754BasicTraits<T>;
  using Bits = typename Traits::Bits;
  int failures = 0;
  // Runs from the largest finite exponent down to the smallest subnormal: with a bias of 127 and
  // 23 fraction bits, from 127 to -149.
  for (int e = Traits::kExponentBias; e >= 1 - Traits::kExponentBias - Traits::kFractionBits; --e) {
    for (const Bits sample : samplesOf(T())) {
      const T value = scale(kcl::loadAs<T>(&sample), e);
      const T back = readC99<T>(toC99str(value));
      // Bits are compared because == would accept 0 for -0. Scaling may round a subnormal, but
      // that happens before the text is made.
      if (kcl::loadAs<Bits>(&back) != kcl::loadAs<Bits>(&value))
        failures += reportFailure("C99", e, widen(value));
    }
  }
  return failures;
}
template int testc99<f16_t>();
template int testc99<f32_t>();
template int testc99<f64_t>();

int testf16vsf32() {
  constexpr uint32_t samples[] = {0x3FD55555, 0x3FAAAAAA, 0xBFD55555, 0xBFAAAAAA};
  int failures = 0;
  for (int e = 15; e >= -25; --e) {
    // One unit in the last place of a normal half, 2^-10 at e=0. Subnormal halves lie 2^-24 apart,
    // so the tolerance stops at half that step, 2^-25.
    const f32_t tolerance = std::ldexp(1.0f, std::max(e - 10, -25));
    for (const uint32_t sample : samples) {
      const f32_t value = std::ldexp(kcl::loadAs<f32_t>(&sample), e);
      const f32_t back = f16_t::singles2halfp(value).toFloat();
      // Negated so that a NaN, which fails the comparison, counts as a failure.
      if (!(std::fabs(back - value) <= tolerance)) failures += reportFailure("testf16vsf32", e, value);
    }
  }
  return failures;
}

int testFloatRelatedCode() { return testc99<f64_t>() + testc99<f32_t>() + testc99<f16_t>() + testf16vsf32(); }

}  // namespace HSAIL_ASM
