// Copies the body of an inline routine as statements or as one expression, and folds what the arguments make
// constant.
#include "frontend/lower/inline_copy.h"

#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/il/walk.h"
#include "frontend/lower/lower.h"
#include "frontend/types/folding.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Null for anything but an integer constant, so the result also serves as a test.
const a_constant* integer_in(const an_expr_node* node) {
  return node->kind == enk_constant && node->constant->kind == ck_integer ? node->constant : nullptr;
}

// No value means that the truth isn't known before run time; constants of other kinds count as
// unknown too.
std::optional<bool> known_truth_of(const an_expr_node* node) {
  return integer_in(node) ? constant_truth_value(*node->constant) : std::nullopt;
}

// `&&` and `||` go only when their first operand decides: the second alone wouldn't be 0 or 1.
bool fold_integer_operation(const an_expr_node& node, a_constant& result) {
  const an_expr_operator_kind op = node.operation.kind;
  const a_constant* first = integer_in(node.operands);
  if (!first || !is_integral_type(node.type)) return false;
  // An unknown truth equals neither bool, so it never matches. 0 && x gives 0 and 1 || x gives 1,
  // and `x` can be dropped with its side effects because it would not be evaluated. 1 && x goes on
  // and is folded only if `x` is an integer constant as well.
  if ((op == eok_land || op == eok_lor) && known_truth_of(node.operands) == (op == eok_lor)) {
    set_integer_constant(result, op == eok_lor, node.type);
    return true;
  }
  const a_fold_context silently{code_pos_for_lowering};
  // An operation that can't be folded returns false and stays in the tree.
  if (!node.operands->next) return unary_operation(op, *first, node.type, result, silently);
  const a_constant* second = integer_in(node.operands->next);
  return second && binary_operation(op, *first, *second, node.type, result, silently);
}

void simplify_operation(an_expr_node* node) {
  if (node->operation.kind == eok_question) {
    const an_expr_node* if_true = node->operands->next;
    const std::optional<bool> condition = known_truth_of(node->operands);
    // Only the chosen operand would be evaluated, so the other one can go. A conditional lvalue is
    // kept whole.
    if (condition && !node->is_lvalue) overwrite_node(node, *condition ? if_true : if_true->next);
  } else if (a_constant value; fold_integer_operation(*node, value)) {
    overwrite_node(node, alloc_node_for_constant(value));
  }
}

}  // namespace

class a_body_copier::a_node_adjuster final : public an_il_walker {
 public:
  explicit a_node_adjuster(const a_body_copier& copier) : remappings_(copier.remappings_) {}

 private:
  // Constants are not entered, so nothing inside them is replaced.
  bool enter_constant(a_constant*) override { return false; }

  // Nodes are handled after their operands, so one replacement can fold a whole tree. With 3 for
  // `n`, n > 0 ? a : b becomes 3 > 0 ? a : b, then 1 ? a : b, then a.
  void leave_expr(an_expr_node* node) override {
    if (node->kind == enk_operation) return simplify_operation(node);
    if (node->kind != enk_variable) return;
    const auto found = remappings_.find(node->variable);
    // Variables without a remapping, such as globals, stay as they are.
    if (found == remappings_.end()) return;
    // With a temporary only the variable changes, and the node remains an lvalue or rvalue. An
    // argument replaces the whole node, which is possible because `pass` allows that only for
    // parameters that are never used as lvalues.
    if (found->second.temporary)
      node->variable = found->second.temporary;
    else
      overwrite_node(node, found->second.argument);
  }

  const decltype(a_body_copier::remappings_)& remappings_;
};

// Null stands for "nothing to evaluate", so a sequence can be built up from null.
an_expr_node* join_expressions(an_expr_node* first, an_expr_node* second) {
  return first && second ? make_comma_node(first, second) : first ? first : second;
}

// Null becomes a void zero, for places that need an operand even when there is nothing to do.
an_expr_node* discarded(an_expr_node* expr) {
  return add_cast_if_necessary(expr ? expr : node_for_integer_constant(0, ik_int), void_type());
}

a_statement* inlined_statement(a_statement_kind kind, an_expr_node* expr) {
  a_statement* statement = alloc_statement(kind);
  statement->position = statement->end_position = code_pos_for_lowering;
  statement->expr = expr;
  if (kind == stmk_expr) set_expr_result_not_used(expr);
  return statement;
}

// Only the copy is changed, because the callee's body must stay intact for its next expansion.
an_expr_node* a_body_copier::copy(const an_expr_node* expr) const {
  if (!expr) return nullptr;
  an_expr_node* tree = copy_expr_tree(expr);
  a_node_adjuster(*this).traverse(tree);
  return tree;
}

