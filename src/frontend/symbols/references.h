// Declarations and uses of symbols: the marks that they leave, their warnings, and the cross-reference file.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// What happens to a symbol at one place; a set of these bits.
enum a_reference_kind : unsigned {
  rk_declaration = 1u << 0,
  rk_definition = 1u << 1,
  rk_reference = 1u << 2,
  rk_read = 1u << 3,
  rk_modified = 1u << 4,
  rk_address_taken = 1u << 5,
  rk_error = 1u << 6,               // in an expression that is in error: it counts as read and as modified
  rk_keep_position = 1u << 9,       // a further definition that leaves the first one's position
  rk_read_and_modified = 1u << 13,  // may have been either, so it draws no warning
  rk_instance = 1u << 15,           // a class that a template makes
};

inline thread_local uint64_t decl_seq_counter = 1;

// `kind` has rk_declaration, and rk_definition for a definition.
void record_symbol_declaration(unsigned kind, a_symbol* symbol, a_source_position position);
// `kind` has rk_reference. `is_use` says that the program needs the entity, which sizeof doesn't.
void record_symbol_reference(unsigned kind, a_symbol* symbol, a_source_position position, bool is_use = true);
void reference_to_invalid_name(const a_locator& locator);

// The first call marks the variable as set; a later one marks a parameter as changed.
void mark_variable_value_set(a_symbol* symbol);

void check_use_of_deprecated_entity(const a_source_correspondence& entity, a_source_position position);
// The entity's `deprecated` attribute that has a text, or null.
an_attribute* deprecation_arg_attr_for(const a_source_correspondence& entity);

}  // namespace fe
