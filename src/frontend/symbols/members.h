// The fields of all structs and unions, found by their type and name once the type's scope has ended.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

void add_to_member_table(a_symbol* field);
a_symbol* find_in_member_table(const a_type* class_type, const a_symbol_header* name);

}  // namespace fe
