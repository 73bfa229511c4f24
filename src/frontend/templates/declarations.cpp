// Tells the declarations that begin with `template` apart, and keeps their tokens.
//
// A member of a class template that is defined outside the class is kept with the template: each instance of
// the class scans the definition once more as its own.
#include "frontend/templates/declarations.h"

#include "frontend/classes/friends.h"
#include "frontend/classes/member_functions.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/microsoft_modifiers.h"
#include "frontend/decl/operator_functions.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/operation_messages.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/befriended_members.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/exported.h"
#include "frontend/templates/function_checks.h"
#include "frontend/templates/guiding_declarations.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/packs.h"
#include "frontend/templates/parameter_uses.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/partial_specializations.h"
#include "frontend/templates/scopes.h"
#include "frontend/templates/trials.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_scope* scope_of_declaration() { return ensure_il_scope_exists(decl_scope()); }

bool is_class_key(a_token_kind kind) { return kind == tok_class || kind == tok_struct || kind == tok_union; }

// The rest of a declaration in error.
void skip_declaration() {
  skip_tokens_before({tok_semicolon, tok_lbrace, tok_rbrace});
  if (curr_token == tok_lbrace) skip_bracketed_tokens();
  loop_token(tok_semicolon);
}

bool encloses(const a_scope* outer, const a_scope* scope) {
  while (scope && scope != outer) scope = scope->parent;
  return scope;
}

// At the "<" of a template's parameters: whether `friend` follows them.
bool befriends() { return peek_token(end_of_template_arguments(0)).kind == tok_friend; }

// Of a body that ends with the source.
bool is_closed(const a_token_span& body) {
  size_t open = 0;
  for (size_t place = body.first; place < body.end; ++place) {
    const a_token_kind kind = (*body.tokens)[place].kind;
    open += (kind == tok_lbrace) - (kind == tok_rbrace);
  }
  return open == 0;
}

// Definitions outside the class may name its member class templates before there is an instance.
void note_member_templates(const a_token_span& members) {
  const a_token_cache& tokens = *members.tokens;
  for (size_t place = members.first; place + 2 < members.end; ++place)
    if (tokens[place].kind == tok_gt && is_class_key(tokens[place + 1].kind) &&
        tokens[place + 2].kind == tok_identifier)
      note_template_name(tokens[place + 2].header);
}

class a_template_scanner {
 public:
  a_template_scanner(const a_template_param_list* params, bool has_export) : has_export_(has_export) {
    text_.params = params;
    text_.is_in_class = decl_scope().kind == sck_class_struct_union;
  }

  void scan() {
    if (curr_token == tok_friend && text_.is_in_class) return scan_friend();
    if (curr_token == tok_using && settings.alias_declarations_enabled) return scan_alias_template();
    if (loop_token(tok_friend)) {
      diagnostic(ec_bad_specifier_outside_class_decl);
      return skip_declaration();
    }
    const size_t start = distance_behind_further_parameters();
    const size_t class_name = name_of_class(distance_behind_specifiers(start));
    if (const a_template_instance* instance =
            class_name ? class_around(class_name) : class_around_function()) {
      if (instance->type->class_type_supplement->is_dependent) {
        if (a_template* owner = owner_of_members(*instance)) return keep_member_definition(*owner, class_name > 0);
        return refuse_member_of(*instance, class_name > 0);
      }
      if (!in_explicit_specialization() && !instance->is_explicit_specialization &&
          innermost_scope().instance != instance) {
        pos_diagnostic(es_error, ec_template_depth_mismatch, pos_curr_token, instance->symbol);
        return skip_declaration();
      }
    }
    if (start > 0) return refuse_further_parameters();
    if (class_name) return scan_class_template();
    scan_function_template();
  }

 private:
  // Those of a member template, when both it and its class are declared for all arguments.
  static size_t distance_behind_further_parameters() {
    size_t distance = 0;
    while (peek_token(distance).kind == tok_template) distance = end_of_template_arguments(distance + 1);
    return distance;
  }

  // template <parameters> template <...>, where no member of a class template follows
  static void refuse_further_parameters() {
    const bool is_specialization = next_token() == tok_lt && peek_token(2).kind == tok_gt;
    diagnostic(is_specialization ? ec_specialization_follows_param_list
                                 : ec_multiple_template_decls_not_allowed);
    skip_declaration();
  }

