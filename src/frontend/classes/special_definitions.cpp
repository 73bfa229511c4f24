// Checks which functions may be defaulted or deleted.
#include "frontend/classes/special_definitions.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_members.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"
#include "frontend/opencl/builtin_kinds.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// `C&` or `const C&`
bool is_reference_to(const a_type* type, const a_type* class_type) {
  if (!is_reference_type(type) || is_rvalue_reference_type(type)) return false;
  const a_type* object = type_pointed_to(type);
  return f_skip_typerefs(object) == class_type && !(f_get_type_qualifiers(object) & ~TQ_CONST);
}

an_error_code objection_to_default(const a_decl_parse_state& state, const a_type* class_type) {
  const a_routine_type_supplement& info = *routine_type_info(state.type);
  const a_param_type* first = info.param_type_list;
  const bool takes_class = first && is_reference_to(first->type, class_type) &&
                           (!first->next || has_default_argument(first->next));
  switch (state.locator.qualified ? state.locator.qualified->special_kind : sfk_none) {
    case sfk_constructor:
      if (info.has_ellipsis || (first && !takes_class)) return ec_invalid_constructor_to_be_defaulted;
      return first && (first->next || has_default_argument(first))
                 ? ec_copy_ctor_with_default_arg_cannot_be_defaulted
                 : ec_no_error;
    case sfk_destructor:
      return ec_no_error;
    case sfk_operator: {
      if (state.locator.qualified->op != tok_assign) return ec_invalid_function_to_be_defaulted;
      const a_type* result = f_skip_typerefs(state.type)->return_type;
      const bool is_usual = takes_class && state.func_info.object_qualifiers == TQ_NONE &&
                            is_reference_to(result, class_type) &&
                            !is_const_qualified_type(type_pointed_to(result));
      return is_usual ? ec_no_error : ec_invalid_assignment_operator_to_be_defaulted;
    }
    default:
      return ec_invalid_function_to_be_defaulted;
  }
}

bool check_default(const a_decl_parse_state& state, const a_type* class_type) {
  const an_error_code objection = objection_to_default(state, class_type);
  if (objection != ec_no_error && !is_error_type(state.type))
    pos_diagnostic(objection, state.locator.position);
  return objection == ec_no_error;
}

}  // namespace

a_special_definition scan_special_definition() {
  if (curr_token != tok_assign) return a_special_definition::none;
  const bool defaults = settings.defaulted_special_members_enabled && next_token() == tok_default;
  const bool deletes = settings.deleted_functions_enabled && next_token() == tok_delete;
  if (!defaults && !deletes) return a_special_definition::none;
  get_token();
  get_token();
  return defaults ? a_special_definition::defaulted : a_special_definition::deleted;
}

bool leave_member_to_compiler(const a_decl_parse_state& state, a_type* class_type) {
  if (!check_default(state, class_type)) return false;
  if (!settings.microsoft_mode &&
      (decl_scope().access != an_access::as_public || state.specifiers.is_explicit))
    pos_diagnostic(ec_nonpublic_or_explicit_member_defaulted_in_class, state.locator.position);
  if (state.locator.qualified->special_kind != sfk_constructor) return true;
  const bool is_copy = routine_type_info(state.type)->param_type_list;
  a_class_type_supplement& info = *class_type->class_type_supplement;
  (is_copy ? info.has_defaulted_copy_constructor : info.has_defaulted_default_constructor) = true;
  return true;
}

void define_as_defaulted(const a_decl_parse_state& state, a_symbol* member) {
  a_type* class_type = f_skip_typerefs(member->member_of->assoc_type);
  if (!check_default(state, class_type)) return;
  member->defined = member->function->is_generated = true;
  for (a_routine* routine : member->function->routine_by_space)
    if (routine) routine->compiler_generated = true;
  set_function_body(member, body_of_generated_member(class_type, member->function->special_kind));
}

void delete_function(const a_decl_parse_state& state) {
  a_symbol* function = state.symbol;
  if (function->position != state.locator.position)
    return pos_diagnostic(ec_deleted_function_definition_must_be_first_declaration, state.locator.position);
  if (function->routine->builtin_function_kind != bfk_none)
    return pos_diagnostic(ec_predeclared_function_cannot_be_deleted, state.locator.position);
  if (!function->function) function->function = alloc_record<a_function_supplement>();
  function->function->is_deleted = function->defined = true;
}

static bool takes_argument(const a_symbol* function) {
  return routine_type_info(function->routine->type)->param_type_list;
}

void check_not_deleted(const a_symbol* function, a_source_position position) {
  if (!function->function || !function->function->is_deleted) return;
  if (function->function->special_kind == sfk_constructor && !takes_argument(function))
    pos_diagnostic(ec_deleted_default_constructor, position, function->member_of->assoc_type);
  else
    pos_diagnostic(ec_deleted_function, position, function);
}

}  // namespace fe
