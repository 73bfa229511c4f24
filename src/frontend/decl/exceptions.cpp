// Scans what declarations say of exceptions: the types that a function may throw, and what a handler catches.
#include "frontend/lower/exceptions.h"

#include <algorithm>

#include "frontend/classes/special_members.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/decl/declarations.h"
#include "frontend/decl/exception_specifications.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/overload/constructors.h"
#include "frontend/overload/initialization.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/packs.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_type* adjust_caught_type(a_type* type) {
  if (is_array_type(type)) return type_after_array_to_pointer_transformation(type);
  return is_function_type(type) ? make_pointer_type(type) : type;
}

// What the type leads to must be known, but for `void*`.
bool check_object_thrown(const a_type* type, a_source_position position) {
  const bool leads_on = is_ptr_or_ref_type(type);
  const a_type* object = leads_on ? type_pointed_to(type) : type;
  const bool is_void_pointer = is_pointer_type(type) && is_void_type(object);
  if (!is_incomplete_type(object) || is_void_pointer) return true;
  pos_diagnostic(leads_on ? ec_ptr_or_ref_to_incomplete_type : ec_incomplete_type_not_allowed, position);
  return false;
}

a_type* check_caught_type(a_type* type, a_source_position position) {
  if (is_error_type(type)) return type;
  if (is_rvalue_reference_type(type)) {
    pos_diagnostic(ec_rvalue_reference_catch_type, position);
    return error_type();
  }
  if (!check_object_thrown(type, position)) return is_ptr_or_ref_type(type) ? type : error_type();
  if (!is_ptr_or_ref_type(type)) check_not_abstract(type, position, ec_abstract_class_catch_type);
  const a_type* object = is_ptr_or_ref_type(type) ? type_pointed_to(type) : type;
  if (f_skip_typerefs(object)->source_corresp.is_local_to_function)
    pos_diagnostic(ec_local_type_used_in_exception, position);
  return type;
}

a_dynamic_init* initialize_from_caught(a_type* type) {
  return in_expr_context(ek_normal, [=]() -> a_dynamic_init* {
    an_operand exception =
        make_expression_operand(caught_object(is_reference_type(type) ? type_pointed_to(type) : type));
    if (is_class_struct_union_type(type)) return initialize_object_from(exception, type);
    prep_initializer_operand(exception, type, ec_incompatible_assignment_operands);
    a_dynamic_init* init = alloc_dynamic_init(dik_expression);
    init->expression = make_node_from_operand(exception);
    return init;
  });
}

bool allows(const a_routine_type_supplement& function, const a_type* type) {
  const an_exception_type* entry = function.exception_types;
  while (entry && !f_identical_types(entry->type, type)) entry = entry->next;
  return entry;
}

bool allows_all_of(const a_routine_type_supplement& function, const a_routine_type_supplement& other) {
  for (const an_exception_type* entry : each(other.exception_types))
    if (!allows(function, entry->type)) return false;
  return true;
}

void report_exception_types(const a_routine_type_supplement& now, const a_routine_type_supplement& before,
                            a_symbol* symbol, an_error_severity severity, a_source_position position) {
  a_diagnostic message(severity,
                       in_explicit_specialization() ? ec_bad_exception_specification_for_specialization
                                                    : ec_incompatible_exception_specification,
                       position, {symbol, ""});
  if (before.has_exception_specification && !before.exception_types)
    message.add_diag_info(ec_previously_no_exceptions_line);
  else
    for (const an_exception_type* entry : each(now.exception_types))
      if (!allows(before, entry->type))
        message.add_diag_info(ec_previously_omitted_exception_line, {entry->type});
  for (const an_exception_type* entry : each(before.exception_types))
    if (!allows(now, entry->type)) message.add_diag_info(ec_omitted_exception_line, {entry->type});
  message.issue();
}

// Whether who expects the one type takes the other one, too.
bool is_taken_for(const a_type* type, const a_type* expected) {
  if (f_identical_types(type, expected)) return true;
  if (is_pointer_type(type) && is_pointer_type(expected)) {
    type = type_pointed_to(type);
    expected = type_pointed_to(expected);
  }
  const a_base_path path = find_base_path(type, expected);
  const auto is_public = [](const a_base_class* step) { return step->access == an_access::as_public; };
  return !path.steps.empty() && !path.is_ambiguous &&
         std::all_of(path.steps.begin(), path.steps.end(), is_public);
}

}  // namespace

bool exception_spec_is_less_restrictive(const a_type* type, const a_type* overridden) {
  const a_routine_type_supplement& own = *routine_type_info(type);
  const a_routine_type_supplement& expected = *routine_type_info(overridden);
  if (!expected.has_exception_specification) return false;
  if (!own.has_exception_specification) return true;
  for (const an_exception_type* entry : each(own.exception_types)) {
    bool is_expected = false;
    for (const an_exception_type* allowed : each(expected.exception_types))
      is_expected |= is_taken_for(entry->type, allowed->type);
    if (!is_expected) return true;
  }
  return false;
}

