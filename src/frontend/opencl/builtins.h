// Declares builtin functions at file scope.
#pragma once

#include <string_view>

#include "frontend/opencl/builtin_row.h"

namespace fe {

struct a_symbol_header;

// Makes the names of the group's rows known, as far as the language version has them.
void enter_builtin_group(a_builtin_group group);
// Gives a new name the macros and builtins that it has in the groups entered so far.
void enter_builtins_of_name(a_symbol_header* name);

// A function that the linker knows by its own name.
void enter_opencl_builtin_nonoverloaded(std::string_view name, a_type* type, a_builtin_function_kind kind);
// One of the overloads of `name`, which the linker knows as `instance_name`.
void enter_builtin_instance(std::string_view name, std::string_view instance_name, a_type* type,
                            a_builtin_function_kind kind);

}  // namespace fe
