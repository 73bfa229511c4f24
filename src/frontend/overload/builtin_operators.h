// The built-in operators as candidates beside the program's functions, when an operand is a class object.
#pragma once

#include "frontend/lex/tokens.h"
#include "frontend/overload/candidates.h"

namespace fe {

// Adds the forms of the operator that can take the operands as they are, or as their classes convert them.
void add_builtin_operators(a_candidate_list& candidates, a_token_kind op,
                           const an_arg_operand_list& operands);

// Converts the class objects among the operands for the form that was chosen.
void convert_for_builtin_operator(an_arg_operand_list& operands, const a_candidate_function& chosen);

// "arithmetic + arithmetic"
std::string form_builtin_operator(std::string_view op, const char* form);

}  // namespace fe
