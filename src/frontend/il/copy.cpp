// Copies expression trees, with the temporaries that they initialise.
#include <unordered_map>

#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"

namespace fe {
namespace {

// Copies an expression recursively, giving each node a new record and rebuilding the operand
// links. Temporaries are copied with their initialisations, and reused_ maps each old reusable
// initialisation to its copy, so that later reuses in the tree follow it. The map lives as long as
// the copier, so one copier serves one tree.
class a_tree_copier {
 public:
  an_expr_node* copy(const an_expr_node* expr) {
    check_stack();
    an_expr_node* node = new_il(*expr);
    node->next = nullptr;
    if (node->kind == enk_operation) {
      an_expr_node** link = &node->operands;
      for (const an_expr_node* operand : each(expr->operands)) {
        *link = copy(operand);
        link = &(*link)->next;
      }
    } else if (node->kind == enk_temp_init) {
      node->dynamic_init = copy(expr->dynamic_init);
    } else if (node->kind == enk_reuse_value) {
      // A value from outside the tree is still reused as it is.
      if (auto found = reused_.find(expr->reused_value_init); found != reused_.end())
        node->reused_value_init = found->second;
    }
    return node;
  }

 private:
  a_dynamic_init* copy(const a_dynamic_init* init) {
    a_dynamic_init* result = new_il(*init);
    // Entered before the expression is copied, so that a reuse inside it finds the new record as
    // well.
    if (init->is_reused_value) reused_[init] = result;
    if (init->kind == dik_expression) result->expression = copy(init->expression);
    if (init->kind == dik_nonconstant_aggregate) result->constant = copy(init->constant);
    return result;
  }

  a_constant* copy(const a_constant* constant) {
    check_stack();
    a_constant* result = alloc_unshared_constant(*constant);
    if (constant->kind == ck_dynamic_init) result->dynamic_init = copy(constant->dynamic_init);
    if (constant->kind == ck_init_repeat) result->constant = copy(constant->constant);
    if (constant->kind == ck_aggregate) {
      // The flat copy still points to the original's members; without this, appending would write
      // into the original's last one.
      result->first_constant = result->last_constant = nullptr;
      for (const a_constant* member : each(constant->first_constant))
        append_to_aggregate(*result, copy(member));
    }
    return result;
  }

  std::unordered_map<const a_dynamic_init*, a_dynamic_init*> reused_;
};

}  // namespace

// Flat: the operands stay those of the original node.
an_expr_node* copy_node(const an_expr_node* node) {
  an_expr_node* copy = new_il(*node);
  copy->next = nullptr;
  copy->result_is_not_used = false;
  return copy;
}

an_expr_node* copy_expr_tree(const an_expr_node* expr) {
  an_expr_node* copy = a_tree_copier().copy(expr);
  // The original's mark describes its old place, not the copy's.
  copy->result_is_not_used = false;
  return copy;
}

}  // namespace fe
