// Enters OpenCL's types into the file scope.
#pragma once

#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

// A typedef that is one of OpenCL's own types, and not just a short name.
a_type* enter_opencl_typedef(std::string_view name, a_type* type);
// The typedef for a pointer to an incomplete struct, whose tag is the name with an underscore before it.
a_type* enter_opaque_type(std::string_view name, an_address_space space = as_none);
void enter_vector_typedefs(a_type* element);

// The type of the lists that lead through the arguments for a "...".
void enter_va_list(std::string_view name);

// Those that every program has.
void enter_opencl_basic_typedefs();
// memory_order, memory_scope and the atomic types of OpenCL 2.0.
void enter_opencl_ocl20_atomic_types();
// Only the first two; it may be called again.
void enter_memory_model_types();

}  // namespace fe
