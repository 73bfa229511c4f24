// What all casts have in common.
#pragma once

#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand.h"

namespace fe {

// The type of the result, without qualifiers; the error type if nothing can be cast to it.
a_type* check_cast_target_type(a_type* type, a_source_position position);

// Whether a number is wanted, and the cast makes one.
bool makes_number_of_constant(const a_type* type);
// Scans what is cast. A float may be a part of the number that becomes of it, if the operand `takes_floats`.
template <class Scan>
auto in_cast_context(const a_type* type, bool takes_floats, Scan scan) {
  return takes_floats && makes_number_of_constant(type) ? in_expr_context(ek_init_constant, scan) : scan();
}

// Casts an rvalue as C does.
void apply_value_cast(a_type* type, an_operand& operand, a_source_position position);

// `(T)a` and `T(a)` may do what any of the others does.
enum a_cast_kind { ck_any_cast, ck_static_cast, ck_const_cast, ck_reinterpret_cast, ck_dynamic_cast };

// Casts an operand that hasn't been read yet. A cast to a reference gives an lvalue.
void apply_cplusplus_cast(a_type* type, an_operand& operand, a_cast_kind kind, a_source_position position);

}  // namespace fe
