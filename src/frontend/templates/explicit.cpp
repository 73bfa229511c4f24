// Finds the instance that an explicit declaration names.
#include "frontend/templates/explicit.h"

#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/templates/deduction.h"
#include "frontend/types/predicates.h"

namespace fe {

const a_scope* namespace_around(const a_scope* scope) {
  while (scope->kind != sck_file && scope->kind != sck_namespace) scope = scope->parent;
  return scope;
}

a_symbol* named_conversion_template(const a_decl_parse_state& state) {
  const a_locator& locator = state.locator;
  if (locator.error_name || !is_conversion_function(locator) || !locator.qualified->class_type)
    return nullptr;
  const a_class_type_supplement* supplement =
      f_skip_typerefs(locator.qualified->class_type)->class_type_supplement;
  a_template* best = nullptr;
  for (const a_conversion_function* function : each(supplement->conversion_functions)) {
    if (function->function->kind != sk_function_template) continue;
    a_template* templ = function->function->templ;
    if (deduce_for_function_type(*templ, state.type, nullptr) &&
        (!best || compare_templates(*templ, *best, SIZE_MAX) < 0))
      best = templ;
  }
  return best ? best->symbol : nullptr;
}

a_symbol* named_functions(const a_decl_parse_state& state) {
  a_locator sought = state.locator;
  sought.symbol = nullptr;
  a_symbol* symbol = skip_projection(normal_id_lookup(sought));
  if (!symbol) symbol = named_conversion_template(state);
  return symbol && symbol->is_function() ? symbol : nullptr;
}

a_template_instance* named_instance(a_decl_parse_state& state, an_error_code not_a_template) {
  if (state.locator.error_name || is_error_type(state.type)) return nullptr;
  a_symbol* functions = named_functions(state);
  if (!has_function_template(functions)) {
    if (functions)
      pos_diagnostic(not_a_template, state.locator.position, functions);
    else
      pos_diagnostic(ec_not_a_template_name, state.locator.position, state.locator.header->text());
    return nullptr;
  }
  const a_template_arg_list* arguments =
      state.locator.qualified ? state.locator.qualified->template_arguments : nullptr;
  return find_instance_with_type(functions, state.type, arguments, state.locator.position);
}

}  // namespace fe
