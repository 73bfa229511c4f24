// Walks a finished function, or the file scope, and lowers what it meets from the leaves up.
#include "frontend/lower/lower.h"

#include <unordered_set>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/il/expressions.h"
#include "frontend/il/walk.h"
#include "frontend/il_text/debug_display.h"
#include "frontend/lower/complex.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/cxx_operators.h"
#include "frontend/lower/exceptions.h"
#include "frontend/lower/init_lower.h"
#include "frontend/lower/inline.h"
#include "frontend/lower/lower_operators.h"
#include "frontend/lower/member_functions.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/type_info.h"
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

// Looks for a place within a statement to which a jump from outside may lead.
class a_target_search final : public an_il_walker {
 public:
  bool finds_target(a_statement* statement) {
    traverse(statement);
    return terminated();
  }

 private:
  bool enter_expr(an_expr_node*) override { return false; }
  bool enter_statement(a_statement* statement) override {
    switches_ += statement->kind == stmk_switch;
    if ((statement->kind == stmk_label && statement->label->source_corresp.name) ||
        (statement->kind == stmk_switch_case && switches_ == 0))
      terminate();
    return true;
  }
  void leave_statement(a_statement* statement) override { switches_ -= statement->kind == stmk_switch; }

  int switches_ = 0;
};

class a_c99_lowering final : public an_il_walker {
 public:
  explicit a_c99_lowering(const a_scope* body = nullptr)
      : constructed_(body && is_cplusplus_ && special_kind_of(body->routine) == sfk_constructor
                         ? body->parameters
                         : nullptr) {}

  void lower_static_initializers(const a_scope* scope) {
    check_stack();
    for (const a_variable* variable : each(scope->variables)) {
      if (variable->init_kind == initk_static) traverse(variable->initializer.constant);
    }
    if (scope->kind == sck_file) return;
    for (const a_scope* block : each(scope->scopes)) lower_static_initializers(block);
  }

 private:
  // The newest objects where a statement and its latest full expression began.
  struct an_open_statement {
    const a_statement* statement;
    a_dynamic_init* newest_object;
    a_dynamic_init* newest_before_expr;
  };

  bool enter_statement(a_statement* statement) override {
    open_statements_.push_back({statement, newest_living_object, newest_living_object});
    code_pos_for_lowering = statement->position;
    db_trace("lower_statement",
             [&] { return "C99 Statement before lowering: " + db_statement(statement) + '\n'; });
    begin_statement_temporaries();
    if (is_whole_statement(statement->expr) && is_cast_to_void(statement->expr)) {
      overwrite_node(statement->expr, statement->expr->operands);
    }
    if (statement->kind == stmk_init) enter_initialization(statement->dynamic_init);
    if (statement->kind == stmk_return && statement->dynamic_init)
      enter_initialization(statement->dynamic_init);
    if (statement->kind == stmk_try_block) return traverse_try_block(statement), false;
    return true;
  }

  void traverse_try_block(a_statement* statement) {
    a_try_lowering lowering(statement);
    traverse(statement->statements);
    for (a_handler* handler : each(statement->handlers)) {
      lowering.begin_handler();
      traverse(handler->statement);
      lowering.end_handler(*handler);
    }
    lowering.finish();
  }

  void leave_statement(a_statement* statement) override {
    code_pos_for_lowering = statement->position;
    if (has_condition(statement)) {
      normalize_boolean_controlling_expr(statement->expr);
    } else if (statement->kind == stmk_init) {
      if (temporaries_outlive_expression()) prolong_temporaries(open_statements_.back().newest_object);
      lower_init_statement(statement, open_statements_.back().newest_object);
    } else if (settings.inlining_enabled && is_whole_statement(statement->expr) &&
               is_operation(statement->expr, eok_call)) {
      do_inlining_of_call(statement->expr, statement);
    }
    release_reusable_temporaries();
    lower_jump(statement);
    a_dynamic_init* const kept = open_statements_.back().newest_object;
    open_statements_.pop_back();
    if (newest_living_object != kept) end_scope(statement, kept);
    db_trace("lower_statement",
             [&] { return "C99 Statement after lowering: " + db_statement(statement) + '\n'; });
    if (open_statements_.empty()) return;
    code_pos_for_lowering = open_statements_.back().statement->position;
    open_statements_.back().newest_before_expr = newest_living_object;
  }

