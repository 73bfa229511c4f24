// The top of the grammar: scans one declaration after the other, and hands each declarator to its declarer.
#include <optional>
#include <utility>

#include "frontend/classes/pending_bodies.h"
#include "frontend/decl/attribute_lists.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/declared_names.h"
#include "frontend/decl/linkage.h"
#include "frontend/decl/microsoft_attributes.h"
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/templates/exported.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Looks at no more than two tokens and consumes none. An identifier counts even if it names a
// type, so callers that care about the difference must ask is_decl_start as well.
bool is_declarator_start() {
  if (curr_token == tok_colon_colon || curr_token == tok_operator) return true;
  // One bracket alone begins no declarator; two are an attribute in front of one.
  if (curr_token == tok_lbracket && next_token() == tok_lbracket) return settings.std_attributes_enabled;
  if (curr_token == tok_compl) return is_cplusplus();
  return curr_token == tok_identifier || curr_token == tok_star || curr_token == tok_lparen ||
         (is_reference_operator(curr_token) && is_cplusplus());
}

void report_inline_without_function(const a_decl_specifiers& specifiers) {
  if (specifiers.is_inline)
    pos_diagnostic(settings.gcc_mode ? es_warning : es_error, ec_inline_and_nonfunction,
                   specifiers.inline_position);
}

// A function that lists a new type could never be defined.
void check_for_type_in_result(const a_decl_specifiers& specifiers, const a_type* type) {
  while (is_ptr_or_ref_type(type)) type = type_pointed_to(type);
  // The pointers are peeled off first, so `struct S { } (*p)();` is caught as well as `struct S {
  // } f();`.
  if (is_cplusplus() && specifiers.defines_tag && is_function_type(type) && !settings.microsoft_mode)
    pos_diagnostic(ec_type_def_not_allowed_in_func_type_decl, specifiers.position);
}

// Some compilers take a typedef of one, too.
bool declares_anonymous_union(const a_decl_specifiers& specifiers) {
  // The union must be complete, without a name of its own, and defined right here unless a lenient
  // mode is on. Only then can its members be entered into the scope around it.
  return is_cplusplus() && (specifiers.defines_tag || settings.gpp_mode || settings.microsoft_mode) &&
         specifiers.storage_class != sc_typedef && is_union_type(specifiers.type) &&
         f_skip_typerefs(specifiers.type)->originally_unnamed &&
         !f_skip_typerefs(specifiers.type)->incomplete;
}

// Enters the names of a union's members into the scope around it, each with the way that leads to it.
void enter_shared_variables(const a_type* type, a_symbol* parent) {
  // The function calls itself for each nested anonymous member, so the depth is up to the source.
  check_stack();
  for (a_field* field : each(f_skip_typerefs(type)->field_list)) {
    const a_source_position position = field->source_corresp.decl_position;
    a_symbol* member = field->is_anonymous_parent_object || !field->source_corresp.name
                           ? make_unnamed_symbol(sk_field, position)
                           : alloc_symbol(sk_field, field->source_corresp.symbol->header, position);
    member->field = field;
    // The parents form a chain from the member to the variable. In `union { int a; struct { int b;
    // }; };` the parent of a is the variable's symbol, and that of b is the unnamed symbol of the
    // struct, whose own parent is the variable's.
    member->anonymous_parent = parent;
    if (field->is_anonymous_parent_object) {
      // A nested anonymous object gets no name in the scope, but its members do, at the same scope
      // level.
      enter_shared_variables(field->type, member);
    } else if (field->source_corresp.name) {
      a_locator locator{member->header};
      locator.position = position;
      // The name in the scope is a projection, apart from the member symbol it points to, since
      // that one has to keep its place in the chain.
      enter_symbol(sk_projection, locator, decl_scope_level)->projected = member;
    }
  }
}