  // A class template can't have any of these.
  static size_t distance_behind_specifiers(size_t distance) {
    for (;; ++distance) {
      switch (peek_token(distance).kind) {
        case tok_const:
        case tok_volatile:
        case tok_extern:
        case tok_static:
        case tok_inline:
        case tok_typedef:
        case tok_register:
        case tok_auto:
          continue;
        default:
          return distance;
      }
    }
  }

  static void refuse_specifiers() {
    while (!is_class_key(curr_token)) {
      diagnostic(curr_token == tok_typedef ? ec_typedef_not_allowed
                 : curr_token == tok_register || curr_token == tok_auto
                     ? ec_bad_storage_class_on_template_decl
                     : ec_bad_class_template_decl);
      get_token();
    }
  }

  // The distance of the name of a class that is declared with the class-key there, or 0.
  static size_t name_of_class(size_t class_key) {
    if (!is_class_key(peek_token(class_key).kind)) return 0;
    const size_t name = distance_behind_class_key(class_key);
    const size_t end = extent_of_name(name).end;
    const a_token_kind next = peek_token(distance_behind_class_modifiers(end)).kind;
    return end > name && (next == tok_lbrace || next == tok_colon || next == tok_semicolon) ? name : 0;
  }

  // Over its attributes.
  static size_t distance_behind_class_key(size_t class_key = 0) {
    size_t distance = class_key + 1;
    while (peek_token(distance).kind == tok_attribute || peek_token(distance).kind == tok_declspec)
      distance = distance_behind_brackets(distance + 1);
    return distance;
  }

  // using name = type-name ;
  void scan_alias_template() {
    get_token();
    if (curr_token != tok_identifier) {
      syntax_error(ec_exp_identifier);
      return skip_declaration();
    }
    a_locator locator = locator_for_curr_id;
    if (next_token() == tok_lt) {
      diagnostic(ec_template_id_not_allowed);
      return skip_declaration();
    }
    get_token();
    required_token(tok_assign, ec_exp_assign);
    text_.tokens = skip_tokens_before({tok_semicolon});
    a_template* templ = find_or_make_class_template(locator);
    text_.decl_seq_number = decl_seq_counter;  // its own name is visible, and an error
    if (templ && templ->declaration.exists()) pos_diagnostic(ec_already_defined, locator.position, templ->symbol);
    if (templ && !templ->declaration.exists()) {
      templ->kind = templk_alias;
      templ->declaration = templ->definition = text_;
      templ->symbol->defined = true;
    }
    required_token(tok_semicolon, ec_exp_semicolon);
  }

  // ---- members of class templates ----

  // The class to which the declared name belongs, if it was made from a template, or the class around that.
  // Of several it is the outermost whose parameters stand for themselves. Null if there is none.
  static const a_template_instance* class_around(size_t name) {
    const a_template_instance* found = nullptr;
    const size_t last = extent_of_name(name).separator;
    for (size_t distance = name; distance < last;) {
      const bool is_template = names_template(distance);
      distance = is_template ? end_of_template_arguments(distance + 1) : distance + 1;
      if (!is_template || distance > last) continue;
      const a_template_instance* instance = class_named_by(name, distance);
      if (instance) found = instance;
      if (!instance || instance->type->class_type_supplement->is_dependent) break;
    }
    return found;
  }

  // The name of a function is the first that a "(", "=", ";", "[" or "{" follows.

  static const a_template_instance* class_around_function() {
    for (size_t distance = 0;;) {
      const a_token_kind kind = peek_token(distance).kind;
      if (kind == tok_lparen || kind == tok_assign || kind == tok_semicolon || kind == tok_lbrace ||
          kind == tok_end_of_source)
        return nullptr;
      const a_name_extent extent = extent_of_name(distance);
      if (extent.has_arguments && ends_declared_name(extent)) return class_around(distance);
      distance = std::max(extent.end, distance + 1);
    }
  }

  static bool ends_declared_name(const a_name_extent& extent) {
    const a_token_kind next = peek_token(extent.end).kind;
    return next != tok_identifier && next != tok_star && next != tok_ampersand &&
           next != tok_and_and && next != tok_gt && next != tok_comma;
  }

