// Scans an expression by precedence climbing: one operand, then every postfix and binary operator that binds
// tightly enough. The tables here say who handles a token; the handlers check the types.
#include "frontend/lex/scanner.h"

#include <array>

#include "frontend/classes/lambdas.h"
#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operators.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/overload/operator_functions.h"
#include "frontend/symbols/qualified_names.h"
#include "frontend/symbols/scope_stack.h"

namespace fe {
namespace {

an_operand scan_parenthesis() {
  const a_source_position lparen = pos_curr_token;
  get_token();
  return scan_cast_or_expr(lparen);
}

// `::new` and `::delete` don't ask the class.
an_operand scan_global_name() {
  if (next_token() == tok_new) return scan_new_operator();
  return next_token() == tok_delete ? scan_delete_operator() : scan_identifier();
}

an_operand scan_bracket() {
  if (is_cplusplus() && settings.lambdas_enabled && !in_pp_if_expression) return scan_lambda();
  syntax_error(ec_exp_primary_expr);
  return make_error_operand();
}

an_operand scan_extension() {
  get_token();
  return scan_expr_full(prec_postfix);
}

using an_operand_scanner = an_operand (*)();

constexpr std::pair<a_token_kind, an_operand_scanner> kOperandStarts[] = {
    {tok_identifier, scan_identifier},
    {tok_colon_colon, scan_global_name},
    {tok_operator, scan_identifier},
    {tok_this, scan_this},
    {tok_super, scan_identifier},
    {tok_noop, scan_noop_operator},
    {tok_uuidof, scan_uuidof_operator},
    {tok_assume, scan_assume_operator},
    {tok_int_constant, scan_literal},
    {tok_char_constant, scan_literal},
    {tok_float_constant, scan_literal},
    {tok_string_literal, scan_literal},
    {tok_imaginary_unit, scan_literal},
    {tok_nan, scan_literal},
    {tok_infinity, scan_literal},
    {tok_true, scan_literal},
    {tok_false, scan_literal},
    {tok_nullptr, scan_literal},
    {tok_null, scan_literal},
    {tok_func_name, scan_function_name},
    {tok_function_name, scan_function_name},
    {tok_pretty_function_name, scan_function_name},
    {tok_decorated_function_name, scan_function_name},
    {tok_wide_prefix, scan_wide_prefix_operator},
    {tok_lparen, scan_parenthesis},
    {tok_lbracket, scan_bracket},
    {tok_plus_plus, scan_prefix_incr_decr},
    {tok_minus_minus, scan_prefix_incr_decr},
    {tok_ampersand, scan_ampersand_operator},
    {tok_star, scan_indirection_operator},
    {tok_plus, scan_arith_prefix_operator},
    {tok_minus, scan_arith_prefix_operator},
    {tok_compl, scan_arith_prefix_operator},
    {tok_not, scan_arith_prefix_operator},
    {tok_and_and, scan_address_of_label_operator},
    {tok_gnu_real, scan_real_imag_operator},
    {tok_gnu_imag, scan_real_imag_operator},
    {tok_sizeof, scan_sizeof_operator},
    {tok_alignof, scan_alignof_operator},
    {tok_vec_step, scan_vecstep_operator},
    {tok_builtin_offsetof, scan_builtin_offsetof_operator},
    {tok_builtin_types_compatible, scan_builtin_types_compatible_operator},
    {tok_intaddr, scan_intaddr_operator},
    {tok_va_start, scan_variable_argument_operator},
    {tok_va_arg, scan_variable_argument_operator},
    {tok_va_end, scan_variable_argument_operator},
    {tok_va_copy, scan_variable_argument_operator},
    {tok_generic, scan_type_generic_operator},
    {tok_extension, scan_extension},
    {tok_static_cast, scan_named_cast},
    {tok_const_cast, scan_named_cast},
    {tok_reinterpret_cast, scan_named_cast},
    {tok_dynamic_cast, scan_named_cast},
    {tok_throw, scan_throw_operator},
    {tok_typeid, scan_typeid_operator},
    {tok_type_trait, scan_type_trait_operator},
    {tok_new, scan_new_operator},
    {tok_delete, scan_delete_operator},
};

// A token behind an operand. It has either a scanner of its own, or an operator and a function to apply it.
struct an_operator_info {
  a_precedence precedence = prec_none;
  an_operand (*scan)(an_operand& left) = nullptr;
  an_expr_operator_kind op = eok_error;
  an_operand (*apply)(const a_binary_operation&) = nullptr;
};

constexpr an_operator_info binary(a_precedence precedence, an_expr_operator_kind op,
                                  an_operand (*apply)(const a_binary_operation&)) {
  return {precedence, nullptr, op, apply};
}

constexpr an_operator_info compound(an_expr_operator_kind op) {
  return binary(prec_assignment, op, do_compound_assignment_operator);
}

constexpr std::pair<a_token_kind, an_operator_info> kOperators[] = {
    {tok_lbracket, {prec_postfix, scan_subscript_operator}},
    {tok_lparen, {prec_postfix, scan_function_call}},
    {tok_period, {prec_postfix, scan_selection_operator}},
    {tok_arrow, {prec_postfix, scan_selection_operator}},
    {tok_plus_plus, {prec_postfix, scan_postfix_incr_decr}},
    {tok_minus_minus, {prec_postfix, scan_postfix_incr_decr}},
    {tok_period_star, {prec_member_pointer, scan_member_pointer_operator}},
    {tok_arrow_star, {prec_member_pointer, scan_member_pointer_operator}},
    {tok_star, binary(prec_multiplicative, eok_multiply, do_mult_operator)},
    {tok_divide, binary(prec_multiplicative, eok_divide, do_mult_operator)},
    {tok_remainder, binary(prec_multiplicative, eok_remainder, do_mult_operator)},
    {tok_plus, binary(prec_additive, eok_add, do_add_operator)},
    {tok_minus, binary(prec_additive, eok_subtract, do_add_operator)},
    {tok_shift_left, binary(prec_shift, eok_shiftl, do_shift_operator)},
    {tok_shift_right, binary(prec_shift, eok_shiftr, do_shift_operator)},
    {tok_lt, binary(prec_relational, eok_lt, do_comparison_operator)},
    {tok_gt, binary(prec_relational, eok_gt, do_comparison_operator)},
    {tok_le, binary(prec_relational, eok_le, do_comparison_operator)},
    {tok_ge, binary(prec_relational, eok_ge, do_comparison_operator)},
    {tok_eq, binary(prec_equality, eok_eq, do_comparison_operator)},
    {tok_ne, binary(prec_equality, eok_ne, do_comparison_operator)},
    {tok_minimum, {prec_min_max, scan_min_max_operator}},
    {tok_maximum, {prec_min_max, scan_min_max_operator}},
    {tok_ampersand, binary(prec_bit_and, eok_and, do_bit_operator)},
    {tok_excl_or, binary(prec_bit_xor, eok_xor, do_bit_operator)},
    {tok_or, binary(prec_bit_or, eok_or, do_bit_operator)},
    {tok_and_and, binary(prec_logical_and, eok_land, do_logical_operator)},
    {tok_or_or, binary(prec_logical_or, eok_lor, do_logical_operator)},
    {tok_quest_mark, {prec_conditional, scan_conditional_operator}},
    {tok_assign, binary(prec_assignment, eok_assign, do_simple_assignment_operator)},
    {tok_times_assign, compound(eok_multiply_assign)},
    {tok_divide_assign, compound(eok_divide_assign)},
    {tok_remainder_assign, compound(eok_remainder_assign)},
    {tok_plus_assign, compound(eok_add_assign)},
    {tok_minus_assign, compound(eok_subtract_assign)},
    {tok_shift_left_assign, compound(eok_shiftl_assign)},
    {tok_shift_right_assign, compound(eok_shiftr_assign)},
    {tok_and_assign, compound(eok_and_assign)},
    {tok_excl_or_assign, compound(eok_xor_assign)},
    {tok_or_assign, compound(eok_or_assign)},
    {tok_comma, binary(prec_comma, eok_comma, do_comma_operator)},
};

template <class Entry, size_t count>
constexpr auto index_by_token(const std::pair<a_token_kind, Entry> (&rows)[count]) {
  std::array<Entry, tok_last> table{};
  for (const auto& row : rows) table[row.first] = row.second;
  return table;
}

constexpr auto kOperandScannerFor = index_by_token(kOperandStarts);
constexpr auto kOperatorFor = index_by_token(kOperators);

an_operand scan_operand();

// `typename T::value`    Only an instance tells whether the name is a type's.
an_operand scan_operand_behind_typename() {
  const a_source_position position = pos_curr_token;
  get_token();
  if (!is_functional_cast_start()) pos_diagnostic(ec_invalid_typename_specifier, position);
  return scan_operand();
}

an_operand scan_operand() {
  if (const an_operand_scanner scan = kOperandScannerFor[curr_token]) return scan();
  if (curr_token == tok_typename && settings.microsoft_bugs && innermost_scope().instance)
    return scan_operand_behind_typename();
  if (curr_token == tok_decltype && scan_qualified_name()) return scan_identifier();
  if (is_functional_cast_start()) return scan_functional_cast();
  const an_operand nothing = make_error_operand();
  error_position = pos_curr_token;
  const bool is_type = is_cplusplus() && is_simple_type_name_start();
  syntax_error(is_type ? ec_type_identifier_not_allowed : ec_exp_primary_expr);
  return nothing;
}

bool is_sequence_point(a_precedence precedence) {
  return precedence == prec_comma || (precedence >= prec_conditional && precedence <= prec_logical_and);
}

// Assignments group to the right, and their target stays an lvalue. In C++ an object stays what it is until
// no operator function takes it.
an_operand scan_binary_operator(const an_operator_info& info, an_operand& left) {
  const a_source_position position = pos_curr_token;
  const a_token_kind token = curr_token;
  const bool is_assignment = info.precedence == prec_assignment;
  const unsigned kept_of_left = is_assignment                   ? keep_all
                                : info.precedence == prec_comma ? drop_value
                                                                : keep_nothing;
  const bool is_cpp = is_cplusplus();
  const bool is_left_open = is_cpp && (may_have_operator_function(left) ||
                                       (left.is_lvalue() && !is_sequence_point(info.precedence)));
  if (!is_left_open) do_operand_transformations(left, kept_of_left);
  get_token();
  const a_precedence level = is_assignment ? prec_assignment : a_precedence(info.precedence + 1);
  const bool is_skipped = short_circuits(info.op, left);
  const unsigned kept_of_right = is_cpp ? keep_for_conversion
                                 : info.precedence == prec_comma && operators_yield_objects() ? keep_lvalues
                                                                                              : keep_nothing;
  an_operand right = scan_conditional_rvalue(level, is_skipped, kept_of_right);
  if (is_cpp && (may_have_operator_function(left) || may_have_operator_function(right)))
    if (std::optional<an_operand> call = call_binary_operator_function(token, left, right, position))
      return *call;
  if (is_left_open) do_operand_transformations(left, kept_of_left);
  // A constant variable may be a null pointer, and a function may want the object itself.
  const bool is_read_later =
      info.op == eok_assign && (is_integral_type(right.type) || is_class_struct_union_type(right.type));
  if (is_cpp && !is_read_later) {
    const a_scoped_value evaluated(expr_stack->evaluated, expr_stack->evaluated && !is_skipped);
    do_operand_transformations(right, info.precedence == prec_comma ? keep_lvalues | keep_arrays
                                      : info.op == eok_assign       ? keep_overloads
                                                                    : keep_nothing);
  }
  const bool computes_number = expr_stack->kind == ek_template_argument && info.precedence > prec_conditional;
  const bool is_allowed = !computes_number || (check_operand_of_template_argument(left, position) &&
                                               check_operand_of_template_argument(right, position));
  const a_binary_operation operation{info.op, position, left, right};
  an_operand result = is_allowed ? info.apply(operation) : operation.fail();
  set_operand_positions(result, left.position, right.end_position);
  return result;
}

constexpr std::pair<a_token_kind, a_token_kind> compound_assignments[] = {
    {tok_plus, tok_plus_assign},
    {tok_minus, tok_minus_assign},
    {tok_star, tok_times_assign},
    {tok_divide, tok_divide_assign},
    {tok_remainder, tok_remainder_assign},
    {tok_shift_left, tok_shift_left_assign},
    {tok_shift_right, tok_shift_right_assign},
    {tok_ampersand, tok_and_assign},
    {tok_excl_or, tok_excl_or_assign},
    {tok_or, tok_or_assign},
};

// K&R C reads `x + = 1` as `x += 1`.
void join_assignment_operator() {
  if (next_token() != tok_assign) return;
  for (const auto& [op, assignment] : compound_assignments) {
    if (curr_token != op) continue;
    get_token();
    curr_token = assignment;
    return;
  }
}

// The references behind `mark` are those of this expression.
void scan_operators(an_operand& operand, a_precedence level, a_ref_entry* mark) {
  const bool is_old_c = settings.C_dialect == C_dialect_pcc;
  for (;;) {
    join_right_shift();
    if (is_old_c) join_assignment_operator();
    const an_operator_info& info = kOperatorFor[curr_token];
    const bool ends = info.precedence < level;
    if (ends || is_sequence_point(info.precedence)) flush_ref_entries_except(mark, operand.ref_entry);
    if (ends) break;
    operand = info.scan ? info.scan(operand) : scan_binary_operator(info, operand);
  }
  error_position = operand.position;
}

}  // namespace

an_operand scan_expr_full(a_precedence level) {
  check_stack();
  a_ref_entry* mark = expr_stack->pending_refs.last;
  const unsigned char outer_level = std::exchange(expr_stack->level, level);
  an_operand operand = scan_operand();
  scan_operators(operand, level, mark);
  expr_stack->level = outer_level;
  return operand;
}

a_token_kind operator_of_assignment(a_token_kind assignment) {
  for (const auto& [op, compound] : compound_assignments)
    if (compound == assignment) return op;
  return tok_error;
}

an_operand apply_binary_operator(a_token_kind op, an_operand& left, an_operand& right,
                                 a_source_position position) {
  const an_operator_info& info = kOperatorFor[op];
  return info.apply({info.op, position, left, right});
}

an_operand scan_expr_after_lparen(a_source_position lparen, a_precedence level) {
  a_ref_entry* mark = expr_stack->pending_refs.last;
  an_operand operand = scan_cast_or_expr(lparen);
  scan_operators(operand, level, mark);
  return operand;
}

an_operand scan_rvalue(a_precedence level, unsigned kept) {
  a_ref_entry* mark = expr_stack->pending_refs.last;
  an_operand operand = scan_expr_full(level);
  do_operand_transformations(operand, kept);
  // A read is recorded now, before an assignment around it sets the variable.
  flush_ref_entries_except(mark, operand.ref_entry);
  return operand;
}

an_operand scan_conditional_rvalue(a_precedence level, bool is_skipped, unsigned kept) {
  a_scoped_value evaluated(expr_stack->evaluated, expr_stack->evaluated && !is_skipped);
  return scan_rvalue(level, kept);
}

a_source_position close_parenthesis() {
  const a_source_position end = end_pos_curr_token;
  required_token(tok_rparen, ec_exp_rparen);
  return end;
}

bool check_not_in_constant_expression(a_source_position position) {
  if (!expr_stack->is_constant_expression()) return true;
  pos_diagnostic(ec_bad_constant_operator, position);
  return false;
}

bool check_address_is_allowed(a_source_position position) {
  if (expr_stack->kind == ek_pp)
    pos_diagnostic(ec_bad_pp_operator, position);
  else if (expr_stack->kind == ek_integral_constant && expr_stack->is_constant_expression())
    pos_diagnostic(ec_bad_integral_operator, position);
  else
    return true;
  return false;
}

bool check_object_is_allowed(a_source_position position) {
  if (expr_stack->kind != ek_template_argument || !expr_stack->is_constant_expression())
    return check_address_is_allowed(position);
  pos_diagnostic(ec_bad_templ_arg_expr_operator, position);
  return false;
}

}  // namespace fe
