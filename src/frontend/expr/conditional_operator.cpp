// condition ? expression : conditional-expression, and GNU C's form without the middle operand.
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operand_checks.h"
#include "frontend/expr/operators.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/expr/vector_operations.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/overload/constructors.h"
#include "frontend/overload/operator_functions.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/types/compare.h"
#include "frontend/types/conversions.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// C++ leaves two values of one type alone, so `c ? a : b` with two `char` is a `char`; in C the
// usual conversions make it an `int`.
a_type* common_arithmetic_type(const a_binary_operation& values) {
  if (is_cplusplus() && f_identical_types(values.left.type, values.right.type, TCF_IGNORE_QUALIFIERS))
    return rvalue_type(values.left.type);
  a_type* type = determine_arithmetic_conversions(values.left, values.right);
  // Two values of one enumeration stay in it.
  const bool keeps_type = cast_identical_types(values.left.type, values.right.type) &&
                          !is_bool_type(values.left.type) && is_integral_type(type) &&
                          f_skip_typerefs(values.left.type)->int_kind == type->int_kind;
  // An enumeration stands as long as the conversions arrive at its own integer kind: one stored as
  // `int` stays, one stored as `short` gives the promoted type.
  return keeps_type ? values.left.type : type;
}

// Of two values of one class. It is const if either is.
a_type* common_class_type(const a_binary_operation& values) {
  a_type* type = rvalue_type(values.left.type);
  return is_cplusplus() ? type_plus_qualifiers_from_second_type(type, values.right.type) : type;
}

// Microsoft's compilers make a bool of the pointer beside one.
bool is_bool_beside_pointer(const an_operand& value, const an_operand& other) {
  if (!settings.microsoft_bugs || !is_bool_type(value.type)) return false;
  if (value.is_constant() && is_false_constant(value.constant)) return false;
  if (is_pointer_type(other.type))
    pos_diagnostic(ec_ptr_conv_to_bool, other.position);
  else if (is_ptr_to_member_type(other.type))
    pos_diagnostic(ec_ptr_to_member_conv_to_bool, other.position);
  else if (is_nullptr_type(other.type))
    pos_diagnostic(ec_nullptr_conv_to_bool, other.position);
  else
    return false;
  return true;
}

// The type of the result under a scalar condition.
a_type* determine_result_type(const a_binary_operation& values) {
  a_type* left = values.left.type;
  a_type* right = values.right.type;
  const bool may_drop_value = is_gnu() || settings.microsoft_mode;
  // Two void operands are fine in any dialect. If only one is void, the dialect must allow the
  // other value to be dropped; if it doesn't, the pair falls through to the tests below.
  if (is_void_type(left) ? may_drop_value || is_void_type(right) : may_drop_value && is_void_type(right))
    return void_type();
  // Each call takes one operand as the bool and the other as the pointer, and reports the
  // conversion itself. This comes before has_pointer, which would otherwise send the pair to the
  // pointer rules.
  if (is_bool_beside_pointer(values.left, values.right) || is_bool_beside_pointer(values.right, values.left))
    return bool_type();
  if (values.has_vector()) return determine_common_vector_type(values);
  if (values.has_pointer()) return check_compatibility_of_pointer_operands(values);
  const bool is_mixed_enum = (is_scoped_enum_type(left) || is_scoped_enum_type(right)) &&
                             !f_identical_types(left, right, TCF_IGNORE_QUALIFIERS);
  // Has to precede the arithmetic test, so that a scoped enumeration can't reach the usual
  // conversions beside another type. Two values of the same one pass.
  if (is_mixed_enum) return values.fail(ec_expr_not_arithmetic_or_unscoped_enum).type;
  if (is_arithmetic_type(left) && is_arithmetic_type(right)) return common_arithmetic_type(values);
  if (is_ptr_to_member_type(left) || is_ptr_to_member_type(right))
    return make_member_pointers_alike(values) ? values.left.type : values.fail().type;
  if (is_nullptr_type(left) || is_nullptr_type(right)) return check_compatibility_of_nullptr_operands(values);
  if (f_types_are_compatible(left, right, TCF_IGNORE_QUALIFIERS)) return common_class_type(values);
  return values.fail(ec_incompatible_operands).type;
}

an_operand make_question_operand(const an_operand& condition, const a_binary_operation& values,
                                 a_type* type) {
  an_expr_node* node =
      make_operator_node(eok_question, type,
                         chain({make_node_from_operand(condition), make_node_from_operand(values.left),
                                make_node_from_operand(values.right)}));
  node->operator_position = values.position;
  return make_expression_operand(node);
}

