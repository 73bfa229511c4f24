// The words by which the chip knows an image and a sampler: the executor reads what the runtime writes.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace wave {

struct Field {
  uint8_t word, firstBit, bits;
};

template <size_t size>
struct Descriptor {
  std::array<uint32_t, size> words = {};

  uint32_t get(Field field) const { return words[field.word] >> field.firstBit & maskOf(field); }
  void set(Field field, uint64_t value) { words[field.word] |= (value & maskOf(field)) << field.firstBit; }

 private:
  static uint32_t maskOf(Field field) { return ~0u >> (32 - field.bits); }
};

namespace buffer_field {
constexpr Field baseLow = {0, 0, 32}, baseHigh = {1, 0, 16}, stride = {1, 16, 14}, swizzles = {1, 31, 1};
constexpr Field records = {2, 0, 32};
constexpr Field selects = {3, 0, 12}, numberFormat = {3, 12, 3}, dataFormat = {3, 15, 4};
constexpr Field elementSize = {3, 19, 2}, indexStride = {3, 21, 2}, addsLane = {3, 23, 1};
}  // namespace buffer_field

// The shader compiler reads the sizes, so their places are fixed by src/sc/brig/images.cpp. Rows, slices and
// layers follow each other without gaps.
namespace image_field {
constexpr unsigned baseShift = 8;
constexpr Field baseLow = {0, 0, 32}, baseHigh = {1, 0, 8}, dataFormat = {1, 20, 6},
                numberFormat = {1, 26, 4};
constexpr Field lastColumn = {2, 0, 14}, lastRow = {2, 14, 14}, lastSlice = {4, 0, 13},
                lastLayer = {5, 13, 13};
constexpr Field selects = {3, 0, 12}, type = {3, 28, 4};
}  // namespace image_field

// The highest bit tells an image's descriptor from a buffer's.
enum class ImageType : uint8_t { Buffer = 0, Line = 8, Plane, Volume, Cube, LineArray, PlaneArray };

constexpr bool isArray(ImageType type) { return type >= ImageType::LineArray; }
constexpr unsigned facesOf(ImageType type) { return type == ImageType::Cube ? 6 : 1; }
// Without an array's index or a cube's face.
constexpr unsigned dimensionsOf(ImageType type) {
  if (type == ImageType::Volume) return 3;
  return type == ImageType::Plane || type == ImageType::PlaneArray || type == ImageType::Cube ? 2 : 1;
}

namespace sampler_field {
constexpr Field addressing[] = {{0, 0, 3}, {0, 3, 3}, {0, 6, 3}};
constexpr Field comparison = {0, 12, 3}, isUnnormalized = {0, 15, 1}, filter = {2, 20, 2};
}  // namespace sampler_field

// What lies beyond an image's edges.
enum class Addressing : uint8_t { Repeat, Mirror, Edge, MirrorOnce, None, Border = 6 };
enum class Filter : uint8_t { Nearest, Linear };
// Of a program's value with a texel: a bit for less, equal and greater each.
enum class Comparison : uint8_t {
  Never,
  Less,
  Equal,
  LessOrEqual,
  Greater,
  NotEqual,
  GreaterOrEqual,
  Always
};

}  // namespace wave
