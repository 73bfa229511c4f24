// The prefix operators, and postfix ++ and --.
#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/error_trap.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/vector_operations.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/overload/operator_functions.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// A prefix operator with its operand as it was scanned.
struct a_prefix_operation {
  a_token_kind token;
  a_source_position position;
  an_operand operand;
};

an_operand scan_prefix_operator(an_operand (*apply)(a_prefix_operation&)) {
  const a_token_kind token = curr_token;
  const a_source_position position = pos_curr_token;
  get_token();
  if (token == tok_ampersand && is_cplusplus())
    if (std::optional<an_operand> member = scan_member_address(position)) return *member;
  const bool is_step = token == tok_plus_plus || token == tok_minus_minus;
  const a_token_kind outer_step = std::exchange(expr_stack->step, is_step ? token : tok_error);
  a_prefix_operation operation{token, position, scan_expr_full(prec_postfix)};
  const bool is_done = is_step && std::exchange(expr_stack->step, outer_step) == tok_error;
  if (!is_step) expr_stack->step = outer_step;
  if (is_done) return operation.operand;
  const a_source_position end = operation.operand.end_position;
  if (is_cplusplus() && may_have_operator_function(operation.operand)) {
    if (std::optional<an_operand> call = call_prefix_operator_function(token, operation.operand, position))
      return *call;
  }
  an_operand result = apply(operation);
  set_operand_positions(result, position, end);
  return result;
}

// C++ leaves enumerations to the program's functions, and a bool can only become true.
bool check_incr_decr_in_cplusplus(bool is_increment, an_operand& operand, a_source_position position) {
  check_enum_target(operand);
  if (!is_bool_type(operand.type)) return !operand.is_error();
  if (is_increment)
    pos_diagnostic(ec_incr_of_bool_deprecated, position);
  else
    error_in_operand(ec_bool_type_not_allowed, operand);
  return !operand.is_error();
}

bool check_incr_decr_operand(an_operand& operand, a_source_position position) {
  if (is_vector_type(operand.type)) return check_vector_integral_or_enum_operand(operand);
  if (is_pointer_type(operand.type))
    return check_object_pointer_operand(operand, ec_expr_not_pointer_to_object, position);
  if (is_ptr_to_member_type(operand.type)) return check_arithmetic_or_enum_operand(operand);
  if (is_nonreal_floating_type(operand.type) && !is_gnu())
    error_in_operand(ec_complex_type_not_allowed, operand);
  return is_array_type(operand.type) || check_scalar_operand(operand);  // an array is refused as a target
}

an_operand do_incr_decr(an_expr_operator_kind op, an_operand& operand, a_source_position position) {
  do_operand_transformations(operand, keep_all);
  const bool is_increment = op == eok_pre_incr || op == eok_post_incr;
  if (!check_not_in_constant_expression(position) || !check_incr_decr_operand(operand, position) ||
      (is_cplusplus() && !check_incr_decr_in_cplusplus(is_increment, operand, position)) ||
      !check_modifiable_lvalue_operand(operand, true)) {
    conv_to_error_operand(operand);
    return operand;
  }
  an_operand result = do_unary_operation(op, operand, rvalue_type(operand.type), position);
  if (is_cplusplus() && may_return_lvalue(op)) make_result_an_lvalue(result, operand.type);
  return result;
}

an_operand do_prefix_incr_decr(a_prefix_operation& operation) {
  const an_expr_operator_kind op = operation.token == tok_plus_plus ? eok_pre_incr : eok_pre_decr;
  return do_incr_decr(op, operation.operand, operation.position);
}

an_operand do_address_of(a_prefix_operation& operation) {
  an_operand& operand = operation.operand;
  if (!check_address_is_allowed(operation.position)) return make_error_operand();
  if (operand.has_implicit_object && operand.symbol && is_nonstatic_member_function(operand.symbol)) {
    // The standard form is `&A::f`.
    if (!is_cfront() && is_microsoft_since(1400))
      pos_diagnostic(ec_nonstd_member_function_address, operation.position);
    return make_member_function_pointer(operand.symbol, operation.position);
  }
  if (settings.C_dialect == C_dialect_pcc && is_array_type(operand.type)) {
    pos_diagnostic(ec_pcc_address_of_array, operation.position);
    do_operand_transformations(operand);
  } else if (operand.is_expiring) {
    error_in_operand(ec_expr_not_an_lvalue_or_function_designator, operand);
  } else {
    if (!operand.is_lvalue()) ignore_casts_of_object(operand);
    take_address_of_lvalue(operand, operation.position);
  }
  return operand;
}

an_operand do_indirection(a_prefix_operation& operation) {
  if (!check_object_is_allowed(operation.position)) return make_error_operand();
  an_operand& pointer = operation.operand;
  dereference(pointer, operation.position);
  if (is_cplusplus() && is_void_type(pointer.type)) error_in_operand(ec_expr_not_object_pointer, pointer);
  return pointer;
}

an_operand do_logical_not(an_operand& operand, a_source_position position) {
  if (!check_boolean_controlling_expr(operand)) return operand;
  a_type* type =
      is_vector_type(operand.type) ? determine_vector_rel_result_type(operand.type) : boolean_result_type();
  if (is_error_type(type)) error_in_operand(expr_not_scalar_code(), operand);
  return do_unary_operation(eok_not, operand, type, position);
}

