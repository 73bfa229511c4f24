// What operators demand of their operands. A check that fails reports, makes the operand an error and
// returns false; an operand in error fails silently.
#pragma once

#include "frontend/expr/operand.h"

namespace fe {

// The messages that C and C++ word differently.
an_error_code expr_not_scalar_code();
an_error_code expr_not_integral_or_any_enum_code();

bool check_scalar_operand(an_operand& operand);
bool check_arithmetic_or_enum_operand(an_operand& operand);
bool check_integral_or_enum_operand(an_operand& operand);
// An integer, or a vector of integers.
bool check_vector_integral_or_enum_operand(an_operand& operand);
// C++ leaves operations on enumerations to the program's functions.
void check_enum_target(an_operand& operand);
bool check_pointer_operand(an_operand& operand, an_error_code message);
// A pointer that arithmetic can move. GNU C takes void and functions for one byte long, with a warning.
bool check_object_pointer_operand(an_operand& operand, an_error_code message,
                                  a_source_position operator_position);
// A scalar or a vector, whose value is about to be compared with zero.
bool check_boolean_controlling_expr(an_operand& operand);

// GNU C before 4.0 ignores casts to another size in front of an object that is written or pointed to.
void ignore_casts_of_object(an_operand& operand);
// For an lvalue that is read or written.
bool check_lvalue_access(an_operand& operand);
// Also records the modification.
bool check_modifiable_lvalue_operand(an_operand& operand, bool also_read);

// These only warn.
void warn_expression_has_no_effect(const an_operand& operand);
void warn_if_result_should_be_used(const an_operand& operand);
void warn_about_returned_local_address(const an_operand& operand);

}  // namespace fe
