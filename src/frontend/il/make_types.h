// Makes types. Fundamental, vector, pointer and qualified types exist once, however often they are asked for.
#pragma once

#include <initializer_list>
#include <vector>

#include "frontend/il/il_def.h"

namespace fe {

a_type* error_type();
a_type* unknown_type();
a_type* void_type();
a_type* bool_type();
a_type* nullptr_type();  // that of `nullptr`, whose only value is a null pointer
a_type* integer_type(an_integer_kind kind);
a_type* signed_integer_type(an_integer_kind kind);  // written with `signed`
a_type* other_signedness_integer_type(an_integer_kind kind);
a_type* float_type(a_float_kind kind);
a_type* complex_type(a_float_kind kind);
a_type* imaginary_type(a_float_kind kind);
a_type* character_type(a_character_kind kind);  // char, or what stands for wchar_t and its kin

inline constexpr a_targ_size_t MAX_VECTOR_ELEMENTS = 32;

// Null unless the element is an integer or real floating type and the count is 1 to MAX_VECTOR_ELEMENTS.
a_type* get_vector_type(const a_type* element_type, a_targ_size_t count);

// With a null base, a new pointer for a declarator to fill in.
a_type* make_pointer_type(a_type* base);
a_type* make_reference_type(a_type* base);
a_type* make_rvalue_reference_type(a_type* base);
a_type* make_ptr_to_member_type(a_type* member, a_type* class_type);
// Those to functions, in the order in which they were made.
std::vector<a_type*>& member_function_pointer_types();

// A new array with its size set; incomplete if the count is 0.
a_type* make_array_type(a_type* element_type, a_targ_size_t count);

// The count includes the terminator. The elements are const, in OpenCL also __constant.
a_type* string_literal_type(a_character_kind kind, a_targ_size_t count);

// Adds qualifiers; those of an array go to its elements. A type that has an address space keeps it.
a_type* f_make_qualified_type(a_type* type, a_type_qualifier_set qualifiers);

// Leaves the address space of `from` out.
a_type* type_plus_qualifiers_from_second_type(a_type* type, const a_type* from);

// In C an array is returned as it is, in C++ its elements lose their qualifiers.
a_type* make_unqualified_type(a_type* type);
// The type of a value that was read from an object of the type. Those of C++ classes stay const or volatile.
a_type* rvalue_type(a_type* type);

// Also takes the address space off the elements of an array.
a_type* type_without_named_address_space_qualifiers(a_type* type);
a_type* type_after_array_to_pointer_transformation(const a_type* array_type);

// The type of a field of an object that has the qualifiers. What is mutable may change in a const object.
inline a_type* make_field_selection_type(const a_field* field, a_type_qualifier_set qualifiers) {
  return f_make_qualified_type(field->type, field->is_mutable ? qualifiers & ~TQ_CONST : qualifiers);
}

// Routine types are never shared.
a_param_type* make_param_type(a_type* type);
a_type* make_routine_type(a_type* return_type, std::initializer_list<a_type*> param_types = {});
void add_param_type(a_type* routine_type, a_type* type);
a_type* return_type_of(const a_type* routine_type);  // the type of a call

// A copy that is on no list, with its own supplement and parameters. It keeps the name.
a_type* copy_type(const a_type* type);

// Makes the function type that `slot` is or points to its own, so that it may be changed, and returns it.
a_type* ensure_underlying_function_type_is_modifiable(a_type*& slot);

}  // namespace fe
