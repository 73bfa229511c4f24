// Sizes and alignments of all types but structs and unions.
#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct a_size_and_alignment {
  a_targ_size_t size;
  a_targ_size_t alignment;
};

constexpr a_size_and_alignment float_sizes[fk_none] = {{2, 2}, {4, 4}, {8, 8}, {12, 4}};

// Whether a pointer to it needs more than 16 bits.
bool is_far_type(const a_type* type) {
  const a_type_qualifier_set qualifiers = f_get_type_qualifiers(type);
  if (qualifiers & (TQ_NEAR | TQ_FAR)) return qualifiers & TQ_FAR;
  return is_function_type(type) ? il_header.far_code_pointers : il_header.far_data_pointers;
}

a_size_and_alignment natural_size_of(const a_type& type) {
  switch (type.kind) {
    case tk_integer:
      return {size_of_integer_kind(type.int_kind), size_of_integer_kind(type.int_kind)};
    case tk_float:
    case tk_imaginary:
      return float_sizes[type.float_kind];
    case tk_complex:
      return {2 * float_sizes[type.float_kind].size, float_sizes[type.float_kind].alignment};
    case tk_ptr_to_member:  // a function needs two words; see lower/member_functions.h
      return {targ_sizeof_pointer * (is_function_type(type.type_pointed_to) ? 2 : 1), targ_sizeof_pointer};
    case tk_pointer:
      if (il_header.near_and_far_are_enabled && type.type_pointed_to)
        return is_far_type(type.type_pointed_to) ? a_size_and_alignment{4, 4} : a_size_and_alignment{2, 2};
      [[fallthrough]];
    case tk_nullptr:
      return {targ_sizeof_pointer, targ_sizeof_pointer};
    case tk_vector: {
      const a_targ_size_t slots = type.number_of_elements == 3 ? 4 : type.number_of_elements;
      return {slots * size_of_type(type.element_type), slots * alignment_of_type(type.element_type)};
    }
    case tk_error:
    case tk_unknown:
      return {1, 1};
    default:
      return {0, 1};
  }
}

}  // namespace

an_alignment alignment_of_type(const a_type* type) {
  while (type->kind == tk_typeref && !type->alignment_set_explicitly) type = type->typeref_type;
  return type->alignment;
}

an_alignment alignment_of_variable(const a_variable* variable) {
  return variable->alignment ? variable->alignment : alignment_of_type(variable->type);
}

void set_type_size(a_type* type) {
  if (type->size != 0 || type->kind == tk_struct || type->kind == tk_union) return;
  if (type->kind == tk_array) {
    set_array_type_size(type);
    return;
  }
  const a_size_and_alignment natural = natural_size_of(*type);
  type->size = natural.size;
  if (!type->alignment_set_explicitly) type->alignment = natural.alignment;
}

bool set_array_type_size(a_type* array_type, bool suppress_error) {
  check_stack();
  a_type* element = f_skip_typerefs(array_type->element_type);
  if (element->kind == tk_array && element->incomplete && !is_incomplete_array_type(element))
    set_type_size(element);
  if (element->incomplete) {
    a_type* innermost = f_skip_typerefs(skip_array_types(element));
    if (innermost->incomplete && (innermost->enum_type || is_class_struct_union_type(innermost)))
      add_to_dependent_type_fixup_list(innermost, array_type, error_position);
  }
  array_type->incomplete = element->incomplete || is_incomplete_array_type(array_type);

  if (element->size != 0 && array_type->number_of_elements > targ_size_t_max / element->size) {
    if (!suppress_error) diagnostic(ec_array_size_too_large);
    array_type->kind = tk_error;
    array_type->incomplete = false;
    array_type->size = 1;
    return false;
  }
  array_type->size = element->incomplete ? 0 : array_type->number_of_elements * element->size;
  if (!array_type->alignment_set_explicitly)
    array_type->alignment = alignment_of_type(array_type->element_type);
  return true;
}

}  // namespace fe
