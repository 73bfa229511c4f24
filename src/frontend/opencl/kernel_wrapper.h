// Functions that stand for a kernel.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// Declares and defines a function in the current scope that calls the kernel with its own parameters, which
// have the types and names of the kernel's. The kernel must have been defined.
a_routine* create_kernel_wrapper(const char* name, const a_routine* kernel);

}  // namespace fe
