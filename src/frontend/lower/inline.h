// Replaces calls of simple inline routines by copies of their bodies, while the caller is lowered.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// For an inline routine whose body has been lowered: decides whether it can be inlined at all.
void set_up_routine_for_inlining(a_scope* body);

// The call's arguments have been lowered. `statement` is given if the call is all of an expression statement.
void do_inlining_of_call(an_expr_node* call, a_statement* statement);

// For the end of the file scope.
void mark_inlined_routines_as_unreferenced();

}  // namespace fe
