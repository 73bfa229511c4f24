// The bases in the head of a class.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// From the ":" to the "{". Each base gets a field at the head of the class's list.
void scan_base_specifiers(a_type* type);

}  // namespace fe
