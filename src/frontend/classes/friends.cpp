// Declares friends. A friend that has no qualifier belongs to the namespace around the class.
#include "frontend/classes/friends.h"

#include "frontend/classes/member_functions.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/host/debug.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il_text/il_text.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/scopes.h"
#include "frontend/templates/template.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

void add_friend(a_type* type, an_il_entry_kind kind, void* entity, a_source_position position) {
  an_il_entity_list_entry*& friends = type->class_type_supplement->friends;
  for (const an_il_entity_list_entry* entry = friends; entry; entry = entry->next)
    if (entry->entity == entity) return pos_diagnostic(ec_duplicate_friend_decl, position);
  if (!friends) note_befriending_class(type);
  friends = new_il(an_il_entity_list_entry{friends, kind, entity});
  db_trace("friendship", [&] {
    const std::string name = kind == iek_type ? form_type(static_cast<const a_type*>(entity))
                             : kind == iek_routine
                                 ? form_name(static_cast<const a_routine*>(entity)->source_corresp)
                                 : static_cast<const a_template*>(entity)->symbol->name();
    return name + " designated a friend of " + form_type(type) + '\n';
  });
}

void add_body(const a_decl_parse_state& state, const a_type* befriending_class) {
  a_routine* routine = state.symbol->routine;
  routine->is_inline = true;
  if (routine->source_corresp.name_linkage == nlk_cplusplus)
    routine->source_corresp.name_linkage = nlk_merged;
  a_pending_body body;
  body.routine = routine;
  body.tokens = skip_function_body();
  body.func_info = state.func_info;
  body.position = state.locator.position;
  body.scope = befriending_class->assoc_scope;
  body.instance = innermost_scope().instance;
  body.template_text = innermost_scope().template_text;
  add_pending_body(body);
}

bool names_member(const a_decl_parse_state& state) {
  return state.locator.qualified && state.locator.qualified->class_type;
}

// friend bool operator== <>(const A&, const A&);
bool names_instance(const a_decl_parse_state& state) {
  return state.locator.qualified && state.locator.qualified->template_arguments;
}

void drop_storage_class(a_decl_parse_state& state) {
  const bool is_function_like = state.storage_class == sc_extern || state.storage_class == sc_static;
  if (state.storage_class == sc_unspecified) return;
  if (names_member(state))
    pos_diagnostic(es_warning, ec_storage_class_not_allowed, state.specifiers.position);
  else if (!is_function_like)
    pos_diagnostic(es_warning, ec_bad_function_storage_class, state.specifiers.position);
  if (!is_function_like) state.storage_class = sc_unspecified;
}

void check_friend_declaration(const a_decl_parse_state& state) {
  const a_routine* routine = state.symbol->kind == sk_routine ? state.symbol->routine : nullptr;
  if (names_member(state) && state.specifiers.is_inline && !settings.microsoft_mode && routine &&
      !routine->is_inline)
    pos_diagnostic(es_error, ec_inline_not_allowed, state.specifiers.inline_position);
  if (has_default_argument(state.type))
    pos_diagnostic(names_member(state) ? ec_default_arg_on_member_friend
                                       : ec_default_arg_requires_friend_to_be_definition,
                   state.locator.position);
}

void check_attributes_of_friend(const a_decl_parse_state& state) {
  for (const an_attribute* list : {state.specifiers.attributes, state.attributes})
    for (const an_attribute* attribute : each(list))
      if (attribute->is_std)
        return pos_diagnostic(ec_friend_attribute_requires_definition, attribute->position);
}

}  // namespace

void befriend_template(a_type* befriending_class, a_template* templ) {
  add_friend(befriending_class, iek_none, templ, error_position);
}

