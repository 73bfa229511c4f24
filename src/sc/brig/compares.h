#pragma once
#include "sc/brig/translator.h"

namespace sc {

// Compares two values of a scalar type into a lane mask. Null, and nothing emitted, when the type has no such
// compare.
SCInst* GenBoolCmp(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                   uint32_t type, uint32_t compare);

}  // namespace sc
