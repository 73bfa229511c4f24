// Declares typedef names.
#include "frontend/decl/parse_state.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

void check_repeated_member_typedef(const a_decl_parse_state& state, const a_symbol* earlier) {
  const bool names_class = f_skip_typerefs(state.type) == decl_scope().il_scope->assoc_type;
  const bool changes_access = !settings.strict_ansi_mode && earlier->access != decl_scope().access;
  if (changes_access && !names_class)
    return pos_diagnostic(ec_cannot_change_access, state.locator.position, earlier);
  pos_diagnostic(settings.strict_ansi_mode ? es_error : es_warning,
                 names_class ? ec_class_and_member_name_conflict : ec_duplicate_typedef_in_class,
                 state.locator.position);
}

// The typedef of this scope that the declaration only repeats, or null.
a_symbol* repeated_typedef(const a_decl_parse_state& state) {
  // The state is const here, so the lookup works on a copy of its locator.
  a_locator locator = state.locator;
  a_symbol* earlier = curr_scope_id_lookup(locator);
  if (earlier) earlier = skip_projection(earlier);
  if (!earlier || earlier->kind != sk_type) return nullptr;
  // With an error type on either side, the name counts as repeated, which avoids a second error
  // for the same cause.
  if (is_error_type(earlier->type) || is_error_type(state.type)) return earlier;
  const bool is_same = f_identical_types(earlier->type, state.type);
  // Only for C with Microsoft's bugs: an integral type may also be repeated by one that is merely
  // interchangeable with it. It then gets ec_similar_typedef instead of ec_duplicate_typedef.
  const bool is_similar = settings.microsoft_bugs && !is_cplusplus() && is_integral_type(state.type) &&
                          interchangeable_types(earlier->type, state.type);
  // A type that differs is not reported here. Null sends decl_typedef on to enter_typedef with the
  // same name.
  if (!is_same && !is_similar) return nullptr;
  if (is_cplusplus() && decl_scope().kind == sck_class_struct_union)
    check_repeated_member_typedef(state, earlier);
  else if (!is_cplusplus())
    pos_diagnostic(settings.strict_ansi_mode ? strict_severity() : es_warning,
                   is_same ? ec_duplicate_typedef : ec_similar_typedef, locator.position);
  record_symbol_declaration(rk_declaration, earlier, locator.position);
  return earlier;
}

a_symbol* enter_typedef(a_locator& locator, a_type* named_type) {
  a_type* type = alloc_type(tk_typeref);
  type->typeref_type = named_type;
  a_symbol* symbol = enter_typedef_symbol(type, locator, decl_scope_level);
  // Has to precede the next line, which finds the scope for the type through its source_corresp.
  set_source_corresp(type->source_corresp, symbol);
  add_to_types_list(type, il_scope_for_declaration(type->source_corresp));
  record_symbol_declaration(rk_declaration | rk_definition, symbol, locator.position);
  return symbol;
}

// In C++, a class or enumeration without a tag is known by its first typedef name.
void name_unnamed_tag(a_type* type, const char* name) {
  // The test for a missing name lets the first typedef win: after `typedef struct { } A, B;` the
  // class is called A, and B finds the name taken.
  if (is_cplusplus() && type->originally_unnamed && !type->source_corresp.name)
    type->source_corresp.name = name;
}

void check_size_t_declaration(const a_decl_parse_state& state) {
  const a_scope* scope = is_cplusplus() ? decl_scope().il_scope : nullptr;
  // An unnamed namespace may have no name, and a string_view must not be made from null, hence the
  // test before the comparison.
  const bool is_in_std = scope && scope->kind == sck_namespace &&
                         scope->assoc_namespace->source_corresp.name &&
                         std::string_view(scope->assoc_namespace->source_corresp.name) == "std";
  if ((decl_scope_level != file_scope_depth && !is_in_std) || !state.is_named() ||
      state.locator.header->text() != "size_t")
    return;
  a_type* expected = integer_type(targ_size_t_int_kind);
  if (!is_error_type(state.type) && !f_identical_types(state.type, expected)) {
    pos_diagnostic(ec_unexpected_type_for_size_t, state.locator.position, expected);
  }
}

}  // namespace

// A repetition skips the check of size_t, the attributes and the warning about deprecated types;
// what follows the block applies to both cases.
void decl_typedef(a_decl_parse_state& state) {
  if (state.asm_name) pos_diagnostic(ec_asm_name_in_typedef, state.asm_name_position);
  state.symbol = repeated_typedef(state);
  if (!state.symbol) {
    check_size_t_declaration(state);
    state.symbol = enter_typedef(state.locator, state.type);
    a_type* type = state.symbol->type;
    // The name comes from the new typedef's own type, so enter_typedef must have run.
    name_unnamed_tag(state.type, type->source_corresp.name);
    attach_decl_attributes(state, type, iek_type);
    if (!type->source_corresp.is_deprecated)
      warn_about_use_of_deprecated_type(state.type, state.locator.position);
  }
  process_curr_construct_pragmas(state.symbol);
  record_entity_in_decl_stmt_if_needed(state.symbol);
  if (loop_token(tok_assign)) {
    pos_diagnostic(ec_cannot_initialize, state.locator.position, state.symbol);
    // A typedef can't be initialized, but the expression is still parsed, with no variable to
    // receive it, so that parsing goes on behind it.
    initializer(nullptr);
  }
}

}  // namespace fe
