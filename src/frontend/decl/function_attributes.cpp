// The attributes of function types. They may also stand on a typedef, or on a pointer to a function.
#include "frontend/decl/attribute_handlers.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_type*& type_slot_of_entity(const an_attribute_use& use) {
  if (use.routine()) return use.routine()->type;
  if (use.variable()) return use.variable()->type;
  if (use.field()) return use.field()->type;
  if (use.parameter()) return use.parameter()->type;
  return use.type()->typeref_type;
}

// The function type that the attribute is about, which it may change; null, after a warning, if there is
// none.
a_type* routine_type_for_attribute(an_attribute_use& use) {
  a_type*& type = type_slot_of_entity(use);
  if (use.routine()) return f_skip_typerefs(type);
  if (is_function_type(is_pointer_type(type) ? type_pointed_to(type) : type)) {
    return ensure_underlying_function_type_is_modifiable(type);
  }
  if (!is_error_type(type)) use.reject(ec_attr_requires_func_type, use.attribute.name, type);
  return nullptr;
}

// These count the object of a member function as the first parameter.
int number_of_objects(const an_attribute_use& use) {
  const a_routine* routine = use.routine();
  return routine && f_skip_typerefs(routine->type)->object_type ? 1 : 0;
}

a_routine_type_supplement* routine_info_for_attribute(an_attribute_use& use) {
  const a_type* type = routine_type_for_attribute(use);
  return type ? type->routine_type_supplement : nullptr;
}

// Counted from 1; null if there is none.
a_param_type* parameter_by_number(const a_routine_type_supplement& info, int number) {
  for (a_param_type* parameter : each(info.param_type_list)) {
    if (--number == 0) return parameter;
  }
  return nullptr;
}

bool check_format_parameter(an_attribute_use& use, const a_routine_type_supplement& info, int number) {
  const a_param_type* format = parameter_by_number(info, number);
  if (format && is_pointer_type(format->type) && is_character_type(type_pointed_to(format->type)))
    return true;
  use.reject(format ? ec_fmt_arg_is_not_string : ec_fmt_arg_does_not_exist);
  return false;
}

std::optional<an_arg_format> format_archetype(std::string_view name) {
  if (same_string_ignoring_underscores("printf", name)) return af_printf;
  if (same_string_ignoring_underscores("scanf", name)) return af_scanf;
  if (same_string_ignoring_underscores("strftime", name)) return af_none;
  return std::nullopt;
}

void mark_all_pointers_nonnull(const an_attribute_use& use, const a_routine_type_supplement& info) {
  bool any = false;
  for (a_param_type* parameter : each(info.param_type_list)) {
    if (is_pointer_type(parameter->type)) any = parameter->nonnull = true;
  }
  if (!any) pos_diagnostic(ec_no_pointer_parameters, use.attribute.position);
}

}  // namespace

void apply_noreturn(an_attribute_use& use) {
  const bool is_lenient = settings.microsoft_mode && settings.microsoft_version < 1400;
  if ((use.attribute.is_std || use.attribute.is_declspec) && !use.routine())
    return use.reject(is_lenient ? es_warning : es_error, ec_wrong_entity_for_attribute, use.attribute.name);
  if (auto* info = routine_info_for_attribute(use)) info->does_not_return = true;
}

void apply_malloc(an_attribute_use& use) {
  if (use.attribute.is_declspec && !is_pointer_type(return_type_of(use.routine()->type)))
    return use.reject(ec_bad_declspec_restrict_return);
  use.routine()->allocates_memory = true;
}

void apply_const(an_attribute_use& use) {
  if (auto* info = routine_info_for_attribute(use)) info->is_const = true;
}

void apply_warn_unused_result(an_attribute_use& use) {
  const a_type* type = routine_type_for_attribute(use);
  if (!type) return;
  if (is_void_type(type->return_type)) return use.reject(ec_warn_unused_result_with_void_return);
  type->routine_type_supplement->result_should_be_used = true;
}

void apply_calling_convention(an_attribute_use& use) {
  auto* info = routine_info_for_attribute(use);
  if (!info) return;
  const a_calling_convention convention = use.attribute.kind == ak_cdecl ? cc_cdecl : cc_stdcall;
  if (info->calling_convention != cc_default && info->calling_convention != convention) {
    use.reject(settings.gpp_mode ? es_warning : es_error, ec_conflicting_calling_conventions);
    if (convention == cc_stdcall) return;
  }
  info->calling_convention = convention;
  info->explicit_calling_convention = true;
}

void apply_nonnull(an_attribute_use& use) {
  const auto* info = routine_info_for_attribute(use);
  if (!info) return;
  if (!use.attribute.arguments) return mark_all_pointers_nonnull(use, *info);
  for (const an_attribute_arg* argument : each(use.attribute.arguments)) {
    const std::optional<int> number = argument->kind == aak_empty ? std::nullopt : use.integer(*argument, 1);
    if (!number) return;
    a_param_type* parameter = parameter_by_number(*info, *number);
    if (!parameter) return pos_diagnostic(ec_nonnull_parameter_number_too_large, argument->position);
    if (!is_pointer_type(parameter->type))
      return pos_diagnostic(ec_nonnull_on_nonpointer, argument->position);
    parameter->nonnull = true;
  }
}

void apply_sentinel(an_attribute_use& use) {
  auto* info = routine_info_for_attribute(use);
  if (!info) return;
  if (!info->has_ellipsis) return use.reject(ec_gnu_sentinel_attribute_requires_ellipsis);
  const an_attribute_arg* argument = use.attribute.arguments;
  const std::optional<int> from_end =
      argument ? use.integer(*argument, 0, std::numeric_limits<int>::max() - 1) : 0;
  if (from_end) info->sentinel_pos = *from_end + 1;
}

// format(archetype, number of the format, number of the first argument to check or 0)
void apply_format(an_attribute_use& use) {
  auto* info = routine_info_for_attribute(use);
  if (!info) return;
  const an_attribute_arg& name = *use.attribute.arguments;
  const std::optional<an_arg_format> archetype = format_archetype(name.token);
  if (!archetype) return use.reject(ec_unrecognized_format_function_type, name.token);
  std::optional<int> format = use.integer(*name.next, 0);
  std::optional<int> first_checked = use.integer(*name.next->next, 0);
  if (!format || !first_checked) return;

  *format -= number_of_objects(use);
  if (*first_checked) *first_checked -= number_of_objects(use);
  if (info->prototyped) {
    if (info->has_ellipsis && !check_format_parameter(use, *info, *format)) return;
    if (*first_checked == 0) return;
    if (!info->has_ellipsis) return use.reject(ec_format_rout_not_varargs);
    if (size_t(*first_checked) != list_length(info->param_type_list) + 1) {
      return use.reject(ec_subst_arg_is_not_variable);
    }
  }
  info->arg_pragma = *archetype;
  info->fmt_arg = *format;
}

void apply_format_arg(an_attribute_use& use) {
  auto* info = routine_info_for_attribute(use);
  std::optional<int> format = use.integer(*use.attribute.arguments, 0);
  if (format) *format -= number_of_objects(use);
  if (format && (!info->prototyped || check_format_parameter(use, *info, *format))) info->fmt_arg = *format;
}

void apply_alloc_size(an_attribute_use& use) {
  const auto* info = routine_info_for_attribute(use);
  if (!info) return;
  for (const an_attribute_arg* argument : each(use.attribute.arguments)) {
    use.integer(*argument, 1, int(list_length(info->param_type_list)) + number_of_objects(use));
  }
}

}  // namespace fe