  void lower_jump(a_statement* statement) {
    if (statement->kind == stmk_label) note_label(statement->label);
    if (statement->kind == stmk_goto) lower_goto(statement);
    if (statement->kind != stmk_return) return;
    if (constructed_) statement->expr = var_rvalue_expr(constructed_);
    lower_return(statement, open_statements_.back().newest_object);
  }

  bool is_for_initialization(const a_statement* statement) const {
    const a_statement* outer = open_statements_.empty() ? nullptr : open_statements_.back().statement;
    return outer && outer->kind == stmk_for && outer->for_loop->initialization == statement;
  }

  // The objects of a block die at its end, and those that a `for` declares behind the loop.
  void end_scope(a_statement* statement, a_dynamic_init* kept) {
    if (statement->kind == stmk_for) {
      change_statement_into_block(statement)->next = alloc_expr_statement(end_object_lives_down_to(kept));
    } else if (statement->kind == stmk_block && !is_for_initialization(statement)) {
      end_block(statement, kept);
    }
  }

  // The last statement of a statement expression may be its value.
  static void end_block(a_statement* block, a_dynamic_init* kept) {
    a_statement* last = block->statements;
    while (last->next) last = last->next;
    const bool is_value =
        block->block->is_statement_expression && last->kind == stmk_expr && !is_void_type(last->expr->type);
    if (is_value) return end_full_expression(last->expr, kept);
    an_expr_node* calls = end_object_lives_down_to(kept);
    if (last->kind != stmk_goto && last->kind != stmk_return) last->next = alloc_expr_statement(calls);
  }

  bool enter_expr(an_expr_node* node) override {
    if (node->kind == enk_constant) {
      lower_complex_constant_expr(node);
      lower_member_function_constant_expr(node);
    }
    if (node->kind == enk_temp_init) enter_initialization(node->dynamic_init);
    if (node->kind == enk_new_delete && node->new_delete->dynamic_init) {
      enter_storage(*node->new_delete);
      enter_initialization(node->new_delete->dynamic_init);
    }
    if (node->kind == enk_throw && node->throw_supplement->dynamic_init)
      enter_initialization(node->throw_supplement->dynamic_init);
    if (is_cplusplus_ && is_conditional(node)) return traverse_conditional(node), false;
    if (node->kind == enk_statement) ++statement_expression_depth_;
    return true;
  }

  void leave_expr(an_expr_node* node) override {
    lower_node(node);
    if (!is_cplusplus_ || !is_full_expression(node)) return;
    if (temporaries_outlive_expression()) prolong_temporaries(open_statements_.back().newest_before_expr);
    end_full_expression(node, open_statements_.back().newest_before_expr);
  }

  // In C++ as it once was, they live to the end of their block. Where a jump might pass them into the rest of
  // it, they don't.
  bool temporaries_outlive_expression() {
    if (!settings.long_lifetime_temps || open_statements_.size() < 2 || statement_expression_depth_ > 0)
      return false;
    const a_statement* block = open_statements_[open_statements_.size() - 2].statement;
    const a_statement* statement = open_statements_.back().statement;
    if ((statement->kind != stmk_expr && statement->kind != stmk_init) || block->kind != stmk_block)
      return false;
    if (searched_blocks_.insert(block).second) {
      std::vector<const a_statement*> earlier;
      for (a_statement* each : fe::each(block->statements)) {
        if (a_target_search().finds_target(each)) {
          statements_before_targets_.insert(earlier.begin(), earlier.end());
          earlier.clear();
        }
        earlier.push_back(each);
      }
    }
    return statements_before_targets_.count(statement) == 0;
  }

