// Function templates: their declarations are scanned once as they stand, and their bodies are kept.
#include <algorithm>

#include "frontend/classes/member_functions.h"
#include "frontend/classes/pending_bodies.h"
#include "frontend/classes/special_definitions.h"
#include "frontend/decl/declarations.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/operator_functions.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/declarations.h"
#include "frontend/templates/exported.h"
#include "frontend/templates/function_checks.h"
#include "frontend/templates/guiding_declarations.h"
#include "frontend/templates/packs.h"
#include "frontend/templates/parameter_uses.h"
#include "frontend/templates/parameters.h"
#include "frontend/templates/template_in_scan.h"
#include "frontend/types/compare.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A template may begin without any specifier, as constructors, conversion operators and
// destructors do. So scan_function_template accepts these tokens besides those that is_decl_start
// knows.
bool may_begin_declarator() {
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

void refuse_pure_specifier() {
  diagnostic(ec_pure_virtual_member_template);
  // Stops before the semicolon, which finish_without_body still requires.
  skip_tokens_before({tok_semicolon, tok_rbrace});
}

// Return type and template parameters count as well as the function's parameters, so `template
// <class T> void f(T)` and `template <class T> void f(T*)` are two overloads. Within a class, a
// type with an erroneous parameter matches nothing, which avoids a false report of a
// redeclaration.
bool declares_same(const a_symbol& member, const a_template_in_scan& scanned,
                   const a_decl_parse_state& state) {
  return member.kind == sk_function_template &&
         member.templ->object_qualifiers == state.func_info.object_qualifiers &&
         !(scanned.text.is_in_class && has_parameter_in_error(state.type)) &&
         have_same_parameters(member.templ->params, *scanned.text.params) &&
         f_identical_types(member.templ->pattern, state.type);
}

// Gives the template that this declaration repeats, or enters a new one among the overloads of the
// name. Null means that the name is in error and nothing was entered; the caller then skips the
// rest.
a_template* find_or_make_function_template(const a_template_in_scan& scanned, a_decl_parse_state& state) {
  a_locator sought = state.locator;
  // The lookup works on a copy without a symbol, so state.locator stays as the declarator left it.
  sought.symbol = nullptr;
  a_symbol* earlier = curr_scope_id_lookup(sought);
  // Something else of that name can't be overloaded, so the new symbol goes through enter_symbol
  // like a first declaration.
  if (earlier && !skip_projection(earlier)->is_function()) earlier = nullptr;
  if (earlier) {
    if (const a_symbol* same = find_overload(
            earlier, [&](a_symbol* member) { return declares_same(*member, scanned, state); })) {
      if (scanned.text.is_in_class)
        pos_diagnostic(ec_member_function_redeclaration, state.locator.position, same);
      merge_default_arguments(*same->templ, *scanned.text.params);
      check_redeclaration(*same->templ, state);
      // keep_declaration keeps only the first text, so default arguments that come with a later
      // declaration need a place of their own.
      if (has_default_argument(state.type)) same->templ->further_defaults.push_back(scanned.text);
      // A friend declaration alone doesn't make the name visible to ordinary lookup; this one
      // does.
      if (!scanned.friend_of) show_friend(same);
      return same->templ;
    }
  }
  // No overload matched. A qualified name can only refer to something declared before, so it is
  // reported here.
  if (state.locator.qualified) report_undeclared_member(state.locator, earlier);
  if (state.locator.error_name) return nullptr;
  state.locator.symbol = nullptr;
  note_template_name(state.locator.header);
  a_symbol* symbol = earlier ? enter_overloaded_symbol(state.locator, earlier, sk_function_template)
                             : enter_symbol(sk_function_template, state.locator, decl_scope_level);
  a_template* templ = symbol->templ = scanned.make_template(templk_function, symbol);
  templ->pattern = state.type;
  templ->object_qualifiers = state.func_info.object_qualifiers;
  // A friend isn't a member of the class, so it hides nothing inherited.
  if (scanned.text.is_in_class && !scanned.friend_of) hide_inherited_functions(symbol);
  record_symbol_declaration(rk_declaration, symbol, state.locator.position);
  state.symbol = symbol;
  check_new_function_template(state);
  if (scanned.text.is_in_class) list_member_without_name(state);
  check_that_parameters_are_used(*templ, state.locator);
  return templ;
}

// Whether it is a function; anything else is reported.
bool declares_function(const a_template_in_scan& scanned, a_decl_parse_state& state) {
  const a_source_position position = state.locator.position;
  if (!scanned.text.is_in_class && is_function_type(state.type) && state.locator.qualified &&
      state.locator.qualified->special_kind == sfk_operator)
    check_scope_of_allocation_function(state);
  // These storage classes are refused before the type is looked at, so a typedef of a function
  // type is rejected too.
  if (state.storage_class == sc_typedef || state.storage_class == sc_register ||
      state.storage_class == sc_auto) {
    pos_diagnostic(
        state.storage_class == sc_typedef ? ec_typedef_not_allowed : ec_bad_storage_class_on_template_decl,
        position);
    return false;
  }
  const bool is_destructor =
      state.locator.qualified && state.locator.qualified->special_kind == sfk_destructor;
  if (is_destructor && !state.locator.error_name) {
    pos_diagnostic(ec_bad_member_template_decl, position);
    return false;
  }
  if (is_function_type(state.type)) return true;
  // The name or type is already in error, so no second message is given.
  if (state.locator.error_name || is_error_type(state.type)) return false;
  if (scanned.text.is_in_class)
    pos_diagnostic(ec_bad_member_template_decl, position);
  else
    pos_diagnostic(ec_bad_template_declaration, position, state.locator.header->text());
  return false;
}

void keep_declaration(const a_template_in_scan& scanned, a_template& templ, const a_decl_parse_state& state) {
  // The first declaration's text stays. Functions declared before the template are therefore
  // looked for once, when that text is stored.
  if (templ.declaration.exists()) return;
  templ.declaration = scanned.text;
  a_locator name = state.locator;
  name.symbol = nullptr;
  if (settings.guiding_decls_allowed && !scanned.text.is_in_class)
    adopt_earlier_functions(templ, curr_scope_id_lookup(name));
}

// template <> template <class U> int A<char>::f(U);    What the class's template defines isn't meant then.
void declare_specialization(a_template& templ) {
  // A repeated declaration must stop here, or it would throw away the definition that the
  // specialization has received in the meantime.
  if (templ.is_specialization) return;
  templ.is_specialization = true;
  templ.definition = {};
  templ.symbol->defined = false;
}

void finish_without_body(const a_template_in_scan& scanned, a_template& templ,
                         const a_decl_parse_state& state) {
  if (scanned.friend_of && settings.strict_ansi_mode && has_default_argument(state.type))
    pos_diagnostic(ec_default_arg_requires_friend_to_be_definition, state.locator.position);
  if (scanned.text.is_in_class && curr_token == tok_assign) refuse_pure_specifier();
  // Outside its class, a member template can be declared again without a body only as an explicit
  // specialization.
  if (!scanned.friend_of && is_qualified(state.locator) && state.locator.qualified->class_type) {
    if (in_explicit_specialization())
      declare_specialization(templ);
    else
      pos_diagnostic(ec_member_function_redecl_outside_class, state.locator.position, templ.symbol);
  }
  required_token(tok_semicolon, ec_exp_semicolon);
}

void keep_definition(a_template_in_scan& scanned, a_template& templ, const a_decl_parse_state& state) {
  a_template_text& text = scanned.text;
  // The function type came from elsewhere, such as `typedef void F(int);`, so the parameters have
  // no names that a body could use.
  if (!state.func_info.from_declarator)
    pos_diagnostic(ec_function_type_must_come_from_declarator, state.locator.position);
  // The place is taken before any initializers, so that for a constructor the kept body begins
  // with `: a(1)` and not with the brace.
  const size_t start = curr_token_place();
  skip_tokens_before_body();
  const bool has_body = curr_token == tok_lbrace;
  if (has_body) skip_bracketed_tokens();
  text.body = tokens_since(start);
  // This must come before the test of has_body: at the end of the source, an unclosed bracket
  // explains why no body was found.
  if (!has_closing_brackets(text.body)) return;
  if (!has_body) return diagnostic(ec_exp_lbrace);
  note_ellipses(text.body);
  text.pack = pragma_pack_alignment();
  // The template has been specialized, and this is the general definition from the class's
  // template. It must not replace what the specialization has or still waits for.
  if (templ.is_specialization && !in_explicit_specialization()) return;
  // An explicit specialization may replace a definition without a message, since the one it finds
  // can come from the class's template.
  if (templ.definition.exists() && !in_explicit_specialization())
    pos_diagnostic(ec_already_defined, state.locator.position, templ.symbol);
  templ.is_specialization = in_explicit_specialization();
  templ.definition = text;
  templ.symbol->defined = true;
  // If this definition is also the first declaration, keep_declaration copied the text before its
  // body and packing were known. The copy is renewed here.
  if (templ.declaration.tokens.first == text.tokens.first) templ.declaration = text;
}

}  // namespace

