// Chooses among overloaded functions, which most of OpenCL's builtins are.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// These choose the member of the set that takes the arguments better than any other. When there is none that
// is reported, unless an argument is in error, and the answer is null.
a_symbol* select_overloaded_function(a_symbol* overload_set, const an_arg_operand_list& arguments,
                                     a_source_position position);
// The same for a set of builtins, which take values.
a_symbol* select_overloaded_builtin(a_symbol* overload_set, const an_arg_operand_list& arguments,
                                    a_source_position position);

// Whether this is a call of a builtin whose arguments can be read before it is chosen.
bool takes_values_only(a_symbol* functions, const an_arg_operand_list& arguments);

}  // namespace fe
