// The relational, equality and logical operators. On scalars they give 0 or 1, on vectors 0 or -1 in each
// lane.
#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/vector_operations.h"
#include "frontend/il/make_types.h"
#include "frontend/types/compare.h"
#include "frontend/types/folding.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

bool is_relational(an_expr_operator_kind op) { return op != eok_eq && op != eok_ne; }

// Constants don't count, so in `u < 0` only the left side is an unsigned value, and the constant
// is looked for on the other.
bool is_unsigned_value(const an_operand& operand) {
  return operand.is_expression() && is_integral_type(operand.type) && !is_signed_integral_type(operand.type);
}

// Not the opposite of is_unsigned_value: for a constant or a floating-point value both are false.
bool is_signed_value(const an_operand& operand) {
  return operand.is_expression() && is_signed_integral_type(operand.type);
}

// An unsigned value was compared with this constant, which has been converted.
void warn_about_pointless_comparison(const a_binary_operation& operation, bool constant_is_right) {
  const an_operand& constant = constant_is_right ? operation.right : operation.left;
  if (!expr_stack->evaluated || !constant.is_constant() || constant.constant.kind != ck_integer) return;
  // A negative value is left only where the common type is signed: an `unsigned char` beside -1 is
  // compared as `int`, while beside a 32-bit `unsigned int` the -1 has become 4294967295 by now.
  const a_wide_integer value = value_of_integer_constant(constant.constant);
  const an_expr_operator_kind op = operation.op;
  // Only tests with a fixed answer count: `u < 0` is false and `u >= 0` true whatever `u` is, and
  // `0 > u` and `0 <= u` say the same from the other side. `u > 0` can go either way.
  const bool asks_for_sign = constant_is_right ? op == eok_lt || op == eok_ge : op == eok_gt || op == eok_le;
  if (value < 0) pos_diagnostic(ec_unsigned_compare_with_negative, operation.position);
  if (value == 0 && asks_for_sign) pos_diagnostic(ec_unsigned_compare_with_zero, operation.position);
}

void convert_arithmetic_comparands(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  // The left operand has passed check_scalar_operand in do_comparison_operator, so only the right
  // one is still unchecked.
  if (!check_arithmetic_or_enum_operand(right)) return;
  for (an_operand* operand : {&left, &right})
    if (is_relational(op) && is_nonreal_floating_type(operand->type))
      return error_in_operand(ec_complex_type_not_allowed, *operand);
  // These have to be read before do_arithmetic_conversions, which brings both operands to the
  // common type and so hides what they were.
  const bool unsigned_left = is_unsigned_value(left);
  const bool unsigned_right = is_unsigned_value(right);
  const bool has_signed_value = is_signed_value(left) || is_signed_value(right);
  const a_type* type = do_arithmetic_conversions(operation);
  // With an `int` i of -1 and an `unsigned` u, `i < u` compares 4294967295 with u. A signed and an
  // unsigned `char` meet in `int` and give no warning, nor does `u < 1`, as a constant is no
  // signed value.
  if (is_relational(op) && has_signed_value && is_integral_type(type) && !is_signed_integral_type(type))
    pos_diagnostic(ec_signed_unsigned_comparison, position);
  if (unsigned_left != unsigned_right) warn_about_pointless_comparison(operation, unsigned_left);
}

// Standard C orders the parts of one object, or the addresses of objects that it doesn't know yet.
void check_order_of_pointers(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (!settings.strict_ansi_mode || is_cplusplus() || !is_relational(op) || operation.has_error()) return;
  const auto target_of = [](const an_operand& operand) {
    // A null pointer constant beside the pointer has no target. It can't make the pair mixed, but
    // a function pointer on the other side still counts.
    return is_pointer_type(operand.type) ? type_pointed_to(operand.type) : nullptr;
  };
  const a_type *first = target_of(left), *second = target_of(right);
  const bool has_function = (first && is_function_type(first)) || (second && is_function_type(second));
  const bool is_mixed = first && second && is_object_type(first) != is_object_type(second);
  if (has_function || is_mixed)
    pos_diagnostic(strict_severity(), ec_incompatible_operands, position, left.type, right.type);
}

