// The names by which the linker knows the entities of a C++ program. Units that are linked meet by them.
//
// The front end works with the names of the source; the linker's are made at the end of the source, when all
// types are complete. Until then nothing may depend on them. `extern "C"`, kernels and builtins keep theirs.
#pragma once

#include <string>

#include "frontend/il/il_def.h"

namespace fe {

// For the end of the file scope: gives the entities that leave the unit, or could clash in it, their names.
void lower_names();

// Without effect on the entity.
std::string mangled_function_name(const a_routine* routine);
std::string mangled_type_name(const a_type* type);  // of a class, with its scopes and template arguments
std::string mangled_type(const a_type* type);
// Whether another unit may use the same name for something else.
bool is_known_to_unit_only(const a_type* type);

}  // namespace fe