an_expr_node* a_body_copier::copy_initialization(const a_dynamic_init& init) const {
  // Needs a temporary for the variable, which the constructor of a_call_expansion has made; `at`
  // throws if there is none.
  a_variable* variable = remappings_.at(init.variable).temporary;
  variable->initialization_rewritten_as_assignment = true;
  an_expr_node* value =
      init.kind == dik_constant ? alloc_node_for_allocated_constant(init.constant) : copy(init.expression);
  return make_operator_node(eok_assign, rvalue_type(variable->type),
                            chain({var_lvalue_expr(variable), value}));
}

// Returns null if nothing is left to execute. Callers that can't leave the place empty use
// as_substatement.
a_statement* a_body_copier::as_statement(const a_statement* statement) const {
  check_stack();
  if (!statement) return nullptr;
  switch (statement->kind) {
    case stmk_block:
      return copy_block(*statement);
    case stmk_if:
      return copy_if(*statement);
    case stmk_while:
    case stmk_end_test_while:
    case stmk_for:
      return copy_loop(*statement);
    default:
      an_expr_node* expr = as_expression(statement);
      // In this form nobody uses the returned value, so a return is kept only for its side
      // effects: `return x;` vanishes, `return g();` remains as a call.
      const bool is_idle = !expr || (statement->kind == stmk_return && !node_has_side_effects(expr));
      return is_idle ? nullptr : inlined_statement(stmk_expr, expr);
  }
}

// The branch of an if and the body of a loop can't be absent, so an empty statement fills in.
a_statement* a_body_copier::as_substatement(const a_statement* statement) const {
  a_statement* copy = as_statement(statement);
  return copy ? copy : inlined_statement(stmk_empty);
}

a_statement* a_body_copier::copy_block(const a_statement& block) const {
  a_statement* result = inlined_statement(stmk_block);
  result->block->final_position = code_pos_for_lowering;
  a_statement** link = &result->statements;
  // `link` is the place where the next copy goes, and moves on only when there was one. If the
  // second of three statements vanishes, the first is linked to the third.
  for (const a_statement* statement : each(block.statements))
    if ((*link = as_statement(statement))) link = &(*link)->next;
  return result;
}

a_statement* a_body_copier::copy_if(const a_statement& statement) const {
  an_expr_node* condition = copy(statement.expr);
  // The condition is judged after the arguments have been put in, so a constant argument can leave
  // a single branch, and the other is never copied. The result is null if that branch is empty or
  // absent.
  if (const std::optional<bool> known = known_truth_of(condition))
    return as_statement(*known ? statement.then_statement : statement.else_statement);
  a_statement* result = inlined_statement(stmk_if, condition);
  result->then_statement = as_substatement(statement.then_statement);
  result->else_statement = as_statement(statement.else_statement);
  return result;
}

a_statement* a_body_copier::copy_loop(const a_statement& loop) const {
  // The condition is folded but the loop is kept even if it becomes constant. `copy` passes on
  // null for a loop without a condition.
  a_statement* result = inlined_statement(loop.kind, copy(loop.expr));
  result->loop_statement = as_substatement(loop.loop_statement);
  if (loop.kind == stmk_for) {
    a_for_loop& parts = *result->for_loop;
    // May become null, which is how a for loop without this part looks.
    parts.initialization = as_statement(loop.for_loop->initialization);
    parts.increment = copy(loop.for_loop->increment);
    parts.unrollfactor = loop.for_loop->unrollfactor;
    if (parts.increment) set_expr_result_not_used(parts.increment);
  }
  return result;
}

// Gotos and labels that come this far lead nowhere.
an_expr_node* a_body_copier::as_expression(const a_statement* statement) const {
  // Loops have no form as an expression and would yield null, so do_inlining_of_call asks
  // possible_inline_form before it uses a body this way.
  check_stack();
  if (!statement) return nullptr;
  switch (statement->kind) {
    case stmk_expr:
    case stmk_return:
      return copy(statement->expr);
    case stmk_init:
      return copy_initialization(*statement->dynamic_init);
    case stmk_if:
      return if_as_expression(*statement);
    case stmk_block: {
      an_expr_node* sequence = nullptr;
      // The last expression gives the value of the whole sequence, so a returned value survives
      // only if its return comes last.
      for (const a_statement* inner : each(statement->statements))
        sequence = join_expressions(sequence, as_expression(inner));
      return sequence;
    }
    default:
      return nullptr;
  }
}

an_expr_node* a_body_copier::if_as_expression(const a_statement& statement) const {
  an_expr_node* condition = copy(statement.expr);
  // With a known condition the branch itself is the result and keeps its value, unlike below.
  if (const std::optional<bool> known = known_truth_of(condition))
    return as_expression(*known ? statement.then_statement : statement.else_statement);
  // Both branches are made void, so that they agree in type whatever they compute; a missing else
  // becomes a void zero.
  return make_operator_node(eok_question, void_type(),
                            chain({condition, discarded(as_expression(statement.then_statement)),
                                   discarded(as_expression(statement.else_statement))}));
}

}  // namespace fe
