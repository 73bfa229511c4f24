// What the specifiers of structs, unions and enumerations have in common.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// Scans the keyword, its attributes and the name, and finds or declares the type. If the head of a
// definition is current afterwards, the type is one to be defined there. Null after an error.
a_type* scan_tag_head(a_decl_specifiers& specifiers, bool starts_declaration);

// Takes the "}" of a definition, and returns the attributes behind it.
an_attribute* scan_end_of_tag_definition();

}  // namespace fe
