// What is asked of every chip, and the way to each chip's own description.
#include "ilc/chip/hw_limits.h"

#include "ilc/chip/older/target.h"
#include "ilc/chip/pd/target.h"

namespace ilc {
namespace {

// The option that keeps the denormals of an operation's result.
int KeepDenormalsFlagOf(Op op, int flavor, bool halvesHaveFlag) {
  if (op == IrFlt64To32) return sc::SCFLAG_KEEP_DENORMALS_F32;
  if (flavor == FlavorDouble || flavor == FlavorDoubleRoot) return sc::SCFLAG_KEEP_DENORMALS_F64;
  return halvesHaveFlag && op >= IrFlt32ToFlt16 && op <= IrFlt32ToFlt16PlusInf
             ? sc::SCFLAG_KEEP_DENORMALS_F16
             : sc::SCFLAG_KEEP_DENORMALS_F32;
}

}  // namespace

bool HwLimits::IsLegalResultShift(int shift, Op op) const {
  constexpr int kLeast = -1, kMost = 2;
  if (shift == 0) return true;
  if (facts.shiftsFlushDenormals && ops.GetINSTFlag(op, InstFloatResult) &&
      compiler_->OptFlagIsOn(KeepDenormalsFlagOf(op, ops.Flavor(op), facts.halvesHaveDenormFlag)))
    return false;
  const bool isFused = op == IrFMA || ((op == IrMulAddFloat || op == IrMulAddIEEE) &&
                                       compiler_->OptFlagIsOn(sc::SCFLAG_FMA_FOR_MAD));
  return !isFused && op != IrFREXP64 && !ops.GetINSTFlag(op, InstNoResultShift | InstInt | InstFloatToInt) &&
         shift >= kLeast && shift <= kMost;
}

bool HwLimits::IsLegalResultClamp(Op op) const {
  return op != IrFREXP64 && !ops.GetINSTFlag(op, InstInt | InstFloatToInt) &&
         (facts.clampsInterpolated || ops.Flavor(op) != FlavorInterpolation);
}

RegisterFile HwLimits::Registers(const CFG*) const { return {}; }

HwLimits* NewHwLimits(sc::TargetChip chip, sc::CompilerBase* compiler, const SCDovrCompileState* client) {
  switch (sc::FactsOf(chip).generation) {
    case sc::SCGEN_NONE:
      return nullptr;
    case sc::SCGEN_PD:
      return NewPdTarget(chip, compiler);
    default:
      return NewOlderTarget(chip, compiler, client);
  }
}

}  // namespace ilc
