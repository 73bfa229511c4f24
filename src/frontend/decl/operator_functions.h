// What an operator function must look like.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// Of a function declarator with an operator's name. `has_object` says that the left operand is the object of
// a member function.
void check_operator_function(a_decl_parse_state& state, bool has_object);

}  // namespace fe
