// Pointers to member functions.
//
// Such a pointer becomes a struct like the entries of tables of virtual functions (virtual_tables.h). Its
// `i` is 0 in a null pointer and -1 for an ordinary function, whose address is `f`. For a virtual function
// `i` is the function's number in the object's table, and `f` tells where the object points to that. `d` is
// added to the object's address first.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// These leave alone what is no such pointer.
void lower_member_function_constant(a_constant& constant);
void lower_member_function_constant_expr(an_expr_node* node);

// The operands have been lowered.
void lower_call_by_member_pointer(an_expr_node* call);
// `(void *)(o.*p)`
void lower_function_of_object(an_expr_node* node);
void lower_member_function_comparison(an_expr_node* node);
// `bytes` is how far the pointer's new class lies from the old one.
void lower_member_function_cast(an_expr_node* node, a_targ_ptrdiff_t bytes);
an_expr_node* member_function_is_not_null(an_expr_node* pointer);

// For the end of the source: makes these types names of the struct.
void lower_member_function_types();

}  // namespace fe
