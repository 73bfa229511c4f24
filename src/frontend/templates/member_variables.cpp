// Keeps the definitions of static data members until they are used.
#include "frontend/templates/member_variables.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "frontend/classes/special_members.h"
#include "frontend/decl/declarations.h"
#include "frontend/diag/contexts.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/correspondence.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/translation_units.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct a_waiting_variable {
  a_variable* variable;
  a_template_instance* instance;
  const a_template_text* text;
};

struct a_requested_variable {
  a_symbol* member;
  a_source_position position;
};

struct the_member_variables {
  std::vector<a_waiting_variable> waiting;
  std::vector<a_requested_variable> requested;
  std::unordered_map<a_variable*, const a_template_text*> defined;  // by these texts
  std::unordered_set<const a_variable*> specialized;                // or defined by another unit
  const a_variable* being_defined = nullptr;
};

the_member_variables& state_of_run() { return run_state<the_member_variables>(); }

void skip_definition(const a_decl_parse_state& state) {
  if (state.has_parenthesized_initializer) skip_tokens_before({tok_rparen});
  skip_tokens_before({tok_semicolon});
}

}  // namespace

bool is_requested(const a_variable* variable) {
  const std::vector<a_requested_variable>& requested = state_of_run().requested;
  return std::any_of(requested.begin(), requested.end(), [=](const a_requested_variable& request) {
    return request.member->variable == variable;
  });
}

namespace {

bool is_wanted(const a_waiting_variable& waiting) {
  return waiting.variable->source_corresp.referenced || waiting.instance->is_explicitly_instantiated ||
         settings.instantiation_mode == tim_all || is_requested(waiting.variable);
}

void define(const a_waiting_variable& waiting) {
  state_of_run().defined[waiting.variable] = waiting.text;
  const a_context_guard context({ec_implicit_definition, ec_detected_during_implicit_definition,
                                 waiting.variable->source_corresp.symbol, waiting.instance->position},
                                waiting.instance, waiting.instance->requested_by);
  const a_scoped_value<const a_variable*> being_defined(state_of_run().being_defined, waiting.variable);
  scan_member_definition(*waiting.instance, *waiting.text);
  // Other units define it, too. What needs code would be built and destroyed by each.
  a_name_linkage_kind& linkage = waiting.variable->source_corresp.name_linkage;
  const bool needs_code =
      waiting.variable->init_kind == initk_dynamic || !has_trivial_destructor(waiting.variable->type);
  if (linkage == nlk_cplusplus && !needs_code) linkage = nlk_merged;
}

// That of the same member which another source of the run has brought, or null.
a_variable* variable_defined_elsewhere(const a_variable& variable) {
  if (!translation_units) return nullptr;
  const a_source_correspondence& member = variable.source_corresp;
  for (const auto& [other, text] : state_of_run().defined)
    if (other != &variable && other->source_corresp.symbol->header == member.symbol->header &&
        are_corresponding_types(*other->source_corresp.parent_scope->assoc_type,
                                *member.parent_scope->assoc_type))
      return canonical_entry(other);
  return nullptr;
}

// template <> int A<int>::n = 1;    Without a value it is no definition.
bool specialize(a_decl_parse_state& state, a_symbol* member) {
  if (!instance_around(decl_scope().il_scope)) {
    pos_diagnostic(ec_entity_cannot_be_specialized, state.locator.position, member);
    return false;
  }
  if (member->variable->source_corresp.referenced)
    pos_diagnostic(settings.gpp_mode ? es_warning : es_error, ec_specialization_of_referenced_entity_pos,
                   state.locator.position, member, member->position);
  state_of_run().specialized.insert(member->variable);
  note_specialized_member(member);
  return curr_token == tok_semicolon && !state.has_parenthesized_initializer;
}

// `:: name` stands in it.
bool may_define(const a_template_text& text, const a_symbol_header* name) {
  for (size_t place = text.tokens.first + 1; place < text.tokens.end; ++place)
    if ((*text.tokens.tokens)[place].header == name &&
        (*text.tokens.tokens)[place - 1].kind == tok_colon_colon)
      return true;
  return false;
}

}  // namespace