// Its members are used like variables, and share one that has no name.
void declare_anonymous_union(const a_decl_specifiers& specifiers) {
  const bool is_local = !at_namespace_scope();
  if (f_get_type_qualifiers(specifiers.type))
    pos_diagnostic(settings.gpp_mode && settings.gnu_version > 40001
                       ? ec_anonymous_union_qualifier_ignored
                       : ec_nonstandard_anonymous_union_qualifier,
                   specifiers.position);
  a_storage_class storage_class = specifiers.storage_class;
  if (storage_class == sc_extern || (storage_class == sc_unspecified && !is_local))
    pos_diagnostic(ec_anon_union_storage_class, specifiers.position);
  else if (!is_local && storage_class != sc_static)
    pos_diagnostic(ec_bad_file_scope_storage_class, specifiers.position);
  // After the messages, each case gets a storage class that works: static outside of functions,
  // whatever was written, and auto for a local one that had extern or nothing. A local static
  // stays as it is.
  if (!is_local) storage_class = sc_static;
  if (storage_class == sc_extern || storage_class == sc_unspecified) storage_class = sc_auto;
  a_variable* variable = alloc_variable(storage_class);
  variable->type = specifiers.type;
  // The variable has no name by which code could refer to it, so it counts as referenced from the
  // start.
  variable->source_corresp.referenced = true;
  add_to_variables_list(variable, il_scope_for_declaration(variable->source_corresp));
  a_symbol* object = make_unnamed_symbol(sk_variable, specifiers.position);
  object->variable = variable;
  enter_shared_variables(specifiers.type, object);
}

void declaration_without_declarator(const a_decl_specifiers& specifiers) {
  if (specifiers.follows_linkage && is_enum_type(specifiers.type))
    pos_diagnostic(ec_enum_not_allowed, specifiers.position);
  // This comes before the checks for useless declarations, as an anonymous union does declare
  // something: its members.
  if (declares_anonymous_union(specifiers)) return declare_anonymous_union(specifiers);
  if (specifiers.storage_class == sc_typedef) {
    diagnostic(ec_missing_typedef_name);
  } else if (!specifiers.declares_something) {
    diagnostic(ec_useless_decl);
  } else {
    // C, cfront and Microsoft modes get a warning for something like `static struct S { };`, other
    // C++ an error that can be turned down.
    const bool is_lenient = !is_cplusplus() || is_cfront() || settings.microsoft_mode;
    if (specifiers.storage_class != sc_unspecified)
      pos_diagnostic(is_lenient ? es_warning : es_discretionary_error,
                     ec_storage_class_requires_function_or_variable, specifiers.position);
    if (specifiers.has_qualifier) pos_diagnostic(ec_useless_type_qualifiers, specifiers.qualifier_position);
  }
  report_inline_without_function(specifiers);
  check_prefix_attributes_without_a_declarator(specifiers);
  discard_curr_construct_pragmas();
}

// No data member is defined outside its class, as there are no static ones.
void reject_qualified_name(a_decl_parse_state& state) {
  if (state.storage_class == sc_typedef && is_function_type(state.type)) {
    pos_diagnostic(ec_ptr_to_member_typedef, state.locator.position);
    // With the qualifier gone, the typedef is still declared under its bare name. The other cases
    // below mark the name as wrong instead.
    return drop_qualifier(state.locator);
  }
  if (state.storage_class == sc_typedef)
    pos_diagnostic(ec_qualified_name_not_allowed, state.locator.position);
  else if (const a_symbol* member = find_member(decl_scope().il_scope, state.locator.header))
    pos_diagnostic(ec_not_compatible_with_previous_decl, state.locator.position, member);
  else
    report_undeclared_member(state.locator);
  state.locator.error_name = true;
}

// That has been declared with the same type, or null.
const a_routine* earlier_function(const a_decl_parse_state& state) {
  if (!is_function_type(state.type) || is_qualified(state.locator) || state.locator.error_name)
    return nullptr;
  // The lookup works on a copy with its symbol cleared, so that the declarator's own locator stays
  // as it was scanned.
  a_locator sought = state.locator;
  sought.symbol = nullptr;
  a_symbol* functions = curr_scope_id_lookup(sought);
  if (!functions || !functions->is_function()) return nullptr;
  // The name alone isn't enough, since an overload with other parameters is a different function.
  // With `f(int)` declared before, `f(long)` gives null.
  const a_symbol* same = find_overload(functions, [&](const a_symbol* function) {
    return function->kind == sk_routine && f_identical_types(function->routine->type, state.type);
  });
  return same ? same->routine : nullptr;
}

