// Scans labels and the statements that jump: `goto`, `break`, `continue` and `return`.
#include "frontend/classes/lambdas.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/classes/special_members.h"
#include "frontend/decl/attributes.h"
#include "frontend/decl/auto_types.h"
#include "frontend/decl/declarations.h"
#include "frontend/decl/initializer_lists.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/expr.h"
#include "frontend/expr/expr_stack.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/token_stream.h"
#include "frontend/overload/constructors.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/stmt/control_flow.h"
#include "frontend/stmt/scanners.h"
#include "frontend/stmt/statements.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

a_label* continue_label_of(a_breakable& loop) {
  if (!loop.continue_label) {
    loop.continue_label = alloc_local_label();
    loop.continue_label->continue_label = true;
  }
  return loop.continue_label;
}

const a_routine* curr_routine() { return innermost_function_scope->routine; }

a_type* curr_return_type() { return f_skip_typerefs(curr_routine()->type)->return_type; }

bool is_constructor_or_destructor() {
  const a_special_function_kind kind = special_kind_of(curr_routine());
  return kind == sfk_constructor || kind == sfk_destructor;
}

// What a return without a value returns all the same: 0 for `main`, else nothing.
an_expr_node* check_missing_return_value(bool at_end, a_source_position position) {
  a_type* type = curr_return_type();
  if (is_void_type(type) || is_error_type(type) || is_constructor_or_destructor()) return nullptr;
  if (is_cplusplus() && has_auto_type(type)) {
    f_skip_typerefs(curr_routine()->type)->return_type = void_type();
    return nullptr;
  }
  const a_symbol* function = curr_routine()->source_corresp.symbol;

  if (curr_routine() == il_header.main_routine && is_integral_type(type)) {
    if (!at_end) pos_diagnostic(ec_no_value_returned_in_non_void_function, position, function);
    a_constant zero;
    make_zero_of_proper_type(type, zero);
    return alloc_node_for_constant(zero);
  }
  if (!at_end || curr_body.flow.end_is_reachable) {
    pos_diagnostic(
        curr_body.missing_return_is_warning || is_cplusplus() ? es_warning : es_remark,
        at_end ? ec_implicit_return_from_non_void_function : ec_no_value_returned_in_non_void_function,
        position, function);
  }
  return nullptr;
}

a_statement* add_return(an_expr_node* value, a_source_position position) {
  if (curr_body.flow.end_is_reachable && routine_type_info(curr_routine()->type)->does_not_return)
    pos_diagnostic(ec_noreturn_function_does_return, position.seq ? position : pos_curr_token);
  a_statement* statement = add_statement_at_stmt_pos(stmk_return, position);
  statement->expr = value;
  return statement;
}

}  // namespace

a_label* break_label_of(a_breakable& target) {
  if (!target.break_label) {
    target.break_label = alloc_local_label();
    target.break_label->break_label = true;
    target.break_label->switch_break_label = !target.is_loop();
  }
  return target.break_label;
}

// identifier ":" {attributes}
void user_label() {
  const a_source_position position = pos_curr_token;
  ++curr_body.labels_seen;
  scope_stack[depth_innermost_function_scope].last_label_decl_seq = decl_seq_counter;
  a_label* label = scan_label(/*is_definition=*/true, /*is_local_declaration=*/false);
  if (label->exec_stmt) {
    pos_diagnostic(ec_already_defined, position, label->source_corresp.symbol);
    curr_body.flow = reachable;
  } else {
    define_label(label, position)->end_position = end_pos_curr_token;
    check_gotos_to_label(label);
  }
  required_token(tok_colon, ec_exp_colon);
  if (curr_token == tok_attribute) attach_attributes(scan_attributes(), label, iek_label);
}

// Takes the keyword and the ";". `label` is null where the statement is misplaced.
void scan_jump_to(a_label* label, an_error_code misplaced) {
  const a_stop_token semicolon(tok_semicolon);
  if (!label) diagnostic(misplaced);
  a_statement* statement = start_statement(label ? stmk_goto : stmk_empty);
  if (label) statement->label = label;
  get_token();
  finish_with_semicolon(statement);
}

// The code of a `__finally` would be passed over.
static void note_jump_out_of_guarded_block() {
  if (curr_body.guarded_block && !curr_body.guarded_block->first_jump_out.seq)
    curr_body.guarded_block->first_jump_out = pos_curr_token;
}

