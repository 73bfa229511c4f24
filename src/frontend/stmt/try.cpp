// Try statements. Without exceptions one is an error, and its blocks are checked all the same.
#include "frontend/classes/object_spaces.h"
#include "frontend/decl/declarations.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/diag/severity.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/member_access.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/token_stream.h"
#include "frontend/overload/constructors.h"
#include "frontend/stmt/control_flow.h"
#include "frontend/stmt/scanners.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/compare.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Scans try statements and function try blocks into a stmk_try_block with a list of handlers. Both
// entry points add the statement and pass it to scan_blocks, which takes the guarded block and
// then each `catch`, comparing the new handler with the earlier ones. Reachability travels in
// curr_body.flow: handlers start from the state before the `try`, and the states at the ends of
// all blocks are merged. In a function try block of a constructor or destructor, a handler whose
// end can be reached gets a rethrow there.
bool is_usable_base(const a_type* type, const a_type* base) {
  const a_base_path path = find_base_path(type, base);
  return !path.steps.empty() && !path.is_ambiguous && is_accessible(path);
}

// A pointer that is thrown converts to that of the handler.
bool masks_pointer(const a_type* outer, const a_type* type) {
  // Qualifiers may be added but not dropped: `catch (const int*)` can take an `int*`, but `catch
  // (int*)` can't take a `const int*`, so it masks nothing there.
  if (f_get_type_qualifiers(type) & ~f_get_type_qualifiers(outer)) return false;
  return (is_void_type(outer) && !is_function_type(type)) ||
         f_types_are_compatible(outer, type, TCF_IGNORE_QUALIFIERS) || is_usable_base(type, outer);
}

// Whether `catch (outer)` takes all that `catch (type)` would.
bool masks(const a_type* outer, const a_type* type) {
  // References are stripped from both sides, so `catch (T)` and `catch (T&)` count as taking the
  // same objects.
  if (is_reference_type(outer)) outer = type_pointed_to(outer);
  if (is_reference_type(type)) type = type_pointed_to(type);
  if (f_types_are_compatible(outer, type, TCF_IGNORE_QUALIFIERS)) return true;
  if (is_pointer_type(outer) && is_pointer_type(type))
    return masks_pointer(type_pointed_to(outer), type_pointed_to(type));
  // With `catch (Base&)` before `catch (Derived&)`, outer is Base and type is Derived, and the
  // later handler is masked if Base is an unambiguous, accessible base.
  return is_usable_base(type, outer);
}

void check_earlier_handlers(const a_statement& statement, const a_handler& handler) {
  for (const a_handler* earlier : each(statement.handlers)) {
    // A handler without a parameter is `catch (...)`, which leaves nothing for those behind it.
    // Like the other test, it returns at once, so a handler gets at most one such message.
    if (!earlier->parameter) return pos_diagnostic(ec_masked_by_default_handler, handler.position);
    if (handler.parameter && !is_error_type(handler.parameter->type) &&
        masks(earlier->parameter->type, handler.parameter->type))
      return pos_diagnostic(ec_masked_by_handler, handler.position, earlier->parameter->type);
  }
}

void scan_block(a_flow_block_kind kind) {
  const a_flow_block flow(kind);
  // The brace is checked but not taken, as statement() scans the block from it. If it is missing,
  // nothing is scanned.
  if (required_token_no_advance(tok_lbrace, ec_exp_lbrace)) statement();
}

void add_rethrow() {
  an_expr_node* again = alloc_expr_node(enk_throw);
  again->type = void_type();
  again->result_is_not_used = true;
  again->throw_supplement = new_il<a_throw_supplement>();
  add_statement_at_stmt_pos(stmk_expr, pos_curr_token)->expr = again;
  // Set by hand, because add_statement_at_stmt_pos does so only for jumps, and this is an
  // expression statement.
  curr_body.flow = unreachable;
}