  static const a_template_instance* class_named_by(size_t start, size_t end) {
    a_token_span tokens = tokens_since(curr_token_place());
    tokens.end = tokens.first + end;
    tokens.first += start;
    const a_token_replay replay(tokens);
    const a_type* type = f_skip_typerefs(type_name());
    return is_class_struct_union_type(type) ? type->class_type_supplement->instance : nullptr;
  }

  // The template or partial specialisation whose parameters stand for themselves in the instance, or null.
  static a_template* owner_of_members(const a_template_instance& instance) {
    for (a_template* specialization : instance.templ->specializations)
      if (same_template_arguments(specialization->specialized_for, instance.arguments)) return specialization;
    return repeats_parameters(*instance.templ, instance.arguments) ? instance.templ : nullptr;
  }

  static void refuse_member_of(const a_template_instance& instance, bool is_class) {
    if (is_class)
      diagnostic(ec_name_must_be_prototype_instantiation, instance.templ->symbol->name());
    else
      pos_diagnostic(es_error, ec_template_depth_mismatch, pos_curr_token, instance.symbol);
    skip_declaration();
  }

  void keep_member_definition(a_template& owner, bool is_class) {
    if (text_.is_in_class)
      diagnostic(ec_qualifier_in_member_declaration);
    else if (!encloses(declared_in_, owner.scope))
      diagnostic(ec_bad_scope_for_definition, owner.symbol);
    for (const a_template_param& param : *text_.params)
      if (!param.default_argument.empty()) pos_diagnostic(ec_default_arg_on_member_decl, param.position);
    const size_t start = curr_token_place();
    skip_tokens_before({tok_semicolon, tok_lbrace});
    if (curr_token == tok_lbrace) skip_bracketed_tokens();
    loop_token(tok_semicolon);
    text_.tokens = tokens_since(start);
    note_ellipses(text_.tokens);
    text_.decl_seq_number = decl_seq_counter;
    text_.is_member_class = is_class;
    declare_export(owner, has_export_, /*is_definition=*/true, error_position);
    owner.member_definitions.push_back(text_);
    if (is_class) scan_member_class_for_instances(owner, owner.member_definitions.back());
  }

  // ---- friends ----

  // They belong to the namespace around the class.
  void scan_friend() {
    const a_source_position position = pos_curr_token;
    get_token();
    if (defines_class() && settings.gpp_mode && settings.gnu_version <= 30399) {
      pos_diagnostic(ec_friend_specifier_ignored, position);
      return scan_class_template();
    }
    friend_of_ = decl_scope().type;
    text_.is_in_class = false;
    const a_template_instance* instance =
        is_class_key(curr_token) ? class_around(distance_behind_class_key()) : class_around_function();
    if (instance && instance->type->class_type_supplement->is_dependent)
      return scan_befriended_member(*instance->templ);
    const a_scoped_value level(decl_scope_level, decl_level_around_class());
    const uint64_t last_declaration = decl_seq_counter;
    a_template* templ = is_class_key(curr_token) ? scan_befriended_class() : scan_function_template();
    if (!templ) return;
    hide_new_friend(templ->symbol, last_declaration);
    befriend_template(friend_of_, templ);
  }

  // class-key name {   or   class-key name :
  static bool defines_class() {
    if (!is_class_key(curr_token)) return false;
    const size_t name = distance_behind_class_key();
    const a_token_kind next = peek_token(name + 1).kind;
    return peek_token(name).kind == tok_identifier && (next == tok_lbrace || next == tok_colon);
  }

  void scan_befriended_member(a_template& owner) {
    text_.tokens = skip_tokens_before({tok_semicolon, tok_lbrace});
    text_.decl_seq_number = decl_seq_counter;
    if (curr_token == tok_lbrace) {
      diagnostic(ec_no_qualified_friend_definition);
      skip_bracketed_tokens();
    }
    loop_token(tok_semicolon);
    befriend_member_of_template(owner, text_, friend_of_);
  }

