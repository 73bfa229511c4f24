// Enters entities into the lists of their scopes. The order of a list is the order of the output.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// Sets `parent_scope` and `enclosing_routine`. The adding functions do that for an entity without a parent.
void set_parent_scope(a_source_correspondence& entity, a_scope* scope);

void add_to_scopes_list(a_scope* scope, a_scope* parent);
void add_to_types_list(a_type* type, a_scope* scope);
void add_to_parameters_list(a_variable* parameter, a_scope* scope);
void add_to_labels_list(a_label* label, a_scope* scope);
void add_to_asm_entries_list(an_asm_entry* entry, a_scope* scope);
void add_to_namespaces_list(a_namespace* name_space, a_scope* scope);

// To `variables` or `nonstatic_variables`, by the storage class.
void add_to_variables_list(a_variable* variable, a_scope* scope);
void remove_from_variables_list(a_variable* variable, a_scope* scope);

// All routines are on the list of the file scope.
void add_to_routines_list(a_routine* routine);
void remove_from_routines_list(a_routine* routine);
void move_to_end_of_routines_list(a_routine* routine);

// A variable without a name, entered into the scope.
a_variable* make_variable(a_type* type, a_storage_class storage_class, a_scope* scope);

inline bool has_static_storage(const a_variable* variable) {
  return variable->storage_class != sc_auto && variable->storage_class != sc_register;
}

// Skips unnamed bit fields.
a_field* next_initializable_field(a_field* field);

an_attribute* f_find_attribute(an_attribute_kind kind, an_attribute* list);

}  // namespace fe
