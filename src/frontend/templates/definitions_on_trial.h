// Definitions of members outside a class template that is tried for its errors alone.
//
// Meanwhile all types that depend on a parameter are errors, so that `void A<T>::f(T*)` would do for
// `void f(T)`. The template's own words tell them apart.
#pragma once

#include "frontend/symbols/symbol.h"

namespace fe {

// A declaration that looks like an earlier one, as `void f(T*)` behind `void f(T)`, and so isn't entered.
void note_overload_on_trial(const a_symbol* earlier, const a_symbol* hidden);
bool has_overloads_on_trial(const a_symbol* member);

// Whether the definition that is being scanned has a type with which the class doesn't declare the member,
// whatever the parameters stand for.
bool defines_undeclared_type(const a_symbol& member);

}  // namespace fe
