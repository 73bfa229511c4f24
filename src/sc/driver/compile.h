#pragma once
#include "sc/core/compiler.h"

namespace HSAIL_ASM {
class BrigContainer;
}

namespace sc {

// Compiles one kernel of a program that has been checked. Returns SCERR_NONE and the filled record, or what
// went wrong. Nothing is thrown.
ErrorCode CompileBRIG(CompilerBase& compiler, const _SC_SRCBRIG& source, HSAIL_ASM::BrigContainer& program,
                      _SC_HWSHADER* record);

}  // namespace sc
