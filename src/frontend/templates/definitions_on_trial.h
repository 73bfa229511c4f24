// Definitions of members outside a class template that is tried for its errors alone.
//
// Meanwhile all types that depend on a parameter are errors, so that `void A<T>::f(T*)` would do for
// `void f(T)`. The template's own words tell them apart.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// A declaration that looks like an earlier one, as `void f(T*)` behind `void f(T)`, and so isn't found.
void note_overload_on_trial(const a_symbol* earlier, a_symbol* hidden);
bool has_overloads_on_trial(const a_symbol* member);

// Whether a member is being defined outside a class on trial.
bool defines_member_on_trial();

// Which of the members that look like this one is meant by the definition that is being scanned. Null if the
// class declares none with such a type, whatever the parameters stand for. Elsewhere it is the member itself.
a_symbol* member_with_defined_type(a_symbol* member);

}  // namespace fe