an_operand do_question_operation(an_operand& condition, const a_binary_operation& values, bool omits_value) {
  const std::optional<bool> truth = known_truth_value(condition);
  a_type* type = determine_result_type(values);
  for (an_operand* value : {&values.left, &values.right}) {
    // A true condition skips the right value, a false one the left: there `value == &values.right`
    // is false as well, and the two agree. An empty truth equals neither, so nothing is skipped.
    const bool is_skipped = truth == (value == &values.right);
    // Lasts for one turn of the loop, so that only the cast of the skipped value counts as
    // unevaluated. It can't turn evaluation on where the whole expression isn't evaluated.
    a_scoped_value evaluated(expr_stack->evaluated, expr_stack->evaluated && !is_skipped);
    if (!is_class_struct_union_type(type)) cast_operand(type, *value);
  }
  if (values.has_error()) return values.fail();

  // Outside a constant expression a skipped operand stays: it may hold a label.
  const bool are_constants = values.left.is_constant() && values.right.is_constant();
  if (truth && (are_constants || expr_stack->needs_constant())) return *truth ? values.left : values.right;
  // The condition is unknown by now, since a known one has returned above.
  if (expr_stack->needs_constant()) {
    error_in_operand(ec_constant_value_not_known, condition);
    return values.fail();
  }
  an_operand result = make_question_operand(condition, values, type);
  result.expr->operation.is_gnu_two_operand_question_mark = omits_value;
  return result;
}

an_operand scan_second_operand(bool is_skipped, unsigned kept) {
  // The stop token holds until the scan returns, so that the colon ends the middle operand. A
  // comma doesn't: `a ? b, c : d` has `b, c` in the middle.
  a_stop_token stop(tok_colon);
  return scan_conditional_rvalue(prec_comma, is_skipped, kept);
}

// Whether the object may be moved, or ends with the expression.
bool expires(const an_operand& object) { return object.is_expiring || lies_in_new_object(object); }

// Two objects of one type: C++ chooses the object.
bool chooses_object(const an_operand& condition, const a_binary_operation& values) {
  // A vector condition chooses lane by lane and so can't name one object. The types must agree in
  // their qualifiers too, which make_objects_alike has tried to bring about.
  return values.left.is_lvalue() && values.right.is_lvalue() && !is_vector_type(condition.type) &&
         !is_new_object(values.left) && !is_new_object(values.right) &&
         expires(values.left) == expires(values.right) &&
         f_identical_types(values.left.type, values.right.type);
}

an_operand do_object_choice(const an_operand& condition, const a_binary_operation& values) {
  // Both values have the same type on entry, so that of the left one serves for both. The node is
  // built with the type of a value, and only then made an lvalue of the full type.
  an_operand result = make_question_operand(condition, values, rvalue_type(values.left.type));
  make_result_an_lvalue(result, values.left.type);
  result.is_expiring = expires(values.left);
  result.ref_entry = join_ref_entries(values.left.ref_entry, values.right.ref_entry);
  return result;
}

// How the object can be taken for one like the other: as its base, as one with more qualifiers, or because a
// function of its class leads to one.
a_conversion find_binding_like(const an_operand& other, const an_operand& object) {
  a_type* reference =
      other.is_expiring ? make_rvalue_reference_type(other.type) : make_reference_type(other.type);
  const a_conversion binding = find_conversion(object, reference, a_conversion_context::copy);
  // A conversion function counts only if it returns a reference; one that returns a value makes a
  // new object, which can't stand for an existing one.
  const bool leads_to_object = binding.function && binding.function->routine && !binding.is_ambiguous &&
                               is_reference_type(return_type_of(binding.function->routine->type));
  // An empty conversion has the level ml_none, which make_objects_alike reads as impossible.
  return binding.binds_directly || leads_to_object ? binding : a_conversion();
}

void make_objects_alike(const a_binary_operation& values) {
  const auto is_object = [](const an_operand& value) { return value.is_lvalue() && !is_new_object(value); };
  const auto& [op, position, left, right] = values;
  if (!is_object(left) || !is_object(right) || f_identical_types(left.type, right.type)) return;
  const a_conversion to_right = find_binding_like(right, left);
  const a_conversion to_left = find_binding_like(left, right);
  // Binding must work in just one direction. If both or neither work, the operands stay as they
  // are, without an error, and do_value_choice gets to convert them.
  if ((to_right.level == ml_none) == (to_left.level == ml_none)) return;
  const bool binds_left = to_right.level != ml_none;
  an_operand& object = binds_left ? left : right;
  const a_conversion& conversion = binds_left ? to_right : to_left;
  // Read before apply_conversion changes the operand. An object reached through a function doesn't
  // inherit the mark of the one it started from.
  const bool is_expiring = object.is_expiring && !conversion.function;
  apply_conversion(object, conversion);
  if (object.is_error()) return;
  // chooses_object wants identical types, so the operand takes that of the other: in `c ? derived
  // : base` the left one becomes an object of the base class, with the qualifiers of the right
  // one.
  object.type = (binds_left ? right : left).type;
  object.is_expiring = is_expiring;
}

