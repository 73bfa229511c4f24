// Scans explicit specialisations.
#include <unordered_set>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/exception_specifications.h"
#include "frontend/diag/severity.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/entity_lists.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/member_classes.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// In how many `template <>` the declaration stands.
thread_local int clause_count = 0;

struct the_specialized_members {
  std::unordered_set<const a_symbol*> members;
};

int count_instances_around(const a_scope* scope) {
  int count = 0;
  for (; scope->kind == sck_class_struct_union; scope = scope->parent)
    count += instance_of_class_scope(*scope) != nullptr;
  return count;
}

// One for each class around the entity, and the entity itself, that a template has made.
void check_clause_count(const a_symbol* symbol, const a_scope* scope, a_source_position position,
                        bool is_instance = true) {
  if (is_instance + count_instances_around(scope) != clause_count)
    pos_diagnostic(ec_template_depth_mismatch, position, symbol);
}

// A class is specialised in a namespace that encloses its template. Standard C++ wants the template's own.
void check_specialization_scope(const a_template& templ, a_source_position position) {
  const a_scope* around = templ.scope;
  while (around && around != scope_of_explicit_declaration) around = around->parent;
  if (!around)
    pos_diagnostic(ec_bad_scope_for_definition, position, templ.symbol);
  else if (settings.strict_ansi_mode && namespace_around(templ.scope) != scope_of_explicit_declaration)
    pos_diagnostic(ec_specialization_out_of_namespace, position, templ.symbol);
}

bool may_be_specialized(const a_template_instance& instance, a_source_position position) {
  if (instance.is_explicit_specialization) return true;
  // A friend declaration doesn't use it.
  if (instance.symbol && (instance.symbol->routine->assoc_scope || is_used_function(*instance.symbol))) {
    pos_diagnostic(ec_specialization_of_referenced_entity_pos, position, instance.symbol, instance.position);
    return false;
  }
  if (namespace_around(instance.templ->scope) != scope_of_explicit_declaration) {
    pos_diagnostic(ec_bad_scope_for_specialization, position, instance.templ->symbol);
    return false;
  }
  check_clause_count(instance.templ->symbol, instance.templ->scope, position);
  return true;
}

}  // namespace

// Microsoft's compilers take them within a class, too.
void explicit_specialization() {
  const int clauses_around = in_explicit_specialization()
                                 ? clause_count
                                 : count_instances_around(ensure_il_scope_exists(decl_scope()));
  const a_scoped_value clauses(clause_count, clauses_around + 1);
  const a_scoped_value specialization(explicit_declaration, an_explicit_declaration::specialization);
  const a_scoped_value scope(scope_of_explicit_declaration, innermost_namespace_scope());
  namespace_scope_declaration();
}

void check_old_specialization_allowed(const a_symbol* symbol, a_source_position position) {
  if (!settings.old_specializations_allowed)
    pos_diagnostic(
        settings.strict_ansi_mode ? ec_nonstd_old_specialization : ec_old_specialization_not_allowed,
        position, symbol);
}

bool begin_class_specialization(a_symbol* class_symbol, a_source_position position) {
  a_template_instance& instance = *class_symbol->type->class_type_supplement->instance;
  const bool is_definition = curr_token == tok_lbrace || curr_token == tok_colon;
  if (!in_explicit_specialization()) {
    if (!is_definition) return true;
    check_old_specialization_allowed(class_symbol, position);
    instance.is_explicit_specialization = true;
    return true;
  }
  if (!class_symbol->defined) {
    if (!instance.is_explicit_specialization) {
      check_clause_count(class_symbol, instance.templ->scope, position);
      check_specialization_scope(*instance.templ, position);
    }
    instance.is_explicit_specialization = true;
    return true;
  }
  if (instance.is_explicit_specialization && !is_definition) return true;
  if (instance.is_explicit_specialization)
    pos_diagnostic(ec_already_defined, position, class_symbol);
  else
    pos_diagnostic(ec_specialization_of_referenced_template, position, instance.templ->symbol, class_symbol);
  return false;
}

