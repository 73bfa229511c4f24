// The last look at a scope's symbols.
#pragma once

#include "frontend/symbols/scope_stack.h"

namespace fe {

// Reports what was declared in vain and what is still missing, and completes tentative definitions.
void check_symbols_at_scope_end(const a_scope_stack_entry& scope);

// At the end of the source, of C++ classes.
void check_members_of_classes();

}  // namespace fe