// `C::type C::f()` names members before anybody knows to whom they belong.
void scan_declarator_with_access(a_decl_parse_state& state,
                                 const a_delayed_access_check* access_of_specifiers) {
  a_delayed_access_check access;
  declarator(state);
  // Collecting ends right behind the declarator, and nothing is checked until it is known which
  // function is declared.
  access.stop();
  // The earlier function has to be in place before either set of checks is performed, and is put
  // back at the end of this function. Those of the specifiers come first, in the order of the
  // source.
  const a_scoped_value declared(declared_again, access_of_specifiers ? earlier_function(state) : nullptr);
  if (access_of_specifiers) access_of_specifiers->perform();
  access.perform();
}

// int2 a (int2){1, 2};    looks like a function's definition, but has no name for the parameter.
bool lacks_equals_sign(const a_decl_parse_state& state) {
  // A definition could do without the name as well, so the answer means something only where no
  // function can be defined. A result of void rules the reading out, since no variable has that
  // type.
  const std::vector<a_param_id>& parameters = state.func_info.param_ids;
  return parameters.size() == 1 && !parameters[0].locator.header &&
         !is_void_type(f_skip_typerefs(state.type)->return_type);
}

// Tells whether it was a function definition.
bool scan_init_declarator(const a_decl_specifiers& specifiers, const a_delayed_access_check* access,
                          bool is_first) {
  const a_stop_token comma(tok_comma);
  // Taken before the declarator is scanned, as a qualified name in it may open further scopes.
  const int depth = depth_scope_stack;
  const a_scope_depth_guard scopes;  // a qualified name opens its scope up to the end of the declaration
  a_decl_parse_state state(specifiers, a_decl_context::ordinary);
  if (is_cplusplus())
    scan_declarator_with_access(state, access);
  else
    declarator(state);
  // A function can't be defined inside another one. So either the brace begins an initializer that
  // lacks its "=", or the function around it was never closed.
  if (innermost_function_scope && is_function_type(state.type) && curr_token == tok_lbrace &&
      !is_qualified(state.locator) && !state.locator.error_name) {
    if (!lacks_equals_sign(state)) {
      closing_brace_missing_before(specifiers.position);
      // The answer is the one for a definition, so that the caller doesn't go on to ask for a
      // comma or a semicolon.
      return true;
    }
    // Being no function type any more, the declarator goes on as a variable below.
    state.type = error_type();
  }
  check_for_type_in_result(specifiers, state.type);
  // Only the first declarator can have a body, so `int a, f() { }` is reported here.
  if (!is_first && curr_token == tok_lbrace && is_function_type(state.type))
    diagnostic(es_error, ec_exp_semicolon);
  bool is_typedef = state.storage_class == sc_typedef;
  if (any_microsoft_attributes)
    apply_microsoft_attributes(is_typedef                     ? mt_typedef
                               : is_function_type(state.type) ? mt_function
                                                              : mt_none);
  // Everything below deals with typedefs and variables only. Whether a body followed is known to
  // the callee, and its answer is passed on.
  if (is_function_type(state.type) && !is_typedef) return declare_function_declarator(state);
  if (specifiers.follows_unknown_word) {  // it may stand for `constant`, or for `typedef`
    state.type = error_type();
    // An unknown word and a name with nothing but a semicolon behind them, at namespace scope in
    // OpenCL, are taken for a typedef, so that the name is known as a type later on.
    is_typedef |= is_opencl() && at_namespace_scope() && curr_token == tok_semicolon;
  }

  report_inline_without_function(specifiers);
  report_missing_type_specifier(state);
  if (is_qualified(state.locator) &&
      (is_typedef || (is_opencl() && decl_scope().kind == sck_class_struct_union))) {
    reject_qualified_name(state);
    // The scopes that the rejected qualifier opened are closed before the name is declared, so it
    // lands in the scope where the declaration stands.
    pop_scopes_down_to(depth);
  }
  if (is_typedef) {
    // In C, `auto` is a storage class, so there is no placeholder to look for.
    if (is_cplusplus()) check_use_of_auto_type(state);
    decl_typedef(state);
  } else {
    declare_variable_declarator(state);
  }
  return false;
}

