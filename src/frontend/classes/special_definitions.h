// `= default` and `= delete` behind a function declarator.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

enum class a_special_definition { none, defaulted, deleted };

// Takes it, if one stands at the current token.
a_special_definition scan_special_definition();

// Of a member in its class. One that may be defaulted is left to the compiler like any that the program
// doesn't declare, and so it has no symbol. False after a message; then it is a declaration like others.
bool leave_member_to_compiler(const a_decl_parse_state& state, a_type* class_type);
// The same outside the class, where the function has been declared: it gets the body that the compiler makes.
void define_as_defaulted(const a_decl_parse_state& state, a_symbol* member);

// Whoever names the function from now on is told so. The declaration must be its first.
void delete_function(const a_decl_parse_state& state);
void check_not_deleted(const a_symbol* function, a_source_position position);

}  // namespace fe
