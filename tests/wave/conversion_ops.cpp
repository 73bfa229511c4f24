// Vector instructions that convert between types.
#include <algorithm>
#include <cmath>

#include "lanes.h"

namespace wave {

namespace {

// Towards zero; what the type can't hold becomes its nearest value, and a NaN 0.
template <class T>
T toInteger(double x) {
  using Limits = std::numeric_limits<T>;
  // Must come first: a NaN fails both compares below, and casting it to an integer is undefined.
  if (std::isnan(x)) return 0;
  // Both limits are settled before the cast, which is undefined for values out of range. A double
  // holds the limits of the types used here exactly, as a float would not for 32 bits.
  if (x <= static_cast<double>(Limits::min())) return Limits::min();
  if (x >= static_cast<double>(Limits::max())) return Limits::max();
  return static_cast<T>(x);
}

// Zeros pass the exponent test as well, but copysign gives them back unchanged.
float prepared(float x, const Modes& m) {
  bool isDenormal = !(loadAs<uint32_t>(&x) & 0x7F800000);
  return isDenormal && !m.wave.keepsSources(false) ? std::copysign(0.0f, x) : x;
}

// The host is set up for single precision, and would take denormal doubles for zeros when single ones are. A
// tiny number that isn't denormal gives the same result.
float toSingle(double x, const Modes& m) {
  // The class is read from the bits, as a compare on the host might already take the denormal for
  // zero.
  const auto bits = loadAs<uint64_t>(&x);
  constexpr uint64_t exponent = 0x7FF0000000000000, fraction = 0x000FFFFFFFFFFFFF;
  if ((bits & exponent) || !(bits & fraction)) return static_cast<float>(x);
  // 2^-1000 is a normal double but far below the smallest float, so it rounds to zero or to that
  // smallest float just as the denormal would in the same rounding mode.
  return static_cast<float>(std::copysign(m.wave.keepsSources(true) ? 0x1p-1000 : 0.0, x));
}

// A fraction of the largest value, rounded half away from zero.
template <class T>
T toNormalized(float x) {
  constexpr double scale = std::numeric_limits<T>::max();
  constexpr double lowest = std::is_signed_v<T> ? -1 : 0;
  // The clamp would let a NaN through to the cast.
  if (std::isnan(x)) return 0;
  // For int16_t, 0.5 becomes 16383.5 and then 16384, and -1 becomes -32767, so -32768 never comes
  // out. The product is exact in double precision, so halves are recognized reliably.
  return static_cast<T>(std::round(std::clamp<double>(x, lowest, 1) * scale));
}

// Rounded as the host's arithmetic is set up.
uint32_t toByte(float x) { return std::isnan(x) ? 255 : toInteger<uint8_t>(std::nearbyint(x)); }

// Only the low two bits of the index count, and the byte must already be below 256. Index 1 and
// byte 0xAB turn 0x11223344 into 0x1122AB44.
uint32_t withByte(uint32_t word, uint32_t index, uint32_t byte) {
  uint32_t shift = 8 * (index & 3);
  return (word & ~(0xFFu << shift)) | byte << shift;
}

// Both halves go through uint16_t, so that the sign of a negative low half doesn't spill into the
// high one: -1 and 2 give 0x0002FFFF. Wider values are cut, so callers limit them first.
template <class T>
uint32_t pack(T low, T high) {
  return static_cast<uint16_t>(low) | uint32_t{static_cast<uint16_t>(high)} << 16;
}

Half toHalfOf(float x, const Modes& m) { return m.narrow(prepared(x, m)); }
// Rounds towards zero whatever the mode says, but the mode still decides about denormals.
uint16_t truncatedToHalf(float x, const Modes& m) {
  return toHalf(prepared(x, m), Rounding::Zero, m.wave.keepsHalfResults()).bits;
}

void addBetweenFloats(Table& t) {
  t["v_cvt_f32_f64"] = lanes([](double x, const Modes& m) { return toSingle(x, m); }, Floats::Single);
  t["v_cvt_f64_f32"] =
      lanes([](float x, const Modes& m) { return static_cast<double>(prepared(x, m)); }, Floats::Exact);
  t["v_cvt_f16_f32"] = lanes([](float x, const Modes& m) { return toHalfOf(x, m); }, Floats::Exact);
  t["v_cvt_f32_f16"] =
      lanes([](Half x, const Modes& m) { return static_cast<float>(m.widen(x)); }, Floats::Exact);
  t["v_cvt_pkrtz_f16_f32"] = lanes(
      [](float a, float b, const Modes& m) { return pack(truncatedToHalf(a, m), truncatedToHalf(b, m)); },
      Floats::Exact);
}

void addFromIntegers(Table& t) {
  // A float has 24 digits, so larger integers are rounded here; the doubles below hold any 32-bit
  // integer exactly.
  t["v_cvt_f32_i32"] = lanes([](int32_t x) { return static_cast<float>(x); });
  t["v_cvt_f32_u32"] = lanes([](uint32_t x) { return static_cast<float>(x); });
  t["v_cvt_f64_i32"] = lanes([](int32_t x) { return static_cast<double>(x); });
  t["v_cvt_f64_u32"] = lanes([](uint32_t x) { return static_cast<double>(x); });
  t["v_cvt_f16_i16"] = lanes([](int16_t x, const Modes& m) { return m.narrow(x); });
  t["v_cvt_f16_u16"] = lanes([](uint16_t x, const Modes& m) { return m.narrow(x); });
  t["v_cvt_f32_ubyte0"] = lanes([](uint32_t x) { return static_cast<float>(x & 0xFF); });
  t["v_cvt_f32_ubyte1"] = lanes([](uint32_t x) { return static_cast<float>(x >> 8 & 0xFF); });
  t["v_cvt_f32_ubyte2"] = lanes([](uint32_t x) { return static_cast<float>(x >> 16 & 0xFF); });
  t["v_cvt_f32_ubyte3"] = lanes([](uint32_t x) { return static_cast<float>(x >> 24); });
  // The two shifts extend the sign of the low four bits: 0xF becomes -1 and then -0.0625. Results
  // run from -0.5 to 0.4375.
  t["v_cvt_off_f32_i4"] =
      lanes([](uint32_t x) { return static_cast<float>(static_cast<int32_t>(x << 28) >> 28) / 16; });
}

void addToIntegers(Table& t) {
  t["v_cvt_i32_f32"] = lanes([](float x) { return toInteger<int32_t>(x); });
  t["v_cvt_u32_f32"] = lanes([](float x) { return toInteger<uint32_t>(x); });
  t["v_cvt_i32_f64"] = lanes([](double x) { return toInteger<int32_t>(x); });
  t["v_cvt_u32_f64"] = lanes([](double x) { return toInteger<uint32_t>(x); });
  t["v_cvt_i16_f16"] = lanes([](Half x, const Modes& m) { return toInteger<int16_t>(m.widen(x)); });
  t["v_cvt_u16_f16"] = lanes([](Half x, const Modes& m) { return toInteger<uint16_t>(m.widen(x)); });
  // The floor comes before toInteger, which would cut -1.5 to -1 instead of -2. Flushing matters
  // as well: a negative denormal gives -1 when kept and 0 when flushed.
  t["v_cvt_flr_i32_f32"] =
      lanes([](float x, const Modes& m) { return toInteger<int32_t>(std::floor(double{prepared(x, m)})); },
            Floats::Exact);
  // Halves go up: 2.5 gives 3 and -2.5 gives -2. The sum is made in double precision, since in
  // single precision the float just below 0.5 could round up to 1.
  t["v_cvt_rpi_i32_f32"] = lanes(
      [](float x, const Modes& m) { return toInteger<int32_t>(std::floor(double{prepared(x, m)} + 0.5)); },
      Floats::Exact);
}

void addPacking(Table& t) {
  // Values out of range stick to the nearest limit, so 40000 becomes 32767 before pack cuts it to
  // 16 bits.
  t["v_cvt_pk_i16_i32"] = lanes([](int32_t a, int32_t b) {
    return pack(std::clamp(a, -0x8000, 0x7FFF), std::clamp(b, -0x8000, 0x7FFF));
  });
  t["v_cvt_pk_u16_u32"] =
      lanes([](uint32_t a, uint32_t b) { return pack(std::min(a, 0xFFFFu), std::min(b, 0xFFFFu)); });
  t["v_cvt_pknorm_i16_f32"] =
      lanes([](float a, float b) { return pack(toNormalized<int16_t>(a), toNormalized<int16_t>(b)); },
            Floats::Exact);
  t["v_cvt_pknorm_u16_f32"] =
      lanes([](float a, float b) { return pack(toNormalized<uint16_t>(a), toNormalized<uint16_t>(b)); },
            Floats::Exact);
  // The third operand is the word whose other three bytes survive. An x of 300 writes 255, and one
  // of -3 writes 0.
  t["v_cvt_pk_u8_f32"] = t["v_cvt_pkaccum_u8_f32"] =
      lanes([](float x, uint32_t index, uint32_t old) { return withByte(old, index, toByte(x)); });
}

}  // namespace

void addConversions(Table& t) {
  addBetweenFloats(t);
  addFromIntegers(t);
  addToIntegers(t);
  addPacking(t);
}

}  // namespace wave