// int a, long b;  Microsoft's C++ takes a new type for the declarators that follow, and nothing else.
void scan_secondary_specifiers(a_decl_specifiers& specifiers) {
  // A token that could begin either is left to the declarator: in `int a, T;` the second name is
  // declared, even if T is a type.
  if (!settings.microsoft_mode || !is_cplusplus() || settings.microsoft_version < 1000 || !is_decl_start() ||
      is_declarator_start())
    return;
  const a_decl_specifiers secondary = decl_specifiers(a_decl_context::ordinary);
  pos_diagnostic(secondary.defines_tag ? es_error : es_warning, ec_nonstandard_secondary_decl_specifiers,
                 secondary.position);
  if (secondary.has_qualifier) pos_diagnostic(ec_type_qualifier_ignored, secondary.qualifier_position);
  if (secondary.attributes || secondary.storage_class != sc_unspecified)
    pos_diagnostic(ec_secondary_specifier_ignored, secondary.position);
  // Without a type there is nothing to take over; the messages above were all.
  if (!secondary.has_type_specifier) return;
  // The type is new, but the qualifiers are those of the first specifiers: in `const int a, long
  // b;` b becomes const long.
  specifiers.type =
      f_make_qualified_type(make_unqualified_type(secondary.type), f_get_type_qualifiers(specifiers.type));
}

// What stands behind the specifiers, without the ";". Tells whether it was a function definition.
bool scan_init_declarators(const a_decl_specifiers& first, const a_delayed_access_check* access) {
  // A copy, because secondary specifiers change the type for the declarators behind them.
  a_decl_specifiers specifiers = first;
  // A function definition ends the list at once, and otherwise a comma alone keeps it going. The
  // flag is_first is true for one round, as only the first declarator may be a definition.
  for (bool is_first = true; !scan_init_declarator(specifiers, access, is_first); is_first = false) {
    if (!loop_token(tok_comma)) return false;
    scan_secondary_specifiers(specifiers);
  }
  return true;
}

// specifiers [declarator [= initializer], ...] ;  or a function definition
void ordinary_declaration(std::optional<a_delayed_access_check>& access) {
  // The flag is read and cleared before the specifiers are scanned. They may contain a whole
  // class, whose declarations would otherwise see it too.
  const bool follows_linkage = std::exchange(follows_linkage_specification, false);
  a_decl_specifiers specifiers = decl_specifiers(a_decl_context::ordinary);
  specifiers.follows_linkage = follows_linkage;
  // Ends the collecting at the last specifier. Each declarator in C++ collects its own checks from
  // here on.
  if (access) access->stop();
  if (specifiers.lacks_semicolon) return diagnostic(ec_exp_semicolon);
  // For `typedef int void;` the dialect drops the word after a warning and goes on to the
  // semicolon.
  if (settings.C_dialect == C_dialect_pcc && specifiers.storage_class == sc_typedef &&
      curr_token == tok_void) {
    diagnostic(ec_decl_of_void_ignored);
    get_token();
  } else if (curr_token == tok_semicolon) {
    // There is no declarator whose function could grant access, so the checks are performed right
    // away.
    if (access) access->perform();
    declaration_without_declarator(specifiers);
  } else if (is_declarator_start() || !specifiers.has_type_specifier) {
    // Without a type specifier it must be a declarator whatever the token is, and the messages for
    // what is missing come from there.
    if (scan_init_declarators(specifiers, access ? &*access : nullptr)) {
      // A definition has no semicolon to ask for. Bodies that had to wait for its end are scanned
      // now.
      if (is_cplusplus()) scan_pending_bodies(a_body_time::end_of_definition);
      return;
    }
  } else if (specifiers.defines_tag && is_decl_start()) {
    // In `struct S { } int x;` the semicolon is missing behind the brace. The token `int` isn't
    // consumed, so the next round scans it as a declaration of its own.
    return diagnostic(ec_exp_semicolon);
  } else {
    syntax_error(ec_exp_identifier);
    // The semicolon is taken if it is there, but not asked for, since one message for the line is
    // enough.
    loop_token(tok_semicolon);
    return;
  }
  required_token(tok_semicolon, ec_exp_semicolon);
}