void break_statement() {
  if (curr_body.guarded_block && curr_body.breakable == curr_body.guarded_block->breakable_around)
    note_jump_out_of_guarded_block();
  a_breakable* target = curr_body.breakable;
  if (target) target->break_flow |= curr_body.flow;
  scan_jump_to(target ? break_label_of(*target) : nullptr, ec_break_must_be_in_loop_or_switch);
}

void continue_statement() {
  if (curr_body.guarded_block && curr_body.breakable == curr_body.guarded_block->breakable_around)
    note_jump_out_of_guarded_block();
  a_breakable* loop = curr_body.breakable ? curr_body.breakable->loop : nullptr;
  scan_jump_to(loop ? continue_label_of(*loop) : nullptr, ec_continue_must_be_in_loop);
}

// "goto" (identifier | "*" expression) ";"
void goto_statement() {
  note_jump_out_of_guarded_block();
  const a_stop_token semicolon(tok_semicolon);
  a_statement* statement = start_statement(next_token() == tok_star ? stmk_assigned_goto : stmk_goto);
  get_token();
  if (loop_token(tok_star)) {
    a_type* address = make_pointer_type(f_make_qualified_type(void_type(), TQ_CONST));
    statement->expr = scan_typed_expression(address, ec_assigned_goto_requires_void_ptr);
  } else if (curr_token == tok_identifier) {
    statement->label = scan_label(/*is_definition=*/false, /*is_local_declaration=*/false);
    check_goto(statement->label, statement->position);
  } else {
    statement->kind = stmk_empty;
    syntax_error(ec_exp_identifier);
  }
  if (restricts_control_flow()) pos_diagnostic(ec_opencl_sema_goto, statement->position);
  finish_with_semicolon(statement);
}

// Whether the current token begins `name;` or `(name);`. A cast of the variable would ask for another object.
static bool is_name_alone() {
  const auto token_at = [](size_t distance) {
    return distance == 0 ? curr_token : peek_token(distance).kind;
  };
  size_t depth = 0;
  while (token_at(depth) == tok_lparen) ++depth;
  if (token_at(depth) != tok_identifier) return false;
  for (size_t closed = 1; closed <= depth; ++closed)
    if (token_at(depth + closed) != tok_rparen) return false;
  return token_at(2 * depth + 1) == tok_semicolon;
}

// An object of the function that a return names alone, or null. One of an inner block may end with that.
static a_variable* returned_variable(const a_dynamic_init& init, const a_type* type) {
  const an_expr_node* source = init.kind == dik_constructor ? init.object->arguments : init.expression;
  if (source && is_operation(source, eok_address_of)) source = source->operands;
  if (!source || source->kind != enk_variable) return nullptr;
  const a_variable& variable = *source->variable;
  const a_symbol* symbol = variable.source_corresp.symbol;
  if (!symbol || scope_depth_of_symbol(symbol) != depth_innermost_function_scope) return nullptr;
  const bool is_own =
      variable.storage_class == sc_auto && !variable.is_parameter && variable.initializer.dynamic &&
      f_skip_typerefs(variable.type) == f_skip_typerefs(type) && !is_volatile_qualified_type(variable.type);
  return is_own ? source->variable : nullptr;
}

// If all returns name one object, it is built as the function's result and never copied.
void settle_returned_variable() {
  a_variable* variable = curr_body.returns_other_objects ? nullptr : curr_body.returned_variable;
  if (!variable) return;
  variable->is_function_result = true;
  a_dynamic_init* init = variable->initializer.dynamic;
  if (!init->object) init->object = alloc_record<an_object_init>();
  init->object->is_returned = true;
}

// The object is made where the caller wants it, and is the caller's.
static a_dynamic_init* make_returned_object(a_dynamic_init* init, const a_type* type, bool is_name) {
  if (!init->object) init->object = alloc_record<an_object_init>();
  init->object->destructor = nullptr;
  init->object->is_returned = true;
  a_variable* variable = init->object->returned_variable = is_name ? returned_variable(*init, type) : nullptr;
  curr_body.returns_other_objects |=
      !variable || (curr_body.returned_variable && curr_body.returned_variable != variable);
  curr_body.returned_variable = variable;
  return init;
}

