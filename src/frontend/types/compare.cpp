// Identity, compatibility and composites of types. An address space is a qualifier like any other.
#include "frontend/types/compare.h"

#include <cstring>

#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/correspondence.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/types/conversions.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/parameter_packs.h"

namespace fe {
namespace {

enum a_relation { identical, compatible };

// The flags that hold for the parts of a type, too.
constexpr a_type_compare_flags inherited_flags = TCF_ERROR_MATCHES_ALL | TCF_NO_DEFAULT_PROMOTION;

bool related(a_relation relation, const a_type* a, const a_type* b, a_type_compare_flags flags);

// C takes an enumeration for its integer type. Microsoft and early GNU compilers take two of them for one,
// too.
bool are_apart_as_enums(a_relation relation, const a_type& a, const a_type& b) {
  if (relation == identical || is_cplusplus()) return a.enum_type || b.enum_type;
  const bool is_lax = settings.microsoft_mode || (settings.gcc_mode && settings.gnu_version <= 30399);
  return a.enum_type && b.enum_type && !is_lax;
}

bool related_integers(a_relation relation, const a_type& a, const a_type& b) {
  return !are_apart_as_enums(relation, a, b) && a.int_kind == b.int_kind && a.bool_type == b.bool_type &&
         a.character_kind == b.character_kind;
}

bool same_in_pattern(const a_template_param_type* a, const a_template_param_type* b) {
  return a == b || (a && b && std::strcmp(a->text, b->text) == 0);
}

bool related_bounds(a_relation relation, const a_type& a, const a_type& b) {
  if (!same_in_pattern(a.template_param, b.template_param)) return false;
  return a.number_of_elements == b.number_of_elements ||
         (relation == compatible && (a.number_of_elements == 0 || b.number_of_elements == 0));
}

bool calling_conventions_are_compatible(a_calling_convention a, a_calling_convention b) {
  const auto effective = [](a_calling_convention convention) {
    return convention == cc_default ? settings.default_calling_convention : uint8_t{convention};
  };
  return effective(a) == effective(b);
}

template <class Match>
bool parameters_match(const a_param_type* a, const a_param_type* b, Match match) {
  for (; a && b; a = a->next, b = b->next)
    if (is_parameter_pack(*a) != is_parameter_pack(*b) || !match(a->type, b->type)) return false;
  return a == b;
}

bool identical_parameters(const a_routine_type_supplement& a, const a_routine_type_supplement& b) {
  return a.has_ellipsis == b.has_ellipsis && a.prototyped == b.prototyped &&
         parameters_match(a.param_type_list, b.param_type_list,
                          [](const a_type* x, const a_type* y) { return f_identical_types(x, y); });
}

bool related_functions(a_relation relation, const a_type& a, const a_type& b, a_type_compare_flags flags) {
  const a_routine_type_supplement& info_a = *a.routine_type_supplement;
  const a_routine_type_supplement& info_b = *b.routine_type_supplement;
  const a_type_compare_flags of_parts = flags & inherited_flags;
  const a_type_compare_flags of_result =
      flags & TCF_IGNORE_RETURN_QUALIFIERS ? TCF_IGNORE_QUALIFIERS : TCF_NONE;
  return related(relation, a.return_type, b.return_type, of_parts | of_result) &&
         (relation == identical ? identical_parameters(info_a, info_b)
                                : param_types_are_compatible(&a, &b, of_parts)) &&
         (info_a.has_c_linkage == info_b.has_c_linkage ||
          (relation == compatible && settings.impl_conv_between_c_and_cpp_function_ptrs_allowed)) &&
         ((flags & TCF_IGNORE_CALLING_CONVENTION) ||
          calling_conventions_are_compatible(info_a.calling_convention, info_b.calling_convention));
}

// Function types that take pointers to each other can double the work with every typedef. OpenCL has no such
// pointers, so no real program comes near the limit.
void count_comparison_behind_pointer(const a_type& pointer) {
  constexpr int most_comparisons = 100'000;
  static thread_local int comparisons = 0;
  if (is_function_type(pointer.type_pointed_to) && ++comparisons > most_comparisons) stack_exhausted();
}

// Of two different records of one kind.
bool related_parts(a_relation relation, const a_type& a, const a_type& b, a_type_compare_flags flags) {
  const a_type_compare_flags of_parts = flags & inherited_flags;
  switch (a.kind) {
    case tk_integer:
      return related_integers(relation, a, b);
    case tk_float:
    case tk_imaginary:
    case tk_complex:
      return a.float_kind == b.float_kind;
    case tk_pointer:
      count_comparison_behind_pointer(a);
      return a.is_reference == b.is_reference && a.is_rvalue_reference == b.is_rvalue_reference &&
             related(relation, a.type_pointed_to, b.type_pointed_to, of_parts);
    case tk_ptr_to_member:
      return related(relation, a.class_of_which_a_member, b.class_of_which_a_member, TCF_NONE) &&
             qualifiers_of_object(a.type_pointed_to) == qualifiers_of_object(b.type_pointed_to) &&
             related(relation, a.type_pointed_to, b.type_pointed_to, of_parts);
    case tk_array:
      return related_bounds(relation, a, b) && related(relation, a.element_type, b.element_type, of_parts);
    case tk_vector:
      return a.number_of_elements == b.number_of_elements &&
             f_identical_types(a.element_type, b.element_type);
    case tk_routine:
      return related_functions(relation, a, b, flags);
    case tk_struct:
    case tk_union:
      return false;
    case tk_template_param:
      return same_in_pattern(a.template_param, b.template_param);
    default:
      return true;
  }
}

bool alignments_agree(const a_type& a, const a_type& b) {
  return a.alignment == b.alignment || a.incomplete || b.incomplete || a.kind == tk_array ||
         a.kind == tk_routine;
}

bool related(a_relation relation, const a_type* a, const a_type* b, a_type_compare_flags flags) {
  if (a == b) return true;
  check_stack();
  const a_type& bare_a = *f_skip_typerefs(a);
  const a_type& bare_b = *f_skip_typerefs(b);
  if ((flags & TCF_ERROR_MATCHES_ALL) && (bare_a.kind == tk_error || bare_b.kind == tk_error)) return true;
  if (bare_a.kind != bare_b.kind) return false;
  // The qualifiers of an array are compared at its elements.
  if (!(flags & TCF_IGNORE_QUALIFIERS) && bare_a.kind != tk_array &&
      f_get_type_qualifiers(a) != f_get_type_qualifiers(b))
    return false;
  if (&bare_a == &bare_b) return true;
  if (translation_units &&
      (bare_a.enum_type ? bare_b.enum_type : bare_a.kind == tk_struct || bare_a.kind == tk_union))
    return are_corresponding_types(bare_a, bare_b);
  return related_parts(relation, bare_a, bare_b, flags) && alignments_agree(bare_a, bare_b);
}

bool is_member_of_transparent_union(const a_type* type, const a_type* candidate) {
  candidate = f_skip_typerefs(candidate);
  if (!candidate->is_transparent) return false;
  for (const a_field* field : each(candidate->field_list))
    if (f_identical_types(field->type, type)) return true;
  return false;
}

bool compatible_parameter(const a_type* a, const a_type* b, a_type_compare_flags flags) {
  return f_types_are_compatible(a, b, flags | TCF_IGNORE_QUALIFIERS) ||
         is_member_of_transparent_union(a, b) || is_member_of_transparent_union(b, a);
}

a_type* composite_parameter_type(a_type* a, a_type* b) {
  if (kind_of(a) != kind_of(b) && (is_union_type(a) || is_union_type(b))) return a;
  if (f_get_type_qualifiers(a) == f_get_type_qualifiers(b)) return composite_type(a, b);
  return composite_type(make_unqualified_type(a), make_unqualified_type(b));
}

a_type* composite_array_type(a_type* a, a_type* b) {
  a_type* element = composite_type(a->element_type, b->element_type);
  a_type* bounded = is_incomplete_array_type(a) && !is_incomplete_array_type(b) ? b : a;
  if (element == bounded->element_type) return bounded;
  a_type* array = copy_type(bounded);
  array->element_type = element;
  return array;
}

// What attributes have said of either type holds for the composite.
void merge_function_properties(a_routine_type_supplement& into, const a_routine_type_supplement& from) {
  into.does_not_return |= from.does_not_return;
  into.result_should_be_used |= from.result_should_be_used;
  into.is_const |= from.is_const;
  if (into.calling_convention == cc_default) into.calling_convention = from.calling_convention;
  if (into.sentinel_pos == 0) into.sentinel_pos = from.sentinel_pos;
  if (into.arg_pragma == af_none) {
    into.arg_pragma = from.arg_pragma;
    into.fmt_arg = from.fmt_arg;
  }
}

a_type* composite_function_type(a_type* a, a_type* b) {
  const a_routine_type_supplement& info_a = *a->routine_type_supplement;
  const a_routine_type_supplement& info_b = *b->routine_type_supplement;
  const bool b_says_more = !info_a.prototyped && (info_b.prototyped || !info_a.param_type_list);
  a_type* function = copy_type(b_says_more ? b : a);
  a_routine_type_supplement& info = *function->routine_type_supplement;
  function->return_type = composite_type(a->return_type, b->return_type);
  merge_function_properties(info, b_says_more ? info_a : info_b);
  if (info_a.prototyped && info_b.prototyped) {
    const a_param_type* other = info_b.param_type_list;
    for (a_param_type* param = info.param_type_list; param && other;
         param = param->next, other = other->next) {
      param->type = composite_parameter_type(param->type, other->type);
      param->nonnull |= other->nonnull;
      if (!param->attributes) param->attributes = other->attributes;
    }
  }
  return function;
}

// Of two different records that aren't typerefs.
a_type* composite_of_parts(a_type* a, a_type* b) {
  if (a->kind != b->kind) return error_type();
  if (a->kind == tk_array) return composite_array_type(a, b);
  if (a->kind == tk_routine) return composite_function_type(a, b);
  if (a->kind != tk_pointer) return a;
  a_type* pointee = composite_type(a->type_pointed_to, b->type_pointed_to);
  if (pointee == a->type_pointed_to) return a;
  return pointee == b->type_pointed_to ? b : make_pointer_type(pointee);
}

}  // namespace

bool f_identical_types(const a_type* a, const a_type* b, a_type_compare_flags flags) {
  return related(identical, a, b, flags);
}

bool cast_identical_types(const a_type* a, const a_type* b) {
  return f_identical_types(a, b) &&
         f_skip_typerefs(a)->enum_info.affiliated_type == f_skip_typerefs(b)->enum_info.affiliated_type;
}

bool f_types_are_compatible(const a_type* a, const a_type* b, a_type_compare_flags flags) {
  return related(compatible, a, b, flags);
}

bool param_types_are_compatible(const a_type* function_a, const a_type* function_b,
                                a_type_compare_flags flags) {
  const a_routine_type_supplement* a = routine_type_info(function_a);
  const a_routine_type_supplement* b = routine_type_info(function_b);
  if (a->prototyped && b->prototyped)
    return a->has_ellipsis == b->has_ellipsis &&
           parameters_match(a->param_type_list, b->param_type_list,
                            [=](a_type* x, a_type* y) { return compatible_parameter(x, y, flags); });
  if (!a->prototyped) std::swap(a, b);
  if (!a->prototyped) return true;

  // Without a prototype the arguments arrive promoted: those of an old-style definition, else the prototype's
  // own.
  const a_param_type* passed = b->param_type_list ? b->param_type_list : a->param_type_list;
  return parameters_match(a->param_type_list, passed, [=](a_type* declared, a_type* argument) {
    return compatible_parameter(
        declared, flags & TCF_NO_DEFAULT_PROMOTION ? argument : default_argument_promotion(argument), flags);
  });
}

bool param_types_are_identical(const a_type* function_a, const a_type* function_b) {
  return identical_parameters(*routine_type_info(function_a), *routine_type_info(function_b));
}

bool interchangeable_types(const a_type* a, const a_type* b) {
  check_stack();
  a = f_skip_typerefs(a);
  b = f_skip_typerefs(b);
  if (f_types_are_compatible(a, b, TCF_ERROR_MATCHES_ALL)) return true;
  if (a->kind != b->kind || a->alignment != b->alignment) return false;
  if (a->kind == tk_integer) return a->size == b->size;
  if (!is_pointer_type(a) || !is_pointer_type(b) ||
      get_pointee_address_space(a) != get_pointee_address_space(b))
    return false;
  const a_type* to_a = a->type_pointed_to;
  const a_type* to_b = b->type_pointed_to;
  return (is_void_type(to_a) && is_character_type(to_b)) || (is_void_type(to_b) && is_character_type(to_a)) ||
         interchangeable_types(to_a, to_b);
}

bool integral_types_the_same_except_for_signedness(const a_type* a, const a_type* b) {
  const auto signed_kind = [](const a_type* type) -> int {
    const an_integer_kind kind = f_skip_typerefs(type)->int_kind;
    if (kind <= ik_unsigned_char) return ik_signed_char;
    return int_kind_is_signed(kind) ? kind : kind - 1;
  };
  return signed_kind(a) == signed_kind(b);
}

a_type* composite_type(a_type* a, a_type* b) {
  check_stack();
  a_type* bare_a = f_skip_typerefs(a);
  a_type* bare_b = f_skip_typerefs(b);
  if (bare_a == bare_b) return a;
  a_type* composite = composite_of_parts(bare_a, bare_b);
  if (composite == bare_a) return a;
  return composite == bare_b ? b : f_make_qualified_type(composite, f_get_type_qualifiers(a));
}

}  // namespace fe
