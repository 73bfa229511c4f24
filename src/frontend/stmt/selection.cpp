// Scans `if` and `switch`, and the labels of a switch.
#include <map>

#include "frontend/driver/settings.h"
#include "frontend/expr/expr.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/lex/scanner.h"
#include "frontend/stmt/control_flow.h"
#include "frontend/stmt/scanners.h"
#include "frontend/stmt/statements.h"
#include "frontend/types/folding.h"
#include "frontend/types/integers.h"
#include "frontend/types/predicates.h"

namespace fe {

struct a_switch_in_progress {
  a_statement* statement;
  a_reachability entry_flow;
  a_switch_jumps jumps;
  a_switch_case_entry** next_case_link;
  std::map<a_wide_integer, a_switch_case_entry*> cases_by_value{};  // a range by its lower end
};

namespace {

void scan_branch(a_statement*& branch) {
  const a_statement_slot slot(branch);
  dependent_statement();
}

// "if" "(" condition ")" statement ["else" statement]
void scan_if() {
  a_statement** const link = curr_body.next_link;
  a_statement* statement = start_statement(stmk_if);
  get_token();
  const a_condition condition = scan_condition_in_parentheses(scan_boolean_controlling_expression);
  statement->expr = condition.expr;
  put_before(link, condition.declaration);
  if (curr_token == tok_semicolon && next_token() != tok_else) diagnostic(ec_empty_then_statement);

  const a_reachability entry_flow = curr_body.flow;
  {
    const a_stop_token else_keyword(tok_else);
    scan_branch(statement->then_statement);
  }
  if (loop_token(tok_else)) {
    if (curr_token == tok_semicolon) diagnostic(ec_empty_else_statement);
    const a_reachability then_flow = std::exchange(curr_body.flow, entry_flow);
    scan_branch(statement->else_statement);
    curr_body.flow |= then_flow;
  } else if (!is_constant_true(statement->expr)) {
    curr_body.flow |= entry_flow;
  }
  statement->end_position = curr_body.construct_end;
}

void link_sorted_cases(const a_switch_in_progress& open_switch) {
  a_switch_case_entry** link = &open_switch.statement->switch_descr->sorted_cases;
  for (const auto& [value, entry] : open_switch.cases_by_value) {
    *link = entry;
    link = &entry->next_on_sorted_list;
  }
}

// "switch" "(" condition ")" statement
void scan_switch() {
  a_statement** const link = curr_body.next_link;
  a_statement* statement = start_statement(stmk_switch);
  get_token();
  const a_condition selector = scan_condition_in_parentheses(scan_integer_expression);
  statement->expr = selector.expr;
  put_before(link, selector.declaration);
  if (statement->expr->kind == enk_constant)
    pos_diagnostic(ec_switch_selector_expr_is_constant, statement->position);

  a_switch_in_progress open_switch{statement, curr_body.flow, a_switch_jumps(statement->position),
                                   &statement->switch_descr->cases};
  a_breakable breakable;
  breakable.loop = curr_body.breakable ? curr_body.breakable->loop : nullptr;
  breakable.switch_statement = &open_switch;
  curr_body.flow = unreachable;  // the body is entered only through its labels
  {
    const a_scoped_value innermost(curr_body.breakable, &breakable);
    scan_branch(statement->body_statement);
  }
  link_sorted_cases(open_switch);
  open_switch.jumps.report();
  statement->end_position = curr_body.construct_end;

  a_reachability exit_flow = curr_body.flow;
  if (!statement->switch_descr->default_case) exit_flow |= open_switch.entry_flow;
  if (breakable.break_label) {
    curr_body.flow = exit_flow;
    define_label(breakable.break_label, null_source_position);
    exit_flow |= breakable.break_flow;
  }
  curr_body.flow = exit_flow;
}

// Null after a message.
a_switch_in_progress* switch_of_label(an_error_code misplaced) {
  if (curr_body.breakable && curr_body.breakable->switch_statement)
    return curr_body.breakable->switch_statement;
  diagnostic(misplaced);
  curr_body.flow = reachable;
  return nullptr;
}

// In the selector's type; null after an error.
a_constant* scan_case_label_value(const a_switch_in_progress* open_switch) {
  const a_source_position position = pos_curr_token;
  a_constant value = scan_case_label_expression();
  if (!open_switch || !is_integral_type(open_switch->statement->expr->type)) return nullptr;
  if (value.kind == ck_integer)
    type_change_constant(value, open_switch->statement->expr->type, /*is_implicit=*/true,
                         {position, true, true});
  if (value.kind != ck_integer) return nullptr;
  a_constant* constant = alloc_unshared_constant(value);
  constant->source_corresp.decl_position = position;
  return constant;
}

a_switch_case_entry* add_case_entry(a_switch_in_progress& open_switch, a_source_position position) {
  auto* entry = new_il<a_switch_case_entry>();
  entry->position = position;
  entry->reachable_by_fall_through = curr_body.flow.stmt_is_reachable;
  entry->stmt = add_statement_at_stmt_pos(stmk_switch_case, position);
  entry->stmt->end_position = end_pos_curr_token;
  entry->stmt->switch_statement = open_switch.statement;
  entry->stmt->case_entry = entry;
  *open_switch.next_case_link = entry;
  open_switch.next_case_link = &entry->next;
  open_switch.jumps.add_case_label();
  return entry;
}

a_wide_integer highest_value(const a_switch_case_entry* entry) {
  return value_of_integer_constant(*(entry->range_end ? entry->range_end : entry->case_value));
}

// The ranges that are there don't overlap, so only the last that begins in or below the new one can.
void enter_switch_case(a_switch_in_progress& open_switch, a_switch_case_entry* entry) {
  const a_wide_integer lowest = value_of_integer_constant(*entry->case_value);
  const auto above = open_switch.cases_by_value.upper_bound(highest_value(entry));
  if (above != open_switch.cases_by_value.begin()) {
    const a_switch_case_entry* earlier = std::prev(above)->second;
    if (highest_value(earlier) >= lowest)
      return pos_diagnostic(ec_case_label_conflict, entry->position, earlier->position);
  }
  open_switch.cases_by_value.emplace_hint(above, lowest, entry);
}

}  // namespace

bool is_constant_true(const an_expr_node* condition) {
  if (is_operation(condition, eok_bool_cast)) condition = condition->operands;
  while (is_operation(condition, eok_comma)) condition = condition->operands->next;
  return condition->kind == enk_constant && condition->constant->kind != ck_error &&
         constant_truth_value(*condition->constant).value_or(false);
}

void if_statement() { scan_in_implicit_block(scan_if); }

void switch_statement() { scan_in_implicit_block(scan_switch); }

// "case" constant ["..." constant] ":"
void case_label() {
  const a_stop_token colon(tok_colon);
  const a_source_position position = pos_curr_token;
  ++curr_body.labels_seen;
  a_switch_in_progress* open_switch = switch_of_label(ec_case_label_must_be_in_switch);
  // The loop gets a second entry, which costs time as a goto may.
  if (open_switch && curr_body.breakable->is_loop() && restricts_control_flow())
    diagnostic(ec_opencl_sema_interlaceswitchloop);
  get_token();

  a_constant* value = scan_case_label_value(open_switch);
  a_constant* range_end = is_gnu() && loop_token(tok_ellipsis) ? scan_case_label_value(open_switch) : nullptr;
  if (value && range_end && cmp_integer_constants(*value, *range_end) > 0) {
    pos_diagnostic(ec_invalid_case_range, range_end->source_corresp.decl_position);
    range_end = nullptr;
  }
  if (value) {
    a_switch_case_entry* entry = add_case_entry(*open_switch, position);
    entry->case_value = value;
    entry->range_end = range_end;
    entry->position = value->source_corresp.decl_position;
    enter_switch_case(*open_switch, entry);
  }
  if (open_switch) curr_body.flow |= open_switch->entry_flow;
  required_token(tok_colon, ec_exp_colon);
}

// "default" ":"
void default_label() {
  const a_stop_token colon(tok_colon);
  const a_source_position position = pos_curr_token;
  a_switch_in_progress* open_switch = switch_of_label(ec_default_label_must_be_in_switch);
  get_token();
  if (open_switch) {
    a_switch_case_entry* entry = add_case_entry(*open_switch, position);
    a_switch_case_entry*& default_case = open_switch->statement->switch_descr->default_case;
    if (default_case)
      pos_diagnostic(ec_default_label_appears_more_than_once, position);
    else
      default_case = entry;
    curr_body.flow |= open_switch->entry_flow;
  }
  required_token(tok_colon, ec_exp_colon);
}

}  // namespace fe