static bool is_returned_as_object(const a_type* type) {
  return is_cplusplus() && !is_reference_type(type) &&
         (has_constructors(type) || !has_trivial_destructor(type));
}

static a_lambda_class* lambda_with_implicit_return() {
  a_lambda_class* lambda = is_cplusplus() ? lambda_with_body(curr_routine()) : nullptr;
  return lambda && lambda->implicit_return ? lambda : nullptr;
}

// The first return of a lambda may tell its type; the others must agree.
static a_dynamic_init* scan_first_return_or_same(a_lambda_class& lambda) {
  a_type* type = lambda.implicit_return;
  a_dynamic_init* init = scan_returned_auto(type);
  f_skip_typerefs(curr_routine()->type)->return_type = type;
  if (!settings.multiple_returns_allowed_in_implicit_return_type_lambda &&
      !std::exchange(lambda.is_single_return, true) && !is_error_type(type))
    pos_diagnostic(ec_lambda_return_must_be_only_construct, lambda.body_position);
  return init;
}

static an_expr_node* value_of_init(a_dynamic_init* init, a_type* type) {
  if (init->kind == dik_expression) return init->expression;
  if (init->kind == dik_constant) return alloc_node_for_constant(*init->constant);
  return in_expr_context(ek_normal, [=] {
    an_operand object = make_temporary_operand(type, init);
    do_operand_transformations(object);
    return make_node_from_operand(object);
  });
}

static a_dynamic_init* scan_returned_list(a_type* type) {
  if (!settings.cpp11_mode) diagnostic(ec_list_initializer_nonstandard_in_current_mode);
  if (is_object_type(type) && !is_reference_type(type)) return get_initializer(type, false);
  if (!is_error_type(type)) diagnostic(ec_bad_type_for_list_init, type);
  skip_bracketed_tokens();
  a_dynamic_init* init = alloc_dynamic_init(dik_constant);
  init->constant = alloc_error_constant();
  return init;
}

// "return" [expression] ";"
void return_statement() {
  note_jump_out_of_guarded_block();
  const a_stop_token semicolon(tok_semicolon);
  const a_source_position position = pos_curr_token;
  warn_if_code_is_unreachable(ec_code_is_unreachable, position);
  cannot_bind_to_curr_construct();
  if (curr_body.in_handler_of_constructor) diagnostic(ec_return_from_ctor_function_try_block_handler);
  get_token();

  an_expr_node* value = nullptr;
  a_dynamic_init* object = nullptr;
  const bool is_name = is_cplusplus() && is_name_alone();
  if (curr_token == tok_semicolon) {
    value = check_missing_return_value(/*at_end=*/false, position);
  } else if (a_lambda_class* lambda = lambda_with_implicit_return()) {
    a_dynamic_init* init = scan_first_return_or_same(*lambda);
    if (is_returned_as_object(curr_return_type()))
      object = make_returned_object(init, curr_return_type(), is_name);
    else
      value = value_of_init(init, curr_return_type());
  } else if (curr_token == tok_lbrace && settings.gpp_mode && !is_constructor_or_destructor()) {
    a_dynamic_init* init = scan_returned_list(curr_return_type());
    if (is_returned_as_object(curr_return_type()))
      object = make_returned_object(init, curr_return_type(), false);
    else
      value = value_of_init(init, curr_return_type());
  } else if (is_returned_as_object(curr_return_type())) {
    object = make_returned_object(scan_object_initializer(curr_return_type(), /*is_returned=*/true),
                                  curr_return_type(), is_name);
  } else {
    const bool may_return_value = !is_constructor_or_destructor();
    if (!may_return_value) diagnostic(ec_value_returned_in_constructor);
    value = scan_return_expression(may_return_value ? curr_return_type() : error_type(),
                                   ec_bad_return_value_type);
    // GNU C lets a void function return a value, which is dropped.
    if (is_void_type(curr_return_type()))
      add_statement_at_stmt_pos(stmk_expr, position)->expr = std::exchange(value, nullptr);
  }
  a_statement* statement = add_return(value, position);
  statement->dynamic_init = object;
  finish_with_semicolon(statement);
}

void add_implicit_return() {
  add_return(check_missing_return_value(/*at_end=*/true, pos_curr_token), null_source_position);
}

}  // namespace fe