bool begin_member_class_specialization(a_symbol* class_symbol, a_source_position position) {
  a_type* type = class_symbol->type;
  if (specialize_member_class(type)) {
    class_symbol->defined = false;
    return true;
  }
  const a_template_instance* instance = instance_around(type->source_corresp.parent_scope);
  if (is_specialized_member_class(type) || !instance)
    pos_diagnostic(ec_already_defined, position, class_symbol);
  else
    pos_diagnostic(ec_specialization_of_referenced_entity_pos, position, class_symbol, instance->position);
  return false;
}

void note_specialized_member(const a_symbol* member) {
  run_state<the_specialized_members>().members.insert(member);
}

bool is_specialized_member(const a_symbol* member) {
  return run_state<the_specialized_members>().members.count(member) != 0;
}

bool check_member_specialization(const a_symbol& member, const a_locator& locator) {
  if (member.function->instance) return true;
  const a_template_instance* instance = instance_around(decl_scope().il_scope);
  if (!instance) {
    pos_diagnostic(ec_entity_cannot_be_specialized, locator.position, &member);
    return false;
  }
  if (is_specialized_member(&member)) return true;
  if (clause_count > 0) {
    check_clause_count(&member, decl_scope().il_scope, locator.position, /*is_instance=*/false);
    note_specialized_member(&member);
  }
  const a_routine& routine = *member.routine;
  const bool only_table_knows_it =
      member.function->virtual_number != 0 && !routine.called && !routine.address_taken;
  if (routine.assoc_scope || only_table_knows_it || !is_used_function(member)) return true;
  pos_diagnostic(ec_specialization_of_referenced_entity_pos, locator.position, &member, instance->position);
  return false;
}

a_symbol* function_for_specialization(a_decl_parse_state& state) {
  a_template_instance* instance = named_instance(state, ec_entity_cannot_be_specialized);
  if (!instance || !may_be_specialized(*instance, state.locator.position)) return nullptr;
  if (instance->templ->is_deleted) {
    pos_diagnostic(ec_deleted_function_cannot_be_specialized, state.locator.position,
                   instance->templ->symbol);
    return nullptr;
  }
  instance->is_explicit_specialization = true;
  return function_of_instance(*instance);
}

// Nobody gives a specialisation default arguments, but the template's serve it, too.
static void keep_default_arguments(a_type* declared, const a_type* of_template) {
  const a_param_type* earlier = routine_type_info(of_template)->param_type_list;
  for (a_param_type* parameter : each(routine_type_info(declared)->param_type_list)) {
    if (!earlier) return;
    if (!parameter->supplement) parameter->supplement = earlier->supplement;
    earlier = earlier->next;
  }
}

bool declare_function_specialization(a_decl_parse_state& state) {
  const a_special_definition special = scan_special_definition();
  const bool is_definition = curr_token == tok_lbrace;
  a_symbol* symbol = function_for_specialization(state);
  if (!symbol) {
    if (is_definition) skip_function_body();
    return is_definition;
  }
  a_routine* routine = symbol->routine;
  check_exception_specification(state.type, symbol, state.locator.position);
  routine->is_inline = state.specifiers.is_inline;
  if (routine->source_corresp.name_linkage == nlk_merged && !routine->is_inline)
    routine->source_corresp.name_linkage = nlk_cplusplus;
  attach_decl_attributes(state, routine, iek_routine);
  symbol->function->is_deleted |= special == a_special_definition::deleted;
  if (!is_definition) return false;
  if (routine->assoc_scope) {
    pos_diagnostic(ec_already_defined, state.locator.position, symbol);
    skip_function_body();
    return true;
  }
  if (has_body_elsewhere(*routine)) {
    skip_function_body();
    return true;
  }
  if (!state.func_info.from_declarator)
    pos_diagnostic(ec_function_type_must_come_from_declarator, state.locator.position);
  keep_default_arguments(state.type, routine->type);
  routine->type = state.type;
  if (routine->storage_class == sc_extern) routine->storage_class = sc_unspecified;
  record_symbol_declaration(rk_declaration | rk_definition, symbol, state.locator.position);
  scan_function_body(routine, state.func_info, state.locator.position, state.specifiers.has_type_specifier);
  return true;
}

}  // namespace fe
