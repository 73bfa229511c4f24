// Implicit conversions to a given type: of initializers, assigned values, arguments and returned values.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// Makes the operand an rvalue of the type, which may be a reference, or reports `mismatch` with both types
// and makes it an error.
void prep_initializer_operand(an_operand& operand, a_type* type, an_error_code mismatch);
void prep_argument_operand(an_operand& operand, const a_param_type& parameter,
                           const a_routine* callee = nullptr);

// Reports that the conversion doesn't exist: if classes take part with a message of its own, else `mismatch`.
void report_missing_conversion(an_operand& operand, const a_type* type, an_error_code mismatch,
                               a_source_position position);

// The first member of the union that can take the operand as it is, or null. A `loose` search also accepts
// a member of an interchangeable type.
a_field* transparent_union_conversion_possible(const an_operand& operand, a_type* union_type,
                                               bool loose = false);
void prep_transparent_union_conversion_operand(a_type* union_type, a_field* member, an_operand& operand);

}  // namespace fe
