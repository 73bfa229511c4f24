// The variables that lowering keeps values in, and the sequences of steps that it makes of one expression.
#pragma once

#include "frontend/lower/lower.h"

namespace fe {

// For a value that is dead at the end of the current statement: later statements use the variable again.
a_variable* make_local_temporary(a_type* type);

// Brackets of a statement, and the end of a function, for those.
void begin_statement_temporaries();
void release_reusable_temporaries();
void forget_reusable_temporaries();

an_expr_node* make_assignment_expr(an_expr_node* target, an_expr_node* value);
an_expr_node* array_element_lvalue_expr(an_expr_node* array, a_targ_size_t index);

// Expressions that are evaluated one after the other.
class an_expr_sequence {
 public:
  void add(an_expr_node* step);
  // Adds the assignment of the value to a temporary, and returns that.
  a_variable* save(an_expr_node* value);
  // The steps, and then the result.
  an_expr_node* yield(an_expr_node* result) const;

 private:
  an_expr_node* steps_ = nullptr;
};

}  // namespace fe
