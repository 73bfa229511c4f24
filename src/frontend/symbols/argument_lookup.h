// The functions that the arguments of a call bring in: those of the namespaces where their types are
// declared, and the types that a template's instance was made with.
#pragma once

#include <vector>

#include "frontend/symbols/symbol.h"

namespace fe {

// Overload sets and single functions; `found`, which an ordinary lookup has found, isn't among them. `start`
// is where the arguments begin, which end before the current token.
std::vector<a_symbol*> argument_dependent_lookup(a_symbol_header* name,
                                                 const std::vector<const a_type*>& argument_types,
                                                 const a_symbol* found, a_source_position start);

}  // namespace fe
