#pragma once
#include <cstdint>

// Offsets below these fit into a memory access.
namespace sc {

constexpr uint32_t kBufferOffsets = 1 << 12;
constexpr uint32_t kDataShareOffsets = 1 << 16;

}  // namespace sc
