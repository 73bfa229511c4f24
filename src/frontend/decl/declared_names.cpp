/*
 * Settles what the name in a declarator says beyond the identifier: where the entity belongs and,
 * for special names, its type. The locator of the current identifier is copied into the parse
 * state, then its qualifier is dealt with, then the type of a conversion function, constructor or
 * destructor is set. The qualifier comes first because the later steps ask whether the name is
 * still qualified. The pointer operator check is a separate entry that works on the state left
 * behind.
 */
#include "frontend/decl/declared_names.h"

#include "frontend/decl/own_qualifiers.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// The mark outlasts the message: checks that test error_name first stay silent about the same
// name.
void refuse(a_locator& locator, an_error_code message) {
  pos_diagnostic(message, locator.position);
  locator.error_name = true;
}

// ---- qualifiers ----

// void A::f();    in the class A itself, or with one of its bases in Microsoft's C++
void take_qualifier_in_class(a_decl_parse_state& state) {
  const a_qualified_name& name = *state.locator.qualified;
  // Without a class_type the qualifier never counts as the class's own. In Microsoft mode such a
  // qualifier is recorded rather than refused, and whether it names a base isn't tested here.
  const bool is_own = name.class_type && name.class_type == decl_scope().type;
  if (!settings.microsoft_mode && !is_own) return refuse(state.locator, ec_qualified_name_not_allowed);
  if (!is_own)
    state.qualifier_in_class = &name;
  else if (!settings.microsoft_mode && !is_cfront())
    pos_diagnostic(settings.strict_ansi_mode ? es_error : es_warning, ec_qualifier_in_member_declaration,
                   state.locator.position);
  // Clears a copy, so the record that qualifier_in_class points to keeps its scope and class_type.
  drop_qualifier(state.locator);
}

bool is_within(const a_scope* scope, const a_scope* outer) {
  while (scope && scope != outer) scope = scope->parent;
  // The walk ends at null if it doesn't meet outer; a file scope counts as enclosing even then. A
  // scope is within itself.
  return scope || outer->kind == sck_file;
}

void open_scope(a_decl_parse_state& state) {
  const a_scope* scope = state.locator.qualified->scope;
  // Inside namespace N, a name qualified with a sibling namespace M sets this; at file scope
  // nothing does. A null scope leaves it false.
  state.stands_outside_of_name = scope && !is_within(scope, innermost_namespace_scope());
  if (scope && scope->kind == sck_enum && !state.locator.error_name)
    refuse(state.locator, ec_qualified_name_not_allowed);
  open_scope_of_name(state.locator);
}

// friend void A::f();    The scope of A isn't open yet.
void check_access_to_friend(const a_locator& locator) {
  const a_qualified_name& name = *locator.qualified;
  if (settings.no_access_check_on_friend_declarator_ids || !name.class_type || !name.scope ||
      locator.error_name)
    return;
  const a_symbol* member = find_class_member(name.scope, locator.header, a_sought::any).symbol;
  if (!member || member->kind != sk_routine) return;
  // Access is judged through the class that the declarator names, and only for this one check.
  const a_scoped_value naming(naming_class, class_naming(member, locator));
  check_access(member, locator.position);
}

void take_qualifier(a_decl_parse_state& state) {
  if (is_qualified(state.locator) && !state.locator.error_name) {
    if (state.context == a_decl_context::member && !state.specifiers.is_friend)
      take_qualifier_in_class(state);
    else
      drop_qualifier_of_own_scope(state.locator, state.specifiers.is_friend);
  }
  // The pointer is tested anew here and below, because dropping the qualifier of a plain name
  // leaves it null.
  if (state.locator.qualified && state.specifiers.is_friend) check_access_to_friend(state.locator);
  if (state.locator.qualified) open_scope(state);
}

// ---- functions without a name of their own ----

void set_type_of_conversion_function(a_decl_parse_state& state) {
  // In the class the context tells that it is a member; outside, as in A::operator int(), only the
  // qualifier does.
  const bool is_member = state.context == a_decl_context::member || is_qualified(state.locator);
  if (state.specifiers.has_type_specifier)
    pos_diagnostic(ec_return_type_on_conversion_function, state.specifiers.position);
  if (!is_member || (state.storage_class == sc_static && !state.specifiers.is_friend))
    pos_diagnostic(ec_bad_conversion_function_decl, state.locator.position);
  // The name holds the type, so operator int() returns int. It must be read before the locator is
  // replaced below.
  state.type = state.locator.qualified->type;
  if (!is_member) state.locator = make_error_locator();
}

// ~A();    declares nothing but the destructor of the class that it stands in.
void check_destructor_name(a_decl_parse_state& state) {
  if (is_qualified(state.locator) || state.locator.error_name) return;
  // Inside class A, ~B() is refused because the types differ; outside a class, an unqualified ~A()
  // has nothing to belong to.
  if (decl_scope().kind != sck_class_struct_union)
    refuse(state.locator, ec_destructor_name_must_be_qualified);
  else if (state.locator.qualified->type != decl_scope().type)
    refuse(state.locator, ec_bad_destructor_decl);
}

void set_type_of_special_member(a_decl_parse_state& state) {
  const bool is_constructor = state.locator.qualified->special_kind == sfk_constructor;
  if (!is_constructor) check_destructor_name(state);
  if (state.specifiers.has_type_specifier)
    pos_diagnostic(is_constructor ? ec_return_type_on_constructor : ec_return_type_on_destructor,
                   state.specifiers.position);
  state.type = void_type();
}

}  // namespace

void drop_qualifier(a_locator& locator) {
  auto* name = alloc_record<a_qualified_name>(*locator.qualified);
  name->scope = nullptr;
  name->class_type = nullptr;
  // For A::f nothing is left and the pointer becomes null; A::f<int> keeps its arguments and A::~A
  // its special kind. Callers must pass a locator whose qualified isn't null.
  locator.qualified = name->special_kind != sfk_none || name->template_arguments ? name : nullptr;
}

void take_declared_name(a_decl_parse_state& state) {
  state.locator = locator_for_curr_id;
  state.locator.symbol = nullptr;
  state.func_info.convention = convention_before_curr_token;
  if (state.locator.qualified) take_qualifier(state);
  if (is_conversion_function(state.locator)) set_type_of_conversion_function(state);
  if (is_constructor_or_destructor(state.locator)) set_type_of_special_member(state);
  if (state.locator.qualified && state.storage_class == sc_typedef && !state.locator.error_name &&
      state.locator.qualified->special_kind == sfk_operator)
    refuse(state.locator, ec_operator_name_not_allowed);
}

void check_pointer_operator_before_name(a_decl_parse_state& state) {
  if (!is_constructor_or_destructor(state.locator) || state.specifiers.is_friend || state.locator.error_name)
    return;
  refuse(state.locator, state.locator.qualified->special_kind == sfk_constructor ? ec_bad_constructor_decl
                                                                                 : ec_bad_destructor_decl);
}

}  // namespace fe
