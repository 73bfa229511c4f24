// Members of a class in expressions, in C++.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// The member of the object, an lvalue or a value of the class.
an_operand select_member(const an_operand& object, a_symbol* member);

// The same of `*this`, for a name without an object. A nonstatic member where there is no such object is an
// error.
an_operand make_implicit_member_operand(a_symbol* member);

// Gives a member function the object on which it is called.
void set_object(an_operand& function, const an_operand& object);

}  // namespace fe
