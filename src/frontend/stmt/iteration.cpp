// Scans the three loops. `break` and `continue` become jumps to labels behind the loop and behind its body.
#include "frontend/decl/declarations.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/expr.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/expressions.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/for_each.h"
#include "frontend/stmt/scanners.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/redeclarations.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// What the loops have in common.
class a_loop {
 public:
  // Takes the keyword. A label in the body may make a loop useful that can't be reached from before, so
  // that is only judged behind the body.
  explicit a_loop(a_statement_kind kind) : a_loop(kind, pos_curr_token) { get_token(); }
  // Behind the keyword.
  a_loop(a_statement_kind kind, a_source_position position)
      : statement(add_statement_at_stmt_pos(kind, position)),
        entry_flow_(std::exchange(curr_body.flow, reachable)) {
    process_curr_construct_pragmas(nullptr, statement);
    breakable_.loop = &breakable_;
    breakable_.switch_statement = curr_body.breakable ? curr_body.breakable->switch_statement : nullptr;
  }

  // What it declares lives anew in each iteration.
  void take_condition(const a_condition& condition) {
    statement->expr = condition.expr;
    declaration_ = condition.declaration;
  }
  // Runs at the beginning of each iteration.
  void take_element(a_statement* element) { element_ = element; }
  void scan_body();
  void finish();

  a_statement* const statement;

 private:
  void warn_if_unreachable(uint64_t labels_before_body);
  void test_declared_condition();

  a_statement* declaration_ = nullptr;
  a_statement* element_ = nullptr;
  const a_reachability entry_flow_;
  a_breakable breakable_;
};

void a_loop::warn_if_unreachable(uint64_t labels_before_body) {
  if (entry_flow_.stmt_is_reachable || entry_flow_.unreachable_reported) return;
  if (curr_body.labels_seen != labels_before_body) return;
  pos_diagnostic(ec_loop_not_reachable, statement->position);
  curr_body.flow.unreachable_reported = true;
}

static void append(a_statement* statements) {
  *curr_body.next_link = statements;
  while (*curr_body.next_link) curr_body.next_link = &(*curr_body.next_link)->next;
}

// while (T x = f()) body  is  while (1) { T x = f(); if (x) ; else break; body }
void a_loop::test_declared_condition() {
  append(declaration_);
  a_statement* test = add_statement_at_stmt_pos(stmk_if, statement->position);
  test->expr = std::exchange(statement->expr, node_for_integer_constant(1, ik_int));
  a_statement* exit = test->else_statement = alloc_statement(stmk_goto);
  exit->position = statement->position;
  exit->label = break_label_of(breakable_);
  breakable_.break_flow |= curr_body.flow;
}

void a_loop::scan_body() {
  const uint64_t labels_before_body = curr_body.labels_seen;
  const a_scoped_value innermost(curr_body.breakable, &breakable_);
  a_statement_slot slot(statement->loop_statement);
  if (declaration_) test_declared_condition();
  if (element_) append(element_);
  dependent_statement(/*is_loop_body=*/true);
  warn_if_unreachable(labels_before_body);
  if (breakable_.continue_label) define_label(breakable_.continue_label, null_source_position);
  if (declaration_ && statement->kind == stmk_for && statement->for_loop->increment) {
    add_statement_at_stmt_pos(stmk_expr, statement->position)->expr =
        std::exchange(statement->for_loop->increment, nullptr);
  }
  slot.close();
}

void a_loop::finish() {
  statement->end_position = curr_body.construct_end;
  if (!statement->expr || is_constant_true(statement->expr))
    curr_body.flow = unreachable;
  else if (statement->kind != stmk_end_test_while)
    curr_body.flow |= entry_flow_;  // the body may not run at all
  if (breakable_.break_label) define_label(breakable_.break_label, null_source_position);
}

// "while" "(" condition ")" statement
void scan_while() {
  a_loop loop(stmk_while);
  loop.take_condition(scan_condition_in_parentheses(scan_boolean_controlling_expression));
  loop.scan_body();
  loop.finish();
}

