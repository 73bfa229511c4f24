// Checks the declarations of function templates.
#include "frontend/templates/function_checks.h"

#include "frontend/decl/operator_functions.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// It would stand for the program's own, which nobody can choose by its type.
void check_global_allocation_template(const a_decl_parse_state& state) {
  // Callers must have seen that the name is an operator, since `qualified` is read untested. Only
  // a template at file scope with exactly one parameter is reported, as in `template <class T>
  // void* operator new(T)`. A second parameter, or a class or namespace around it, lets it pass.
  const a_token_kind op = state.locator.qualified->op;
  const a_param_type* first = routine_type_info(state.type)->param_type_list;
  if ((op != tok_new && op != tok_delete) || decl_scope().kind != sck_file || !first || first->next) return;
  pos_diagnostic(op == tok_new ? ec_template_operator_new : ec_template_operator_delete,
                 state.locator.position);
}

const an_attribute* first_gnu_attribute(const a_decl_parse_state& state) {
  // Attributes among the specifiers come before the declarator's, so the position reported is that
  // of the earlier group. Standard and declspec attributes don't count.
  for (const an_attribute* list : {state.specifiers.attributes, state.attributes})
    for (const an_attribute* attribute : each(list))
      if (!attribute->is_std && !attribute->is_declspec) return attribute;
  return nullptr;
}

bool has_attributes(const a_token_span& declaration) {
  // An earlier declaration is searched by its kept tokens. The span's end is exclusive, so
  // reaching it means that none was found.
  size_t place = declaration.first;
  while (place < declaration.end && (*declaration.tokens)[place].kind != tok_attribute) ++place;
  return place < declaration.end;
}

}  // namespace

void check_specifiers_of_template(const a_decl_specifiers& specifiers) {
  if (specifiers.is_virtual)
    pos_diagnostic(is_opencl() ? ec_virtual_not_allowed : ec_virtual_function_template, specifiers.position);
  if (specifiers.defines_tag) pos_diagnostic(ec_type_definition_not_allowed, specifiers.position);
}

const a_template_param_list* without_default_arguments(const a_template_param_list& params) {
  const bool is_warning = settings.microsoft_mode && settings.microsoft_version < 1201;
  // The defaults are removed from a copy, and the list passed in keeps its own.
  auto* result = alloc_record<a_template_param_list>(params);
  for (a_template_param& param : *result) {
    if (param.default_argument.empty()) continue;
    // In Microsoft mode, version 1200 gets a warning and 1201 an error. The default is dropped in
    // both cases.
    pos_diagnostic(is_warning ? es_warning : es_error, ec_default_template_arg_not_allowed, param.position);
    param.default_argument = {};
  }
  return result;
}

void check_new_function_template(a_decl_parse_state& state) {
  const bool is_member = state.context == a_decl_context::member;
  if (!is_member && decl_scope().kind == sck_file && state.locator.header->text() == "main")
    pos_diagnostic(ec_function_template_named_main, state.locator.position);
  // Both checks below read the operator, so other names must leave here.
  if (!state.locator.qualified || state.locator.qualified->special_kind != sfk_operator) return;
  // A static member is checked like a function outside a class, as it has no object for an
  // operand.
  check_operator_function(state, is_member && state.storage_class != sc_static);
  check_global_allocation_template(state);
}

void check_redeclaration(const a_template& earlier, const a_decl_parse_state& state) {
  const a_source_position position = state.locator.position;
  if (has_default_argument(state.type)) {
    if (earlier.has_instances)
      pos_diagnostic(ec_default_arg_on_function_template_not_allowed, position);
    else
      pos_diagnostic(ec_nonstd_default_arg_on_function_template_redecl, position);
  }
  const an_attribute* attribute = first_gnu_attribute(state);
  // If the earlier declaration has an attribute too, the message also points to that declaration.
  if (attribute && has_attributes(earlier.declaration.tokens))
    pos_diagnostic(ec_gnu_attr_on_template_redecl_but_original_kept, attribute->position,
                   earlier.symbol->position);
  else if (attribute)
    pos_diagnostic(ec_gnu_attr_on_template_redecl, attribute->position);
}

}  // namespace fe
