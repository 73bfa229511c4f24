#pragma once
#include <array>
#include <cstdint>

namespace wave {

// An element of a typed buffer.
struct BufferFormat {
  uint32_t data;    // which sizes its components have
  uint32_t number;  // what their bits mean

  unsigned bytes() const;
  unsigned components() const;
  // Components as registers hold them: floating point or integers. Those that the format lacks are 0, 0,
  // 0, 1.
  std::array<uint32_t, 4> load(const uint8_t* from) const;
  void store(uint8_t* to, const uint32_t* components) const;
};

}  // namespace wave
