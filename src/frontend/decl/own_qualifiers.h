// `namespace n { int n::x; }`: a declaration names the scope in which it stands.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// Reports such a qualifier, and takes it off. A name that nobody has declared keeps it, and is an error.
void drop_qualifier_of_own_scope(a_locator& declared, bool is_friend);

}  // namespace fe
