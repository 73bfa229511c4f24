// Walks a finished function, or the file scope, and lowers what it meets from the leaves up.
#include "frontend/lower/lower.h"

#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/expressions.h"
#include "frontend/il/walk.h"
#include "frontend/lower/complex.h"
#include "frontend/lower/init_lower.h"
#include "frontend/lower/inline.h"
#include "frontend/lower/lower_operators.h"
#include "frontend/lower/temporaries.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

bool has_condition(const a_statement* statement) {
  const a_statement_kind kind = statement->kind;
  return statement->expr &&
         (kind == stmk_if || kind == stmk_while || kind == stmk_end_test_while || kind == stmk_for);
}

bool is_cast_to_void(const an_expr_node* node) {
  return is_operation(node, eok_cast) && is_void_type(node->type);
}

class a_c99_lowering final : public an_il_walker {
 public:
  void lower_static_initializers(const a_scope* scope) {
    check_stack();
    for (const a_variable* variable : each(scope->variables)) {
      if (variable->init_kind == initk_static) traverse(variable->initializer.constant);
    }
    if (scope->kind == sck_file) return;
    for (const a_scope* block : each(scope->scopes)) lower_static_initializers(block);
  }

 private:
  bool enter_statement(a_statement* statement) override {
    open_statements_.push_back(statement);
    code_pos_for_lowering = statement->position;
    begin_statement_temporaries();
    if (is_whole_statement(statement->expr) && is_cast_to_void(statement->expr)) {
      overwrite_node(statement->expr, statement->expr->operands);
    }
    if (statement->kind == stmk_init) lower_overridden_initializers(statement->dynamic_init);
    return true;
  }

  void leave_statement(a_statement* statement) override {
    code_pos_for_lowering = statement->position;
    if (has_condition(statement)) {
      normalize_boolean_controlling_expr(statement->expr);
    } else if (statement->kind == stmk_init) {
      lower_init_statement(statement);
    } else if (settings.inlining_enabled && is_whole_statement(statement->expr) &&
               is_operation(statement->expr, eok_call)) {
      do_inlining_of_call(statement->expr, statement);
    }
    release_reusable_temporaries();
    open_statements_.pop_back();
    if (!open_statements_.empty()) code_pos_for_lowering = open_statements_.back()->position;
  }

  bool enter_expr(an_expr_node* node) override {
    if (node->kind == enk_constant) lower_complex_constant_expr(node);
    if (node->kind == enk_temp_init) lower_overridden_initializers(node->dynamic_init);
    if (node->kind == enk_statement) ++statement_expression_depth_;
    return true;
  }

  void leave_expr(an_expr_node* node) override {
    switch (node->kind) {
      case enk_operation:
        return lower_operation(node);
      case enk_temp_init:
        return lower_temp_init(node);
      case enk_reuse_value:
        return lower_reuse_value_expr(node);
      case enk_variable:
        if (node->is_lvalue && node->variable->is_parameter) node->variable->param_used_as_lvalue = true;
        return;
      case enk_statement:
        --statement_expression_depth_;
        return;
      default:
        return;
    }
  }

  bool enter_constant(a_constant* constant) override {
    lower_c99_complex_constant(*constant);
    return true;
  }

  void lower_operation(an_expr_node* node) {
    const bool is_call = node->operation.kind == eok_call;
    lower_c99_operator(node);
    if (is_call && settings.inlining_enabled && !is_whole_statement(node)) do_inlining_of_call(node, nullptr);
  }

  void lower_overridden_initializers(const a_dynamic_init* init) {
    if (init->kind == dik_nonconstant_aggregate) traverse(init->expression);
  }

  // In a statement expression, a statement may be there for its value.
  bool is_whole_statement(const an_expr_node* node) const {
    const a_statement* statement = open_statements_.back();
    return statement->kind == stmk_expr && statement->expr == node && statement_expression_depth_ == 0;
  }

  std::vector<const a_statement*> open_statements_;
  int statement_expression_depth_ = 0;
};

// A variable that isn't common is defined here, even without an initializer.
void force_definition(a_variable* variable) {
  const bool is_not_common = variable->is_not_common || (il_header.default_nocommon && !variable->is_common);
  if (is_not_common && variable->storage_class == sc_unspecified && variable->init_kind == initk_none) {
    variable->init_kind = initk_zero;
  }
}

}  // namespace

void lower_function_body(a_scope* body) {
  if (total_errors != 0 || settings.suppress_il_lowering) return;
  const a_debug_trace trace(1, "lower_function_body");
  const a_scoped_value underway(il_lowering_underway, true);
  a_c99_lowering lowering;
  lowering.lower_static_initializers(body);
  lowering.traverse(body->assoc_block);
  forget_reusable_temporaries();
  if (settings.inlining_enabled && body->routine->is_inline) set_up_routine_for_inlining(body);
}

void lower_file_scope() {
  const a_debug_trace trace(1, "lower_file_scope");
  const a_scoped_value underway(il_lowering_underway, true);
  a_c99_lowering().lower_static_initializers(il_header.primary_scope);
  for (a_variable* variable : each(il_header.primary_scope->variables)) force_definition(variable);
  if (settings.inlining_enabled) mark_inlined_routines_as_unreferenced();
  lower_c99_nonreal_float_types();
}

}  // namespace fe
