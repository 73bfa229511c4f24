// Computes with constants as the target would.
//
// The functions return false where the work is left to run time. After an error they return true, with the
// error constant. The result may be one of the operands.
#pragma once

#include <optional>

#include "frontend/diag/diagnostics.h"
#include "frontend/il/il_def.h"

namespace fe {

struct a_fold_context {
  a_source_position position;
  bool constant_required = false;  // otherwise an error is a warning, and the operation stays
  bool may_diagnose = false;       // otherwise what calls for a message isn't folded
};

// The operands have been converted. Vectors (ck_aggregate) are folded lane by lane.
bool unary_operation(an_expr_operator_kind op, const a_constant& operand, a_type* result_type,
                     a_constant& result, const a_fold_context& context);
bool binary_operation(an_expr_operator_kind op, const a_constant& left, const a_constant& right,
                      a_type* result_type, a_constant& result, const a_fold_context& context);

// Converts in place, also a scalar to a vector; the constant is unchanged if false is returned.
bool type_change_constant(a_constant& constant, a_type* type, bool is_implicit,
                          const a_fold_context& context);

// Gives the constant another type and keeps its value.
void implicit_cast(a_constant& constant, a_type* type);

// The message about a count that is negative or too large for the type (or its lanes), else ec_no_error.
an_error_code check_shift_count(const a_constant& count, const a_type* shifted_type);

// Empty where only the linker knows.
std::optional<bool> constant_truth_value(const a_constant& constant);
bool is_false_constant(const a_constant& constant);
bool is_null_pointer_constant(const a_constant& constant);
bool variable_has_non_null_address(const a_variable* variable);
bool routine_has_non_null_address(const a_routine* routine);

// The ck_string that a pointer is the start of, or null.
a_constant* constant_is_pointer_to_string_literal(const a_constant& constant);
a_constant* expr_is_pointer_to_string_literal(const an_expr_node* expr);

// The address of an lvalue, and the value of a pointer, if they are constants.
bool constant_lvalue_address(const an_expr_node* lvalue, a_constant& result, bool mark_address_taken);
bool constant_rvalue_pointer(const an_expr_node* pointer, a_constant& result, bool mark_address_taken);

// The lane of a constant vector; those that the aggregate leaves out are zero.
a_constant vector_constant_lane(const a_constant& vector, a_targ_size_t index);

}  // namespace fe
