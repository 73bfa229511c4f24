// The name in a declarator. Besides what is declared it may say where that belongs, and what it returns.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// For the name that the current token has become: opens the scope that it names, for the rest of the
// declaration, and gives constructors, destructors and conversion functions their return types.
void take_declared_name(a_decl_parse_state& state);

// Takes the qualifier away, and leaves what else the name says.
void drop_qualifier(a_locator& locator);

// For a member that has been declared with a pointer operator before its name.
void check_pointer_operator_before_name(a_decl_parse_state& state);

}  // namespace fe
