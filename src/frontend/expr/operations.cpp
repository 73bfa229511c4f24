// Folds or builds unary and binary operations, and finds the common types of their operands.
#include "frontend/expr/operations.h"

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Both do_unary_operation and build_binary_result_operand end here once there is no folded value
// to return. `operands` is one node, or the head of a chain with the left operand first. Where a
// constant is needed, an rvalue operation is reported at the operator and no node is made.
an_operand make_operation_operand(an_expr_operator_kind op, a_type* type, an_expr_node* operands,
                                  a_source_position position, bool is_lvalue) {
  // An lvalue may still become an address constant.
  if (expr_stack->needs_constant() && !is_lvalue) {
    pos_diagnostic(ec_expr_not_constant, position);
    return make_error_operand();
  }
  an_expr_node* node =
      is_lvalue ? make_lvalue_operator_node(op, type, operands) : make_operator_node(op, type, operands);
  node->operator_position = position;
  return make_expression_operand(node);
}

bool is_null_pointer(const an_operand& operand) {
  return operand.is_constant() && is_null_pointer_constant(operand.constant);
}

// A null pointer constant takes the other's type, and any other pointer meets a `void*` in that.
bool may_take_type_of(const an_operand& source, const an_operand& target) {
  // Traced for `p == q` with an `int*` and a `void*`: `int*` may take `void*`, but `void*` may not
  // take `int*`, so the common type is `void*`.
  if (!is_pointer_type(target.type)) return false;
  // A source that isn't a pointer passes here. Whether it converts is left to
  // impl_conversion_possible in the caller.
  if (!is_pointer_type(source.type) || is_null_pointer(source)) return true;
  // A null pointer constant such as `(void*)0` has a pointer type itself. Without this line an
  // `int*` would take `void*` from it, instead of the constant taking `int*`.
  if (is_null_pointer(target)) return false;
  return !is_void_type(type_pointed_to(source.type)) || is_void_type(type_pointed_to(target.type));
}

// The result points to the target's pointee with the qualifiers of both: `const int*` as source
// and `int*` as target give `const int*`. The caller can therefore ignore qualifiers when it tests
// the conversion. A null pointer constant adds none.
a_type* composite_pointer_type(const an_operand& source, const an_operand& target) {
  if (!is_pointer_type(source.type) || is_null_pointer(source)) return target.type;
  a_type* pointee = type_pointed_to(target.type);
  a_type* qualified = type_plus_qualifiers_from_second_type(pointee, type_pointed_to(source.type));
  return qualified == pointee ? target.type : make_pointer_type(qualified);
}

}  // namespace

bool a_binary_operation::has_vector() const {
  return is_vector_type(left.type) || is_vector_type(right.type);
}

bool a_binary_operation::has_pointer() const {
  return is_pointer_type(left.type) || is_pointer_type(right.type);
}

// The function is const, yet it changes the caller's operands, because `left` and `right` are
// references.
an_operand a_binary_operation::fail() const {
  conv_to_error_operand(left);
  conv_to_error_operand(right);
  return make_error_operand();
}

an_operand a_binary_operation::fail(an_error_code message) const {
  if (!has_error()) pos_diagnostic(message, position, left.type, right.type);
  return fail();
}

// The type is set on the node and on the operand so that the two agree. A result that isn't an
// error must hold an expression node, since the code writes through `expr`.
void make_result_an_lvalue(an_operand& result, a_type* type) {
  if (result.is_error()) return;
  result.expr->type = result.type = type;
  result.expr->is_lvalue = result.expr->operation.returns_lvalue_instead_of_usual_rvalue = true;
  result.state = os_lvalue;
}

an_operand do_unary_operation(an_expr_operator_kind op, const an_operand& operand, a_type* type,
                              a_source_position position) {
  if (operand.is_error()) return make_error_operand();
  a_constant folded;
  // If unary_operation refuses to fold, the constant operand becomes an ordinary node, or an error
  // where a constant is needed.
  if (operand.is_constant() && unary_operation(op, operand.constant, type, folded, fold_context_at(position)))
    return make_constant_operand(folded);
  return make_operation_operand(op, type, make_node_from_operand(operand), position, false);
}

