// Tells the declarations that begin with `template` apart, and keeps their tokens.
//
// A member of a class template that is defined outside the class is kept with the template: each instance of
// the class scans the definition once more as its own.
#include "frontend/templates/declarations.h"

#include "frontend/classes/friends.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/parse_state.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/arguments.h"
#include "frontend/templates/explicit.h"
#include "frontend/templates/instances.h"
#include "frontend/templates/parameters.h"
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

class a_template_scanner {
 public:
  explicit a_template_scanner(const a_template_param_list* params) {
    text_.params = params;
    text_.is_in_class = decl_scope().kind == sck_class_struct_union;
  }

  void scan() {
    if (curr_token == tok_friend && text_.is_in_class) return scan_friend();
    const size_t class_name = is_class_key(curr_token) ? distance_behind_class_key() : 0;
    if (class_name > 0 && is_class_head(class_name)) return scan_class_template();
    if (a_template* owner = owner_of_member()) return keep_member_definition(*owner);
    scan_function_template();
  }

 private:
  // Over its attributes.
  static size_t distance_behind_class_key() {
    size_t distance = 1;
    while (peek_token(distance).kind == tok_attribute) distance = distance_behind_brackets(distance + 1);
    return distance;
  }

  static bool is_class_head(size_t name) {
    const a_name_extent extent = extent_of_name(name);
    const a_token_kind next = peek_token(extent.end).kind;
    return extent.end > name && !extent.has_arguments &&
           (next == tok_lbrace || next == tok_colon || next == tok_semicolon);
  }

  // ---- members of class templates ----

  // The class template, or partial specialisation, of which the declaration defines a member outside the
  // class; or null. Its name is the first that a "(", "=", ";", "[" or "{" follows.
  static a_template* owner_of_member() {
    for (size_t distance = 0;;) {
      const a_token_kind kind = peek_token(distance).kind;
      if (kind == tok_lparen || kind == tok_assign || kind == tok_semicolon || kind == tok_lbrace ||
          kind == tok_end_of_source)
        return nullptr;
      const a_name_extent extent = extent_of_name(distance);
      if (extent.has_arguments && ends_declared_name(extent))
        return class_named_by(distance, extent.separator);
      distance = std::max(extent.end, distance + 1);
    }
  }

  static bool ends_declared_name(const a_name_extent& extent) {
    const a_token_kind next = peek_token(extent.end).kind;
    return next != tok_identifier && next != tok_star && next != tok_ampersand &&
           next != tok_and_and && next != tok_gt && next != tok_comma;
  }

  static a_template* class_named_by(size_t start, size_t end) {
    a_token_span tokens = tokens_since(curr_token_place());
    tokens.end = tokens.first + end;
    tokens.first += start;
    const a_token_replay replay(tokens);
    const a_type* type = f_skip_typerefs(type_name());
    if (!is_class_struct_union_type(type) || !type->class_type_supplement->instance) return nullptr;
    const a_template_instance& instance = *type->class_type_supplement->instance;
    if (!type->class_type_supplement->is_dependent) return nullptr;
    for (a_template* specialization : instance.templ->specializations)
      if (same_template_arguments(specialization->specialized_for, instance.arguments)) return specialization;
    return instance.templ;
  }

  void keep_member_definition(a_template& owner) {
    const size_t start = curr_token_place();
    skip_tokens_before({tok_semicolon, tok_lbrace});
    if (curr_token == tok_lbrace) skip_bracketed_tokens();
    loop_token(tok_semicolon);
    text_.tokens = tokens_since(start);
    text_.decl_seq_number = decl_seq_counter;
    owner.member_definitions.push_back(text_);
  }

  // ---- friends ----

  // They belong to the namespace around the class.
  void scan_friend() {
    friend_of_ = decl_scope().type;
    text_.is_in_class = false;
    get_token();
    const a_scoped_value level(decl_scope_level, decl_level_around_class());
    a_template* templ = is_class_key(curr_token) ? scan_befriended_class() : scan_function_template();
    if (templ) befriend_template(friend_of_, templ);
  }

  // class-key name ;
  a_template* scan_befriended_class() {
    const a_token_kind class_key = curr_token;
    get_token();
    if (!scan_qualified_name()) {
      syntax_error(ec_exp_identifier);
      return nullptr;
    }
    a_locator locator = locator_for_curr_id;
    get_token();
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
    const a_token_kind class_key = curr_token;
    const size_t name = distance_behind_class_key();
    get_token();
    text_.attributes = skip_tokens(name - 1);
    scan_qualified_name(qn_is_declarator);
    a_locator locator = locator_for_curr_id;
    get_token();
    a_template* templ = locator.qualified && locator.qualified->template_class
                            ? find_or_make_specialization(locator)
                            : find_or_make_class_template(locator);
    if (!templ) return skip_declaration();
    declare_class_template(*templ, class_key);
    if (curr_token == tok_lbrace || curr_token == tok_colon) define_class_template(*templ);
    required_token(tok_semicolon, ec_exp_semicolon);
  }

  void declare_class_template(a_template& templ, a_token_kind class_key) {
    if (templ.declaration.exists()) return;
    templ.class_key = class_key;
    templ.declaration = text_;
    templ.declaration.decl_seq_number = decl_seq_counter;
  }

