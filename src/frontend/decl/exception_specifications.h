// What a function may throw is a promise that all its declarations must give.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

struct a_decl_parse_state;
struct a_symbol;

// Of a function that is declared outside of classes: whether it may promise this, and with these types.
void check_exception_types(const a_decl_parse_state& state, bool is_definition);

// Compares a new declaration's type with that of the function it declares again.
void check_exception_specification(const a_type* type, a_symbol* function, a_source_position position);

// The same for a variable that leads to functions.
void check_exception_specification_of_pointer(const a_type* type, a_symbol* variable,
                                              a_source_position position);

// Whether the overriding function may throw what callers of the other one don't expect.
bool exception_spec_is_less_restrictive(const a_type* type, const a_type* overridden);

}  // namespace fe
