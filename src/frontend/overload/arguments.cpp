// Matches the arguments of a call with the parameters, and checks what attributes demand of them.
#include "frontend/overload/arguments.h"

#include <algorithm>

#include "frontend/decl/default_arguments.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/il/constants.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/overload/initialization.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/template.h"
#include "frontend/types/compare.h"
#include "frontend/types/folding.h"
#include "frontend/types/layout.h"

namespace fe {
namespace {

bool op_is_null_pointer_value(const an_operand& operand) {
  return operand.is_constant() && is_pointer_type(operand.type) && is_false_constant(operand.constant);
}

// A GPU need not have double, so its printf takes a float as it is. What asks about a float takes any.
bool skip_default_argument_promotion(const a_routine* routine, const a_type* type) {
  if (!routine || !is_real_floating_type(type)) return false;
  return classifies_floats(routine->builtin_function_kind) ||
         (routine->builtin_function_kind == bfk_printf && !is_x86_target());
}

// How loudly to complain about a promoted argument for a parameter of a definition without a prototype.
an_error_severity old_style_argument_compatibility(const an_operand& argument, const a_type* parameter) {
  if (f_types_are_compatible(argument.type, parameter, TCF_ERROR_MATCHES_ALL)) return es_none;
  if (interchangeable_types(argument.type, parameter)) return es_remark;
  const bool is_null =
      is_pointer_type(parameter) && argument.is_constant() && is_null_pointer_constant(argument.constant);
  return is_null && size_of_type(argument.type) == size_of_type(parameter) ? es_remark : es_warning;
}

void prepare_argument(an_operand& argument, const a_param_type* parameter, bool prototyped,
                      const a_routine* routine) {
  if (parameter && prototyped) {
    prep_argument_operand(argument, *parameter, routine);
    if (parameter->nonnull && op_is_null_pointer_value(argument))
      pos_diagnostic(ec_null_argument_for_nonnull_parameter, argument.position);
    return;
  }
  do_operand_transformations(argument);
  if (!skip_default_argument_promotion(routine, argument.type)) arg_default_promote_operand(argument);
  if (!parameter) return;
  const an_error_severity severity =
      old_style_argument_compatibility(argument, default_argument_promotion(parameter->type));
  if (severity != es_none) pos_diagnostic(severity, ec_old_style_incompatible_param, argument.position);
}

// In a template that is tried without arguments, one that is an error may stand for a whole pack.
bool may_be_more(const an_arg_operand_list& arguments) {
  const a_template_instance* instance = is_cplusplus() ? innermost_scope().instance : nullptr;
  return instance && instance->is_trial && has_error(arguments);
}

// Without a prototype a wrong number is only a warning, and only if the definition has been seen.
bool check_argument_count(const an_arg_operand_list& arguments, const a_routine_type_supplement& info,
                          a_source_position end) {
  if (!info.prototyped && !info.param_type_list) return true;
  const bool is_varargs = !info.prototyped && info.lint_varargs_count >= 0;
  const size_t wanted = is_varargs ? info.lint_varargs_count : list_length(info.param_type_list);
  const bool may_have_more = !info.prototyped || (settings.microsoft_mode && !is_cplusplus());
  if (arguments.size() < wanted) {
    if (may_be_more(arguments)) return false;
    pos_diagnostic(info.prototyped ? es_error : es_warning, ec_too_few_arguments, end);
    return !info.prototyped;
  }
  if (arguments.size() == wanted || info.has_ellipsis || is_varargs) return true;
  pos_diagnostic(may_have_more ? es_warning : es_error, ec_too_many_arguments, arguments[wanted].position);
  return may_have_more;
}

// Only a narrow string literal can be checked.
const a_constant* find_format_string_literal(const an_operand& argument) {
  if (!argument.is_expression()) return nullptr;
  const an_expr_node* node = argument.expr;
  while (is_operation(node, eok_cast)) node = node->operands;
  const a_constant* string = expr_is_pointer_to_string_literal(node);
  const bool is_usable = string && is_ordinary_string_constant(*string) && string->length > 0 &&
                         !string->value[string->length - 1];
  return is_usable ? string : nullptr;
}

void check_format(const an_arg_operand_list& arguments, const a_routine_type_supplement& info,
                  a_source_position end) {
  const size_t named = list_length(info.param_type_list);
  const size_t format_number = info.fmt_arg > 0 ? info.fmt_arg : named;
  if (format_number == 0 || format_number > arguments.size()) return;
  if (const a_constant* format = find_format_string_literal(arguments[format_number - 1]))
    check_format_string(info.arg_pragma, format->value, arguments, named, end);
}

// The sentinel is counted from the last argument, which is 1.
void check_sentinel(const an_arg_operand_list& arguments, const a_routine_type_supplement& info,
                    a_source_position end) {
  if (size_t(info.sentinel_pos) > arguments.size()) return pos_diagnostic(ec_no_gnu_sentinel_argument, end);
  const size_t index = arguments.size() - info.sentinel_pos;
  const an_operand& sentinel = arguments[index];
  if (index >= list_length(info.param_type_list)) {
    if (!op_is_null_pointer_value(sentinel))
      pos_diagnostic(ec_invalid_gnu_sentinel_argument, sentinel.position);
  } else if (op_is_null_pointer_value(sentinel)) {
    pos_diagnostic(ec_gnu_sentinel_must_be_ellipsis_argument, sentinel.position);
  } else {
    pos_diagnostic(ec_no_gnu_sentinel_argument, end);
  }
}

}  // namespace

// `(void (*)(T))0`, of which nobody knows what T is
static bool points_to_function_with_error(const a_type* type) {
  if (!type || !is_pointer_type(type) || !is_function_type(type_pointed_to(type))) return false;
  for (const a_param_type* parameter : each(routine_type_info(type_pointed_to(type))->param_type_list))
    if (is_error_type(parameter->type)) return true;
  return false;
}

bool has_error(const an_arg_operand_list& arguments) {
  return std::any_of(arguments.begin(), arguments.end(), [](const an_operand& argument) {
    return argument.is_error() || points_to_function_with_error(argument.type);
  });
}

bool process_call_argument_list(an_arg_operand_list& arguments, const a_type* function_type,
                                const a_routine* routine, a_source_position end) {
  const a_routine_type_supplement& info = *routine_type_info(function_type);
  const a_param_type* parameter = info.param_type_list;
  if (is_cplusplus()) add_default_arguments(arguments, parameter);
  for (an_operand& argument : arguments) {
    prepare_argument(argument, parameter, info.prototyped, routine);
    if (parameter) parameter = parameter->next;
  }
  if (!check_argument_count(arguments, info, end)) return false;
  if (has_error(arguments)) return false;
  if (info.arg_pragma != af_none) check_format(arguments, info, end);
  if (info.sentinel_pos > 0) check_sentinel(arguments, info, end);
  return true;
}

}  // namespace fe
