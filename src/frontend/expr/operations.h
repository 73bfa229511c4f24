// Builds the result of an operator whose operands have been checked and converted: a constant if it can be
// folded, else a node, or an error where a constant is needed.
#pragma once

#include <optional>

#include "frontend/expr/operand.h"

namespace fe {

// A binary operator with its operands. An operator's scanner checks and converts them in place.
struct a_binary_operation {
  an_expr_operator_kind op;
  a_source_position position;  // of the operator
  an_operand& left;
  an_operand& right;

  bool has_error() const { return left.is_error() || right.is_error(); }
  bool has_vector() const;
  bool has_pointer() const;

  // Gives up on both operands, and returns the error operand.
  an_operand fail() const;
  // Reports at the operator, with both types as inserts, unless an operand is in error already.
  an_operand fail(an_error_code message) const;
};

// In C++ an assignment, `++a`, `c ? a : b` and `a, b` yield an object, of which `type` is the type. Its value
// is read only if somebody asks for it.
void make_result_an_lvalue(an_operand& result, a_type* type);

an_operand do_unary_operation(an_expr_operator_kind op, const an_operand& operand, a_type* type,
                              a_source_position position);
an_operand do_binary_operation(const a_binary_operation& operation, a_type* type);
// Never folds.
an_operand build_binary_result_operand(const a_binary_operation& operation, a_type* type,
                                       bool is_lvalue = false);

void change_binary_operand_types(a_type* type, const a_binary_operation& operation);
// Applies the usual arithmetic conversions, and returns their type.
a_type* do_arithmetic_conversions(const a_binary_operation& operation);

// The type to which two pointers, or a pointer and a null pointer constant, can both be converted. If there
// is none, that is reported and the answer is the error type.
a_type* check_compatibility_of_pointer_operands(const a_binary_operation& operation);

// The type of a comparison of scalars.
a_type* boolean_result_type();

// In the argument of a template, an operator takes only numbers. Reports another operand at the position;
// then false.
bool check_operand_of_template_argument(const an_operand& operand, a_source_position position);

// The truth of a scalar operand, if it is known.
std::optional<bool> known_truth_value(const an_operand& operand);

}  // namespace fe
