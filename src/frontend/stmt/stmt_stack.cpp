// Attaches new statements to the body that is being scanned.
#include "frontend/stmt/stmt_stack.h"

#include "frontend/classes/pending_bodies.h"
#include "frontend/il/alloc.h"
#include "frontend/il/entity_lists.h"
#include "frontend/lex/scanner.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/scope_stack.h"

namespace fe {
namespace {

// Builds the statement tree through the shared curr_body. add_statement_at_stmt_pos writes a new
// statement where next_link points and moves the link to that statement's own next field, so
// statements chain in source order. Jumps and labels also change curr_body.flow, which is copied
// into blocks as they close and read by the unreachable-code warning. Entities declared along the
// way are appended in the same manner to the open declaration statement, with entity_of giving an
// empty entry for kinds that aren't listed.
an_il_entity_list_entry entity_of(const a_symbol* symbol) {
  switch (symbol->kind) {
    case sk_variable:
      return {nullptr, iek_variable, symbol->variable};
    case sk_routine:
      return {nullptr, iek_routine, symbol->routine};
    case sk_constant:
      return {nullptr, iek_constant, symbol->constant};
    default:
      if (symbol->kind == sk_type || symbol->is_tag()) return {nullptr, iek_type, symbol->type};
      return {};
  }
}

bool is_jump(a_statement_kind kind) {
  return kind == stmk_goto || kind == stmk_assigned_goto || kind == stmk_return;
}

}  // namespace

a_statement* add_statement_at_stmt_pos(a_statement_kind kind, a_source_position position) {
  a_statement* statement = alloc_statement(kind);
  statement->position = position;
  *curr_body.next_link = statement;
  curr_body.next_link = &statement->next;
  if (is_jump(kind)) curr_body.flow = unreachable;
  return statement;
}

void a_statement_slot::close() {
  // An empty field or a single statement stays as it is. With two statements a and b, the field
  // ends up holding one block whose list is a, b.
  if (!field_ || !field_->next) return;
  a_statement* block = alloc_statement(stmk_block);
  block->statements = field_;
  block->block->end_of_block_reachable = curr_body.flow.stmt_is_reachable;
  field_ = block;
}

void start_block_scope(bool is_loop_body) {
  push_scope(sck_block);
  if (is_loop_body) innermost_scope().loop_body_depth = depth_scope_stack;
}

void finish_block_scope(a_statement* block) {
  // This and the reads of innermost_scope() must come before pop_scope, after which the innermost
  // scope would be the enclosing one.
  if (is_cplusplus()) scan_pending_bodies(a_body_time::end_of_definition);
  block->block->end_of_block_reachable = curr_body.flow.stmt_is_reachable;
  block->block->assoc_scope = innermost_scope().il_scope;
  if (block->block->assoc_scope) block->block->assoc_scope->assoc_block = block;
  pop_scope();
}

a_label* alloc_local_label() {
  a_label* label = alloc_label();
  add_to_labels_list(label, innermost_function_scope);
  return label;
}

a_statement* define_label(a_label* label, a_source_position position) {
  // Read before flow is reset below, or each label would seem to be reached from above, even one
  // right behind a `return`.
  label->reachable_by_fall_through = curr_body.flow.stmt_is_reachable;
  label->exec_stmt = add_statement_at_stmt_pos(stmk_label, position);
  label->exec_stmt->label = label;
  curr_body.flow = reachable;
  return label->exec_stmt;
}

void finish_with_semicolon(a_statement* statement) {
  curr_body.construct_end = end_pos_curr_token;
  // The semicolon's end has to be taken while it is still the current token.
  if (statement) statement->end_position = end_pos_curr_token;
  required_token(tok_semicolon, ec_exp_semicolon);
}

bool inside_statement_expression() { return curr_body.inside_statement_expression; }

void warn_if_code_is_unreachable(an_error_code message, a_source_position position) {
  // The flag lasts until flow is assigned anew, as by define_label, so a later dead stretch is
  // reported again.
  if (curr_body.flow.stmt_is_reachable || curr_body.flow.unreachable_reported) return;
  pos_diagnostic(message, position);
  curr_body.flow.unreachable_reported = true;
}

void record_entity_in_decl_stmt_if_needed(a_symbol* symbol) {
  if (!symbol || !curr_body.decl_statement) return;
  const int depth = scope_depth_of_symbol(symbol);
  // A negative depth means no open scope to look at, and it must be ruled out before scope_stack
  // is indexed.
  if (depth < 0 || (scope_stack[depth].kind != sck_block && scope_stack[depth].kind != sck_function)) return;
  const an_il_entity_list_entry entry = entity_of(symbol);
  if (!entry.entity) return;
  *curr_body.next_entity_link = new_il(entry);
  curr_body.next_entity_link = &(*curr_body.next_entity_link)->next;
}

}  // namespace fe
