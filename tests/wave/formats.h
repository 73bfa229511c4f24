// How the elements of typed buffers and the texels of images lie in memory.
#pragma once
#include <array>
#include <cstdint>

namespace wave {

// As registers hold them: floating point or integers.
using Components = std::array<uint32_t, 4>;

enum NumberFormat : uint32_t { UNORM, SNORM, USCALED, SSCALED, UINT, SINT, SNORM_OGL, FLOAT };

// Bits of each component, the lowest first.
using ComponentSizes = std::array<uint8_t, 4>;
// 0 when the chip has none such.
uint32_t dataFormatOf(const ComponentSizes&);

// What a register gets: a constant, or a component as it lies in memory.
enum Select : uint8_t { ZERO, ONE, FIRST = 4, SECOND, THIRD, FOURTH };
constexpr unsigned selectBits = 3;
constexpr uint32_t packSelects(Select x, Select y, Select z, Select w) {
  return x | y << selectBits | z << 2 * selectBits | w << 3 * selectBits;
}

struct Format {
  uint32_t data;    // which sizes its components have
  uint32_t number;  // what their bits mean
  uint32_t selects = packSelects(FIRST, SECOND, THIRD, FOURTH);

  unsigned bytes() const;
  bool isInteger() const { return number == UINT || number == SINT; }

  // Components that the format lacks are 0, 0, 0, 1.
  Components load(const uint8_t* from) const;
  // A component that several registers would be loaded from is stored from the first of them.
  void store(uint8_t* to, const Components&) const;
  // What an image has beyond its edges.
  Components border() const { return selected({}); }

 private:
  unsigned components() const;
  uint32_t one() const;
  uint32_t select(unsigned index) const { return selects >> selectBits * index & ((1 << selectBits) - 1); }
  Components selected(const Components&) const;
};

}  // namespace wave