an_operand do_binary_operation(const a_binary_operation& operation, a_type* type) {
  const auto& [op, position, left, right] = operation;
  a_constant folded;
  // An error type is kept from folding, so that build_binary_result_operand turns both operands
  // into errors, even if they are constants.
  if (left.is_constant() && right.is_constant() && !is_error_type(type) &&
      binary_operation(op, left.constant, right.constant, type, folded, fold_context_at(position)))
    return make_constant_operand(folded);
  return build_binary_result_operand(operation, type);
}

an_operand build_binary_result_operand(const a_binary_operation& operation, a_type* type, bool is_lvalue) {
  // This gives no message, so whoever supplies an error operand or an error type must have
  // reported it.
  if (operation.has_error() || is_error_type(type)) return operation.fail();
  an_expr_node* operands =
      chain({make_node_from_operand(operation.left), make_node_from_operand(operation.right)});
  return make_operation_operand(operation.op, type, operands, operation.position, is_lvalue);
}

void change_binary_operand_types(a_type* type, const a_binary_operation& operation) {
  cast_operand(type, operation.left);
  cast_operand(type, operation.right);
}

a_type* do_arithmetic_conversions(const a_binary_operation& operation) {
  // The type has to be found before either cast, as it depends on both original types: for `1 +
  // 2.0` it is double, and then both operands are cast to it.
  a_type* type = determine_arithmetic_conversions(operation.left, operation.right);
  change_binary_operand_types(type, operation);
  return type;
}

// What standard C allows in either direction goes before what only GNU C does.
a_type* check_compatibility_of_pointer_operands(const a_binary_operation& operation) {
  // Up to four attempts are made: right to left, then left to right, first strictly and then
  // loosely. The first success decides, so the left type is preferred when both directions work.
  // The operands themselves aren't converted here; that is left to the caller.
  const an_operand& left = operation.left;
  const an_operand& right = operation.right;
  if (operation.has_error()) return error_type();
  for (const a_conversion_flags strictness : {CONV_STRICT, CONV_NONE}) {
    for (const auto& [source, target] : {std::pair{&right, &left}, std::pair{&left, &right}}) {
      a_std_conv_descr conversion;
      if (!may_take_type_of(*source, *target) ||
          !impl_conversion_possible(conversion_source(*source), target->type, ec_incompatible_operands,
                                    conversion, strictness | CONV_IGNORE_QUALIFIERS))
        continue;
      // The conversion is possible but questionable, so this is a warning and the common type is
      // still returned.
      if (conversion.message != ec_no_error)
        pos_diagnostic(es_warning, conversion.message, operation.position, left.type, right.type);
      return composite_pointer_type(*source, *target);
    }
  }
  return operation.fail(ec_incompatible_operands).type;
}

a_type* boolean_result_type() {
  // This test precedes the one for the language, so in C++ too such an expression gets the integer
  // type and not bool.
  if (expr_stack->kind == ek_pp) return integer_type(targ_intmax_kind);
  return is_cplusplus() ? bool_type() : integer_type(ik_int);
}

bool check_operand_of_template_argument(const an_operand& operand, a_source_position position) {
  const a_type* type = operand.type;
  const bool is_number = is_integral_type(type) || is_nullptr_type(type) ||
                         (is_floating_type(type) && (settings.gpp_mode || settings.microsoft_mode));
  // An operand in error passes, which spares the user a second message; the caller still has to
  // deal with the error.
  if (expr_stack->kind != ek_template_argument || operand.is_error() || is_number) return true;
  pos_diagnostic(ec_non_integral_operation_in_templ_arg, position);
  return false;
}

std::optional<bool> known_truth_value(const an_operand& operand) {
  // An empty answer means unknown, not false, so a caller must test for a value before it reads
  // one.
  if (!operand.is_constant() || !is_scalar_type(operand.type)) return std::nullopt;
  return constant_truth_value(operand.constant);
}

}  // namespace fe