// `extern` needs the second token: only with a string behind it is it a linkage specification, and
// otherwise it begins an ordinary declaration that can have attributes.
bool begins_declaration_without_attributes(const a_cached_token& token, const a_cached_token& next) {
  return token.kind == tok_namespace || token.kind == tok_template || token.kind == tok_using ||
         token.kind == tok_static_assert || token.kind == tok_asm ||
         (token.kind == tok_extern && next.kind == tok_string_literal);
}

// [[noreturn]] namespace N { }    Those before a declaration that can't have any are dropped. Tells whether
// they stood alone.
bool scan_attributes_for_nothing() {
  if (curr_token != tok_lbracket || next_token() != tok_lbracket || !settings.std_attributes_enabled)
    return false;
  // The decision is made by peeking past the brackets. If it is no, nothing has been consumed, and
  // the ordinary path finds the attributes where they were.
  const size_t end = distance_behind_brackets(0);
  const bool stands_alone = peek_token(end).kind == tok_semicolon;
  if (!stands_alone && !begins_declaration_without_attributes(peek_token(end), peek_token(end + 1)))
    return false;
  an_attribute* attributes = scan_attributes(al_prefix);
  if (stands_alone)
    attach_attributes(attributes, nullptr, iek_none);
  else if (attributes)
    pos_diagnostic(settings.microsoft_mode ? ec_attributes_ignored : ec_invalid_attribute_location,
                   attributes->position);
  // Before a namespace, template or the like this is false although the attributes are gone, so
  // that the caller goes on with the declaration itself.
  return stands_alone && loop_token(tok_semicolon);
}

void skip_stray_block() {
  diagnostic(ec_exp_declaration);
  // The current token must be the opening brace. All up to its partner is dropped, and then the
  // partner too.
  flush_until_matching_token();
  loop_token(tok_rbrace);
}

// } } else { ... }    What goes on in their line belongs to them, but the next line may begin a declaration.
// Those that a namespace waits for are its own.
void skip_stray_braces() {
  diagnostic(ec_exp_declaration);
  a_seq_number line = 0;
  while (curr_token == tok_rbrace && !curr_stop_tokens[tok_rbrace]) {
    // Keeps the line of the last brace taken. In `} } else {` the word `else` is in the same line
    // and is flushed, while an `int x;` in the line below is kept.
    line = pos_curr_token.seq;
    get_token();
  }
  if (pos_curr_token.seq == line) flush_tokens();
}

// template <class T> ...    which nothing but C++ understands.
bool skip_template() {
  // In C `template` is an ordinary identifier, so the "<" behind it is needed to tell it from a
  // type or variable of that name.
  if (is_cplusplus() || !curr_token_is_identifier_string("template") || next_token() != tok_lt) return false;
  report_missing_name(locator_for_curr_id);
  size_t open_braces = 0;
  // The loop's step runs once more after the end is found, so the closing token is consumed as
  // well.
  for (bool ends = false; !ends && curr_token != tok_end_of_source; get_token()) {
    if (curr_token == tok_lbrace) ++open_braces;
    // A semicolon ends it only outside of braces. For `template <class T> T f(T a) { if (a) { }
    // return a; }` the count goes 1, 2, 1, 0, and the last brace ends it. A closing brace without
    // an opening one ends it too.
    ends = (curr_token == tok_semicolon && open_braces == 0) ||
           (curr_token == tok_rbrace && (open_braces == 0 || --open_braces == 0));
  }
  // A class template has a semicolon behind its brace, a function template has none.
  loop_token(tok_semicolon);
  return true;
}

}  // namespace

