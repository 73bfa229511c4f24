// Finds the earlier declarations of a name with linkage, and merges the new one with them.
#include "frontend/decl/linkage.h"

#include <cstring>

#include "frontend/symbols/lookup.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {

a_redecl_info find_linked_symbol(const a_locator& locator) {
  if (locator.error_name) return {};
  a_locator sought = locator;
  a_symbol* in_scope =
      decl_scope_level == file_scope_depth ? file_scope_id_lookup(sought) : curr_scope_id_lookup(sought);
  if (in_scope && in_scope->kind == sk_undefined) in_scope = nullptr;
  return {in_scope, find_external_symbol(locator)};
}

bool reconcile_with_earlier_declaration(a_decl_parse_state& state, const a_redecl_info& info,
                                        const a_type* earlier_type) {
  if (!info.linked_symbol && !info.external_symbol) return false;
  if (earlier_type && f_types_are_compatible(earlier_type, state.type, TCF_ERROR_MATCHES_ALL)) return true;
  if (info.linked_symbol) {
    pos_diagnostic(ec_not_compatible_with_previous_decl, state.locator.position, info.linked_symbol);
  } else {
    pos_diagnostic(ec_decl_incompatible_with_previous_use, state.locator.position, info.external_symbol);
  }
  state.locator.error_name = true;
  return false;
}

an_extern_symbol_descr* create_external_symbol_for_linked_entity(const a_decl_parse_state& state,
                                                                 a_symbol_kind kind) {
  if (state.locator.error_name) return nullptr;
  an_extern_symbol_descr* descr = enter_extern_symbol(kind, state.locator)->extern_descr;
  descr->type = state.type;
  return descr;
}

a_storage_class merged_storage_class(a_storage_class earlier, a_storage_class declared, bool inherits,
                                     a_source_position position) {
  if (earlier == sc_static && inherits) return sc_static;
  if ((earlier == sc_static) != (declared == sc_static)) pos_diagnostic(ec_linkage_conflict, position);
  if (earlier == sc_unspecified || declared == sc_unspecified) return sc_unspecified;
  return earlier == sc_static || declared == sc_static ? sc_static : sc_extern;
}

void record_name_linkage(a_source_correspondence& entity, a_storage_class storage_class) {
  entity.name_linkage = storage_class == sc_static ? nlk_internal : nlk_external;
  entity.is_local_to_function = false;
}

void record_asm_name(const a_decl_parse_state& state, const char*& asm_name, bool was_defined) {
  if (!state.asm_name || (asm_name && std::strcmp(asm_name, state.asm_name) == 0)) return;
  if (was_defined) return pos_diagnostic(ec_asm_name_after_definition, state.asm_name_position);
  if (asm_name) return pos_diagnostic(ec_asm_name_conflict, state.asm_name_position);
  asm_name = state.asm_name;
  record_asm_name_for_lookup(state.symbol, asm_name);
}

}  // namespace fe
