// Scans what initializes one object: an expression, a string, or a list in braces.
#pragma once

#include "frontend/il/il_def.h"

namespace fe {

// The result is dik_constant (the error constant after an error), or for an object that isn't static also
// dik_expression or dik_nonconstant_aggregate. An array without a bound is replaced by the type with one.
a_dynamic_init* get_initializer(a_type*& type, bool is_static);

}  // namespace fe
