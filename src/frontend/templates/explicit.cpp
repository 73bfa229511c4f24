// Explicit specialisations, by which a program defines an instance itself, and explicit instantiations, by
// which it asks for one: `template <> struct A<int> {...};` and `template struct A<int>;`.
#include "frontend/templates/explicit.h"

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/linkage.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/deduction.h"
#include "frontend/templates/instances.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// The instance that the declarator names, or null after a message.
a_template_instance* named_instance(a_decl_parse_state& state) {
  if (state.locator.error_name || is_error_type(state.type)) return nullptr;
  a_locator sought = state.locator;
  sought.symbol = nullptr;
  a_symbol* functions = normal_id_lookup(sought);
  if (!functions || !has_function_template(functions)) {
    pos_diagnostic(ec_not_a_template_name, state.locator.position, state.locator.header->text());
    return nullptr;
  }
  const a_template_arg_list* arguments =
      state.locator.qualified ? state.locator.qualified->template_arguments : nullptr;
  return find_instance_with_type(functions, state.type, arguments, state.locator.position);
}

// ---- instantiations ----

void instantiate_class(a_type* type, a_source_position position) {
  a_template_instance* instance = type->class_type_supplement->instance;
  if (!complete_class_if_possible(type)) return pos_diagnostic(ec_incomplete_type_not_allowed, position);
  instance->is_explicitly_instantiated = true;
}

// Its own attributes come first, as they may name the kernel.
void instantiate_function(a_decl_parse_state& state) {
  a_template_instance* instance = named_instance(state);
  if (!instance) return;
  if (an_attribute* name = f_find_attribute(ak_mangled_name, state.specifiers.attributes))
    instance->kernel_name = name->arguments ? name->arguments->token : nullptr;
  a_routine* routine = function_of_instance(*instance)->routine;
  instance->is_explicitly_instantiated = true;
  attach_decl_attributes(state, routine, iek_routine);
  routine->source_corresp.referenced = true;
  routine->has_gnu_used_attribute = true;
}

}  // namespace

void explicit_instantiation() {
  const a_scoped_value instantiation(in_explicit_instantiation, true);
  const a_source_position position = pos_curr_token;
  if (!at_namespace_scope())
    pos_diagnostic(es_error, ec_explicit_instantiation_not_in_namespace_scope, position);
  const a_decl_specifiers specifiers = decl_specifiers(a_decl_context::ordinary);
  if (curr_token == tok_semicolon) {
    a_type* type = f_skip_typerefs(specifiers.type);
    if (is_class_struct_union_type(type) && type->class_type_supplement->instance)
      instantiate_class(type, position);
    else if (!is_error_type(type))
      pos_diagnostic(ec_invalid_instantiation_argument, position);
  } else {
    const a_scope_depth_guard scopes;
    a_decl_parse_state state(specifiers, a_decl_context::ordinary);
    declarator(state);
    if (is_function_type(state.type))
      instantiate_function(state);
    else if (!state.locator.error_name)
      pos_diagnostic(ec_invalid_instantiation_argument, position);
  }
  required_token(tok_semicolon, ec_exp_semicolon);
}

// ---- specialisations ----

void explicit_specialization() {
  const a_scoped_value specialization(in_explicit_specialization, true);
  namespace_scope_declaration();
}

bool begin_class_specialization(a_symbol* class_symbol, a_source_position position) {
  if (in_explicit_instantiation || !in_explicit_specialization) return true;
  a_template_instance& instance = *class_symbol->type->class_type_supplement->instance;
  if (!class_symbol->defined) {
    instance.is_explicit_specialization = true;
    return true;
  }
  if (instance.is_explicit_specialization)
    pos_diagnostic(ec_already_defined, position, class_symbol);
  else
    pos_diagnostic(ec_specialization_of_referenced_template, position, instance.templ->symbol, class_symbol);
  return false;
}

bool declare_function_specialization(a_decl_parse_state& state) {
  const bool is_definition = curr_token == tok_lbrace;
  a_template_instance* instance = named_instance(state);
  if (instance && instance->symbol && !instance->is_explicit_specialization) {
    pos_diagnostic(ec_specialization_of_referenced_template, state.locator.position, instance->templ->symbol,
                   instance->symbol);
    instance = nullptr;
  }
  if (!instance) {
    if (is_definition) skip_function_body();
    return is_definition;
  }
  instance->is_explicit_specialization = true;
  a_symbol* symbol = function_of_instance(*instance);
  a_routine* routine = symbol->routine;
  routine->is_inline = state.specifiers.is_inline;
  if (routine->source_corresp.name_linkage == nlk_merged && !routine->is_inline)
    routine->source_corresp.name_linkage = nlk_cplusplus;
  attach_decl_attributes(state, routine, iek_routine);
  if (!is_definition) return false;
  if (routine->assoc_scope) {
    pos_diagnostic(ec_already_defined, state.locator.position, symbol);
    skip_function_body();
    return true;
  }
  routine->type = state.type;
  if (routine->storage_class == sc_extern) routine->storage_class = sc_unspecified;
  record_symbol_declaration(rk_declaration | rk_definition, symbol, state.locator.position);
  scan_function_body(routine, state.func_info, state.locator.position, state.specifiers.has_type_specifier);
  return true;
}

}  // namespace fe
