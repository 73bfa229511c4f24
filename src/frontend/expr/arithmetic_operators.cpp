// The multiplicative, additive, shift and bitwise operators.
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/vector_operations.h"
#include "frontend/il/make_types.h"
#include "frontend/types/compare.h"
#include "frontend/types/imaginary.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

bool check_arithmetic_or_vector_operand(an_operand& operand) {
  return is_vector_type(operand.type) || check_arithmetic_or_enum_operand(operand);
}

// Checks both operands, gives them their common type and returns that.
a_type* convert_operands(const a_binary_operation& operation, bool (*check)(an_operand&)) {
  const bool is_left_valid = check(operation.left);
  if (!check(operation.right) || !is_left_valid) return error_type();
  return operation.has_vector() ? determine_vector_operation_type(operation)
                                : do_arithmetic_conversions(operation);
}

// The pointer is the first operand of the node, wherever it was written.
an_operand do_pointer_arithmetic(const a_binary_operation& operation) {
  const bool pointer_is_second = !is_pointer_type(operation.left.type);
  an_operand& pointer = pointer_is_second ? operation.right : operation.left;
  an_operand& offset = pointer_is_second ? operation.left : operation.right;
  if (!check_integral_or_enum_operand(offset) ||
      !check_object_pointer_operand(pointer, ec_expr_not_pointer_to_object, operation.position))
    return operation.fail();
  const an_expr_operator_kind op = operation.op == eok_add ? eok_padd : eok_psubtract;
  an_operand result = do_binary_operation({op, operation.position, pointer, offset}, pointer.type);
  if (result.is_expression()) result.expr->operation.pointer_operand_is_second = pointer_is_second;
  result.ref_entry = pointer.ref_entry;
  return result;
}

an_operand do_pointer_difference(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  const bool is_standard = f_types_are_compatible(type_pointed_to(left.type), type_pointed_to(right.type),
                                                  TCF_ERROR_MATCHES_ALL | TCF_IGNORE_QUALIFIERS);
  a_type* common_type = check_compatibility_of_pointer_operands(operation);
  if (is_error_type(common_type)) return operation.fail();
  if (!is_standard) pos_diagnostic(ec_nonstandard_ptr_minus_ptr, position, left.type, right.type);
  change_binary_operand_types(common_type, operation);
  if (!check_object_pointer_operand(left, ec_expr_not_pointer_to_object, position)) return operation.fail();
  return do_binary_operation({eok_pdiff, position, left, right}, integer_type(targ_ptrdiff_t_int_kind));
}

}  // namespace

// Two constants draw their message from the folding.
void warn_about_zero_divisor(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (!expr_stack->evaluated || !left.is_expression() || !right.is_constant()) return;
  if (!is_arithmetic_type(right.type) || !is_zero_constant(right.constant)) return;
  if (op == eok_divide || op == eok_divide_assign) pos_diagnostic(ec_divide_by_zero, right.position);
  if (op == eok_remainder || op == eok_remainder_assign) pos_diagnostic(ec_mod_by_zero, right.position);
}

void warn_about_shift_count(const a_binary_operation& operation, const a_type* shifted_type) {
  const an_operand& count = operation.right;
  if (!expr_stack->evaluated || !operation.left.is_expression()) return;
  if (!count.is_constant() || count.constant.kind != ck_integer) return;
  const an_error_code message = check_shift_count(count.constant, shifted_type);
  if (message != ec_no_error) pos_diagnostic(message, count.position);
}

// Null unless the operands are numbers and at least one of them is imaginary.
static std::optional<an_operand> do_imaginary_operation(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  const auto imaginary = determine_imaginary_operation(op, left.type, right.type);
  if (!imaginary) return std::nullopt;
  warn_about_zero_divisor(operation);
  for (an_operand* operand : {&left, &right}) cast_operand(imaginary->operand_type(operand->type), *operand);
  return do_binary_operation({imaginary->op, position, left, right}, imaginary->type);
}

an_operand do_mult_operator(const a_binary_operation& operation) {
  if (const std::optional<an_operand> result = do_imaginary_operation(operation)) return *result;
  a_type* type =
      convert_operands(operation, operation.op == eok_remainder ? check_vector_integral_or_enum_operand
                                                                : check_arithmetic_or_vector_operand);
  warn_about_zero_divisor(operation);
  return do_binary_operation(operation, type);
}

an_operand do_add_operator(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (const std::optional<an_operand> result = do_imaginary_operation(operation)) return *result;
  if (!is_vector_type(left.type) && !check_scalar_operand(left)) return operation.fail();
  if (is_pointer_type(left.type)) {
    const bool is_difference = op == eok_subtract && is_pointer_type(right.type);
    return is_difference ? do_pointer_difference(operation) : do_pointer_arithmetic(operation);
  }
  if (op == eok_add && is_integral_type(left.type) && is_pointer_type(right.type))
    return do_pointer_arithmetic(operation);
  return do_binary_operation(operation, convert_operands(operation, check_arithmetic_or_vector_operand));
}

// Scalars are promoted each by itself. What the folding has to say concerns the count, so it points there.
an_operand do_shift_operator(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (is_vector_type(left.type)) {
    a_type* type = convert_operands(operation, check_vector_integral_or_enum_operand);
    return do_binary_operation({op, right.position, left, right}, type);
  }
  if (!check_integral_or_enum_operand(left) || !check_integral_or_enum_operand(right))
    return operation.fail();
  if (settings.C_dialect == C_dialect_pcc) {
    cast_operand(determine_arithmetic_conversions(left, right), left);
    cast_operand(integer_type(ik_int), right);
  }
  promote_operand(left);
  promote_operand(right);
  warn_about_shift_count(operation, left.type);
  return do_binary_operation({op, right.position, left, right}, left.type);
}

an_operand do_bit_operator(const a_binary_operation& operation) {
  a_type* type = operation.has_vector() ? determine_vector_operation_type(operation)
                                        : convert_operands(operation, check_integral_or_enum_operand);
  return do_binary_operation(operation, type);
}

}  // namespace fe
