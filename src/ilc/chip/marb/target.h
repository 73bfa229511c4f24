#pragma once
#include "ilc/chip/hw_limits.h"

namespace ilc {

// Larrow and Movell. Programs can be translated for them, but nothing makes their code yet.
HwLimits* NewMarbTarget(sc::CompilerBase* compiler);

}  // namespace ilc
