// Finds the temporary behind what a reference is bound to.
#include "frontend/decl/temporary_lives.h"

#include "frontend/host/memory.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/make_types.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// For the reference the program may be left.
void make_static(a_dynamic_init* temporary, a_type* type) {
  if (!temporary->object) temporary->object = alloc_record<an_object_init>();
  temporary->variable = make_variable(rvalue_type(type), sc_static, il_header.primary_scope);
  temporary->variable->lowering_generated = true;
  temporary->variable->init_kind = initk_zero;
}

// The array to whose element the pointer leads; null if it leads to anything else.
const an_expr_node* array_around(const an_expr_node* pointer) {
  while (is_operation(pointer, eok_padd) || is_operation(pointer, eok_cast)) pointer = pointer->operands;
  return is_operation(pointer, eok_array_to_pointer) ? pointer->operands : nullptr;
}

// The object of which the node is a part, or to which it leads; null if it is no part of another.
const an_expr_node* object_around(const an_expr_node* node) {
  if (is_operation(node, eok_address_of) || is_operation(node, eok_dot_field) ||
      (is_operation(node, eok_cast) && is_pointer_type(node->type)))
    return node->operands;
  if (is_operation(node, eok_comma)) return node->operands->next;
  if (is_operation(node, eok_indirect) || is_operation(node, eok_subscript))
    return node->is_lvalue ? array_around(node->operands) : nullptr;
  return is_operation(node, eok_padd) ? array_around(node) : nullptr;
}

void extend_life_of_temporary(const an_expr_node* node, bool is_static) {
  check_stack();
  while (const an_expr_node* whole = object_around(node)) node = whole;
  if (is_operation(node, eok_question)) {  // c ? A().x : B().x
    extend_life_of_temporary(node->operands->next, is_static);
    extend_life_of_temporary(node->operands->next->next, is_static);
  }
  if (node->kind != enk_temp_init) return;
  if (is_static)
    make_static(node->dynamic_init, node->type);
  else if (node->dynamic_init->object)
    node->dynamic_init->object->lives_as_long_as_reference = true;
}

void extend_lives_for_members(const a_constant* aggregate, bool is_static) {
  check_stack();
  for (const a_constant* member : each(aggregate->first_constant)) {
    if (member->kind == ck_dynamic_init)
      extend_lives_of_temporaries(member->dynamic_init, member->type, is_static);
    if (member->kind == ck_aggregate) extend_lives_for_members(member, is_static);
  }
}

}  // namespace

void extend_lives_of_temporaries(const a_dynamic_init* init, const a_type* type, bool is_static) {
  if (is_reference_type(type) && init->kind == dik_expression)
    extend_life_of_temporary(init->expression, is_static);
  if (init->kind == dik_nonconstant_aggregate) extend_lives_for_members(init->constant, is_static);
}

}  // namespace fe
