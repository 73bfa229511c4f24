#pragma once
#include "ilc/chip/hw_limits.h"

namespace ilc {

// The chips before the PD family, of the generations Dovr to Quen. The IL compiler makes their code by itself.
HwLimits* NewOlderTarget(sc::TargetChip chip, sc::CompilerBase* compiler, const SCDovrCompileState* client);

}  // namespace ilc
