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
  chip.numRecordsInBytes = which >= sc::SCCHIP_BRIMMEL;
  chip.ieeeFloatMath = true;
  chip.signed24BitMultiply = true;
  return chip;
}

class PdTarget final : public HwLimits {
 public:
  PdTarget(sc::TargetChip chip, sc::CompilerBase* compiler) : HwLimits(Facts(chip), compiler) {}

  bool IsLegalResultShift(int shift, Op op) const override;
  bool IsLegalResultClamp(Op op) const override;
};

// The chip shifts results only where it makes zeros of denormal ones.
int KeepDenormalsFlagOf(Op op, int flavor) {
  if (op == IrFlt64To32) return sc::SCFLAG_KEEP_DENORMALS_F32;
  if (flavor == FlavorDouble || flavor == FlavorDoubleRoot) return sc::SCFLAG_KEEP_DENORMALS_F64;
  return op >= IrFlt32ToFlt16 && op <= IrFlt32ToFlt16PlusInf ? sc::SCFLAG_KEEP_DENORMALS_F16
                                                             : sc::SCFLAG_KEEP_DENORMALS_F32;
}

bool PdTarget::IsLegalResultShift(int shift, Op op) const {
  constexpr int kLeast = -1, kMost = 2;
  if (shift == 0) return true;
  if (ops.GetINSTFlag(op, InstFloatResult) && compiler_->OptFlagIsOn(KeepDenormalsFlagOf(op, ops.Flavor(op))))
    return false;
  const bool isFused = op == IrFMA || ((op == IrMulAddFloat || op == IrMulAddIEEE) &&
                                       compiler_->OptFlagIsOn(sc::SCFLAG_FMA_FOR_MAD));
  return !isFused && op != IrFREXP64 && !ops.GetINSTFlag(op, InstNoResultShift | InstInt | InstFloatToInt) &&
         shift >= kLeast && shift <= kMost;
}

bool PdTarget::IsLegalResultClamp(Op op) const {
  return op != IrFREXP64 && !ops.GetINSTFlag(op, InstInt | InstFloatToInt) &&
         ops.Flavor(op) != FlavorInterpolation;
}

}  // namespace

HwLimits* NewPdTarget(sc::TargetChip chip, sc::CompilerBase* compiler) {
  return compiler->irArena.New<PdTarget>(chip, compiler);
}

}  // namespace ilc
