// The lives of objects that have a destructor.
//
// The parser chains the variables of a function: `earlier_object` of an initialisation leads to the one whose
// object was alive when it began, and a goto, a label and a return note the newest object of their place
// (`newest_object`). Lowering walks a body with the same chain, and adds the temporaries in the order in
// which they are constructed.
//
// An exit from a block, a jump or the end of a full expression destroys what is newer than a given object.
// Exits with the same goal share their calls.
#pragma once

#include "frontend/lower/lower.h"

namespace fe {

// The newest object at the point that is being lowered.
inline thread_local a_dynamic_init* newest_living_object = nullptr;

// Appends the object to the chain, from its construction on.
void begin_object_life(a_dynamic_init* object);

// The calls that destroy the objects newer than `kept`, the newest first; null if there is nothing to do. The
// chain stays as it is.
an_expr_node* destroy_objects_down_to(const a_dynamic_init* kept);
// The same, and the objects leave the chain.
an_expr_node* end_object_lives_down_to(a_dynamic_init* kept);

// The newest object that two points of a function have in common; a jump destroys what is newer at its start.
a_dynamic_init* common_object(a_dynamic_init* from, a_dynamic_init* to);

}  // namespace fe
