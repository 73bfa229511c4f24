// What the rest of the front end asks of the statement scanner.
#pragma once

#include "frontend/diag/diagnostics.h"
#include "frontend/il/il_def.h"

namespace fe {

struct a_symbol;

// Scans the "{...}" of the function whose scope is the innermost. The "}" stays the current token, so that
// the caller pops the scope before anything behind it is read. But a function's try block, behind whose `try`
// the body begins, is taken with the "}" of its last handler.
a_statement* function_body(bool missing_return_is_warning, bool is_try_block = false);
// Scans the "{...}" of a statement expression. The block is attached nowhere.
a_statement* statement_expression_body();

bool inside_statement_expression();

// Appends a statement at the point where the function's body is being scanned.
a_statement* add_statement_at_stmt_pos(a_statement_kind kind, a_source_position position);
// Notes an stmk_init, whose dynamic_init names its variable, for the warning about jumps past it.
void update_init_statement_control_flow(a_statement* statement);
// Lists the symbol's entity in the declaration statement that is being scanned, if there is one.
void record_entity_in_decl_stmt_if_needed(a_symbol* symbol);
// Warns once for each stretch of code that can't be reached.
void warn_if_code_is_unreachable(an_error_code message, a_source_position position);

}  // namespace fe
