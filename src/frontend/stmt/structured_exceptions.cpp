// Microsoft's `__try`. Nothing here raises what it could handle: the code of an `__except` never runs, and
// that of a
// `__finally` runs behind the guarded block.
#include "frontend/expr/expr.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/expressions.h"
#include "frontend/lex/scanner.h"
#include "frontend/stmt/scanners.h"
#include "frontend/stmt/statements.h"

namespace fe {
namespace {

void scan_guarded_block(a_guarded_block& guarded) {
  const a_scoped_value innermost(curr_body.guarded_block, &guarded);
  if (required_token_no_advance(tok_lbrace, ec_exp_lbrace)) statement();
}

// ( filter ) { ... }
void scan_except_part() {
  required_token(tok_lparen, ec_exp_lparen);
  {
    const a_stop_token parenthesis(tok_rparen);
    scan_integer_expression(nullptr);
    required_token(tok_rparen, ec_exp_rparen);
  }
  a_statement* never = add_statement_at_stmt_pos(stmk_if, pos_curr_token);
  never->expr = node_for_integer_constant(0, ik_int);
  const a_reachability flow = std::exchange(curr_body.flow, reachable);
  {
    const a_statement_slot slot(never->then_statement);
    dependent_statement();
  }
  curr_body.flow |= flow;
}

}  // namespace

// __try { ... } __except ( filter ) { ... }   or   __try { ... } __finally { ... }
void microsoft_try_statement() {
  if (inside_statement_expression()) diagnostic(ec_bad_statement_in_statement_expr);
  get_token();
  a_guarded_block guarded{nullptr, curr_body.breakable, {}};
  scan_guarded_block(guarded);
  if (guarded.leave_label) define_label(guarded.leave_label, null_source_position);
  if (loop_token(tok_except)) return scan_except_part();
  if (!required_token(tok_finally, ec_exp_except_or_finally)) return;
  if (guarded.first_jump_out.seq)
    pos_diagnostic(ec_cannot_translate, guarded.first_jump_out, "a jump out of __try past its __finally");
  if (required_token_no_advance(tok_lbrace, ec_exp_lbrace)) statement();
}

// __leave ;    goes to the end of the guarded block.
void leave_statement() {
  a_guarded_block* guarded = curr_body.guarded_block;
  if (guarded && !guarded->leave_label) guarded->leave_label = alloc_local_label();
  scan_jump_to(guarded ? guarded->leave_label : nullptr, ec_leave_must_be_in_try);
}

}  // namespace fe