bool postpone_member_variable(a_decl_parse_state& state, a_symbol* member) {
  the_member_variables& variables = state_of_run();
  if (in_explicit_specialization()) return specialize(state, member);
  a_template_instance* instance = innermost_scope().instance;
  if (!instance || instance->is_trial || variables.being_defined == member->variable) return false;
  const a_template_text* text = innermost_scope().template_text;
  if (text == &instance->source->definition) {
    check_old_specialization_allowed(member, state.locator.position);
    variables.specialized.insert(member->variable);
    return false;
  }
  const auto known = variables.defined.find(member->variable);
  const bool is_waiting =
      std::any_of(variables.waiting.begin(), variables.waiting.end(),
                  [&](const a_waiting_variable& other) { return other.variable == member->variable; });
  if (is_waiting || (known != variables.defined.end() && known->second != text))
    pos_diagnostic(ec_already_defined, state.locator.position, member);
  else if (known == variables.defined.end() && !variables.specialized.count(member->variable))
    variables.waiting.push_back({member->variable, instance, text});
  skip_definition(state);
  return true;
}

bool define_wanted_variables() {
  std::vector<a_waiting_variable>& waiting = state_of_run().waiting;
  const auto wanted =
      std::stable_partition(waiting.begin(), waiting.end(),
                            [](const a_waiting_variable& variable) { return !is_wanted(variable); });
  const std::vector<a_waiting_variable> now(wanted, waiting.end());
  waiting.erase(wanted, waiting.end());
  for (const a_waiting_variable& waits : now) {
    if (waits.variable->storage_class != sc_extern) continue;  // another one has needed its size before
    if (a_variable* other = variable_defined_elsewhere(*waits.variable))
      waits.variable->source_corresp.canonical = other;
    else
      define(waits);
  }
  return !now.empty();
}

void report_undefined_variables() {
  for (const a_requested_variable& request : state_of_run().requested)
    if (canonical_entry(request.member->variable)->storage_class == sc_extern)
      pos_diagnostic(settings.microsoft_mode ? es_warning : es_discretionary_error,
                     ec_instantiation_requested_no_definition_supplied, request.position, request.member);
}

bool is_member_of_instance(const a_symbol* member) {
  return member->member_of && member->member_of->kind == sck_class_struct_union &&
         instance_around(member->member_of);
}

void instantiate_variable(a_decl_parse_state& state, a_symbol* member, bool is_elsewhere) {
  const a_source_position position = state.locator.position;
  if (!is_member_of_instance(member))
    pos_diagnostic(ec_not_instantiatable_entity, position, member);
  else if (!f_types_are_compatible(member->variable->type, state.type))
    pos_diagnostic(ec_not_compatible_with_previous_decl, position, member);
  else
    request_member_variable(member, is_elsewhere, position);
}

void request_member_variable(a_symbol* member, bool is_elsewhere, a_source_position position) {
  the_member_variables& variables = state_of_run();
  if (is_elsewhere) {
    variables.specialized.insert(member->variable);
  } else if (!variables.specialized.count(member->variable)) {
    const bool is_known = is_requested(member->variable);
    if (is_known || instance_around(member->member_of)->is_explicitly_instantiated)
      report_second_request(member, position);
    if (!is_known) variables.requested.push_back({member, position});
  }
}

void complete_type_of_member_variable(a_variable* variable) {
  const a_source_correspondence& entity = variable->source_corresp;
  if (!entity.is_class_member || !is_incomplete_array_type(variable->type)) return;
  a_template_instance* instance = instance_around(entity.parent_scope);
  if (!instance || instance->is_trial || state_of_run().being_defined == variable) return;
  const std::deque<a_template_text>& definitions = instance->source->member_definitions;
  for (size_t i = 0; i < definitions.size() && is_incomplete_array_type(variable->type); ++i)
    if (may_define(definitions[i], entity.symbol->header)) define({variable, instance, &definitions[i]});
}

}  // namespace fe