void declare_friend_class(const a_decl_specifiers& specifiers, a_type* befriending_class) {
  a_type* type = f_skip_typerefs(specifiers.type);
  if (is_error_type(type)) return;
  if (!is_class_struct_union_type(type)) {
    if (!settings.extended_friends_enabled) pos_diagnostic(ec_bad_friend_decl, specifiers.position);
    return;
  }
  if (specifiers.has_typename && !settings.extended_friends_enabled)
    pos_diagnostic(ec_no_typename_in_friend_class_decl, specifiers.position);
  else if (!specifiers.declares_something && !specifiers.names_tag && !settings.extended_friends_enabled)
    pos_diagnostic(ec_nonstd_friend_decl, specifiers.position, type->kind == tk_union ? "union" : "class");
  if (type == befriending_class) return pos_diagnostic(ec_self_friendship, specifiers.position);
  add_friend(befriending_class, iek_type, type, specifiers.position);
}

bool is_friend_without_template(const a_decl_parse_state& state, const a_token_span& declarator) {
  const a_template_instance* instance = innermost_scope().instance;
  if (!settings.warning_on_non_template_friend || settings.guiding_decls_allowed) return false;
  return instance && instance->source && !instance->source->has_instances && !state.locator.qualified &&
         curr_token != tok_lbrace && names_argument_of_instance(declarator);
}

bool declare_friend_function(a_decl_parse_state& state, a_type* befriending_class) {
  const a_source_position position = state.locator.position;
  const a_special_definition special = scan_special_definition();
  if (special == a_special_definition::defaulted)
    pos_diagnostic(ec_function_defaulted_in_friend_decl, position);
  if (settings.microsoft_mode) drop_storage_class(state);
  const bool has_body = curr_token == tok_lbrace;
  const bool is_defined_elsewhere = names_member(state) || names_instance(state);
  const bool is_definition =
      has_body && !innermost_function_scope && !is_qualified(state.locator) && !is_defined_elsewhere;
  if (has_body && is_qualified(state.locator) && !names_member(state))
    pos_diagnostic(ec_no_qualified_friend_definition, position);
  if (names_instance(state)) {
    a_template_instance* instance = named_instance(state, ec_entity_cannot_be_specialized);
    state.symbol = instance ? function_of_instance(*instance) : nullptr;
  } else if (names_member(state)) {
    state.symbol = find_declared_member_function(state);
  } else {
    if (state.func_info.object_qualifiers)
      pos_diagnostic(ec_function_qualifier_on_nonmember, state.func_info.object_qualifiers_position);
    const a_scoped_value level(decl_scope_level,
                               is_global(state.locator) ? file_scope_depth : decl_level_around_class());
    settle_storage_class(state, is_definition);
    const uint64_t last_declaration = decl_seq_counter;
    const bool adds_default = has_default_argument(state.type);
    decl_routine(state, is_definition);
    if (adds_default && state.symbol->decl_seq_number <= last_declaration)
      pos_diagnostic(ec_friend_cannot_add_default_arguments, position);
    if (settings.strict_ansi_mode && innermost_function_scope &&
        state.symbol->decl_seq_number > last_declaration)
      pos_diagnostic(strict_severity(), ec_local_class_friend_requires_prior_decl, position);
    hide_new_friend(state.symbol, last_declaration);
  }
  if (has_body && !is_definition && state.symbol && (innermost_function_scope || is_defined_elsewhere))
    pos_diagnostic(state.symbol->defined ? ec_function_redefinition : ec_bad_scope_for_definition, position,
                   state.symbol);
  if (!is_definition) check_attributes_of_friend(state);
  if (state.symbol && !is_definition) check_friend_declaration(state);
  if (names_member(state) && state.locator.qualified->class_type == befriending_class)
    pos_diagnostic(ec_self_friendship, position);
  if (state.symbol && !state.locator.error_name)
    add_friend(befriending_class, iek_routine, state.symbol->routine, position);
  process_curr_construct_pragmas(state.symbol);
  if (special == a_special_definition::deleted && state.symbol) delete_function(state);
  if (is_definition)
    add_body(state, befriending_class);
  else if (has_body)
    skip_function_body();
  return has_body;
}

}  // namespace fe
