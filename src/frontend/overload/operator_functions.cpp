// Chooses between the operator functions of the operands' classes and namespaces and the built-in operators.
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
#include "frontend/overload/builtin_operators.h"
#include "frontend/symbols/access.h"
#include "frontend/symbols/argument_lookup.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/qualified_names.h"

namespace fe {
namespace {

struct an_operator_rule {
  a_token_kind token;
  bool is_member_only = false;
  bool has_fallback = false;  // without a candidate the built-in operator has its say
};

constexpr an_operator_rule kUnaryRules[] = {{tok_ampersand, false, true}, {tok_arrow, true}};
constexpr an_operator_rule kBinaryRules[] = {
    {tok_assign, true, true}, {tok_comma, false, true}, {tok_lbracket, true}, {tok_quest_mark, true, true}};

an_operator_rule rule_for(a_token_kind op, bool is_unary) {
  const auto find = [=](const auto& rules) {
    for (const an_operator_rule& rule : rules)
      if (rule.token == op) return rule;
    return an_operator_rule{op};
  };
  return is_unary ? find(kUnaryRules) : find(kBinaryRules);
}

bool is_class(const an_operand& operand) { return is_class_struct_union_type(operand.type); }

// The functions of the program.

a_symbol* member_operators(a_token_kind op, const an_operand& object, a_symbol_header* name) {
  if (op == tok_assign) return assignments_of(object.type);
  a_type* type = f_skip_typerefs(object.type);
  complete_class_if_possible(type);
  const a_scope* scope = type->assoc_scope;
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
  for (a_symbol* functions : argument_dependent_lookup(name, types, found, operands[0].position))
    add_candidates(candidates, functions, {operands});
}

// "int + float"
std::string form_operand_types(a_token_kind op, const an_arg_operand_list& operands) {
  const std::string spelling = spelling_of_operator(op);
  const std::string first = form_type(operands[0].type);
  if (op == tok_arrow) return first;
  if (operands.size() == 1) return spelling + ' ' + first;
  if (op == tok_plus_plus || op == tok_minus_minus) return first + ' ' + spelling;
  const std::string second = form_type(operands[1].type);
  return op == tok_lbracket ? first + " [ " + second + " ]" : first + ' ' + spelling + ' ' + second;
}

an_operand report_failure(const a_candidate_list& rivals, a_token_kind op,
                          const an_arg_operand_list& operands, a_source_position position) {
  a_diagnostic message(es_error,
                       rivals.empty() ? ec_no_matching_operator_function : ec_ambiguous_operator_function,
                       position, {spelling_of_operator(op)});
  add_rivals(message, rivals, spelling_of_operator(op));
  message.add_diag_info(ec_operand_types_are, {form_operand_types(op, operands)});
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
  const bool has_object = std::any_of(operands.begin(), operands.end(), is_class);
  if (std::any_of(operands.begin(), operands.end(), std::mem_fn(&an_operand::is_error)))
    return has_object ? std::optional(make_error_operand()) : std::nullopt;
  if (expr_stack->needs_constant()) return std::nullopt;
  const an_operator_rule rule = rule_for(op, operands.size() == 1);
  a_candidate_list candidates;
  add_operator_functions(candidates, rule, operands);
  if (candidates.empty() && !has_object) return std::nullopt;
  add_builtin_operators(candidates, op, operands);
  const bool may_copy_bits = op != tok_assign || !is_class(operands[0]) || !assignments_of(operands[0].type);
  if (candidates.empty() && rule.has_fallback && may_copy_bits) return std::nullopt;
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
