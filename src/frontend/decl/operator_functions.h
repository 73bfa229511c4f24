// What an operator function must look like.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// Of a function declarator with an operator's name. `has_object` says that the left operand is the object of
// a member function.
void check_operator_function(a_decl_parse_state& state, bool has_object);

// Of `operator new` and `operator delete` outside of classes, which belong to the whole program.
void check_scope_of_allocation_function(a_decl_parse_state& state);

// Among functions called `operator delete`, the one that takes back what the `operator new` has handed out:
// behind the memory it has the same parameters. Null if there is none.
a_symbol* find_corresponding_operator_delete(a_symbol* functions, const a_routine* allocation);

// Those that C++ programs find in place, unless there is an OpenCL version: a device has no memory to hand
// out.
void declare_global_allocation_functions();

// A class that has only one of the two may have forgotten the other.
void remark_on_unpaired_allocation_functions(const a_type* class_type);

}  // namespace fe
