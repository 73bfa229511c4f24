// What the instances of a template see of the names around it: those that stand before the template. Only
// what is called with arguments that depend on its parameters may be declared later.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// Of a symbol that belongs to the file scope or a namespace: the overloads that stand before the template
// whose instance is scanned, or null.
a_symbol* as_template_sees(a_symbol* symbol);

// Whether a name between the position and the current token may mean something else in another instance. That
// of the template which is called itself, as in `called<T>(x)`, doesn't count.
bool may_depend_on_parameters(a_source_position start, const a_symbol_header* called);

}  // namespace fe
