// Microsoft's dllimport and dllexport, which say that other libraries define an entity or may use it. Here
// each program is one library, so they have no effect; but their declarations must agree.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// For the declaration of a routine or variable, before it is recorded and gets its attributes.
void check_dll_attributes(const a_decl_parse_state& state, const a_source_correspondence& entity,
                          bool is_definition);

// For the end of a class definition.
void check_dll_interface_of_class(const a_type* class_type);

}  // namespace fe
