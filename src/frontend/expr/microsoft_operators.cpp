// What only Microsoft's compilers have among the operands.
#include "frontend/classes/special_members.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/calls.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/expr/operators.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"

namespace fe {
// __noop ( arguments )    evaluates nothing and is 0.
an_operand scan_noop_operator() {
  const a_source_position start = pos_curr_token;
  a_source_position end = end_pos_curr_token;
  get_token();
  if (loop_token(tok_lparen)) {
    const a_stop_token parenthesis(tok_rparen);
    in_expr_context(ek_sizeof, [] { return scan_argument_expression_list().size(); });
    end = close_parenthesis();
  }
  an_operand result = make_integer_constant_operand(0, integer_type(ik_int));
  set_operand_positions(result, start, end);
  return result;
}

// __assume ( condition )    The condition isn't evaluated, and nobody makes use of it.
an_operand scan_assume_operator() {
  const a_source_position start = pos_curr_token;
  get_token();
  required_token(tok_lparen, ec_exp_lparen);
  const a_stop_token parenthesis(tok_rparen);
  const an_operand condition = in_expr_context(ek_sizeof, [] { return scan_rvalue(prec_comma); });
  if (condition.is_expression() && node_has_side_effects(condition.expr))
    pos_diagnostic(ec_assume_expression_discarded, condition.position);
  an_operand result = make_integer_constant_operand(0, integer_type(ik_int));
  cast_operand(void_type(), result, false);
  set_operand_positions(result, start, close_parenthesis());
  return result;
}

}  // namespace fe
