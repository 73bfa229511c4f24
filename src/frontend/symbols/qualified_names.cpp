// Makes one token of a name with qualifiers.
#include "frontend/symbols/qualified_names.h"

#include "frontend/host/memory.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// What the current token names as a qualifier; false if it can't be one.
bool set_qualifier(a_qualified_name& name) {
  a_locator locator = locator_for_curr_id;
  if (name.is_qualified()) locator.qualified = &name;
  const a_symbol* symbol = normal_id_lookup(locator);
  if (symbol && symbol->kind == sk_namespace) {
    name.scope = symbol->name_space->assoc_scope;
    name.class_type = nullptr;
    return true;
  }
  if (!symbol || (symbol->kind != sk_type && !symbol->is_tag())) return false;
  a_type* type = f_skip_typerefs(symbol->type);
  if (!is_class_struct_union_type(type)) return false;
  name.scope = type->assoc_scope;
  name.class_type = type;
  return true;
}

bool next_is_member_name() {
  const a_token_kind next = next_token();
  return next == tok_identifier || next == tok_operator || next == tok_compl || next == tok_template;
}

}  // namespace

bool scan_cplusplus_name(unsigned options) {
  if (curr_token == tok_identifier && (locator_for_curr_id.qualified || next_token() != tok_colon_colon))
    return true;
  if (curr_token != tok_identifier && (curr_token != tok_colon_colon || !next_is_member_name())) return false;

  const a_source_position start = pos_curr_token;
  auto* name = alloc_record<a_qualified_name>();
  bool is_valid = !(options & qn_no_qualifier);
  if (!is_valid) pos_diagnostic(ec_qualified_name_not_allowed, start);
  if (loop_token(tok_colon_colon)) name->scope = scope_stack[file_scope_depth].il_scope;
  while (curr_token == tok_identifier && next_token() == tok_colon_colon) {
    if (is_valid && !set_qualifier(*name)) {
      pos_diagnostic(ec_id_must_be_class_or_namespace_name, pos_curr_token);
      is_valid = false;
    }
    get_token();
    get_token();
  }
  if (!required_token_no_advance(tok_identifier, ec_exp_identifier)) return false;
  pos_curr_token = error_position = locator_for_curr_id.position = start;
  locator_for_curr_id.qualified = name;
  locator_for_curr_id.error_name = !is_valid;
  return true;
}

void open_scope_of_name(const a_locator& declared) {
  a_scope* scope = declared.error_name ? nullptr : declared.qualified->scope;
  if (scope && scope->kind != sck_file) reopen_scope(scope);
}

}  // namespace fe