  // class-key name ;
  a_template* scan_befriended_class() {
    const a_token_kind class_key = curr_token;
    get_token();
    for (const a_template_param& param : *text_.params)
      if (!param.default_argument.empty())
        pos_diagnostic(ec_friend_class_template_default_arg_not_allowed, param.position);
    const size_t start = curr_token_place();
    if (!scan_qualified_name()) {
      syntax_error(ec_exp_identifier);
      return nullptr;
    }
    a_locator locator = locator_for_curr_id;
    get_token();
    if (is_qualified(locator) && names_argument_of_instance(tokens_since(start))) {
      pos_diagnostic(ec_friend_is_nonreal_template, locator.position);
      skip_declaration();
      return nullptr;
    }
    const bool is_specialization = locator.qualified && locator.qualified->template_class;
    if (is_specialization || is_class_definition_start()) {
      if (!locator.error_name)
        pos_diagnostic(
            is_specialization ? ec_friend_partial_specialization : ec_template_friend_definition_not_allowed,
            locator.position);
      skip_declaration();
      return nullptr;
    }
    a_locator sought = locator;
    a_template* templ = class_template_of(normal_id_lookup(sought));
    if (!templ) {
      templ = find_or_make_class_template(locator);
      if (templ) declare_class_template(*templ, class_key);
    }
    required_token(tok_semicolon, ec_exp_semicolon);
    return templ;
  }

  // ---- class templates ----

  // class-key name [<arguments>] [: bases] [{ members }] ;
  void scan_class_template() {
    refuse_specifiers();
    const a_token_kind class_key = curr_token;
    const size_t name = distance_behind_class_key();
    get_token();
    text_.attributes = skip_tokens(name - 1);
    const size_t start = curr_token_place();
    if (!scan_qualified_name(qn_is_declarator)) return skip_declaration();
    a_locator locator = locator_for_curr_id;
    get_token();
    const a_token_span name_tokens = tokens_since(start);
    if (is_qualified(locator)) open_scope_of_name(locator);
    const bool is_specialization = locator.qualified && locator.qualified->template_class;
    a_template* templ = is_specialization ? find_or_make_specialization(locator, class_key, name_tokens)
                                          : find_or_make_class_template(locator);
    if (!templ) return skip_declaration();
    if (is_qualified(locator) && !is_specialization && !may_stand_here(*templ, locator)) return skip_declaration();
    if ((templ->class_key == tok_union) != (class_key == tok_union) && templ->declaration.exists())
      pos_diagnostic(ec_not_compatible_with_previous_decl, locator.position, templ->symbol);
    declare_class_template(*templ, class_key);
    const bool is_definition = is_class_definition_start();
    declare_export(*templ, has_export_, is_definition, locator.position);
    if (is_definition) {
      templ->class_key = class_key;
      define_class_template(*templ);
    }
    required_token(tok_semicolon, ec_exp_semicolon);
  }

  // In Microsoft's C++ `abstract` and `sealed` may come first.
  static bool is_class_definition_start() {
    const a_token_kind next = peek_token(distance_behind_class_modifiers(0)).kind;
    return next == tok_lbrace || next == tok_colon;
  }

  // A template is redeclared only where it was declared, and defined there or around that.
  bool may_stand_here(const a_template& templ, const a_locator& locator) const {
    const bool is_definition = is_class_definition_start();
    const bool may_be_redeclared = in_explicit_specialization() || settings.microsoft_mode ||
                                   (settings.gpp_mode && settings.gnu_version < 30400);
    an_error_code objection = ec_no_error;
    if (text_.is_in_class)
      objection = ec_qualifier_in_member_declaration;
    else if (!is_definition && !may_be_redeclared)
      objection = ec_bad_scope_for_redeclaration;
    else if (!encloses(declared_in_, templ.scope))
      objection = ec_bad_scope_for_definition;
    if (objection != ec_no_error) pos_diagnostic(objection, locator.position, templ.symbol);
    return objection == ec_no_error;
  }

  void declare_class_template(a_template& templ, a_token_kind class_key) {
    if (templ.declaration.exists()) return;
    templ.class_key = class_key;
    templ.declaration = text_;
    templ.declaration.decl_seq_number = decl_seq_counter;
  }

