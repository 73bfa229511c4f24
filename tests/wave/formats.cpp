/*
 * Converts elements between their packed bits in memory and four 32-bit register values. The data
 * code of a format picks a row of bit sizes, the number code picks the conversion, and the selects
 * route components to registers. Loading decodes first and applies the selects last; storing
 * undoes the selects first, then encodes each component and merges it into the bytes already
 * there. A data code without sizes throws Trouble on either path.
 */
#include "formats.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "wave_state.h"

namespace wave {

namespace {

// By data format.
constexpr ComponentSizes sizes[] = {
    {},
    {8},
    {16},
    {8, 8},
    {32},
    {16, 16},
    {11, 11, 10},
    {10, 11, 11},
    {2, 10, 10, 10},
    {10, 10, 10, 2},
    {8, 8, 8, 8},
    {32, 32},
    {16, 16, 16, 16},
    {32, 32, 32},
    {32, 32, 32, 32},
    {},
    {5, 6, 5},  // only images have these
    {5, 5, 5, 1},
};

// The range test has to come first, since the second test indexes the table. Empty rows, 0 and 15,
// throw too, so callers get at least one component.
const uint8_t* sizesOf(const Format& format) {
  if (format.data >= std::size(sizes) || !sizes[format.data][0])
    throw Trouble("accesses memory with the data format " + std::to_string(format.data));
  return sizes[format.data].data();
}

uint32_t bitsOf(float value) { return loadAs<uint32_t>(&value); }

uint32_t decodeComponent(uint32_t raw, unsigned bits, uint32_t number) {
  auto largest = static_cast<float>((uint64_t{1} << bits) - 1);
  // Moves the component's top bit to bit 31 and back, which extends the sign: 8 bits of 0xFF
  // become 0xFF000000, then -1. A width of 0 would shift by 32, which is undefined.
  int32_t signedRaw = static_cast<int32_t>(raw << (32 - bits)) >> (32 - bits);
  auto value = static_cast<float>(signedRaw), half = static_cast<float>((uint64_t{1} << (bits - 1)) - 1);
  switch (number) {
    case UNORM:
      return bitsOf(static_cast<float>(raw) / largest);
    case SNORM:
      // The lowest code lies just outside the range: for 8 bits, -128 / 127 is about -1.008 and
      // becomes -1.
      return bitsOf(std::max(value / half, -1.0f));
    case SNORM_OGL:
      // Spreads the codes evenly with none at zero: for 8 bits, -128 gives -255 / 255 = -1 and 127
      // gives 1.
      return bitsOf((2 * value + 1) / largest);
    case USCALED:
      return bitsOf(static_cast<float>(raw));
    case SSCALED:
      return bitsOf(value);
    case UINT:
      return raw;
    case SINT:
      return static_cast<uint32_t>(signedRaw);
  }
  if (bits == 32) return raw;
  if (bits == 16) return bitsOf(static_cast<float>(toDouble(Half{static_cast<uint16_t>(raw)})));
  throw Trouble("loads floating point of " + std::to_string(bits) + " bits, which the executor lacks");
}

uint32_t encodeComponent(uint32_t value, unsigned bits, uint32_t number) {
  double top = std::ldexp(1.0, static_cast<int>(bits)) - 1,
         half = std::ldexp(1.0, static_cast<int>(bits) - 1) - 1;
  double x = loadAs<float>(&value);
  // A NaN would pass through the clamps below, and converting it to an integer is undefined.
  if (number < UINT && std::isnan(x)) x = 0;
  auto whole = [](double rounded) {
    // Going through 64 signed bits keeps both negative results and values up to 2^32 - 1. The
    // surplus sign bits of narrow components are masked off in store().
    return static_cast<uint32_t>(static_cast<int64_t>(std::nearbyint(rounded)));
  };
  switch (number) {
    case UNORM:
      return whole(std::clamp(x, 0.0, 1.0) * top);
    case SNORM:
      return whole(std::clamp(x, -1.0, 1.0) * half);
    case USCALED:
      return whole(std::clamp(std::trunc(x), 0.0, top));
    case SSCALED:
      return whole(std::clamp(std::trunc(x), -half - 1, half));
    case UINT:
      // Saturates instead of wrapping: 300 stored in 8 bits becomes 255.
      return static_cast<uint32_t>(std::min<double>(value, top));
    case SINT:
      return whole(std::clamp<double>(static_cast<int32_t>(value), -half - 1, half));
  }
  if (number == FLOAT && bits == 32) return value;
  if (number == FLOAT && bits == 16) return toHalf(x, Rounding::NearestEven, true).bits;
  throw Trouble("stores with the number format " + std::to_string(number) + ", which the executor lacks");
}

}  // namespace

uint32_t dataFormatOf(const ComponentSizes& wanted) {
  const auto* found = std::find(std::begin(sizes), std::end(sizes), wanted);
  return found == std::end(sizes) ? 0 : found - sizes;
}

unsigned Format::components() const {
  const uint8_t* of = sizesOf(*this);
  return static_cast<unsigned>(std::count_if(of, of + 4, [](uint8_t bits) { return bits != 0; }));
}

unsigned Format::bytes() const {
  const uint8_t* of = sizesOf(*this);
  return (of[0] + of[1] + of[2] + of[3]) / 8u;
}

uint32_t Format::one() const { return isInteger() ? 1 : bitsOf(1.0f); }

Components Format::selected(const Components& stored) const {
  Components result;
  for (unsigned r = 0; r < result.size(); ++r)
    result[r] = select(r) >= FIRST ? stored[select(r) - FIRST] : select(r) == ONE ? one() : 0;
  return result;
}

Components Format::load(const uint8_t* from) const {
  Components result = {0, 0, 0, one()};
  const uint8_t* of = sizesOf(*this);
  for (unsigned c = 0, at = 0; c < components(); at += of[c++]) {
    uint64_t words = 0;
    // Stops at the element's end, so a load near the end of a buffer touches no byte behind it.
    std::memcpy(&words, from + at / 8, std::min(8u, bytes() - at / 8));
    uint64_t mask = (uint64_t{1} << of[c]) - 1;
    result[c] = decodeComponent(static_cast<uint32_t>(words >> at % 8 & mask), of[c], number);
  }
  return selected(result);
}

void Format::store(uint8_t* to, const Components& registers) const {
  Components values = {};
  // Runs downwards so that the lowest register writes last and wins. Components that no register
  // selects are stored from 0.
  for (unsigned r = registers.size(); r-- > 0;)
    if (select(r) >= FIRST) values[select(r) - FIRST] = registers[r];
  const uint8_t* of = sizesOf(*this);
  for (unsigned c = 0, at = 0; c < components(); at += of[c++]) {
    unsigned count = std::min(8u, bytes() - at / 8);
    uint64_t words = 0;
    std::memcpy(&words, to + at / 8, count);
    uint64_t mask = ((uint64_t{1} << of[c]) - 1) << at % 8;
    // Only this component's bits change. In 5, 6, 5 the second starts at bit 5, so the mask is
    // 0x7E0 and its neighbours survive.
    words = (words & ~mask) | (uint64_t{encodeComponent(values[c], of[c], number)} << at % 8 & mask);
    std::memcpy(to + at / 8, &words, count);
  }
}

}  // namespace wave