// catch ( declaration ) { ... }    The block around it holds the parameter.
a_handler* scan_handler(a_declared_part part, bool throws_again) {
  a_handler* handler = new_il<a_handler>();
  handler->position = pos_curr_token;
  get_token();
  a_statement* block = handler->statement = alloc_statement(stmk_block);
  block->position = handler->position;
  start_block_scope(/*is_loop_body=*/false);
  innermost_scope().declares = part;
  {
    const a_flow_block flow(a_flow_block_kind::handler);
    // The slot sends the handler's body, and a rethrow behind it, to the list of the outer block.
    // It is gone again before finish_block_scope runs.
    const a_statement_slot slot(block->statements);
    {
      const a_stop_token parenthesis(tok_rparen);
      required_token(tok_lparen, ec_exp_lparen);
      handler->parameter = handler_declaration();
      required_token(tok_rparen, ec_exp_rparen);
    }
    const bool is_constructor = special_kind_of(innermost_function_scope->routine) == sfk_constructor;
    // Destructors throw again too but don't set the flag. The `||` keeps it set in a try statement
    // nested inside such a handler.
    const a_scoped_value in_constructor(
        curr_body.in_handler_of_constructor,
        curr_body.in_handler_of_constructor || (throws_again && is_constructor));
    scan_block(a_flow_block_kind::plain);
    // Done while the slot is still alive, so the throw lands behind the body. The flow becomes
    // unreachable, so this handler adds no path to the end of the whole statement.
    if (throws_again && curr_body.flow.stmt_is_reachable) add_rethrow();
  }
  finish_block_scope(block);
  block->end_position = curr_body.construct_end;
  return handler;
}

// From the "{" to behind the last handler.
void scan_blocks(a_statement* whole, a_declared_part part, bool handlers_throw_again) {
  innermost_function_scope->routine->contains_try_block = true;
  // An exception can leave the guarded block before its end, so a handler is as reachable as the
  // `try` itself, even if the block ends in `return`.
  const a_reachability at_start = curr_body.flow;
  {
    const a_statement_slot slot(whole->statements);
    const a_scoped_value depth(depth_around_try_block, depth_scope_stack);
    scan_block(a_flow_block_kind::try_block);
  }
  a_reachability at_end = curr_body.flow;
  // `catch` stays current, because scan_handler records its position before moving on. If there is
  // none, the loop doesn't run and the list of handlers stays empty.
  required_token_no_advance(tok_catch, ec_missing_handler);
  for (a_handler** link = &whole->handlers; curr_token == tok_catch; link = &(*link)->next) {
    curr_body.flow = at_start;
    a_handler* handler = scan_handler(part, handlers_throw_again);
    // Compared before it is linked, so that the list holds only earlier handlers. Otherwise the
    // handler would be found to mask itself.
    check_earlier_handlers(*whole, *handler);
    *link = handler;
    // For `try { return 1; } catch (...) { }` at_end starts as unreachable, the handler ends
    // reachable, and so the code behind the statement can be reached.
    at_end |= curr_body.flow;
  }
  curr_body.flow = at_end;
  whole->end_position = curr_body.construct_end;
}

void check_exception_support() {
  // This returns only from the check. The callers go on to scan the blocks, so errors in them are
  // still found.
  if (!exceptions_are_enabled()) return diagnostic(ec_no_exception_support);
  embedded_cplusplus_noncompliance_diagnostic(pos_curr_token, ec_exceptions_in_embedded_cplusplus);
  if (!settings.microsoft_mode || !settings.warn_on_try_statement) return;
  diagnostic(ec_exception_handler_used);
  set_severity_for_error_number(ec_exception_handler_used, a_severity_change::show_once, true);
}

}  // namespace

// try { ... } catch (...) { ... }
void try_statement() {
  check_exception_support();
  if (inside_statement_expression()) diagnostic(ec_bad_statement_in_statement_expr);
  a_statement* whole = start_statement(stmk_try_block);
  get_token();
  scan_blocks(whole, a_declared_part::handler, /*handlers_throw_again=*/false);
}

// An object whose member or base has failed can't be saved by a handler.
void function_try_block() {
  check_exception_support();
  const a_special_function_kind kind = special_kind_of(innermost_function_scope->routine);
  a_statement* whole = add_statement_at_stmt_pos(stmk_try_block, pos_curr_token);
  scan_blocks(whole, a_declared_part::handler_of_function, kind == sfk_constructor || kind == sfk_destructor);
  // statements is null if the "{" was missing and nothing was scanned.
  if (whole->statements) whole->statements->block->is_function_try_block = true;
}

}  // namespace fe