  a_template* find_or_make_class_template(a_locator& locator) {
    if (find_parameter(*text_.params, locator.header))
      pos_diagnostic(ec_class_template_same_name_as_templ_param, locator.position);
    locator.symbol = nullptr;
    a_locator sought = locator;
    a_symbol* earlier = skip_projection(curr_scope_id_lookup(sought));
    if (earlier && earlier->kind == sk_class_template) {
      if (earlier != sought.symbol && !settings.gpp_mode) {
        pos_diagnostic(ec_bad_scope_for_redeclaration, locator.position, earlier);
        return nullptr;
      }
      if (!check_same_parameters(*earlier->templ, *text_.params, locator.position)) return nullptr;
      merge_default_arguments(*earlier->templ, *text_.params);
      check_order_of_parameters(earlier->templ->params);
      if (!friend_of_) show_friend(earlier);
      return earlier->templ;
    }
    check_order_of_parameters(*text_.params);
    if (const a_symbol* tag = is_qualified(locator) ? nullptr : curr_scope_id_lookup(sought, ns_tag)) {
      pos_diagnostic(ec_id_already_declared, locator.position, tag->name());
      return nullptr;
    }
    if (is_qualified(locator)) {
      if (!earlier) earlier = curr_scope_id_lookup(sought, ns_tag);
      if (text_.is_in_class)
        pos_diagnostic(ec_qualifier_in_member_declaration, locator.position);
      else if (earlier)
        pos_diagnostic(ec_sym_not_a_class_template, locator.position, earlier);
      else
        report_undeclared_member(locator);
      return nullptr;
    }
    note_template_name(locator.header);
    a_symbol* symbol = enter_symbol(sk_class_template, locator, decl_scope_level);
    record_symbol_declaration(rk_declaration, symbol, locator.position);
    return symbol->templ = make_template(templk_class, symbol);
  }

  a_template* find_or_make_specialization(const a_locator& locator, a_token_kind class_key,
                                          const a_token_span& name) {
    if (locator.error_name) return nullptr;
    const a_template_instance& instance =
        *locator.qualified->template_class->type->class_type_supplement->instance;
    a_template& primary = *instance.templ;
    for (a_template* specialization : primary.specializations)
      if (same_template_arguments(specialization->specialized_for, instance.arguments)) return specialization;
    if (primary.scope != declared_in_ && primary.scope->kind != sck_class_struct_union) {
      pos_diagnostic(ec_member_partial_spec_not_in_namespace, locator.position);
      return nullptr;
    }
    a_template* specialization = make_template(templk_class, primary.symbol);
    specialization->primary = &primary;
    specialization->class_key = class_key;
    specialization->specialized_for = instance.arguments;
    specialization->specialized_name = name;
    if (!check_partial_specialization(*specialization, instance, locator.position)) return nullptr;
    report_instances_before_specialization(*specialization, locator.position);
    primary.specializations.push_back(specialization);
    return specialization;
  }

  void define_class_template(a_template& templ) {
    if (templ.definition.exists() && !in_explicit_specialization())
      pos_diagnostic(ec_already_defined, error_position, templ.symbol);
    const size_t start = curr_token_place();
    skip_tokens_before({tok_semicolon, tok_lbrace});
    if (curr_token == tok_lbrace) skip_bracketed_tokens();
    while (loop_token(tok_attribute)) skip_bracketed_tokens();
    text_.tokens = tokens_since(start);
    note_member_templates(text_.tokens);
    note_ellipses(text_.tokens);
    text_.pack = pragma_pack_alignment();
    text_.decl_seq_number = decl_seq_counter;
    templ.definition = text_;
    templ.symbol->defined = true;
  }

  a_template* make_template(a_template_kind kind, a_symbol* symbol) {
    auto* templ = alloc_record<a_template>();
    templ->kind = kind;
    templ->symbol = symbol;
    templ->params = *text_.params;
    templ->scope = scope_of_declaration();
    templ->seen_from = friend_of_ ? friend_of_->assoc_scope : templ->scope;
    note_template_for_trial(templ);
    return templ;
  }

  // ---- function templates ----

