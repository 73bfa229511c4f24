#pragma once
#include "ilc/chip/hw_limits.h"

namespace ilc {

// The chips of the PD family, from Vessa on, whose code the shader compiler makes. Most that sets them apart
// is that compiler's business (sc/core/chip.h).
HwLimits* NewPdTarget(sc::TargetChip chip, sc::CompilerBase* compiler);

}  // namespace ilc
