// Members whose reads and writes are calls.
#pragma once

#include <optional>

#include "frontend/expr/operand.h"

namespace fe {

// Behind the "." or "->": if a property's name follows, its access, with the assignment if one follows too.
std::optional<an_operand> scan_property(an_operand& object, bool through_pointer);

}  // namespace fe
