// Assignments that a program calls by their name: `Base::operator=(other)`.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

struct a_locator;

// The members that the name stands for in its class, or else in the object's, where that class has only what
// the compiler makes. Those are declared here, even one that does nothing but copy bits. Null for all other
// names.
a_symbol* generated_assignments_named(const a_locator& name, const a_type* object_class = nullptr);

}  // namespace fe
