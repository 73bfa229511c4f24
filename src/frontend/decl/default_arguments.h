// Default arguments, which are kept as tokens: each call that leaves the argument out scans them.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// From the "=" to the end of the argument. Null after an error.
a_param_type_supplement* scan_default_argument_tokens(bool is_allowed);

// Defaults accumulate over the declarations of a function: both types then have all of them.
void merge_default_arguments(a_type* declared, a_type* earlier, a_source_position position);

// Of a function's first declaration. They are tried out when the outermost class is complete, so that an
// error in one is reported even if no call needs it.
void add_default_arguments_to_check(a_type* function_type, a_source_position position);
void check_default_arguments();

// Appends what a call has left out, as far as there are defaults.
void add_default_arguments(an_arg_operand_list& arguments, const a_param_type* first_parameter);

}  // namespace fe