void namespace_scope_declaration() {
  // A tested block contains declarations, so this function is handed over to scan them.
  if (scan_tested_block(namespace_scope_declaration)) return;
  const a_stop_token semicolon(tok_semicolon);
  select_curr_construct_pragmas();
  scan_microsoft_attributes_if_any();
  // Microsoft attributes with a semicolon behind them are a construct of their own, and no
  // declaration follows.
  if (any_microsoft_attributes && loop_token(tok_semicolon))
    return drop_microsoft_attributes(/*is_standalone=*/true);
  loop_token(tok_extension);
  if (is_cplusplus() && scan_attributes_for_nothing()) return;
  // The declarations with a grammar of their own go first, as `template` and the like would only
  // confuse the tests for specifiers and declarators below.
  if ((is_cplusplus() && scan_special_declaration()) || skip_template())
    return cannot_bind_to_curr_construct();
  std::optional<a_delayed_access_check> access;  // the first look may name types in template arguments
  if (is_cplusplus()) access.emplace();
  if (is_decl_start() || is_declarator_start()) {
    ordinary_declaration(access);
  } else if (curr_token == tok_asm) {
    asm_declaration(false);
  } else if (curr_token == tok_lbrace) {
    // The block may be the body of a function whose head was spoiled. Skipped as a whole, it
    // causes one message instead of one for each statement.
    skip_stray_block();
  } else {
    if (curr_token == tok_semicolon) {
      // A lone semicolon is harmless, so outside of strict mode it is no more than a remark.
      diagnostic(settings.strict_ansi_mode ? strict_severity() : es_remark, ec_extra_semicolon);
    } else if (curr_token == tok_rbrace) {
      skip_stray_braces();
    } else {
      syntax_error(ec_exp_declaration);
    }
    // Takes the extra semicolon itself in the first case, and in the others the one that may
    // follow what was skipped.
    loop_token(tok_semicolon);
  }
  drop_microsoft_attributes(/*is_standalone=*/false);
  cannot_bind_to_curr_construct();
}

void scan_declarations_before(a_token_kind end) {
  while (curr_token != end && curr_token != tok_end_of_source) {
    const a_debug_trace trace(3, "declaration");
    const uint64_t first_token = curr_token_sequence_number;
    check_for_stdc_pragmas();
    namespace_scope_declaration();
    // A declaration that fails may consume nothing. One token is then skipped by force, or the
    // loop would try the same one forever.
    if (curr_token_sequence_number == first_token) get_token();
  }
}

void translation_unit() {
  get_token();
  // Remembers where the unit begins, so that its tokens can be handed to identify_exporting_unit
  // at the end.
  const size_t first_token = is_cplusplus() ? curr_token_place() : 0;
  // The first token has been read, so being at the end here means that there was none at all. ISO
  // C demands at least one declaration, C++ doesn't.
  if (curr_token == tok_end_of_source && settings.strict_ansi_mode && !is_cplusplus())
    diagnostic(settings.strict_errors_are_warnings ? es_warning : es_error, ec_empty_translation_unit);
  scan_declarations_before(tok_end_of_source);
  check_for_stdc_pragmas();
  process_curr_token_pragmas();
  if (is_cplusplus()) check_for_undefined_entities_with_hidden_types();
  if (settings.export_template_allowed && is_cplusplus()) identify_exporting_unit(tokens_since(first_token));
}

// The one declarator of a variable in a statement's header. False if there is none.
static bool header_declarator(a_decl_parse_state& state, a_source_position position,
                              an_error_code if_unnamed) {
  if (state.specifiers.defines_tag) pos_diagnostic(ec_type_definition_not_allowed, position);
  if (is_declarator_start()) declarator(state);
  // Covers both a missing declarator and one without a name. The callers return null then, and
  // declare nothing.
  if (!state.is_named()) {
    syntax_error(if_unnamed);
    return false;
  }
  // Microsoft mode keeps the array type after its message; elsewhere both arrays and functions
  // become errors.
  if (is_array_type(state.type) && settings.microsoft_mode) {
    pos_diagnostic(ec_array_condition_always_true, state.locator.position);
  } else if (is_function_type(state.type) || is_array_type(state.type)) {
    pos_diagnostic(is_array_type(state.type) ? ec_array_type_not_allowed : ec_function_type_not_allowed,
                   state.locator.position);
    state.type = error_type();
  }
  report_missing_type_specifier(state);
  return true;
}

// Works on the specifiers themselves, and so has to run before the parse state is made from them.
// The harmless auto and register are dropped without a message, and the others after one; the
// variable ends up with no storage class in either case.
static void reject_storage_class_in_condition(a_decl_specifiers& specifiers) {
  a_storage_class& storage_class = specifiers.storage_class;
  if (storage_class != sc_unspecified && storage_class != sc_auto && storage_class != sc_register)
    pos_diagnostic(storage_class == sc_typedef ? ec_typedef_not_allowed : ec_storage_class_not_allowed,
                   specifiers.position);
  storage_class = sc_unspecified;
}

