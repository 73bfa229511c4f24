// The members of all classes, namespaces and enumerations, found by scope and name. In C these are the fields
// of structs and unions.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// The first symbol of a scope, name and name space stays the one that is found.
void add_to_member_table(a_symbol* member);
// The successor has the same scope and name.
void replace_in_member_table(const a_symbol* member, a_symbol* successor);
a_symbol* find_in_member_table(const a_scope* scope, const a_symbol_header* name, bool is_tag = false);

}  // namespace fe
