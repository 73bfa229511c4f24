// Makes IL entries. All of them live until the run ends.
#pragma once

#include <new>
#include <type_traits>

#include "frontend/host/memory.h"
#include "frontend/il/il_def.h"

namespace fe {

// A record that needs no more than its default values, or a copy: `new_il<a_field>()`, `new_il(*field)`.
template <class Record>
Record* new_il(const Record& value = {}) {
  static_assert(std::is_trivially_destructible_v<Record>);
  return new (alloc_in_region(sizeof(Record))) Record(value);
}

// These also make the supplements that belong to the kind.
a_type* alloc_type(a_type_kind kind);
a_constant* alloc_constant(a_constant_kind kind);
an_expr_node* alloc_expr_node(an_expr_node_kind kind);
a_statement* alloc_statement(a_statement_kind kind);
a_dynamic_init* alloc_dynamic_init(a_dynamic_init_kind kind);
a_variable* alloc_variable(a_storage_class storage_class);
a_label* alloc_label();
a_scope* alloc_scope(a_scope_kind kind, a_scope_number number, a_routine* routine = nullptr);

// Resets the whole record.
void clear_constant(a_constant& constant, a_constant_kind kind);

// Reset what belongs to the old kind, and keep the rest.
void set_statement_kind(a_statement* statement, a_statement_kind kind);

// Null for the kinds that no declaration introduces.
a_source_correspondence* source_corresp_for_il_entry(void* entry, an_il_entry_kind kind);

// Detaches a copy from the declaration of its original.
inline void break_source_corresp(a_source_correspondence& corresp) { corresp = {}; }

// What `#pragma STDC` has said.
inline thread_local a_stdc_pragma_value curr_fp_contract_state = spv_default;
inline thread_local a_stdc_pragma_value curr_fenv_access_state = spv_default;
inline thread_local a_stdc_pragma_value curr_cx_limited_range_state = spv_default;

}  // namespace fe
