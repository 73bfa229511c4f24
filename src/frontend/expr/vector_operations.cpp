// Operators on vectors go lane by lane. A scalar beside a vector is converted to the element type and spread
// over all lanes; two vectors must have one type.
#include "frontend/expr/vector_operations.h"

#include "frontend/expr/calls.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/types/compare.h"
#include "frontend/types/integers.h"
#include "frontend/types/layout.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

bool same_shape(const a_type* a, const a_type* b) {
  return vector_num_element(a) == vector_num_element(b) && size_of_type(a) == size_of_type(b);
}

bool same_elements(const a_type* a, const a_type* b) {
  return f_identical_types(skip_vector_type(a), skip_vector_type(b));
}

bool has_integer_lanes(const a_type* type) { return is_integral_type(skip_vector_type(type)); }

bool is_shift(an_expr_operator_kind op) {
  return op == eok_shiftl || op == eok_shiftr || op == eok_shiftl_assign || op == eok_shiftr_assign;
}

bool needs_integer_lanes(an_expr_operator_kind op) {
  return is_shift(op) || op == eok_and || op == eok_or || op == eok_xor || op == eok_and_assign ||
         op == eok_or_assign || op == eok_xor_assign || op == eok_remainder_assign;
}

// Unlike a cast, this takes true for 1.
void widen_scalar(a_type* vector_type, an_operand& scalar) {
  cast_operand(skip_vector_type(vector_type), scalar);
  cast_operand(vector_type, scalar);
}

// False when the operand that is no vector can't become one.
bool widen_scalar_operand(const a_binary_operation& operation) {
  const bool left_is_vector = is_vector_type(operation.left.type);
  an_operand& other = left_is_vector ? operation.right : operation.left;
  if (is_vector_type(other.type)) return true;
  if (!is_arithmetic_type(other.type)) return false;
  widen_scalar(rvalue_type(left_is_vector ? operation.left.type : operation.right.type), other);
  return !other.is_error();
}

// Only the low bits of a count matter, so its signedness doesn't.
void convert_shift_counts(a_type* type, an_operand& counts) {
  if (!counts.is_constant()) return cast_operand(type, counts);
  replace_operand(counts, make_vector_constant_operand(type, [&](unsigned index) {
                    a_constant count;
                    set_integer_constant(count, vector_constant_lane(counts.constant, index).integer_value,
                                         skip_vector_type(type));
                    return count;
                  }));
}

// The type of the values of a select, which must be as many and as wide as the lanes of its condition.
a_type* check_opencl_select_operands(an_operand& condition, const a_binary_operation& values) {
  if (values.has_vector()) {
    if (!widen_scalar_operand(values) || !f_identical_types(values.left.type, values.right.type))
      error_in_operand(ec_opencl_builtin_bad_type, values.right, values.left.type, values.right.type);
  } else if (is_arithmetic_type(values.left.type) && is_arithmetic_type(values.right.type)) {
    // Two scalars of one type that fill the lanes aren't promoted, or narrow lanes could have no values.
    const a_type* scalar = values.left.type;
    const bool fill_lanes = f_identical_types(scalar, values.right.type) && !is_bool_type(scalar) &&
                            size_of_type(scalar) == size_of_type(skip_vector_type(condition.type));
    if (!fill_lanes) do_arithmetic_conversions(values);
    if (a_type* type = get_vector_type(f_skip_typerefs(values.left.type), vector_num_element(condition.type)))
      change_binary_operand_types(type, values);
  }
  if (values.has_error()) return error_type();
  a_type* type = values.left.type;
  if (is_vector_type(type) && has_integer_lanes(condition.type) && same_shape(type, condition.type))
    return type;
  error_in_operand(ec_opencl_builtin_select_badcond, condition);
  return error_type();
}

an_operand fold_select(a_type* type, const a_constant& condition, const a_binary_operation& values) {
  const unsigned top_bit = size_of_type(skip_vector_type(type)) * targ_char_bit - 1;
  return make_vector_constant_operand(type, [&](unsigned index) {
    const bool chosen = vector_constant_lane(condition, index).integer_value >> top_bit & 1;
    return vector_constant_lane((chosen ? values.left : values.right).constant, index);
  });
}

}  // namespace

unsigned vector_num_element(const a_type* vector_type) {
  return f_skip_typerefs(vector_type)->number_of_elements;
}

a_type* determine_vector_rel_result_type(const a_type* vector_type) {
  if (is_error_type(vector_type)) return error_type();
  const a_targ_size_t lane_size = size_of_type(skip_vector_type(vector_type));
  const an_integer_kind kind =
      lane_size == 1 ? ik_char : int_kind_for_bit_size(lane_size * targ_char_bit, true);
  return kind == ik_none ? error_type()
                         : get_vector_type(integer_type(kind), vector_num_element(vector_type));
}

a_type* determine_vector_operation_type(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (operation.has_error()) return error_type();
  if (is_compound_assignment_operator(op) && !is_vector_type(left.type)) {
    pos_diagnostic(ec_incompatible_assignment_operands, right.position, right.type, left.type);
    return operation.fail().type;
  }
  if (!widen_scalar_operand(operation)) return operation.fail(ec_mixed_vector_scalar_operation).type;
  if (!same_shape(left.type, right.type)) return operation.fail(ec_vectors_must_have_same_size).type;
  a_type* type = rvalue_type(left.type);
  if (!same_elements(type, right.type)) {
    if (!is_shift(op) || !has_integer_lanes(type) || !has_integer_lanes(right.type))
      return operation.fail(ec_vector_element_type_mismatch).type;
    convert_shift_counts(type, right);
  }
  if (needs_integer_lanes(op) && !has_integer_lanes(type))
    return operation.fail(ec_vector_operation_requires_integer_vector).type;
  return type;
}

a_type* determine_common_vector_type(const a_binary_operation& operation) {
  const auto& [op, position, left, right] = operation;
  if (widen_scalar_operand(operation) && same_shape(left.type, right.type) &&
      same_elements(left.type, right.type))
    return left.type;
  return operation.fail(ec_incompatible_operands).type;
}

an_operand build_select_result_operand(an_operand& condition, const a_binary_operation& values) {
  a_type* type = check_opencl_select_operands(condition, values);
  if (is_error_type(type)) return values.fail();
  if (condition.is_constant() && values.left.is_constant() && values.right.is_constant())
    return fold_select(type, condition.constant, values);
  const auto call_select = [&](const an_operand& mask) {
    return call_builtin_function("select", {values.right, values.left, mask}, condition.position);
  };
  // The call takes the condition last, but the operator computes it first.
  const bool order_matters = condition.is_expression() &&
                             (condition.expr->kind == enk_temp_init || node_has_side_effects(condition.expr));
  if (!order_matters) return call_select(condition);
  an_operand call = call_select(make_reusable_operand_copy(condition));
  return build_binary_result_operand({eok_comma, values.position, condition, call}, call.type);
}

}  // namespace fe
