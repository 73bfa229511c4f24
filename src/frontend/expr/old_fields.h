// Older C knows a field by its name alone: `p->field` means that of whatever struct has one.
#pragma once

#include <optional>

#include "frontend/expr/operand.h"

namespace fe {

// For the name at the current token. Nothing, if the object has such a field itself or the language is
// another.
std::optional<an_operand> select_field_of_any_struct(an_operand& object, bool through_pointer);

}  // namespace fe