void skip_tokens_before_body() {
  skip_tokens_before({tok_colon, tok_lbrace, tok_semicolon, tok_rbrace});
  // For `: a(1), b(2) {` the first search stops at the colon and this one at the brace. A
  // semicolon or closing brace ends either search, so a missing body doesn't swallow the
  // declarations that follow.
  if (curr_token == tok_colon) skip_tokens_before({tok_lbrace, tok_semicolon, tok_rbrace, tok_kernel});
}

// Tells whether the kept tokens are complete, and reports the first bracket without a partner. In
// `{ f(1;` at the end of the source, both `{` and `(` have a partner distance of 0; the brace
// comes first, so it is the one reported. Elsewhere in the source nothing is searched.
bool has_closing_brackets(const a_token_span& definition) {
  if (curr_token != tok_end_of_source) return true;
  const auto first = definition.tokens->begin() + definition.first,
             end = definition.tokens->begin() + definition.end;
  const auto open = std::find_if(first, end, [](const a_cached_token& token) {
    return token.partner_distance == 0 &&
           (token.kind == tok_lbrace || token.kind == tok_lparen || token.kind == tok_lbracket);
  });
  if (open == end) return true;
  pos_diagnostic(open->kind == tok_lbrace   ? ec_template_missing_closing_brace
                 : open->kind == tok_lparen ? ec_exp_rparen
                                            : ec_exp_rbracket,
                 open->position);
  return false;
}

