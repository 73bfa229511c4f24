// The chips by instruction set, and their names.
#include "sc/core/chip.h"

#include <iterator>

namespace sc {
namespace {

// By instruction set.
constexpr int32_t kChips[] = {
    0, 5, 6, 8, 9, 7, 10, 11, 14, 15, 16, SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL, SCCHIP_QUOR};

}  // namespace

TargetChip TargetChipOf(uint32_t instructionSet) {
  const bool known = instructionSet < sizeof kChips / sizeof *kChips;
  return static_cast<TargetChip>(known ? kChips[instructionSet] : 0);
}

const char* TargetChipName(TargetChip chip) {
  constexpr const char* kNames[] = {"None",    "Vardik",  "Hobrin", "Lunsk",  "Perrow",  "Omba",
                                    "Quindle", "Morvith", "Drall",  "Tarsk",  "Tessup",  "Larrow",
                                    "Pallow",  "Kestrin", "Movell", "Zindar", "Velmont", "Vessa",
                                    "Sabrel",  "Brimmel", "Quor",   "GenIL",  "GenDxAsm"};
  static_assert(std::size(kNames) == 23);
  return kNames[static_cast<size_t>(chip) < std::size(kNames) ? chip : 0];
}

}  // namespace sc
