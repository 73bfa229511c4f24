// Opens and closes the contexts of expressions.
#include "frontend/expr/expr_stack.h"

namespace fe {

void push_expr_stack(an_expr_kind kind, an_expr_stack_entry& entry) {
  entry.enclosing = expr_stack;
  entry.kind = kind;
  // Nothing is inherited from the enclosing entry: the kind alone decides.
  entry.evaluated = entry.potentially_evaluated = kind != ek_sizeof;
  expr_stack = &entry;
}

void pop_expr_stack() {
  // Must come before the unlinking, because the pending references belong to the entry that is
  // being closed.
  flush_ref_entries_except(nullptr, nullptr);
  expr_stack = expr_stack->enclosing;
}

a_fold_context fold_context_at(a_source_position position) {
  return {position, expr_stack->needs_constant(), expr_stack->evaluated};
}

}  // namespace fe