// An object of a derived class counts as that of its base, without a constructor. One of the base never
// becomes one of the derived class.
a_conversion find_conversion_to_type_of(const an_operand& other, const an_operand& value) {
  a_type* type = rvalue_type(other.type);
  if (is_derived_from(type, value.type)) return {};
  if (!is_derived_from(value.type, type)) return find_conversion(value, type, a_conversion_context::copy);
  // Going from a const object of the derived class to a plain one of the base would lose the
  // const, so that direction is closed unless Microsoft's behaviour is wanted.
  if (lacks_a_qualifier_of(other.type, value.type) && !settings.microsoft_bugs) return {};
  // The qualifiers of the value are kept, and const is added because a reference to const can bind
  // to a temporary as well.
  type = f_make_qualified_type(type, f_get_type_qualifiers(value.type) | TQ_CONST);
  return find_conversion(value, make_reference_type(type), a_conversion_context::standard);
}

// If classes take part, one value is converted to the type of the other, which must be possible only one way.
void convert_objects_to_common_type(const a_binary_operation& values) {
  const auto& [op, position, left, right] = values;
  const bool has_class = is_class_struct_union_type(left.type) || is_class_struct_union_type(right.type);
  if (!has_class || values.has_error() || f_identical_types(left.type, right.type, TCF_IGNORE_QUALIFIERS))
    return;
  a_conversion to_right = find_conversion_to_type_of(right, left);
  a_conversion to_left = find_conversion_to_type_of(left, right);
  // If both directions work but just one of them loses const, that one is dropped, and the choice
  // is no longer ambiguous.
  if (to_right.level != ml_none && to_left.level != ml_none &&
      loses_const_of_value(to_right) != loses_const_of_value(to_left))
    (loses_const_of_value(to_right) ? to_right : to_left) = {};
  if (to_right.level != ml_none && to_left.level != ml_none)
    values.fail(ec_ambiguous_question_operator);
  else if (to_right.level != ml_none)
    apply_conversion(left, to_right);
  else if (to_left.level != ml_none)
    apply_conversion(right, to_left);
  else
    call_binary_operator_function(tok_quest_mark, left, right, position);  // both become built-in values
}

// One of the two values builds the object, where that is needed.
an_operand do_choice_of_new_object(const an_operand& condition, const a_binary_operation& values) {
  a_type* type = common_class_type(values);
  an_expr_node* left = make_object_builder(values.left, type);
  an_expr_node* right = make_object_builder(values.right, type);
  if (!left || !right) return values.fail();
  an_expr_node* choice =
      make_operator_node(eok_question, type, chain({make_node_from_operand(condition), left, right}));
  choice->operator_position = values.position;
  return make_built_object(choice);
}

// What the choice needs of its values, if it isn't one between objects.
an_operand do_value_choice(an_operand& condition, const a_binary_operation& values, bool omits_value) {
  if (is_cplusplus()) convert_objects_to_common_type(values);
  if (is_cplusplus() && !values.has_error() && needs_functions_for_copies(values.left.type) &&
      f_identical_types(values.left.type, values.right.type, TCF_IGNORE_QUALIFIERS))
    return do_choice_of_new_object(condition, values);
  for (an_operand* value : {&values.left, &values.right}) do_operand_transformations(*value);
  if (values.has_error()) return values.fail();
  return is_vector_type(condition.type) ? build_select_result_operand(condition, values)
                                        : do_question_operation(condition, values, omits_value);
}

// `c ? a : throw b` has the type of `a`, though nobody ever sees a value of the other.
void give_type_to_throw(an_operand& value, const an_operand& other) {
  const bool is_throw = value.is_expression() && value.expr->kind == enk_throw;
  // If both operands throw, the other is void and nothing is done, so the result is void.
  if (!is_throw || other.is_error() || is_void_type(other.type)) return;
  // The operand becomes `throw b, *(T*)0`: the comma gives it the type T, and the null pointer is
  // never read because the throw leaves first.
  an_expr_node* nowhere =
      add_cast(node_for_integer_constant(0, targ_size_t_int_kind), make_pointer_type(other.type));
  replace_operand(value,
                  make_expression_operand(make_comma_node(value.expr, add_indirection_to_node(nowhere))));
}

}  // namespace

