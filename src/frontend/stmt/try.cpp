// Try statements. Without exceptions one is an error, and its blocks are checked all the same.
#include "frontend/decl/declarations.h"
#include "frontend/driver/settings.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/lex/token_stream.h"
#include "frontend/stmt/control_flow.h"
#include "frontend/stmt/scanners.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Whether `catch (outer)` takes all that `catch (type)` would.
bool masks(const a_type* outer, const a_type* type) {
  if (is_reference_type(outer)) outer = type_pointed_to(outer);
  if (is_reference_type(type)) type = type_pointed_to(type);
  return f_types_are_compatible(outer, type, TCF_IGNORE_QUALIFIERS) || is_derived_from(type, outer);
}

void check_earlier_handlers(const a_statement& statement, const a_handler& handler) {
  for (const a_handler* earlier : each(statement.handlers)) {
    if (!earlier->parameter) return pos_diagnostic(ec_masked_by_default_handler, handler.position);
    if (handler.parameter && !is_error_type(handler.parameter->type) &&
        masks(earlier->parameter->type, handler.parameter->type))
      return pos_diagnostic(ec_masked_by_handler, handler.position, earlier->parameter->type);
  }
}

void scan_block(a_flow_block_kind kind) {
  const a_flow_block flow(kind);
  if (required_token_no_advance(tok_lbrace, ec_exp_lbrace)) statement();
}

// catch ( declaration ) { ... }    The block around it holds the parameter.
a_handler* scan_handler() {
  a_handler* handler = new_il<a_handler>();
  handler->position = pos_curr_token;
  get_token();
  a_statement* block = handler->statement = alloc_statement(stmk_block);
  block->position = handler->position;
  start_block_scope(/*is_loop_body=*/false);
  {
    const a_flow_block flow(a_flow_block_kind::handler);
    const a_statement_slot slot(block->statements);
    {
      const a_stop_token parenthesis(tok_rparen);
      required_token(tok_lparen, ec_exp_lparen);
      handler->parameter = handler_declaration();
      required_token(tok_rparen, ec_exp_rparen);
    }
    scan_block(a_flow_block_kind::plain);
  }
  finish_block_scope(block);
  block->end_position = curr_body.construct_end;
  return handler;
}

}  // namespace

// try { ... } catch (...) { ... }
void try_statement() {
  if (!exceptions_are_enabled()) diagnostic(ec_no_exception_support);
  if (inside_statement_expression()) diagnostic(ec_bad_statement_in_statement_expr);
  a_statement* whole = start_statement(stmk_try_block);
  innermost_function_scope->routine->contains_try_block = true;
  const a_reachability at_start = curr_body.flow;
  get_token();
  {
    const a_statement_slot slot(whole->statements);
    scan_block(a_flow_block_kind::try_block);
  }
  a_reachability at_end = curr_body.flow;
  required_token_no_advance(tok_catch, ec_missing_handler);
  for (a_handler** link = &whole->handlers; curr_token == tok_catch; link = &(*link)->next) {
    curr_body.flow = at_start;
    a_handler* handler = scan_handler();
    check_earlier_handlers(*whole, *handler);
    *link = handler;
    at_end |= curr_body.flow;
  }
  curr_body.flow = at_end;
  whole->end_position = curr_body.construct_end;
}

}  // namespace fe
