// Builds calls, also those that the front end makes up.
#pragma once

#include <string_view>

#include "frontend/expr/operand.h"

namespace fe {

// Calls the function that the operand is or that it leaves to choose, with its object if there is one. `end`
// is where the call ends.
an_operand make_call(an_operand& function, an_arg_operand_list& arguments, a_source_position end);

// Calls the function, or the best overload, that has the name at file scope.
an_operand call_builtin_function(std::string_view name, an_arg_operand_list arguments,
                                 a_source_position position);

}  // namespace fe
