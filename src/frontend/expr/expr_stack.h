// The contexts in which expressions are scanned.
#pragma once

#include "frontend/driver/settings.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/lex/tokens.h"
#include "frontend/types/folding.h"

namespace fe {

enum an_expr_kind : unsigned char {
  ek_pp,                 // the condition of #if
  ek_integral_constant,  // a number as the standards want it, which no object and no float takes part in
  ek_template_argument,
  ek_init_constant,  // any constant; GNU C makes its numbers of them
  ek_normal,
  ek_sizeof,  // an operand that isn't evaluated
};

struct an_expr_stack_entry {
  an_expr_stack_entry* enclosing = nullptr;
  an_expr_kind kind = ek_normal;
  bool evaluated = true;              // false also behind a constant condition that skips the operand
  bool potentially_evaluated = true;  // what is named counts as used
  bool in_call_arguments = false;
  bool in_default_argument = false;
  bool half_reported = false;  // once is enough for an expression
  // The "++" or "--" before the operand, as a property must know it; tok_error once it has been carried out.
  a_token_kind step = tok_error;
  unsigned char level = 0;  // the lowest precedence of an operator behind the operand that is being scanned
  a_ref_entry_list pending_refs;

  // What a constant condition skips has no value that anybody uses.
  bool needs_constant() const { return kind < ek_normal && evaluated; }
  // In GNU C it may be anything; elsewhere it has to look like a constant, too.
  bool is_constant_expression() const { return kind < ek_normal && (evaluated || !is_gnu()); }
};

inline thread_local an_expr_stack_entry* expr_stack = nullptr;

// Opens a context; the entry lies in the caller's frame.
void push_expr_stack(an_expr_kind kind, an_expr_stack_entry& entry);
// Closes the context and records the references that are still pending in it.
void pop_expr_stack();

// The result of `scan()`, which runs in a context of its own.
template <class Scan>
auto in_expr_context(an_expr_kind kind, Scan scan) {
  an_expr_stack_entry entry;
  push_expr_stack(kind, entry);
  auto result = scan();
  pop_expr_stack();
  return result;
}

// How constants are folded in the current context.
a_fold_context fold_context_at(a_source_position position);

}  // namespace fe