// specifiers declarator "=" expression
a_symbol* condition_declaration() {
  const a_source_position position = pos_curr_token;
  a_decl_specifiers specifiers = decl_specifiers(a_decl_context::ordinary);
  reject_storage_class_in_condition(specifiers);
  a_decl_parse_state state(specifiers, a_decl_context::ordinary);
  if (!header_declarator(state, position, ec_exp_declarator_in_condition_decl)) return nullptr;
  // Without the "=" the variable is still declared, so that uses of it in the statement aren't
  // reported as unknown.
  if (curr_token != tok_assign) diagnostic(ec_exp_assign);
  if (curr_token == tok_assign && next_token() == tok_lbrace && !is_error_type(state.type)) {
    // Steps onto the brace, so that the message stands there: `if (int x = {1})` isn't accepted,
    // and gives null.
    get_token();
    syntax_error(ec_exp_primary_expr);
    return nullptr;
  }
  declare_variable_declarator(state);
  return state.symbol;
}

a_variable* iterator_declaration() {
  const a_source_position position = pos_curr_token;
  const a_decl_specifiers specifiers = decl_specifiers(a_decl_context::ordinary);
  a_decl_parse_state state(specifiers, a_decl_context::ordinary);
  if (!header_declarator(state, position, ec_exp_id_in_for_each_decl)) return nullptr;
  // Replaces whatever storage class the specifiers had, as the variable lives in the loop.
  state.storage_class = sc_auto;
  decl_variable(state, true);
  // The loop gives it its values, so it counts as set although no initializer stands here.
  mark_variable_value_set(state.symbol);
  return state.symbol->variable;
}

void local_declaration() {
  check_stack();
  const a_stop_token semicolon(tok_semicolon);
  loop_token(tok_extension);
  // Either answer means that the whole declaration has been consumed. Attributes go first, since
  // they may stand before one of the special declarations.
  if (is_cplusplus() && (scan_attributes_for_nothing() || scan_special_declaration())) return;
  std::optional<a_delayed_access_check> access;
  if (is_cplusplus()) access.emplace();
  ordinary_declaration(access);
}

a_symbol* enter_local_symbol(a_symbol_kind kind, a_locator& locator) {
  // In C a tag declared in a parameter list ends with the prototype, so no caller could name it.
  // Constants are exempt, or `void f(enum { A, B } x)` would be reported for A and B as well as
  // for the enum.
  if (!is_cplusplus() && decl_scope().kind == sck_func_prototype && kind != sk_constant &&
      !locator.error_name) {
    pos_diagnostic(ec_decl_in_prototype_scope, locator.position);
  }
  // What an earlier lookup has left in the locator belongs to another declaration, so it is
  // cleared before the new symbol is entered.
  locator.symbol = nullptr;
  return enter_symbol(kind, locator, decl_scope_level);
}

// Sets two things apart: the parent, where the entity was declared, and the result, where it is
// listed. For `namespace N { int a; }` the parent is N, and the result is the scope around N. As
// it also records whether the entity is local to a function, it must run before anything asks for
// that.
a_scope* il_scope_for_declaration(a_source_correspondence& entity) {
  entity.is_local_to_function = innermost_function_scope != nullptr;
  a_scope* scope = ensure_il_scope_exists(decl_scope());
  if (!is_cplusplus() || !has_members(scope->kind)) return scope;
  // What classes and namespaces declare is listed in the scope around them, so that the back end sees it.
  set_parent_scope(entity, scope);
  while (has_members(scope->kind)) scope = scope->parent;
  return scope;
}

void attach_decl_attributes(const a_decl_parse_state& state, void* entity, an_il_entry_kind kind) {
  // The declarator's own list belongs to this entity alone, so its nodes are used as they are.
  attach_attributes(state.attributes, entity, kind);
  // The specifiers' list is shared by all declarators. In `int a, b;` with an attribute in front,
  // attaching the same nodes twice would tie the lists of a and b together, so each gets a copy.
  attach_attributes(copy_of_attributes_list(state.specifiers.attributes), entity, kind);
}

}  // namespace fe
