#pragma once
#include <cstdint>

namespace sc {

// Chips as the compiler numbers them. Older ones have lower numbers and another road.
enum TargetChip : int32_t {
  SCCHIP_NONE = 0,
  SCCHIP_VESSA = 17,
  SCCHIP_SABREL = 18,
  SCCHIP_BRIMMEL = 19,
  SCCHIP_QUOR = 20
};

// The chip of an instruction set, SCCHIP_NONE when the compiler knows none.
TargetChip TargetChipOf(uint32_t instructionSet);
const char* TargetChipName(TargetChip chip);

}  // namespace sc
