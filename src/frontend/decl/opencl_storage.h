// Where OpenCL lets variables lie.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// Checks storage class and address space of a variable, and settles both. Returns the address space in which
// a file-scope variable must stand for it, or as_none.
an_address_space apply_opencl_storage_rules(a_decl_parse_state& state);

// Moves the storage of an automatic variable to the file scope, and leaves a reference to it.
void make_kernel_scope_storage_variable(a_variable* variable, an_address_space space);

}  // namespace fe
