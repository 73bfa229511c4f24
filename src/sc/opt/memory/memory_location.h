#pragma once
#include <optional>

#include "sc/ir/inst.h"

namespace sc {

// The bytes that an access to private or group memory touches. Locations can be compared only if they have
// the same base.
struct MemoryLocation {
  const SCOperand* base = nullptr;  // the register that the offset is added to; null: none
  uint32_t baseSubLoc = 0;
  uint32_t offset = 0;  // wraps around, as addresses do
  uint32_t size = 0;

  bool HasBaseOf(const MemoryLocation& other) const {
    return base == other.base && baseSubLoc == other.baseSubLoc;
  }
  bool operator==(const MemoryLocation& other) const {
    return HasBaseOf(other) && offset == other.offset && size == other.size;
  }
  MemoryLocation Byte(uint32_t i) const { return {base, baseSubLoc, offset + i, 1}; }
};

// Of a plain load or store. Nothing for a generic access, which may touch any byte: one with a flat address,
// with two addresses or with an index into private memory, and whatever others may wait for.
std::optional<MemoryLocation> FindPreciseLocation(const SCInst* inst);

}  // namespace sc
