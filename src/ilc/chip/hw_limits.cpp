// Chips: the facts of each, and what holds for all.
#include "ilc/chip/hw_limits.h"

#include "ilc/ir/cfg.h"

namespace ilc {

bool HwLimits::IsLegalInput(const IRInst*, int, const IRInst*, bool, bool) const { return true; }
bool HwLimits::IsLegalSwizzle(const IRInst*, int, SwizzleOrMaskInfo, const IRInst*) const { return true; }
bool HwLimits::IsLegalResultShift(int shift, Op op) const {
  return shift == 0 || !ops.GetINSTFlag(op, InstNoResultShift | InstInt | InstFloatToInt);
}
bool HwLimits::EncodeConstantValue(const ChannelNumberReps&, SwizzleOrMaskInfo, int32_t*) const {
  return false;
}
void HwLimits::PostExpansionProcessing(CFG*) {}

namespace {

constexpr ChipFacts Larrow() {
  ChipFacts chip;
  chip.name = "Larrow";
  chip.generation = Generation::Marb;
  chip.numUavs = 12;
  chip.sharedMemoryBytes = 32768;
  chip.ieeeFloatMath = true;
  chip.nativeUavs = true;
  chip.nativeBarrier = true;
  chip.atomicCompareChannel = 3;
  return chip;
}
constexpr ChipFacts Vessa() {
  ChipFacts chip;
  chip.name = "Vessa";
  chip.generation = Generation::PD;
  chip.shapes.newIR = true;
  chip.shapes.twoOperandPredicates = true;
  chip.shapes.aluDerivatives = true;
  chip.shapes.scratchThroughMemory = true;
  chip.shapes.scratchViaVertexFetch = true;
  chip.numUavs = 1024;
  chip.sharedMemoryBytes = 32768;
  chip.ieeeFloatMath = true;
  chip.signed24BitMultiply = true;
  chip.double64WritesTwoWords = true;
  chip.sineInRadians = true;
  chip.nativeUavs = true;
  chip.nativeBarrier = true;
  return chip;
}
constexpr ChipFacts Sabrel() {
  ChipFacts chip = Vessa();
  chip.name = "Sabrel";
  chip.sharedMemoryBytes = 65536;
  return chip;
}
constexpr ChipFacts Brimmel() {
  ChipFacts chip = Sabrel();
  chip.name = "Brimmel";
  return chip;
}
constexpr ChipFacts Quor() {
  ChipFacts chip = Brimmel();
  chip.name = "Quor";
  return chip;
}

}  // namespace

HwLimits* NewHwLimits(sc::TargetChip chip) {
  switch (chip) {
    case sc::SCCHIP_LARROW:
      return new HwLimits(Larrow());
    case sc::SCCHIP_VESSA:
      return new HwLimits(Vessa());
    case sc::SCCHIP_SABREL:
      return new HwLimits(Sabrel());
    case sc::SCCHIP_BRIMMEL:
      return new HwLimits(Brimmel());
    case sc::SCCHIP_QUOR:
      return new HwLimits(Quor());
    default:
      return nullptr;
  }
}

}  // namespace ilc