  // Null after an error.
  a_template* scan_function_template() {
    const size_t start = curr_token_place();
    if (!may_begin_declarator() && !is_decl_start()) {
      diagnostic(ec_exp_declaration);
      skip_declaration();
      return nullptr;
    }
    note_ellipses_ahead();
    const a_decl_context context = text_.is_in_class ? a_decl_context::member : a_decl_context::ordinary;
    const a_decl_specifiers specifiers = decl_specifiers(context);
    check_specifiers_of_template(specifiers);
    a_decl_parse_state state(specifiers, context);
    declarator(state);
    report_missing_type_specifier(state);
    text_.tokens = tokens_since(start);
    if (!text_.is_in_class && is_function_type(state.type) && state.locator.qualified &&
        state.locator.qualified->special_kind == sfk_operator)
      check_scope_of_allocation_function(state);
    if (state.storage_class == sc_typedef || state.storage_class == sc_register || state.storage_class == sc_auto) {
      pos_diagnostic(state.storage_class == sc_typedef ? ec_typedef_not_allowed : ec_bad_storage_class_on_template_decl,
                     state.locator.position);
      skip_declaration();
      return nullptr;
    }
    if (!is_function_type(state.type)) {
      if (!state.locator.error_name && !is_error_type(state.type) && text_.is_in_class)
        pos_diagnostic(ec_bad_member_template_decl, state.locator.position);
      else if (!state.locator.error_name && !is_error_type(state.type))
        pos_diagnostic(ec_bad_template_declaration, state.locator.position, state.locator.header->text());
      skip_declaration();
      return nullptr;
    }
    if (state.locator.qualified && state.locator.qualified->template_arguments) {
      pos_diagnostic(ec_explicit_template_args_not_allowed, state.locator.position);
      state.locator.error_name = true;
    }
    if (!settings.function_template_default_args_allowed) text_.params = without_default_arguments(*text_.params);
    a_template* templ = state.locator.error_name ? nullptr : find_or_make_function_template(state);
    if (!templ) {
      skip_declaration();
      return nullptr;
    }
    text_.decl_seq_number = decl_seq_counter;
    if (!templ->declaration.exists()) {
      templ->declaration = text_;
      a_locator name = state.locator;
      name.symbol = nullptr;
      if (settings.guiding_decls_allowed && !text_.is_in_class) adopt_earlier_functions(*templ, curr_scope_id_lookup(name));
    }
    const a_special_definition special = scan_special_definition();
    if (special == a_special_definition::defaulted)
      pos_diagnostic(ec_function_template_cannot_be_defaulted, state.locator.position);
    templ->is_deleted |= special == a_special_definition::deleted;
    const bool has_initializers = curr_token == tok_colon && is_constructor_or_destructor(state.locator);
    if (!specifiers.is_inline && state.storage_class != sc_static)
      declare_export(*templ, has_export_, curr_token == tok_lbrace || has_initializers, state.locator.position);
    if (curr_token != tok_lbrace && !has_initializers) {
      if (friend_of_ && settings.strict_ansi_mode && has_default_argument(state.type))
        pos_diagnostic(ec_default_arg_requires_friend_to_be_definition, state.locator.position);
      if (text_.is_in_class && curr_token == tok_assign) refuse_pure_specifier();
      if (!friend_of_ && is_qualified(state.locator) && state.locator.qualified->class_type)
        pos_diagnostic(ec_member_function_redecl_outside_class, state.locator.position, templ->symbol);
      required_token(tok_semicolon, ec_exp_semicolon);
      return templ;
    }
    if (!state.func_info.from_declarator)
      pos_diagnostic(ec_function_type_must_come_from_declarator, state.locator.position);
    text_.body = skip_function_body();
    note_ellipses(text_.body);
    text_.pack = pragma_pack_alignment();
    if (templ->is_specialization && !in_explicit_specialization()) return templ;
    if (templ->definition.exists() && !in_explicit_specialization())
      pos_diagnostic(ec_already_defined, state.locator.position, templ->symbol);
    templ->is_specialization = in_explicit_specialization();
    if (curr_token == tok_end_of_source && !is_closed(text_.body))
      diagnostic(ec_template_missing_closing_brace);
    templ->definition = text_;
    templ->symbol->defined = true;
    if (templ->declaration.tokens.first == text_.tokens.first) templ->declaration = text_;
    return templ;
  }

  static bool may_begin_declarator() {
    switch (curr_token) {
      case tok_identifier:
      case tok_colon_colon:
      case tok_lparen:
      case tok_star:
      case tok_ampersand:
      case tok_operator:
      case tok_compl:
        return true;
      default:
        return false;
    }
  }

  static void refuse_pure_specifier() {
    diagnostic(ec_pure_virtual_member_template);
    skip_tokens_before({tok_semicolon, tok_rbrace});
  }