void check_exception_types(const a_decl_parse_state& state, bool is_definition) {
  const a_routine_type_supplement& function = *routine_type_info(state.type);
  const a_source_position position = state.locator.position;
  if (!function.has_exception_specification) return;
  if (!exceptions_are_enabled()) {
    if (!state.specifiers.is_inline && !settings.gpp_mode)
      pos_diagnostic(es_warning, ec_no_exception_support, position);
    return;
  }
  if (!is_definition && !settings.strict_ansi_mode) return;
  for (const an_exception_type* entry : each(function.exception_types))
    check_object_thrown(entry->type, position);
}

static void compare_exception_specifications(const a_type* type, const a_type* earlier_type, a_symbol* symbol,
                                             a_source_position position) {
  const a_routine_type_supplement& now = *routine_type_info(type);
  const a_routine_type_supplement& before = *routine_type_info(earlier_type);
  const an_error_severity severity = has_microsoft_of(1300) ? es_warning : es_error;
  if (before.has_exception_specification && !now.has_exception_specification)
    pos_diagnostic(severity,
                   in_explicit_specialization() ? ec_omitted_exception_specification_on_specialization
                                                : ec_omitted_exception_specification,
                   position, symbol);
  else if (now.has_exception_specification &&
           !(before.has_exception_specification && allows_all_of(now, before) && allows_all_of(before, now)))
    report_exception_types(now, before, symbol, severity, position);
}

void check_exception_specification(const a_type* type, a_symbol* function, a_source_position position) {
  const bool may_differ = in_explicit_specialization() && settings.gpp_mode;
  if (exceptions_are_enabled() && !function->routine->compiler_generated && !may_differ)
    compare_exception_specifications(type, function->routine->type, function, position);
}

void check_exception_specification_of_pointer(const a_type* type, a_symbol* variable,
                                              a_source_position position) {
  const a_type* earlier = variable->variable->type;
  if (!exceptions_are_enabled() || !is_ptr_or_ref_type(type) || !is_ptr_or_ref_type(earlier)) return;
  type = type_pointed_to(type);
  earlier = type_pointed_to(earlier);
  if (is_function_type(type) && is_function_type(earlier))
    compare_exception_specifications(type, earlier, variable, position);
}

a_variable* handler_declaration() {
  if (loop_token(tok_ellipsis)) return nullptr;
  const a_source_position position = pos_curr_token;
  if (curr_token == tok_static || curr_token == tok_extern || curr_token == tok_register ||
      curr_token == tok_typedef) {
    syntax_error(ec_missing_exception_declaration);
    return make_variable(error_type(), sc_auto, ensure_il_scope_exists(decl_scope()));
  }
  const a_decl_specifiers specifiers = decl_specifiers(a_decl_context::parameter);
  if (specifiers.defines_tag) pos_diagnostic(ec_type_definition_not_allowed, position);
  a_decl_parse_state state(specifiers, a_decl_context::parameter);
  if (specifiers.is_empty || specifiers.storage_class != sc_unspecified) {
    syntax_error(ec_missing_exception_declaration);
    state.type = error_type();
  } else {
    declarator(state);
    report_missing_type_specifier(state);
  }
  state.type = check_caught_type(adjust_caught_type(state.type), position);
  state.storage_class = sc_auto;
  a_variable* variable = nullptr;
  if (state.is_named()) {
    decl_variable(state, true);
    mark_variable_value_set(state.symbol);
    variable = state.symbol->variable;
  } else {
    variable = make_variable(state.type, sc_auto, ensure_il_scope_exists(decl_scope()));
  }
  if (is_error_type(state.type)) return variable;
  a_dynamic_init* init = initialize_from_caught(state.type);
  if (!init) return variable;
  add_destructor(init, state.type, position);
  add_init_statement(variable, init, position);
  return variable;
}

// One of the types that a function may throw.
static void scan_exception_type(a_routine_type_supplement& function) {
  const a_source_position position = pos_curr_token;
  a_type* type = type_name();
  an_exception_type** link = &function.exception_types;
  for (; *link; link = &(*link)->next)
    if (f_identical_types((*link)->type, type))
      return pos_diagnostic(ec_redundant_exception_specification_type, position);
  if (is_void_type(type))
    pos_diagnostic(ec_incomplete_type_not_allowed, position);
  else if (!is_error_type(type))
    *link = new_il<an_exception_type>({nullptr, type});
}

// "throw" "(" {type-name ","} ")"    A device program may have it, too, but there only traits ask for it.
void scan_exception_specification(a_routine_type_supplement& function) {
  embedded_cplusplus_noncompliance_diagnostic(pos_curr_token, ec_exceptions_in_embedded_cplusplus);
  get_token();
  const a_stop_token parenthesis(tok_rparen);
  required_token(tok_lparen, ec_exp_lparen);
  while (curr_token != tok_rparen && curr_token != tok_end_of_source) {
    const a_stop_token comma(tok_comma);
    a_pack_expansion expansion({tok_comma, tok_rparen});
    if (!expansion) scan_exception_type(function);
    if (in_template_pattern) loop_token(tok_ellipsis);
    while (expansion.go_to_next_element()) scan_exception_type(function);
    if (!loop_token(tok_comma)) break;
  }
  function.has_exception_specification = exceptions_are_enabled();
  function.promises_no_exceptions = !function.exception_types;
  required_token(tok_rparen, ec_exp_rparen);
}

}  // namespace fe
