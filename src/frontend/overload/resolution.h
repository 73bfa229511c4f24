// Chooses among overloaded functions, which most of OpenCL's builtins are.
#pragma once

#include "frontend/overload/candidates.h"

namespace fe {

// The functions among which a call chooses: those that the operand names, and in C++ those that the arguments
// bring in.
std::vector<a_symbol*> functions_called_by(const an_operand& function, const an_arg_operand_list& arguments);

// These choose the function that takes the arguments better than any other. When there is none that is
// reported, unless an argument is in error, and the answer is null.
a_symbol* select_overloaded_function(const std::vector<a_symbol*>& functions, const a_call& call,
                                     a_source_position position);
// For a set of builtins, which take values.
a_symbol* select_overloaded_builtin(a_symbol* overload_set, const an_arg_operand_list& arguments,
                                    a_source_position position);

// Whether this is a call of a builtin whose arguments can be read before it is chosen.
bool takes_values_only(a_symbol* functions, const an_arg_operand_list& arguments);

}  // namespace fe
