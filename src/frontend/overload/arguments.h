// The arguments of a call whose function is known.
#pragma once

#include <string_view>

#include "frontend/expr/operand.h"

namespace fe {

// Converts each argument, an rvalue, for its parameter, or promotes it where there is none. `routine` is
// null in a call through a pointer; `end` is the closing parenthesis. False after an error.
bool process_call_argument_list(an_arg_operand_list& arguments, const a_type* function_type,
                                const a_routine* routine, a_source_position end);

// Warns where the arguments from `first` on don't suit the conversions of a printf or scanf format.
void check_format_string(an_arg_format kind, std::string_view format, const an_arg_operand_list& arguments,
                         size_t first, a_source_position end);

bool has_error(const an_arg_operand_list& arguments);

}  // namespace fe
