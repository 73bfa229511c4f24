// The questions about a type that take more than a look at its kind.
#include "frontend/types/predicates.h"

#include <cstring>

#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/symbols/references.h"
#include "frontend/types/integers.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

template <class Stops>
a_type* skip_typerefs_until(const a_type* type, Stops stops) {
  while (type->kind == tk_typeref && !stops(*type)) type = type->typeref_type;
  return const_cast<a_type*>(type);
}

a_type_qualifier_set qualifiers_of_typerefs(const a_type* type) {
  a_type_qualifier_set qualifiers = TQ_NONE;
  for (; type->kind == tk_typeref; type = type->typeref_type) qualifiers |= type->qualifiers;
  return qualifiers;
}

bool is_typedef(const a_type& type) { return type.kind == tk_typeref && type.source_corresp.name; }

// What a typedef or typeof is made of was looked at where that was written.
const a_type* find_deprecated_part(const a_type* type) {
  check_stack();
  for (; type; type = f_underlying_type_of_derived_type(type)) {
    if (type->source_corresp.is_deprecated) return type;
    if (is_typedef(*type) || type->is_typeof) break;
    if (type->kind != tk_routine) continue;
    for (const a_param_type* param : each(type->routine_type_supplement->param_type_list))
      if (const a_type* found = find_deprecated_part(param->type)) return found;
  }
  return nullptr;
}

}  // namespace

a_type* skip_typerefs_not_typedefs(const a_type* type) { return skip_typerefs_until(type, is_typedef); }

a_type* skip_typerefs_not_is_ocltype(const a_type* type) {
  return skip_typerefs_until(type, [](const a_type& typeref) { return typeref.is_ocltype; });
}

bool is_signed_integral_type(const a_type* type) {
  return is_integral_type(type) && int_kind_is_signed(f_skip_typerefs(type)->int_kind);
}

bool is_character_type(const a_type* type) {
  return is_integral_type(type) && f_skip_typerefs(type)->int_kind <= ik_unsigned_char;
}

bool is_half_type(const a_type* type) {
  return is_real_floating_type(type) && f_skip_typerefs(type)->float_kind == fk_half;
}

bool is_void_star_type(const a_type* type) {
  return is_pointer_type(type) && is_void_type(type_pointed_to(type)) &&
         f_get_type_qualifiers(type_pointed_to(type)) == TQ_NONE;
}

bool is_incomplete_array_type(const a_type* type) {
  type = f_skip_typerefs(type);
  return type->kind == tk_array && type->number_of_elements == 0 && !type->bound_is_zero;
}

bool is_string_type(const a_type* type) {
  if (!is_array_type(type)) return false;
  const a_type* element = f_skip_typerefs(array_element_type(type));
  return is_character_type(element) ||
         (element->kind == tk_integer && !element->bool_type &&
          (element->character_kind || element->int_kind == targ_wchar_t_int_kind));
}

bool is_or_has_volatile_qualified_type(const a_type* type) {
  type = skip_array_types(type);
  return is_volatile_qualified_type(type) || f_skip_typerefs(type)->any_volatile_member;
}

bool backend_is_sampler_t(const a_type* type) {
  const auto names_sampler = [](const a_type& typeref) {
    return typeref.is_ocltype && std::strcmp(typeref.source_corresp.name, "sampler_t") == 0;
  };
  return skip_typerefs_until(type, names_sampler)->kind == tk_typeref;
}

a_type* skip_array_types(const a_type* type) {
  for (int length = 0; is_array_type(type); type = array_element_type(type)) check_chain_length(++length);
  return const_cast<a_type*>(type);
}

a_type* skip_vector_type(const a_type* type) {
  return is_vector_type(type) ? f_skip_typerefs(type)->element_type : const_cast<a_type*>(type);
}

a_type* f_underlying_type_of_derived_type(const a_type* type) {
  switch (type->kind) {
    case tk_pointer:
    case tk_ptr_to_member:
      return type->type_pointed_to;
    case tk_array:
      return type->element_type;
    case tk_routine:
      return type->return_type;
    case tk_typeref:
      return type->typeref_type;
    default:
      return nullptr;
  }
}

a_type_qualifier_set f_get_type_qualifiers(const a_type* type) {
  const a_type_qualifier_set own = qualifiers_of_typerefs(type);
  return is_array_type(type) ? own | (get_original_type_qualifiers(type) & TQ_ADDRESS_SPACE) : own;
}

a_type_qualifier_set get_original_type_qualifiers(const a_type* type) {
  return qualifiers_of_typerefs(skip_array_types(type));
}

an_address_space get_pointee_address_space(const a_type* type) {
  if (is_ptr_or_ref_type(type)) return address_space_of(type_pointed_to(type));
  return is_array_type(type) ? address_space_of(type) : as_none;
}

bool has_default_argument(const a_type* function) {
  for (const a_param_type* parameter : each(routine_type_info(function)->param_type_list))
    if (has_default_argument(parameter)) return true;
  return false;
}

bool has_parameter_in_error(const a_type* function) {
  for (const a_param_type* parameter : each(routine_type_info(function)->param_type_list))
    if (is_error_type(parameter->type)) return true;
  return false;
}

bool check_for_half_type(const a_type* type, const a_source_position& position) {
  if (!is_half_type(type)) return false;
  pos_diagnostic(ec_opencl_half_not_supported, position);
  return true;
}

void warn_about_use_of_deprecated_type(const a_type* type, const a_source_position& position) {
  if (const a_type* deprecated = find_deprecated_part(type))
    check_use_of_deprecated_entity(deprecated->source_corresp, position);
}

}  // namespace fe
