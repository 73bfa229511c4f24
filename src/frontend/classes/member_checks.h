// What data members must keep to: the widths of bit fields, and what may stand in a union.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// From the ":" on. A width that is refused leaves an ordinary field, or one of a width that is possible.
void apply_bit_field_size(a_field* field, bool is_named);

// Whether nobody has to construct, copy or destroy the member. Says so if not; an anonymous struct has a
// message of its own, which isn't always an error.
bool is_valid_union_field(const a_type* type, bool is_of_anonymous_struct, a_source_position position);

// For the class that is being defined, behind its "}", if it is an anonymous union or struct: its types and
// enumerators go to the scope around it. Of a union, not everything can.
void share_anonymous_symbols();

}  // namespace fe
