// The qualifiers among the specifiers of a declaration.
#pragma once

#include "frontend/lex/scanner.h"
#include "frontend/types/predicates.h"

namespace fe {

// Adds what the current token says.
void scan_type_qualifier(a_type_qualifier_set& qualifiers);
// The position is that of the first of them.
a_type* apply_qualifiers(a_type* type, a_type_qualifier_set qualifiers, a_source_position position);

}  // namespace fe
