// Arrays of objects are built and destroyed by loops, which are statements within an expression.
#include "frontend/lower/array_loops.h"

#include <algorithm>

#include "frontend/il/alloc.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/temporaries.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Builds expression trees that visit the innermost elements of an array one at a time, by a while
// loop inside a statement expression. The count and the address of the first element flatten all
// dimensions, so one index variable is enough; element_at gives the element for it, from which the
// step of the loop can be made.
a_statement* step_statement(a_variable* index, an_expr_operator_kind op) {
  an_expr_node* next = make_operator_node(op, index->type, chain({var_rvalue_expr(index), size_constant(1)}));
  return alloc_expr_statement(make_assignment_expr(var_lvalue_expr(index), next));
}

a_statement* block_of(std::initializer_list<a_statement*> statements) {
  a_statement* block = alloc_statement(stmk_block);
  a_statement** link = &block->statements;
  for (a_statement* statement : statements) {
    statement->position = statement->end_position = code_pos_for_lowering;
    *link = statement;
    link = &statement->next;
  }
  return block;
}

}  // namespace

an_expr_node* size_constant(a_targ_size_t value) {
  return node_for_integer_constant(value, targ_size_t_int_kind);
}

an_expr_node* innermost_elements_in(const a_type* array) {
  // With ints of four bytes, int[2][3] gives 24 / 4 = 6. The lower bound of 1 avoids a division by
  // zero for elements of size 0.
  return size_constant(size_of_type(array) /
                       std::max<a_targ_size_t>(size_of_type(skip_array_types(array)), 1));
}

an_expr_node* first_element_address(an_expr_node* array) {
  // The array's qualifiers are put on the element, so that the cast doesn't lose a const. The
  // address is taken of a copy of the tree, which leaves `array` to the caller.
  a_type* element = f_make_qualified_type(skip_array_types(array->type), f_get_type_qualifiers(array->type));
  return add_cast(add_address_of_to_node(copy_expr_tree(array)), make_pointer_type(element));
}

an_expr_node* element_at(an_expr_node* first, a_variable* index) {
  return make_lvalue_operator_node(eok_subscript, type_pointed_to(first->type),
                                   chain({first, var_rvalue_expr(index)}));
}

an_expr_node* loop_over_elements(a_variable* index, an_expr_node* count, bool backwards, an_expr_node* step) {
  innermost_function_scope->routine->contains_statement_expression = true;
  a_statement* first = alloc_expr_statement(
      make_assignment_expr(var_lvalue_expr(index), backwards ? count : size_constant(0)));
  a_statement* loop = alloc_statement(stmk_while);
  // Forwards, the count is evaluated again before each round, which is why it can't have side
  // effects.
  loop->expr = make_operator_node(eok_ne, integer_type(ik_int),
                                  chain({var_rvalue_expr(index), backwards ? size_constant(0) : count}));
  a_statement* work = alloc_expr_statement(step);
  // Backwards, the index starts at the count and is lowered before the work: a count of 3 visits
  // 2, 1, 0. Forwards it is raised behind the work and visits 0, 1, 2. A count of 0 does no work
  // either way.
  loop->loop_statement = backwards ? block_of({step_statement(index, eok_subtract), work})
                                   : block_of({work, step_statement(index, eok_add)});
  an_expr_node* result = alloc_expr_node(enk_statement);
  result->type = void_type();
  result->statement = block_of({first, loop});
  result->statement->block->is_statement_expression = true;
  return result;
}

}  // namespace fe
