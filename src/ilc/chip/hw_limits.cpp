// What holds for a chip that says nothing else, and the way to each chip's own description.
#include "ilc/chip/hw_limits.h"

#include "ilc/chip/marb/target.h"
#include "ilc/chip/pd/target.h"

namespace ilc {

bool HwLimits::IsLegalResultShift(int shift, Op) const { return shift == 0; }
bool HwLimits::IsLegalResultClamp(Op) const { return true; }
RegisterFile HwLimits::Registers(const CFG*) const { return {}; }

HwLimits* NewHwLimits(sc::TargetChip chip, sc::CompilerBase* compiler) {
  switch (sc::FactsOf(chip).generation) {
    case sc::SCGEN_PD:
      return NewPdTarget(chip, compiler);
    case sc::SCGEN_MARB:
      return NewMarbTarget(compiler);
    default:
      return nullptr;
  }
}

}  // namespace ilc
