// Declares and defines the member functions of classes.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// Of a function declarator in a class. With a body, which is passed over and scanned when the outermost class
// is complete, the answer is true, and the declaration ends with it.
bool declare_member_function(a_decl_parse_state& state);

// Whether the constructor copies objects of its class, but would have to call itself to pass a parameter:
// `C(C)`.
bool needs_itself_for_copy(const a_type* constructor, const a_type* class_type);

// For an instance of a member template, whose symbol the state has: makes the function for it.
void make_member_routine_of_instance(a_decl_parse_state& state);

// Of a function declarator outside the class, whose scope the declarator has opened. Only a definition may
// stand there; it must match a declaration in the class. Tells whether there was a body.
bool define_member_function(a_decl_parse_state& state);

// Constructors, the destructor and conversion functions are found through the class's supplement.
void list_member_without_name(const a_decl_parse_state& state);

// Other units can't name what is in a function, in an unnamed namespace or in a class without a name.
bool class_has_linkage(const a_type* type);

// Whether a call could mean either of the two, functions or templates of one name. Then the one of a class
// hides that of its base.
bool member_functions_clash(const a_symbol* a, const a_symbol* b);
// What a using-declaration has brought steps back for the class's own function.
void hide_inherited_functions(a_symbol* own);

// Of a member that the program leaves to the compiler. The routines that are called are made after this one.
a_routine* make_generated_routine(a_type* type, a_symbol* symbol);

// The member of the class whose scope the declarator has opened, or null after an error.
a_symbol* find_declared_member_function(a_decl_parse_state& state);

}  // namespace fe
