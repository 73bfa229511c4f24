// What the constant expression that is being scanned is for, as far as messages tell it.
#pragma once

#include "frontend/expr/expr_stack.h"
#include "frontend/host/scoped_value.h"

namespace fe {

struct a_constant_use {
  an_error_code bad_operator = ec_no_error;
  const an_expr_stack_entry* enclosing = nullptr;  // the context around that of the expression
};
inline thread_local a_constant_use constant_use{};

// For a scope in which the next context to be opened is that of the expression.
class a_constant_scope : a_scoped_value<a_constant_use> {
 public:
  explicit a_constant_scope(an_error_code bad_operator)
      : a_scoped_value(constant_use, a_constant_use{bad_operator, expr_stack}) {}
};

// Why the value isn't constant: C++ names the operator that makes it so.
an_error_code not_constant_message(const an_operand& value);
// For an operator that looks behind a pointer, which has to be constant, too.
void check_constant_pointer(an_operand& pointer);

}  // namespace fe