// "do" statement "while" "(" expression ")" ";"
void scan_do() {
  a_loop loop(stmk_end_test_while);
  {
    const a_stop_token while_keyword(tok_while);
    loop.scan_body();
  }
  const a_stop_token semicolon(tok_semicolon);
  const bool has_condition = required_token(tok_while, ec_exp_while);
  loop.statement->expr = error_node();
  if (has_condition) {
    required_token(tok_lparen, ec_exp_lparen);
    const a_stop_token parenthesis(tok_rparen);
    loop.statement->expr = scan_boolean_controlling_expression();
    required_token(tok_rparen, ec_exp_rparen);
  }
  finish_with_semicolon(loop.statement);
  loop.finish();
}

void for_init_statement(a_for_loop& for_loop) {
  a_statement_slot slot(for_loop.initialization);
  loop_token(tok_extension);
  innermost_scope().declares = a_declared_part::for_init;
  if ((is_cplusplus() || settings.c99_mode) &&
      is_decl_start(an_undeclared_name_guess::before_identifier_or_star))
    declaration_statement();
  else if (!loop_token(tok_semicolon))
    expression_statement();
  slot.close();
}

// It runs behind the body, which may set what it reads.
an_expr_node* scan_for_increment() {
  const a_scoped_value flow(curr_body.flow, reachable);
  const a_scoped_value quiet(settings.suppress_used_before_set_warnings, true);
  return scan_void_expression();
}

// "(" (declaration | [expression] ";") [condition] ";" [expression] ")"
void scan_for_header(a_loop& loop) {
  a_statement* const statement = loop.statement;
  required_token(tok_lparen, ec_exp_lparen);
  const a_stop_token parenthesis(tok_rparen);
  {
    const a_stop_token semicolon(tok_semicolon);
    for_init_statement(*statement->for_loop);
    if (curr_token != tok_semicolon) loop.take_condition(scan_condition(scan_boolean_controlling_expression));
    required_token(tok_semicolon, ec_exp_semicolon);
  }
  if (curr_token != tok_rparen) statement->for_loop->increment = scan_for_increment();
  required_token(tok_rparen, ec_exp_rparen);
}

// Whether the scope around the loop has the name, and not from an earlier loop. Microsoft's compiler has
// warned of that.
bool is_taken_around_loop(const a_symbol* symbol) {
  if (!settings.microsoft_mode) return false;
  const a_symbol* older = symbol->next_in_name_chain;
  return older && older->scope_number == scope_stack[depth_scope_stack - 1].number &&
         !is_known_behind_loop(older);
}

// In C++ before 1998 the loop's variables are known behind it too. An object that the loop destroys is not.
void declare_behind_loop() {
  for (const a_symbol* symbol = innermost_scope().symbols; symbol; symbol = symbol->next_in_scope) {
    if (symbol->kind == sk_variable && !is_taken_around_loop(symbol) &&
        !is_class_struct_union_type(skip_array_types(symbol->variable->type)))
      enter_copy_of_symbol(symbol, depth_scope_stack - 1, /*quiet=*/false);
  }
}

void scan_for_each() {
  const a_source_position position = pos_curr_token;
  get_token();
  const a_for_each_header header = scan_for_each_header();
  a_loop loop(stmk_for, position);
  loop.statement->expr = header.condition;
  loop.statement->for_loop->increment = header.advance;
  loop.take_element(header.element);
  loop.scan_body();
  loop.finish();
}

void scan_for() {
  a_loop loop(stmk_for);
  scan_for_header(loop);
  loop.scan_body();
  loop.finish();
  const bool is_known_behind_loop =
      settings.use_nonstandard_for_init_scope || settings.microsoft_type_dependent_for_init_scope;
  if (is_known_behind_loop && is_cplusplus()) declare_behind_loop();
  if (settings.warning_on_for_init_difference && is_cplusplus()) note_names_of_loop();
}

}  // namespace

void while_statement() { scan_in_implicit_block(scan_while); }
void do_statement() { scan_in_implicit_block(scan_do); }
void for_statement() { scan_in_implicit_block(at_for_each() ? scan_for_each : scan_for); }

}  // namespace fe