  bool is_full_expression(const an_expr_node* node) const {
    if (open_statements_.empty()) return false;
    const a_statement* statement = open_statements_.back().statement;
    if (statement->kind == stmk_return) return false;
    return node == statement->expr || (statement->kind == stmk_for && node == statement->for_loop->increment);
  }

  static bool is_conditional(const an_expr_node* node) {
    return is_operation(node, eok_question) || is_operation(node, eok_land) || is_operation(node, eok_lor);
  }

  void traverse_conditional(an_expr_node* node) {
    traverse(node->operands);
    const a_conditional_operand conditional;
    for (an_expr_node* operand : each(node->operands->next)) traverse(operand);
  }

  void lower_node(an_expr_node* node) {
    db_trace("lower_expr", [&] { return "C99 Expression before lowering:\n" + db_expression(node) + '\n'; });
    switch (node->kind) {
      case enk_operation:
        return lower_operation(node);
      case enk_temp_init:
        return lower_temp_init(node);
      case enk_new_delete:
        return lower_new_delete(node);
      case enk_throw:
        return lower_throw(node);
      case enk_typeid:
        return lower_typeid(node);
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

  void enter_arguments(const an_object_init*) override { argument_starts_.push_back(newest_living_object); }
  void leave_arguments(const an_object_init* object) override {
    note_temporaries_of_arguments(object, argument_starts_.back());
    argument_starts_.pop_back();
  }

  bool enter_constant(a_constant* constant) override {
    lower_c99_complex_constant(*constant);
    lower_member_function_constant(*constant);
    if (constant->kind != ck_dynamic_init) return true;
    a_dynamic_init* const before = newest_living_object;
    traverse(constant->dynamic_init);
    note_temporaries_of_member(constant->dynamic_init, before);
    return false;
  }

  void lower_operation(an_expr_node* node) {
    const bool is_object_choice =
        node->is_lvalue && node->operation.kind == eok_question;  // old GNU C has it, too
    if (is_cplusplus_ || is_object_choice) lower_cplusplus_operator(node);
    const bool is_call = node->operation.kind == eok_call;
    lower_c99_operator(node);
    if (is_call && settings.inlining_enabled && !is_whole_statement(node)) do_inlining_of_call(node, nullptr);
  }

  void enter_initialization(a_dynamic_init* init) {
    if (is_cplusplus_) skip_temporary(*init);
    if (init->kind == dik_nonconstant_aggregate) traverse(init->expression);
  }

  // In a statement expression, a statement may be there for its value.
  bool is_whole_statement(const an_expr_node* node) const {
    const a_statement* statement = open_statements_.back().statement;
    return statement->kind == stmk_expr && statement->expr == node && statement_expression_depth_ == 0;
  }

  const bool is_cplusplus_ = is_cplusplus();
  a_variable* const constructed_;  // the `this` of a constructor, which returns it
  std::vector<an_open_statement> open_statements_;
  std::vector<a_dynamic_init*> argument_starts_;  // the newest objects before them
  int statement_expression_depth_ = 0;

  // With long lives of temporaries: the statements that a jump may pass.
  std::unordered_set<const a_statement*> searched_blocks_, statements_before_targets_;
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
  if (is_cplusplus()) place_member_initializations(body);
  a_c99_lowering lowering(body);
  lowering.lower_static_initializers(body);
  lowering.traverse(body->assoc_block);
  finish_jumps(body);
  forget_reusable_temporaries();
  if (settings.inlining_enabled && body->routine->is_inline) set_up_routine_for_inlining(body);
}

void lower_file_scope() {
  const a_debug_trace trace(1, "lower_file_scope");
  const a_scoped_value underway(il_lowering_underway, true);
  if (is_cplusplus()) complete_special_member_signatures();
  a_c99_lowering().lower_static_initializers(il_header.primary_scope);
  for (a_variable* variable : each(il_header.primary_scope->variables)) force_definition(variable);
  if (settings.inlining_enabled) mark_inlined_routines_as_unreferenced();
  lower_c99_nonreal_float_types();
  lower_member_function_types();
}

}  // namespace fe
