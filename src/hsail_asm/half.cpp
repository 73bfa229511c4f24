#include "hsail_asm/values.h"

// Halves from singles and back.
namespace HSAIL_ASM {

using kcl::loadAs;

// Rounds to the nearest half, ties away from zero.
f16_t f16_t::singles2halfp(f32_t value) {
  const auto single = loadAs<uint32_t>(&value);
  const uint32_t sign = single >> 16 & 0x8000;
  const int exponent = int(single >> 23 & 0xFF) - 127;
  const uint32_t fraction = single & 0x7FFFFF;
  const auto half = [&](uint32_t magnitude) { return f16_t{static_cast<uint16_t>(sign | magnitude)}; };

  if (exponent == 128 && fraction) return f16_t{0xFE00};
  if (exponent > 15) return half(0x7C00);
  if (exponent < -25) return half(0);
  // The highest dropped bit decides; what it adds may carry into the exponent.
  if (exponent < -14) {
    const uint32_t subnormal = (fraction | 0x800000) >> (-14 - exponent);
    return half((subnormal >> 13) + (subnormal >> 12 & 1));
  }
  return half((uint32_t(exponent + 15) << 10 | fraction >> 13) + (fraction >> 12 & 1));
}

f32_t f16_t::halfp2singles(uint16_t bits) {
  const uint32_t sign = uint32_t(bits & 0x8000) << 16;
  const uint32_t exponent = bits >> 10 & 0x1F;
  uint32_t fraction = bits & 0x3FF;
  const auto single = [](uint32_t pattern) { return loadAs<f32_t>(&pattern); };

  if (exponent == 31) return single(fraction ? 0xFFC00000 : sign | 0x7F800000);
  if (exponent) return single(sign | (exponent + 112) << 23 | fraction << 13);
  if (!fraction) return single(sign);
  uint32_t biased = 113;  // a subnormal half is a normal single
  for (; !(fraction & 0x400); fraction <<= 1) --biased;
  return single(sign | biased << 23 | (fraction & 0x3FF) << 13);
}

}  // namespace HSAIL_ASM
