// What C++ says about names that are declared again within the construct that declares them.
#pragma once

#include "frontend/symbols/scope_stack.h"

namespace fe {

// Of a symbol that is about to enter the scope: a template's parameters, what a condition or the head of a
// `for` declares, and a handler's parameter can't be declared again directly within.
void check_names_declared_around(const a_symbol* symbol, const a_scope_stack_entry& scope);

// Before 1998 the variables of a loop's head were known behind the loop, too. These find the uses that meant
// them then. The loop's scope is the innermost, and about to end.
void note_names_of_loop();
void check_use_behind_loop(const a_symbol* symbol, a_source_position position);
inline thread_local bool any_names_hidden_by_loops = false;

// Whether the symbol is the second one of a loop's variable, by which old compilers know it behind the loop.
bool is_known_behind_loop(const a_symbol* symbol);

}  // namespace fe
