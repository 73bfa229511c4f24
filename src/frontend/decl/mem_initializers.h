// What constructors, destructors and generated assignments do for each base and member.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// From the ":" of a constructor's list to the "{" of the body, in the function's scope. Null for any other
// function than a constructor or destructor.
a_constructor_init* member_initializations(const a_routine* routine);

// For the body of a generated assignment, which so far only returns the object.
void add_member_assignments(a_statement* body);

}  // namespace fe
