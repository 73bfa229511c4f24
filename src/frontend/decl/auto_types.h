// `auto` in place of a type, which the initializer or a trailing return type tells.
//
// Each declaration has a placeholder of its own. Types are built upon it as upon any other, and its record
// remembers what the first declarator has made of it.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

struct an_operand;

a_type* make_auto_type();
bool is_auto_type(const a_type* type);   // the placeholder itself
bool has_auto_type(const a_type* type);  // somewhere in pointers and references

// The type with what the initializer gives for `auto`; the error type, after a message, if that isn't clear.
a_type* deduce_auto_type(a_type* declared, const an_operand& initializer, a_source_position position,
                         an_error_code inconsistency);

// For a declarator whose `auto` nothing replaces: reports it, and makes its type an error.
void check_use_of_auto_type(a_decl_parse_state& state);

}  // namespace fe
