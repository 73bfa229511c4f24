// What the members of a class hide or override in its bases, which may not be what the program means.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// For the class that is being defined, at its "}". The attributes `hiding` and `base_check` ask for it.
void check_hiding_attributes();

// For a complete class. A name hides all functions that a base has by it.
void check_hiding_and_partial_overrides(const a_type* class_type);

}  // namespace fe