// Recovers after an error by passing the semicolon or the whole body. A closing brace is left
// alone, as it belongs to whatever surrounds the declaration.
void skip_declaration() {
  skip_tokens_before({tok_semicolon, tok_lbrace, tok_rbrace});
  if (curr_token == tok_lbrace) skip_bracketed_tokens();
  loop_token(tok_semicolon);
}

// Expects the template parameters to be read already, with the current token at the declaration
// proper. Specifiers and declarator are parsed, the symbol is found or made, and a body is only
// kept as tokens. On null the declaration has been reported and skipped.
a_template* scan_function_template(a_template_in_scan& scanned) {
  a_template_text& text = scanned.text;
  const size_t start = curr_token_place();
  a_delayed_access_check access;
  if (!may_begin_declarator() && !is_decl_start()) {
    diagnostic(ec_exp_declaration);
    skip_declaration();
    return nullptr;
  }
  note_ellipses_ahead();
  const a_decl_context context = text.is_in_class ? a_decl_context::member : a_decl_context::ordinary;
  const a_decl_specifiers specifiers = decl_specifiers(context);
  access.stop();
  check_specifiers_of_template(specifiers);
  a_decl_parse_state state(specifiers, context);
  declarator(state);
  // Access in the specifiers can be judged only now that the name is known: in `template <class T>
  // A::B A::f(T)`, the type B may be private because f is a member of A.
  access.perform();
  if (scanned.access_in_parameters) scanned.access_in_parameters->perform();
  report_missing_type_specifier(state);
  // Taken before the body, so this span covers just the specifiers and the declarator.
  text.tokens = tokens_since(start);
  a_template* templ = nullptr;
  if (declares_function(scanned, state)) {
    if (state.locator.qualified && state.locator.qualified->template_arguments) {
      pos_diagnostic(ec_explicit_template_args_not_allowed, state.locator.position);
      // Marking the name as an error keeps the template from being entered below, and the
      // declaration is then skipped.
      state.locator.error_name = true;
    }
    if (!settings.function_template_default_args_allowed)
      text.params = without_default_arguments(*text.params);
    // A name that begins with `::` is entered at file scope, whatever scope surrounds it. The old
    // level returns at the end of this block.
    const a_scoped_value level(decl_scope_level,
                               is_global(state.locator) ? file_scope_depth : decl_scope_level);
    if (!state.locator.error_name) templ = find_or_make_function_template(scanned, state);
  }
  if (!templ) {
    skip_declaration();
    return nullptr;
  }
  // The sequence number and the friend's scope must be set before keep_declaration, which copies
  // the text.
  text.decl_seq_number = decl_seq_counter;
  if (scanned.friend_of) text.seen_from = scanned.friend_of->assoc_scope;
  keep_declaration(scanned, *templ, state);
  const a_special_definition special = scan_special_definition();
  if (special == a_special_definition::defaulted)
    pos_diagnostic(ec_function_template_cannot_be_defaulted, state.locator.position);
  // Added with `|=`, so a later declaration can't undo an earlier `= delete`.
  templ->is_deleted |= special == a_special_definition::deleted;
  // Only constructors and destructors may go on with initializers. After any other name a colon
  // leads to finish_without_body, which asks for a semicolon.
  const bool has_initializers = curr_token == tok_colon && is_constructor_or_destructor(state.locator);
  const bool has_body = curr_token == tok_lbrace || has_initializers;
  if (!specifiers.is_inline && state.storage_class != sc_static)
    declare_export(*templ, scanned.has_export, has_body, state.locator.position);
  has_body ? keep_definition(scanned, *templ, state) : finish_without_body(scanned, *templ, state);
  return templ;
}

}  // namespace fe
