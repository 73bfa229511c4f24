// Builds the expressions that construct and destroy objects. An array of objects is built by a loop.
//
// What they are given has been lowered, and so is what they return.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// `target` designates the object, and stands for it as often as needed. Null if nothing is to be done.
an_expr_node* initialization_of(an_expr_node* target, a_dynamic_init& init);
an_expr_node* destruction_of(an_expr_node* target, a_routine* destructor, bool is_base = false);
// What a destructor is told of a complete object whose storage stays.
an_expr_node* complete_object_argument(bool frees_storage = false);

// The value of an object that isn't one yet, as an object: a temporary that holds it.
an_expr_node* object_of_value(an_expr_node* value);

void lower_new_delete(an_expr_node* node);

// For the beginning of a body: what a constructor does before it, and the members that a destructor destroys
// behind it, become the first initialisations.
void place_member_initializations(a_scope* body);

// For the end of the file scope: gives constructors their result, and destructors their parameter.
void complete_special_member_signatures();

// `S x = S(1)` constructs x. Before the initialiser is lowered.
void skip_temporary(a_dynamic_init& init);

}  // namespace fe
