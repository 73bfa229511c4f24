// The attributes of GNU C that the source gave its entities, as text with a blank before each.
#pragma once

#include <string>

#include "frontend/il/il_def.h"

namespace fe {

std::string form_routine_attributes(const a_routine* routine);
std::string form_type_attributes(const a_type* type);
std::string form_field_attributes(const a_field* field);
std::string form_variable_attributes(const a_variable* variable);
std::string form_label_attributes(const a_label* label);

// The name that the linker knows, if it isn't that in the text.
std::string form_asm_name(std::string_view name);

}  // namespace fe
