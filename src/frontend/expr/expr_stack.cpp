// Opens and closes the contexts of expressions.
#include "frontend/expr/expr_stack.h"

namespace fe {

void push_top_level_expr_stack(an_expr_kind kind, an_expr_stack_entry& entry) {
  entry = {};
  entry.enclosing = expr_stack;
  entry.kind = kind;
  entry.evaluated = entry.potentially_evaluated = kind != ek_sizeof;
  entry.folds_addresses = entry.is_constant_context();
  expr_stack = &entry;
}

void push_expr_stack(an_expr_kind kind, an_expr_stack_entry& entry) {
  push_top_level_expr_stack(kind, entry);
  const an_expr_stack_entry* enclosing = entry.enclosing;
  if (!enclosing) return;
  entry.in_typeof = enclosing->in_typeof;
  if (kind == ek_normal) {
    entry.evaluated = enclosing->evaluated;
    entry.potentially_evaluated = enclosing->potentially_evaluated;
  }
}

void pop_expr_stack() {
  flush_ref_entries_except(nullptr, nullptr);
  expr_stack = expr_stack->enclosing;
}

}  // namespace fe
