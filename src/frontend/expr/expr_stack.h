// The contexts in which expressions are scanned.
#pragma once

#include "frontend/expr/ref_entries.h"

namespace fe {

enum an_expr_kind : unsigned char {
  ek_pp,                 // the condition of #if
  ek_integral_constant,  // integer operands only
  ek_init_constant,      // floating and address constants, too
  ek_normal,
  ek_sizeof,  // an operand that isn't evaluated
};

struct an_expr_stack_entry {
  an_expr_stack_entry* enclosing = nullptr;
  an_expr_kind kind = ek_normal;
  bool evaluated = true;              // false also behind a constant condition that skips the operand
  bool potentially_evaluated = true;  // what is named counts as used
  bool folds_addresses = false;       // a constant is wanted wherever one can be had
  bool in_typeof = false;
  a_ref_entry_list pending_refs;

  bool is_constant_context() const { return kind < ek_normal; }
  bool needs_constant() const { return is_constant_context() && evaluated; }
};

inline thread_local an_expr_stack_entry* expr_stack = nullptr;

inline bool in_expression_context() { return expr_stack != nullptr; }

// Opens a context for a part of the current expression; the entry lies in the caller's frame.
void push_expr_stack(an_expr_kind kind, an_expr_stack_entry& entry);
// Opens a context that inherits nothing from an expression around it.
void push_top_level_expr_stack(an_expr_kind kind, an_expr_stack_entry& entry);
// Closes the context and records the references that are still pending in it.
void pop_expr_stack();

}  // namespace fe
