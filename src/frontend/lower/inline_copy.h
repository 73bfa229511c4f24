// The two halves of inlining a body: seeing where it could stand, and copying it there.
#pragma once

#include <unordered_map>

#include "frontend/il/il_def.h"

namespace fe {

// From the most to the least free.
enum class an_inline_form { expression, statement, none };

an_inline_form possible_inline_form(const a_scope& body);

// Copies a routine's statements, with the caller's values in place of its variables.
class a_body_copier {
 public:
  void remap(const a_variable* variable, a_variable* temporary) {
    remappings_[variable] = {temporary, nullptr};
  }
  // For a parameter that is only read.
  void remap(const a_variable* parameter, const an_expr_node* argument) {
    remappings_[parameter] = {nullptr, argument};
  }

  // Both give null if nothing is left of the statement.
  a_statement* as_statement(const a_statement* statement) const;
  an_expr_node* as_expression(const a_statement* statement) const;

 private:
  struct a_variable_remapping {
    a_variable* temporary;
    const an_expr_node* argument;
  };
  class a_node_adjuster;

  an_expr_node* copy(const an_expr_node* expr) const;
  an_expr_node* copy_initialization(const a_dynamic_init& init) const;
  a_statement* copy_block(const a_statement& block) const;
  a_statement* copy_if(const a_statement& statement) const;
  a_statement* copy_loop(const a_statement& loop) const;
  a_statement* as_substatement(const a_statement* statement) const;
  an_expr_node* if_as_expression(const a_statement& statement) const;

  std::unordered_map<const a_variable*, a_variable_remapping> remappings_;
};

// `first, second`, where either may be null.
an_expr_node* join_expressions(an_expr_node* first, an_expr_node* second);

// The expression cast to void; for null, `(void)0`.
an_expr_node* discarded(an_expr_node* expr);

// A statement at the position of the call.
a_statement* inlined_statement(a_statement_kind kind, an_expr_node* expr = nullptr);

}  // namespace fe
