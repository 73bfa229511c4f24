// The scanners of the kinds of statement. Each starts at the statement's first token.
#pragma once

#include "frontend/driver/settings.h"
#include "frontend/stmt/stmt_stack.h"

namespace fe {

// A GPU runs irreducible control flow only at a price.
inline bool restricts_control_flow() {
  return settings.kiv_opencl_language_version != opencl_none && !is_x86_target();
}

// statements.cpp

// A statement with the labels before it.
void statement();
// The statement that an `if`, a `switch` or a loop controls; it is always a block.
void dependent_statement(bool is_loop_body = false);
// C99 makes a block of each selection and iteration statement.
void scan_in_implicit_block(void (*scan)(), bool is_loop_body = false);
void declaration_statement();
void expression_statement();
// Warns if it can't be reached, and binds the waiting pragmas to it.
a_statement* start_statement(a_statement_kind kind);
// A condition may declare a variable, whose value it then is.
struct a_condition {
  an_expr_node* expr = nullptr;
  a_statement* declaration = nullptr;  // the statements that declare the variable; attached nowhere
};
// Whether the current token begins such a declaration.
bool at_condition_declaration();
a_condition scan_condition(an_expr_node* (*scan_expression)(a_symbol*));
// "(" condition ")"
a_condition scan_condition_in_parentheses(an_expr_node* (*scan_expression)(a_symbol*));
// The statement was the one that `link` was given last.
void put_before(a_statement** link, a_statement* declaration);

// try.cpp
void try_statement();
// Of a function's body, from behind the `try` on.
void function_try_block();

// structured_exceptions.cpp
void microsoft_try_statement();
void leave_statement();

// selection.cpp
void if_statement();
void switch_statement();
void case_label();
void default_label();
bool is_constant_true(const an_expr_node* condition);

// iteration.cpp
void while_statement();
void do_statement();
void for_statement();

// jumps.cpp
// The jump of a keyword and the ";" behind it. Without a label the keyword is misplaced.
void scan_jump_to(a_label* label, an_error_code misplaced);
void user_label();
void break_statement();
void continue_statement();
void goto_statement();
void return_statement();
void settle_returned_variable();
// The return at the end of a body that control can fall out of.
void add_implicit_return();

}  // namespace fe