an_operand scan_conditional_operator(an_operand& condition) {
  get_token();
  const bool omits_value = curr_token == tok_colon && is_gnu();
  unsigned kept = operators_yield_objects() && !expr_stack->needs_constant() ? keep_lvalues : keep_nothing;
  // In `f() ?: 3` the condition is the second operand too. It is copied before the conversion to
  // bool, so the result has the value of `f()` and not its truth, and `f` is called once. An array
  // isn't kept in this form, as keep_arrays is added only afterwards.
  if (omits_value) do_operand_transformations(condition, kept);
  if (kept && is_cplusplus()) kept |= keep_arrays;
  an_operand second = omits_value ? make_reusable_operand_copy(condition) : make_error_operand();
  convert_object_to_bool(condition);
  do_operand_transformations(condition);
  check_boolean_controlling_expr(condition);
  // Has to be known before the operands are scanned, so that the one not chosen is scanned as
  // skipped. An empty truth equals neither false nor true, and then neither is skipped.
  const std::optional<bool> truth = known_truth_value(condition);

  if (!omits_value) second = scan_second_operand(truth == false, kept);
  const a_source_position colon = pos_curr_token;
  // C++ has `a ? b : c = d` assign to the third operand alone.
  const a_precedence third_level = is_cplusplus() && !is_cfront() ? prec_assignment : prec_conditional;
  an_operand third = required_token(tok_colon, ec_exp_colon)
                         ? scan_conditional_rvalue(third_level, truth == true, kept)
                         : make_error_operand();

  if (!check_operand_of_template_argument(second, colon) || !check_operand_of_template_argument(third, colon))
    conv_to_error_operand(second);
  // Either operand may be the throw. If the first call gives the second operand a type, the third
  // is no throw, and the second call does nothing.
  give_type_to_throw(second, third);
  give_type_to_throw(third, second);
  // Holds references to the two operands, so what the helpers change through it is seen here,
  // though it is const.
  const a_binary_operation values{eok_question, colon, second, third};
  if (is_cplusplus() && !is_vector_type(condition.type)) make_objects_alike(values);
  an_operand result = condition.is_error() || values.has_error() ? values.fail()
                      : chooses_object(condition, values)        ? do_object_choice(condition, values)
                                                          : do_value_choice(condition, values, omits_value);
  // do_question_operation may return one of the operands itself, which still carries its own
  // marks. `1 ? "a" : "b"` doesn't count as a string literal.
  if (!result.is_lvalue()) result.ref_entry = nullptr;
  result.string_literal = false;
  set_operand_positions(result, condition.position, third.end_position);
  return result;
}

// a <? b    is the lesser of the two, and the object if both are. Each is evaluated once.
an_operand scan_min_max_operator(an_operand& left) {
  const a_token_kind token = curr_token;
  const a_source_position position = pos_curr_token;
  get_token();
  an_operand right = scan_rvalue(prec_equality, keep_all);
  const a_source_range range{left.position, right.end_position};
  if (may_have_operator_function(left) || may_have_operator_function(right))
    if (std::optional<an_operand> call = call_binary_operator_function(token, left, right, position))
      return *call;

  // Objects are kept only if the types match with their qualifiers; otherwise both become values,
  // and the result isn't chosen as an object.
  const bool are_objects = left.is_lvalue() && right.is_lvalue() && !is_array_type(left.type) &&
                           f_identical_types(left.type, right.type) && !expr_stack->needs_constant();
  if (!are_objects)
    for (an_operand* operand : {&left, &right}) do_operand_transformations(*operand);
  // Each operand is needed twice, once to be compared and once as the result; the reusable copy
  // avoids a second evaluation.
  an_operand first = make_reusable_operand_copy(left), second = make_reusable_operand_copy(right);
  // do_comparison_operator converts what it is given, so it works on copies of its own; `first`
  // and `second` keep their types.
  an_operand comparands[] = {left, right};
  // `3 <? 5` tests `3 < 5` and takes the first. If both are equal the test fails, for `<?` and
  // `>?` alike, and the second is taken.
  an_operand condition = do_comparison_operator(
      {token == tok_minimum ? eok_lt : eok_gt, position, comparands[0], comparands[1]});
  const a_binary_operation values{eok_question, position, first, second};
  an_operand result = condition.is_error() || values.has_error() ? values.fail()
                      : are_objects                              ? do_object_choice(condition, values)
                                                                 : do_value_choice(condition, values, false);
  set_operand_positions(result, range.start, range.end);
  return result;
}

}  // namespace fe
