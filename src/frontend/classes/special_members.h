// Constructors, destructors and assignments, also those that the program leaves to the compiler.
//
// Ask these functions, not the class's supplement: a generated member is declared when it is first asked for,
// and gets its body when somebody calls it. What does nothing but copy bits, or nothing at all, is trivial
// and is never declared: the initialisation is dik_bitwise_copy or none.
#pragma once

#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_pending_body;

// The overload set, or the only member. Null if all of them are trivial.
a_symbol* constructors_of(const a_type* class_type);
a_symbol* assignments_of(const a_type* class_type);
// A class may have one for each address space. It is that of the type's, or any if there is none for it.
a_symbol* destructor_of(const a_type* type);

// What the member copies an object of its class from: a reference's target, or a value. Null if it doesn't.
const a_type* source_of_copy(const a_symbol* function, const a_type* class_type);

// These look through typedefs, qualifiers and arrays, and are true for what isn't a class.
bool has_trivial_default_constructor(const a_type* type);
bool has_trivial_copy_constructor(const a_type* type);
bool has_trivial_assignment(const a_type* type);
// False, after a message, for a class whose own assignment would have to change a constant or a reference.
bool check_members_to_assign(const a_type* class_type, a_source_position position);
bool has_trivial_destructor(const a_type* type);

// The routine that destroys an object of the type in its address space, or null if that is trivial or all
// are for other spaces.
a_routine* destructor_for_object(const a_type* type, a_source_position position);
// Lets the initialisation of an object say how it is destroyed.
void add_destructor(a_dynamic_init* init, const a_type* type, a_source_position position);

// What the compiler makes of a member of this kind.
a_pending_body body_of_generated_member(const a_type* class_type, a_special_function_kind kind);
// For a class whose base has a virtual one.
a_symbol* generate_destructor(a_type* class_type);

// For the end of a class definition: settles the flags of the supplement.
void check_special_member_functions(a_type* class_type);

}  // namespace fe
