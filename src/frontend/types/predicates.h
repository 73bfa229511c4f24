// Asks what a type is. Every test looks through typedefs and qualifiers.
#pragma once

#include "frontend/host/memory.h"
#include "frontend/il/il_def.h"

namespace fe {

// Every use of a type walks its typedefs and dimensions, so endless chains of them would take quadratic time.
inline void check_chain_length(int length) {
  constexpr int longest_chain = 1024;
  if (length > longest_chain) stack_exhausted();
}

bool complete_class_if_possible(a_type* type);  // see template.h

// Types are shared and belong to nobody, so what lies behind a const one isn't const.
inline a_type* f_skip_typerefs(const a_type* type) {
  for (int length = 0; type->kind == tk_typeref; type = type->typeref_type) check_chain_length(++length);
  return const_cast<a_type*>(type);
}
a_type* skip_typerefs_not_typedefs(const a_type* type);    // stops at a name
a_type* skip_typerefs_not_is_ocltype(const a_type* type);  // stops at one of OpenCL's own names

inline a_type_kind kind_of(const a_type* type) { return f_skip_typerefs(type)->kind; }

inline bool is_error_type(const a_type* type) { return kind_of(type) == tk_error; }
inline bool is_void_type(const a_type* type) { return kind_of(type) == tk_void; }
inline bool is_integral_type(const a_type* type) { return kind_of(type) == tk_integer; }  // also enum, bool
inline bool is_real_floating_type(const a_type* type) { return kind_of(type) == tk_float; }
inline bool is_imaginary_type(const a_type* type) { return kind_of(type) == tk_imaginary; }
inline bool is_complex_type(const a_type* type) { return kind_of(type) == tk_complex; }
inline bool is_vector_type(const a_type* type) { return kind_of(type) == tk_vector; }
inline bool is_function_type(const a_type* type) { return kind_of(type) == tk_routine; }
inline bool is_array_type(const a_type* type) { return kind_of(type) == tk_array; }
inline bool is_struct_type(const a_type* type) { return kind_of(type) == tk_struct; }
inline bool is_union_type(const a_type* type) { return kind_of(type) == tk_union; }
inline bool is_ptr_or_ref_type(const a_type* type) { return kind_of(type) == tk_pointer; }
// A class that a template makes gets its members by this question.
inline bool is_incomplete_type(const a_type* type) {
  a_type* bare = f_skip_typerefs(type);
  return bare->incomplete && !complete_class_if_possible(bare);
}
inline bool is_enum_type(const a_type* type) { return f_skip_typerefs(type)->enum_type; }
inline bool is_bool_type(const a_type* type) { return f_skip_typerefs(type)->bool_type; }
inline bool is_reference_type(const a_type* type) { return f_skip_typerefs(type)->is_reference; }
inline bool is_rvalue_reference_type(const a_type* type) {
  return f_skip_typerefs(type)->is_rvalue_reference;
}
inline bool is_scoped_enum_type(const a_type* type) { return f_skip_typerefs(type)->is_scoped_enum; }
inline bool is_nullptr_type(const a_type* type) { return kind_of(type) == tk_nullptr; }

inline bool is_pointer_type(const a_type* type) {
  return is_ptr_or_ref_type(type) && !is_reference_type(type);
}
inline bool is_nonreal_floating_type(const a_type* type) {
  return is_imaginary_type(type) || is_complex_type(type);
}
inline bool is_floating_type(const a_type* type) {
  return is_real_floating_type(type) || is_nonreal_floating_type(type);
}
inline bool is_arithmetic_type(const a_type* type) {
  return is_integral_type(type) || is_floating_type(type);
}
inline bool is_ptr_to_member_type(const a_type* type) { return kind_of(type) == tk_ptr_to_member; }
inline bool is_ptr_to_member_function_type(const a_type* type) {
  return is_ptr_to_member_type(type) && is_function_type(f_skip_typerefs(type)->type_pointed_to);
}
inline bool is_scalar_type(const a_type* type) {
  return is_arithmetic_type(type) || is_pointer_type(type) || is_ptr_to_member_type(type) ||
         is_nullptr_type(type);
}
inline bool is_class_struct_union_type(const a_type* type) {
  return is_struct_type(type) || is_union_type(type);
}
inline bool is_aggregate_or_union_type(const a_type* type) {
  return is_array_type(type) || is_class_struct_union_type(type);
}
inline bool is_object_type(const a_type* type) {
  return !is_function_type(type) && !is_incomplete_type(type);
}

bool is_signed_integral_type(const a_type* type);
bool is_character_type(const a_type* type);
bool is_half_type(const a_type* type);
bool is_void_star_type(const a_type* type);         // `void*`, the void without qualifiers
bool is_incomplete_array_type(const a_type* type);  // `[]`
bool is_string_type(const a_type* type);            // an array that some string literal can initialise
bool is_or_has_volatile_qualified_type(const a_type* type);
bool backend_is_sampler_t(const a_type* type);  // also through typedefs

// The caller knows the kind.
inline a_type* type_pointed_to(const a_type* type) { return f_skip_typerefs(type)->type_pointed_to; }
inline a_type* array_element_type(const a_type* type) { return f_skip_typerefs(type)->element_type; }
inline a_routine_type_supplement* routine_type_info(const a_type* type) {
  return f_skip_typerefs(type)->routine_type_supplement;
}

// Whether a call may leave out the argument, or any of the function's.
inline bool has_default_argument(const a_param_type* parameter) {
  return parameter->supplement && parameter->supplement->default_argument;
}
bool has_default_argument(const a_type* function);

// Of a function. `T&` and `const T&` are both nothing else when a template is tried without arguments.
bool has_parameter_in_error(const a_type* function);

// The element below all dimensions; any other type itself.
a_type* skip_array_types(const a_type* type);

// The element of a vector; any other type itself.
a_type* skip_vector_type(const a_type* type);

// What a pointer, array, function or typeref is derived from; null for other types.
a_type* f_underlying_type_of_derived_type(const a_type* type);

// The qualifiers on the type's chain of typerefs. An array has none of its own but the address space of its
// elements.
a_type_qualifier_set f_get_type_qualifiers(const a_type* type);

// With all those of an array's elements.
a_type_qualifier_set get_original_type_qualifiers(const a_type* type);

// Of a member function: the qualifiers of `*this`. Other types have none.
inline a_type_qualifier_set qualifiers_of_object(const a_type* member) {
  member = f_skip_typerefs(member);
  const bool has_object = member->kind == tk_routine && member->object_type;
  return has_object ? f_get_type_qualifiers(member->object_type) & ~TQ_ADDRESS_SPACE : TQ_NONE;
}

inline bool is_const_qualified_type(const a_type* type) { return f_get_type_qualifiers(type) & TQ_CONST; }
inline bool is_volatile_qualified_type(const a_type* type) {
  return f_get_type_qualifiers(type) & TQ_VOLATILE;
}
inline an_address_space address_space_of(const a_type* type) {
  return address_space_in(f_get_type_qualifiers(type));
}

// Of a pointer or array; as_none for other types.
an_address_space get_pointee_address_space(const a_type* type);

struct a_named_address_space {
  const char* keyword;
  bool enabled;  // the keyword is declared
  char letter;   // in the names of builtins
};

// By an_address_space.
inline constexpr a_named_address_space named_address_spaces[] = {
    {"", false, 'p'},         {"__global", true, 'g'}, {"__constant", true, 'c'}, {"__local", true, 'l'},
    {"__private", true, 'p'}, {"region", false, 'r'},  {"__autothis", true, 'p'},
};

// Report at the position; the first returns whether it did.
bool check_for_half_type(const a_type* type, const a_source_position& position);
void warn_about_use_of_deprecated_type(const a_type* type, const a_source_position& position);

}  // namespace fe