  a_template* find_or_make_function_template(a_decl_parse_state& state) {
    a_locator sought = state.locator;
    sought.symbol = nullptr;
    a_symbol* earlier = curr_scope_id_lookup(sought);
    if (earlier && !skip_projection(earlier)->is_function()) earlier = nullptr;
    if (earlier) {
      if (const a_symbol* same =
              find_overload(earlier, [&](a_symbol* member) { return declares_same(member, state); })) {
        if (text_.is_in_class) pos_diagnostic(ec_member_function_redeclaration, state.locator.position, same);
        merge_default_arguments(*same->templ, *text_.params);
        check_redeclaration(*same->templ, state);
        if (has_default_argument(state.type)) same->templ->further_defaults.push_back(text_);
        if (!friend_of_) show_friend(same);
        return same->templ;
      }
    }
    if (state.locator.qualified) report_undeclared_member(state.locator, earlier);
    if (state.locator.error_name) return nullptr;
    state.locator.symbol = nullptr;
    note_template_name(state.locator.header);
    a_symbol* symbol = earlier ? enter_overloaded_symbol(state.locator, earlier, sk_function_template)
                               : enter_symbol(sk_function_template, state.locator, decl_scope_level);
    a_template* templ = symbol->templ = make_template(templk_function, symbol);
    templ->pattern = state.type;
    templ->object_qualifiers = state.func_info.object_qualifiers;
    record_symbol_declaration(rk_declaration, symbol, state.locator.position);
    state.symbol = symbol;
    check_new_function_template(state);
    if (text_.is_in_class) list_member_without_name(state);
    check_that_parameters_are_used(*templ, state.locator);
    return templ;
  }

  bool declares_same(const a_symbol* member, const a_decl_parse_state& state) const {
    return member->kind == sk_function_template &&
           member->templ->object_qualifiers == state.func_info.object_qualifiers &&
           have_same_parameters(member->templ->params, *text_.params) &&
           f_identical_types(member->templ->pattern, state.type);
  }

  const bool has_export_;
  a_template_text text_;
  const a_scope* const declared_in_ = scope_of_declaration();
  a_type* friend_of_ = nullptr;  // the class that befriends the template
};

}  // namespace

void template_declaration() {
  check_stack();
  const a_source_position position = pos_curr_token;
  const a_stop_token semicolon(tok_semicolon);
  const a_token_kind prefix = curr_token;
  embedded_cplusplus_noncompliance_diagnostic(position, ec_templates_in_embedded_cplusplus);
  if (prefix != tok_template) get_token();
  if (prefix == tok_export) {
    if (!settings.export_template_allowed)
      diagnostic(settings.cpp11_mode ? ec_export_removed : ec_no_export_support);
    if (curr_token != tok_template) return syntax_error(ec_exp_template);
  }
  get_token();
  if (curr_token != tok_lt) {
    if (prefix == tok_export) pos_diagnostic(ec_export_on_instantiation, position);
    return explicit_instantiation(prefix);
  }
  if (prefix == tok_extern) pos_diagnostic(ec_bad_storage_class_on_template_decl, position);
  if (prefix == tok_inline) pos_diagnostic(es_error, ec_inline_not_allowed, position);
  const bool is_specialization = next_token() == tok_gt;
  if (prefix == tok_export && is_specialization) pos_diagnostic(ec_bad_decl_for_export, position);
  if (prefix == tok_export && in_unnamed_namespace()) pos_diagnostic(ec_exported_in_unnamed_namespace, position);
  const bool is_in_class = decl_scope().kind == sck_class_struct_union;
  const bool is_refused = is_specialization && !settings.microsoft_mode;
  if (!at_namespace_scope() && (!is_in_class || is_refused || innermost_function_scope)) {
    pos_diagnostic(is_specialization            ? ec_explicit_specialization_not_in_namespace_scope
                   : is_in_class && befriends() ? ec_friend_template_in_local_class
                                                : ec_bad_template_declaration_scope,
                   position);
    return skip_declaration();
  }
  if (is_specialization) {
    skip_tokens(2);
    return explicit_specialization();
  }
  if (in_c_linkage_specification) pos_diagnostic(ec_bad_linkage_for_decl, position);
  const a_scoped_value linkage(in_c_linkage_specification, false);
  const a_scoped_value pattern(in_template_pattern, true);
  const a_scope_depth_guard scopes;
  push_scope(sck_template_declaration);
  const bool has_export = prefix == tok_export && settings.export_template_allowed && !in_unnamed_namespace();
  a_template_scanner(scan_template_parameters(1), has_export).scan();
}

}  // namespace fe