// They are compared with their own kind alone.
void check_scoped_enum_operands(const a_binary_operation& operation) {
  an_operand& scoped = is_scoped_enum_type(operation.left.type) ? operation.left : operation.right;
  if (!f_identical_types(operation.left.type, operation.right.type, TCF_IGNORE_QUALIFIERS))
    error_in_operand(ec_scoped_enum_operation_type_mismatch, scoped);
}

an_operand do_vector_test(const a_binary_operation& operation) {
  a_type* type = determine_common_vector_type(operation);
  a_type* result_type = determine_vector_rel_result_type(type);
  if (is_error_type(result_type)) return operation.fail(ec_incompatible_operands);
  return do_binary_operation(operation, result_type);
}

}  // namespace

// The conditional operator uses this too. One of the two must have the type of `nullptr`, and the
// result takes that type. The other may be a null pointer constant: `nullptr == 0` is accepted,
// `nullptr == n` with an `int` variable n fails.
a_type* check_compatibility_of_nullptr_operands(const a_binary_operation& operation) {
  const auto is_null = [](const an_operand& operand) {
    return is_nullptr_type(operand.type) ||
           (operand.is_constant() && is_null_pointer_constant(operand.constant));
  };
  const auto& [op, position, left, right] = operation;
  if (!is_null(left) || !is_null(right)) return operation.fail(ec_incompatible_operands).type;
  return rvalue_type(is_nullptr_type(left.type) ? left.type : right.type);
}

an_operand do_comparison_operator(const a_binary_operation& operation) {
  if (operation.has_error()) return operation.fail();
  if (!is_vector_type(operation.left.type) && !check_scalar_operand(operation.left)) return operation.fail();
  if (operation.has_vector()) return do_vector_test(operation);
  if (is_ptr_to_member_type(operation.left.type) || is_ptr_to_member_type(operation.right.type))
    return compare_member_pointers(operation);
  if (operation.has_pointer()) {
    a_type* type = check_compatibility_of_pointer_operands(operation);
    // Has to come before the types are changed, as it looks at what each pointer pointed to at
    // first.
    check_order_of_pointers(operation);
    change_binary_operand_types(type, operation);
  } else if (is_cplusplus() &&
             (is_nullptr_type(operation.left.type) || is_nullptr_type(operation.right.type))) {
    // A pointer beside `nullptr` was dealt with above, so neither operand is a pointer here.
    a_type* type = check_compatibility_of_nullptr_operands(operation);
    change_binary_operand_types(type, operation);
  } else if (is_scoped_enum_type(operation.left.type) || is_scoped_enum_type(operation.right.type)) {
    // Nothing is converted, since a valid pair has one type already.
    check_scoped_enum_operands(operation);
  } else {
    convert_arithmetic_comparands(operation);
  }
  return do_binary_operation(operation, boolean_result_type());
}

// `&&` is decided by a left operand known to be false, `||` by one known to be true. An unknown
// truth value is empty and equals neither, so it decides nothing.
bool short_circuits(an_expr_operator_kind op, const an_operand& left) {
  return (op == eok_land || op == eok_lor) && known_truth_value(left) == (op == eok_lor);
}

an_operand do_logical_operator(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (!check_boolean_controlling_expr(left) || !check_boolean_controlling_expr(right))
    return operation.fail();
  if (operation.has_vector()) return do_vector_test(operation);
  // Outside a constant expression the skipped operand stays: it may hold a label.
  if (short_circuits(op, left) && (right.is_constant() || expr_stack->needs_constant()))
    return make_integer_constant_operand(op == eok_lor, boolean_result_type());
  // A left operand that is known but doesn't decide leaves the result to the right one: `1 && 0`
  // gives 0 and `0 || 3` gives 1.
  const std::optional<bool> right_truth = known_truth_value(right);
  if (known_truth_value(left) && right_truth)
    return make_integer_constant_operand(*right_truth, boolean_result_type());
  return build_binary_result_operand(operation, boolean_result_type());
}

}  // namespace fe
