#include "ilc/chip/pd/target.h"

namespace ilc {
namespace {

ChipFacts Facts(sc::TargetChip which) {
  ChipFacts chip;
  chip.generation = Generation::PD;
  chip.shapes.newIR = true;
  chip.shapes.twoOperandPredicates = true;
  chip.shapes.aluDerivatives = true;
  chip.shapes.scratchThroughMemory = true;
  chip.shapes.scratchViaVertexFetch = true;
  chip.numUavs = 1024;
  chip.sharedMemoryBytes = sc::FactsOf(which).totalLdsSize;
  chip.ieeeFloatMath = true;
  chip.signed24BitMultiply = true;
  chip.shiftsFlushDenormals = true;
  chip.halvesHaveDenormFlag = true;
  chip.clampsInterpolated = false;
  return chip;
}

class PdTarget final : public HwLimits {
 public:
  PdTarget(sc::TargetChip chip, sc::CompilerBase* compiler) : HwLimits(chip, Facts(chip), compiler) {}
};

}  // namespace

HwLimits* NewPdTarget(sc::TargetChip chip, sc::CompilerBase* compiler) {
  return compiler->irArena.New<PdTarget>(chip, compiler);
}

}  // namespace ilc