// On a complex value ~ is the conjugate.
an_expr_operator_kind check_complement_operand(an_operand& operand) {
  if (is_complex_type(operand.type)) return eok_xconj;
  if (!is_vector_type(operand.type))
    check_integral_or_enum_operand(operand);
  else if (!is_integral_type(skip_vector_type(operand.type)))
    error_in_operand(ec_vector_operation_requires_integer_vector, operand);
  return eok_complement;
}

an_operand do_arith_prefix_operator(a_prefix_operation& operation) {
  an_operand& operand = operation.operand;
  do_operand_transformations(operand);
  if (!check_operand_of_template_argument(operand, operation.position)) return make_error_operand();
  if (operation.token == tok_not) return do_logical_not(operand, operation.position);
  an_expr_operator_kind op = operation.token == tok_plus ? eok_unary_plus : eok_negate;
  if (operation.token == tok_compl)
    op = check_complement_operand(operand);
  else if (!is_vector_type(operand.type) &&
           !(is_cplusplus() && op == eok_unary_plus && is_pointer_type(operand.type)))
    check_arithmetic_or_enum_operand(operand);
  promote_operand(operand);
  return do_unary_operation(op, operand, operand.type, operation.position);
}

an_operand part_of_real_value(a_prefix_operation& operation) {
  an_operand& operand = operation.operand;
  pos_diagnostic(ec_real_and_imag_applied_to_real_value, operation.position);
  if (operation.token == tok_gnu_real) return operand;
  a_constant zero;
  make_zero_of_proper_type(rvalue_type(operand.type), zero);
  return make_constant_operand(zero);
}

an_operand do_real_imag_operator(a_prefix_operation& operation) {
  an_operand& operand = operation.operand;
  if (!is_arithmetic_type(operand.type)) {
    error_in_operand(ec_real_and_imag_require_complex_argument, operand);
    return operand;
  }
  if (!is_complex_type(operand.type)) return part_of_real_value(operation);
  const an_expr_operator_kind op = operation.token == tok_gnu_real ? eok_real_part : eok_imag_part;
  a_type* type = float_type(f_skip_typerefs(operand.type)->float_kind);
  if (!operand.is_lvalue()) return do_unary_operation(op, operand, type, operation.position);
  type = f_make_qualified_type(type, f_get_type_qualifiers(operand.type));
  replace_operand(operand, make_expression_operand(make_lvalue_operator_node(op, type, operand.expr)));
  return operand;
}

}  // namespace

void dereference(an_operand& pointer, a_source_position position) {
  do_operand_transformations(pointer);
  if (!check_pointer_operand(pointer, ec_bad_indirection_operand)) return;
  an_expr_node* node =
      make_lvalue_operator_node(eok_indirect, type_pointed_to(pointer.type), make_node_from_operand(pointer));
  node->operator_position = position;
  replace_operand(pointer, make_expression_operand(node));
}

an_operand scan_prefix_incr_decr() { return scan_prefix_operator(do_prefix_incr_decr); }
an_operand scan_ampersand_operator() { return scan_prefix_operator(do_address_of); }
an_operand scan_indirection_operator() { return scan_prefix_operator(do_indirection); }
an_operand scan_arith_prefix_operator() { return scan_prefix_operator(do_arith_prefix_operator); }
an_operand scan_real_imag_operator() { return scan_prefix_operator(do_real_imag_operator); }

// Before there were functions for the postfix operators, those of the prefix ones served both.
static std::optional<an_operand> call_prefix_function_behind_operand(an_operand& operand) {
  if (!settings.anachronisms_allowed && !settings.microsoft_mode) return std::nullopt;
  const a_source_position position = pos_curr_token;
  const a_token_kind op = curr_token;
  {
    const an_error_trap trap;
    an_operand object = operand, zero = make_integer_constant_operand(0, integer_type(ik_int));
    call_binary_operator_function(op, object, zero, position);
    if (!trap.has_caught()) return std::nullopt;
  }
  std::optional<an_operand> call = call_prefix_operator_function(op, operand, position);
  if (!call) return std::nullopt;
  pos_diagnostic(ec_single_arg_postfix_incr_decr_anachronism, position, token_names[op]);
  get_token();
  return call;
}

an_operand scan_postfix_incr_decr(an_operand& operand) {
  const a_source_position end = end_pos_curr_token;
  if (is_cplusplus() && may_have_operator_function(operand)) {
    an_operand zero = make_integer_constant_operand(0, integer_type(ik_int));
    if (std::optional<an_operand> call = call_prefix_function_behind_operand(operand)) return *call;
    if (std::optional<an_operand> call =
            call_binary_operator_function(curr_token, operand, zero, pos_curr_token)) {
      get_token();
      return *call;
    }
  }
  an_operand result =
      do_incr_decr(curr_token == tok_plus_plus ? eok_post_incr : eok_post_decr, operand, pos_curr_token);
  get_token();
  set_operand_positions(result, operand.position, end);
  return result;
}

}  // namespace fe