  a_template* find_or_make_class_template(a_locator& locator) {
    for (const a_template_param& param : *text_.params)
      if (param.is_pack && &param != &text_.params->back())
        pos_diagnostic(ec_template_param_pack_not_at_end, param.position);
    locator.symbol = nullptr;
    a_locator sought = locator;
    a_symbol* earlier = curr_scope_id_lookup(sought);
    if (earlier && earlier->kind == sk_class_template) {
      if (!check_same_parameters(*earlier->templ, *text_.params, locator.position)) return nullptr;
      merge_default_arguments(*earlier->templ, *text_.params);
      return earlier->templ;
    }
    note_template_name(locator.header);
    a_symbol* symbol = enter_symbol(sk_class_template, locator, decl_scope_level);
    record_symbol_declaration(rk_declaration, symbol, locator.position);
    return symbol->templ = make_template(templk_class, symbol);
  }

  a_template* find_or_make_specialization(const a_locator& locator) {
    if (locator.error_name) return nullptr;
    const a_template_instance& instance =
        *locator.qualified->template_class->type->class_type_supplement->instance;
    a_template& primary = *instance.templ;
    for (a_template* specialization : primary.specializations)
      if (same_template_arguments(specialization->specialized_for, instance.arguments)) return specialization;
    a_template* specialization = make_template(templk_class, primary.symbol);
    specialization->primary = &primary;
    specialization->specialized_for = instance.arguments;
    primary.specializations.push_back(specialization);
    return specialization;
  }

  void define_class_template(a_template& templ) {
    if (templ.definition.exists()) pos_diagnostic(ec_already_defined, error_position, templ.symbol);
    const size_t start = curr_token_place();
    skip_tokens_before({tok_semicolon, tok_lbrace});
    if (curr_token == tok_lbrace) skip_bracketed_tokens();
    skip_tokens_before({tok_semicolon});
    text_.tokens = tokens_since(start);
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
    return templ;
  }

  // ---- function templates ----

  // Null after an error.
  a_template* scan_function_template() {
    const size_t start = curr_token_place();
    const a_decl_context context = text_.is_in_class ? a_decl_context::member : a_decl_context::ordinary;
    const a_decl_specifiers specifiers = decl_specifiers(context);
    a_decl_parse_state state(specifiers, context);
    declarator(state);
    report_missing_type_specifier(state);
    text_.tokens = tokens_since(start);
    if (state.storage_class == sc_typedef || state.storage_class == sc_register) {
      pos_diagnostic(ec_bad_storage_class_on_template_decl, state.locator.position);
      skip_declaration();
      return nullptr;
    }
    if (!is_function_type(state.type)) {
      if (!state.locator.error_name && !is_error_type(state.type))
        pos_diagnostic(ec_bad_template_declaration, state.locator.position, state.locator.header->text());
      skip_declaration();
      return nullptr;
    }
    a_template* templ = state.locator.error_name ? nullptr : find_or_make_function_template(state);
    if (!templ) {
      skip_declaration();
      return nullptr;
    }
    text_.decl_seq_number = decl_seq_counter;
    if (!templ->declaration.exists()) templ->declaration = text_;
    const a_special_definition special = scan_special_definition();
    if (special == a_special_definition::defaulted)
      pos_diagnostic(ec_function_template_cannot_be_defaulted, state.locator.position);
    templ->is_deleted |= special == a_special_definition::deleted;
    if (curr_token != tok_lbrace) {
      required_token(tok_semicolon, ec_exp_semicolon);
      return templ;
    }
    if (templ->definition.exists()) pos_diagnostic(ec_already_defined, state.locator.position, templ->symbol);
    text_.body = skip_function_body();
    templ->definition = text_;
    templ->symbol->defined = true;
    if (templ->declaration.tokens.first == text_.tokens.first) templ->declaration = text_;
    return templ;
  }

  a_template* find_or_make_function_template(a_decl_parse_state& state) {
    a_locator sought = state.locator;
    sought.symbol = nullptr;
    a_symbol* earlier = curr_scope_id_lookup(sought);
    if (earlier && !skip_projection(earlier)->is_function()) earlier = nullptr;
    if (earlier) {
      if (const a_symbol* same =
              find_overload(earlier, [&](a_symbol* member) { return declares_same(member, state); })) {
        merge_default_arguments(*same->templ, *text_.params);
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
    record_symbol_declaration(rk_declaration, symbol, state.locator.position);
    return templ;
  }

  bool declares_same(const a_symbol* member, const a_decl_parse_state& state) const {
    return member->kind == sk_function_template &&
           have_same_parameters(member->templ->params, *text_.params) &&
           f_identical_types(member->templ->pattern, state.type);
  }

  a_template_text text_;
  a_type* friend_of_ = nullptr;  // the class that befriends the template
};

}  // namespace

void template_declaration() {
  check_stack();
  const a_source_position position = pos_curr_token;
  const a_stop_token semicolon(tok_semicolon);
  get_token();
  if (curr_token != tok_lt) return explicit_instantiation();
  if (next_token() == tok_gt) {
    skip_tokens(2);
    return explicit_specialization();
  }
  if (in_c_linkage_specification) pos_diagnostic(ec_bad_linkage_for_decl, position);
  const a_scoped_value linkage(in_c_linkage_specification, false);
  const a_scoped_value pattern(in_template_pattern, true);
  const a_scope_depth_guard scopes;
  push_scope(sck_template_declaration);
  a_template_scanner(scan_template_parameters(1)).scan();
}

}  // namespace fe
