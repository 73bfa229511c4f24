// Classes within a class that a template has made. Like that, they get their members when somebody needs
// them, as they may derive from the class around them, and need not suit each argument.
#pragma once

#include "frontend/templates/template.h"

namespace fe {

// For a definition that begins at the current token: passes over it and keeps it, if the class can wait. That
// of a template has no effect on a class that the program has specialised.
bool postpone_member_class(a_type* type);

// Scans what has been kept for the class. False if there is nothing.
bool define_member_class(a_type* type);

// `template <> struct A<int>::B {...};`   False if it comes too late: the class has been used, or specialised
// before.
bool specialize_member_class(a_type* type);
bool is_specialized_member_class(const a_type* type);

// Those within the class, and within them.
void define_classes_within(const a_type* type);

}  // namespace fe
