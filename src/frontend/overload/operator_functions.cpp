// Chooses between the operator functions of the operands' classes and namespaces and the built-in operators.
//
// A built-in operator is a candidate like any other. Its parameters have the types to which the operands'
// classes convert, or the operands' own.
#include "frontend/overload/operator_functions.h"

#include <algorithm>
#include <functional>

#include "frontend/classes/special_members.h"
#include "frontend/expr/calls.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/member_access.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/make_types.h"
#include "frontend/il_text/il_text.h"
#include "frontend/overload/candidates.h"
#include "frontend/overload/user_conversions.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/argument_lookup.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"

namespace fe {
namespace {

// What the built-in form of an operator asks of its operands.
enum an_operand_rule : uint8_t {
  or_none,        // it has no built-in form for objects that were converted
  or_arithmetic,  // or a pointer and an integer, or two pointers
  or_number,
  or_integer,
  or_truth,
  or_pointer,
};

struct an_operator_rule {
  a_token_kind token;
  an_operand_rule operands;
  bool is_member_only = false;
  bool applies_to_objects = false;  // the built-in operator takes any operand
};

constexpr an_operator_rule kRules[] = {
    {tok_plus, or_arithmetic},
    {tok_minus, or_arithmetic},
    {tok_star, or_number},
    {tok_divide, or_number},
    {tok_remainder, or_integer},
    {tok_excl_or, or_integer},
    {tok_ampersand, or_integer, false, true},
    {tok_or, or_integer},
    {tok_shift_left, or_integer},
    {tok_shift_right, or_integer},
    {tok_compl, or_integer},
    {tok_lt, or_arithmetic},
    {tok_gt, or_arithmetic},
    {tok_le, or_arithmetic},
    {tok_ge, or_arithmetic},
    {tok_eq, or_arithmetic},
    {tok_ne, or_arithmetic},
    {tok_not, or_truth},
    {tok_and_and, or_truth},
    {tok_or_or, or_truth},
    {tok_plus_assign, or_arithmetic},
    {tok_minus_assign, or_arithmetic},
    {tok_times_assign, or_number},
    {tok_divide_assign, or_number},
    {tok_remainder_assign, or_integer},
    {tok_excl_or_assign, or_integer},
    {tok_and_assign, or_integer},
    {tok_or_assign, or_integer},
    {tok_shift_left_assign, or_integer},
    {tok_shift_right_assign, or_integer},
    {tok_assign, or_none, true, true},
    {tok_comma, or_none, false, true},
    {tok_lparen, or_none, true},
    {tok_lbracket, or_arithmetic, true},
    {tok_arrow, or_none, true},
};

an_operator_rule rule_for(a_token_kind op, bool is_unary) {
  if (op == tok_star && is_unary) return {op, or_pointer};
  for (const an_operator_rule& rule : kRules)
    if (rule.token == op) return rule;
  return {op, or_none};
}

bool is_assignment(a_token_kind op) { return op >= tok_assign && op <= tok_or_assign; }

bool is_class(const an_operand& operand) { return is_class_struct_union_type(operand.type); }

// The functions of the program.

a_symbol* member_operators(a_token_kind op, const an_operand& object, a_symbol_header* name) {
  if (op == tok_assign) return assignments_of(object.type);
  const a_scope* scope = f_skip_typerefs(object.type)->assoc_scope;
  return scope ? find_member(scope, name) : nullptr;
}

void add_operator_functions(a_candidate_list& candidates, const an_operator_rule& rule,
                            const an_arg_operand_list& operands) {
  a_symbol_header* name = operator_function_header(rule.token);
  if (is_class(operands[0])) {
    const an_arg_operand_list arguments(operands.begin() + 1, operands.end());
    if (a_symbol* members = member_operators(rule.token, operands[0], name))
      add_candidates(candidates, members, {arguments, &operands[0]});
  }
  if (rule.is_member_only) return;
  std::vector<const a_type*> types;
  for (const an_operand& operand : operands) types.push_back(operand.type);
  a_symbol* found = nonmember_operator_lookup(name);
  if (found) add_candidates(candidates, found, {operands});
  for (a_symbol* functions : argument_dependent_lookup(name, types, found))
    add_candidates(candidates, functions, {operands});
}

// Built-in operators.

a_type* type_as_value(const an_operand& operand) {
  an_operand value = operand;
  if (is_array_type(operand.type)) return type_after_array_to_pointer_transformation(operand.type);
  return operand_type_after_integral_promotion(value);
}

// The types in which the operand can take part in a built-in operation.
std::vector<a_type*> types_offered_by(const an_operand& operand) {
  if (!is_class(operand)) return {type_as_value(operand)};
  std::vector<a_type*> types;
  for (const a_conversion_function* function : conversion_functions_of(operand.type)) {
    a_type* type = is_reference_type(function->type) ? type_pointed_to(function->type) : function->type;
    type = type_after_integral_promotion(rvalue_type(type));
    if (std::find(types.begin(), types.end(), type) == types.end()) types.push_back(type);
  }
  return types;
}

bool fits(an_operand_rule rule, const a_type* type) {
  if (rule == or_integer) return is_integral_type(type);
  if (rule == or_pointer) return is_pointer_type(type);
  return rule == or_number ? is_arithmetic_type(type) : is_scalar_type(type);
}

bool fit_together(an_operand_rule rule, const a_type* left, const a_type* right) {
  if (!fits(rule, left) || !fits(rule, right)) return false;
  if (rule == or_truth || (is_arithmetic_type(left) && is_arithmetic_type(right))) return true;
  return (is_pointer_type(left) && is_pointer_type(right)) || is_integral_type(left) ||
         is_integral_type(right);
}

void add_builtin_operator(a_candidate_list& candidates, const an_arg_operand_list& operands,
                          std::initializer_list<a_type*> types) {
  a_candidate_function candidate;
  std::copy(types.begin(), types.end(), candidate.builtin_operand_types);
  for (size_t i = 0; i < operands.size(); ++i) {
    candidate.conversions.push_back(
        find_conversion(operands[i], candidate.builtin_operand_types[i], a_conversion_context::copy));
    if (candidate.conversions.back().level == ml_none) return;
  }
  candidates.push_back(std::move(candidate));
}

void add_builtin_operators(a_candidate_list& candidates, an_operand_rule rule,
                           const an_arg_operand_list& operands) {
  if (rule == or_none) return;
  if (rule == or_truth) {
    if (operands.size() == 1) return add_builtin_operator(candidates, operands, {bool_type()});
    return add_builtin_operator(candidates, operands, {bool_type(), bool_type()});
  }
  for (a_type* left : types_offered_by(operands[0])) {
    if (operands.size() == 1) {
      if (fits(rule, left)) add_builtin_operator(candidates, operands, {left});
      continue;
    }
    for (a_type* right : types_offered_by(operands[1]))
      if (fit_together(rule, left, right)) add_builtin_operator(candidates, operands, {left, right});
  }
}

void convert_for_builtin_operator(an_arg_operand_list& operands, const a_candidate_function& chosen) {
  for (size_t i = 0; i < operands.size(); ++i)
    if (is_class(operands[i])) apply_conversion(operands[i], chosen.conversions[i]);
}

an_operand report_failure(const a_candidate_list& rivals, a_token_kind op,
                          const an_arg_operand_list& operands, a_source_position position) {
  a_diagnostic message(es_error,
                       rivals.empty() ? ec_no_matching_operator_function : ec_ambiguous_operator_function,
                       position, {spelling_of_operator(op)});
  add_rivals(message, rivals, spelling_of_operator(op));
  message.add_diag_info(
      ec_operand_types_are,
      {form_operation(spelling_of_operator(op),
                      {operands[0].type, operands.size() > 1 ? operands[1].type : nullptr})});
  message.issue();
  return make_error_operand();
}

an_operand call_chosen(const a_candidate_function& chosen, an_arg_operand_list& operands,
                       a_source_position position) {
  const a_source_position end = operands.back().end_position;
  const a_scoped_value naming(naming_class, chosen.has_object ? f_skip_typerefs(operands[0].type) : nullptr);
  an_operand function = make_function_operand(chosen.function, position);
  if (!chosen.has_object) return make_call(function, operands, end);
  set_object(function, operands[0]);
  an_arg_operand_list arguments(operands.begin() + 1, operands.end());
  return make_call(function, arguments, end);
}

}  // namespace

std::optional<an_operand> call_operator_function(a_token_kind op, an_arg_operand_list& operands,
                                                 a_source_position position) {
  if (std::any_of(operands.begin(), operands.end(), std::mem_fn(&an_operand::is_error)) ||
      expr_stack->needs_constant())
    return std::nullopt;
  const an_operator_rule rule = rule_for(op, operands.size() == 1);
  a_candidate_list candidates;
  add_operator_functions(candidates, rule, operands);
  const bool has_object = std::any_of(operands.begin(), operands.end(), is_class);
  if (candidates.empty() && (!has_object || rule.applies_to_objects)) return std::nullopt;
  if (!is_assignment(op) || !is_class(operands[0]))
    add_builtin_operators(candidates, rule.operands, operands);
  select_best_candidate(candidates);
  if (candidates.size() != 1) return report_failure(candidates, op, operands, position);
  if (candidates[0].function) return call_chosen(candidates[0], operands, position);
  convert_for_builtin_operator(operands, candidates[0]);
  return std::nullopt;
}

std::optional<an_operand> call_binary_operator_function(a_token_kind op, an_operand& left, an_operand& right,
                                                        a_source_position position) {
  an_arg_operand_list operands{left, right};
  std::optional<an_operand> call = call_operator_function(op, operands, position);
  if (call) set_operand_positions(*call, left.position, right.end_position);
  left = operands[0];
  right = operands[1];
  return call;
}

std::optional<an_operand> call_prefix_operator_function(a_token_kind op, an_operand& operand,
                                                        a_source_position position) {
  an_arg_operand_list operands{operand};
  std::optional<an_operand> call = call_operator_function(op, operands, position);
  if (call) set_operand_positions(*call, position, operand.end_position);
  operand = operands[0];
  return call;
}

}  // namespace fe
