// Makes temporaries. A long function would collect one for each of its statements, so they are used again.
#include "frontend/lower/temporaries.h"

#include <unordered_map>
#include <vector>

#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Hands out variables for intermediate values, and builds the comma expressions that fill them. A
// scalar temporary comes from a free list for its type, or is made if that is empty, and is noted
// as in use until the release that closes its statement. Begin and release may nest, but must come
// in pairs. The variables belong to one function's scope, so the free lists have to be cleared
// before another function is lowered.
struct a_temporary_pool {
  std::unordered_map<const a_type*, std::vector<a_variable*>> free_by_type;
  std::vector<a_variable*> in_use;
  std::vector<size_t> statement_starts;  // in `in_use`, for each open statement
};

a_temporary_pool& pool() { return run_state<a_temporary_pool>(); }

}  // namespace

a_variable* make_lowered_temporary(a_type* type) {
  a_variable* temporary = make_variable(type, sc_auto, innermost_function_scope);
  temporary->lowering_generated = true;
  temporary->source_corresp.is_local_to_function = true;
  return temporary;
}

a_variable* make_local_temporary(a_type* type) {
  // The value of a struct may be read from its variable after the statement expression that yields it.
  if (is_aggregate_or_union_type(type) || is_complex_type(type) || is_ptr_to_member_function_type(type))
    return make_lowered_temporary(type);
  // The key is the type's address, so equal types with separate records don't share variables.
  std::vector<a_variable*>& free = pool().free_by_type[type];
  if (free.empty()) free.push_back(make_lowered_temporary(type));
  pool().in_use.push_back(free.back());
  free.pop_back();
  return pool().in_use.back();
}

void begin_statement_temporaries() {
  a_temporary_pool& temporaries = pool();
  temporaries.statement_starts.push_back(temporaries.in_use.size());
}

void release_reusable_temporaries() {
  a_temporary_pool& temporaries = pool();
  // Only what was taken since the matching begin is given back. If the outer statement holds two
  // variables and the inner one took three, `in_use` shrinks from five to two.
  for (; temporaries.in_use.size() > temporaries.statement_starts.back(); temporaries.in_use.pop_back()) {
    temporaries.free_by_type[temporaries.in_use.back()->type].push_back(temporaries.in_use.back());
  }
  temporaries.statement_starts.pop_back();
}

// Variables still in use are not touched, so all statements must be closed first; a later release
// would bring them back.
void forget_reusable_temporaries() { pool().free_by_type.clear(); }

an_expr_node* make_assignment_expr(an_expr_node* target, an_expr_node* value) {
  return make_operator_node(eok_assign, rvalue_type(target->type), chain({target, value}));
}

an_expr_node* array_element_lvalue_expr(an_expr_node* array, a_targ_size_t index) {
  // The conversion to a pointer below takes the array's address, which its variable must be marked
  // for.
  set_address_taken_for_variable_or_routine_expr(array);
  an_expr_node* elements = make_operator_node(eok_array_to_pointer,
                                              type_after_array_to_pointer_transformation(array->type), array);
  return make_lvalue_operator_node(eok_subscript, array_element_type(array->type),
                                   chain({elements, node_for_integer_constant(index, targ_size_t_int_kind)}));
}

// Steps nest to the left: adding a, b and c gives ((a, b), c). The link to a former neighbour is
// cut first, as operands are chained through `next`.
void an_expr_sequence::add(an_expr_node* step) {
  step->next = nullptr;
  set_expr_result_not_used(step);
  steps_ = yield(step);
}

// The value is evaluated once, here; the caller may then read the variable as often as it needs.
a_variable* an_expr_sequence::save(an_expr_node* value) {
  a_variable* temporary = make_local_temporary(rvalue_type(value->type));
  add(make_assignment_expr(var_lvalue_expr(temporary), value));
  return temporary;
}

an_expr_node* an_expr_sequence::yield(an_expr_node* result) const {
  return steps_ ? make_comma_node(steps_, result) : result;
}

}  // namespace fe
