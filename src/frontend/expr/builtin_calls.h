// The rules by which --no_overload_builtin lets OpenCL C call its builtins: each family of functions has its
// own for the arguments, and messages that name what is expected.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// Whether the option is given. It has no effect in C++, where the builtins are overloaded functions.
inline thread_local bool checks_builtin_families = false;

// Converts the arguments as the function's family asks, and finds the builtin that takes them. Null after an
// error, which is reported.
a_symbol* select_builtin_of_family(const an_operand& function, an_arg_operand_list& arguments,
                                   a_source_position end);

}  // namespace fe
