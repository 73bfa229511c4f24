// The operands and clobbers of an extended asm statement.
#pragma once

#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

// The primary name of the register with that name or alias, a leading % aside; null when there is none.
const char* name_to_register(std::string_view name);

// With the colon behind the template current: scans outputs, inputs and clobbers into the entry and checks
// them. The closing parenthesis is left to the caller.
void scan_asm_operands_and_clobbers(an_asm_entry& entry);

}  // namespace fe
