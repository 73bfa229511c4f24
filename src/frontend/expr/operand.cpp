// Makes operands, and turns them into IL.
#include "frontend/expr/operand.h"

#include "frontend/classes/special_definitions.h"
#include "frontend/classes/special_members.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/conversions.h"
#include "frontend/expr/ref_entries.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lex/scanner.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

an_operand operand_at_curr_token(an_operand_kind kind, a_type* type, an_operand_state state) {
  an_operand operand;
  operand.kind = kind;
  operand.type = type;
  operand.state = state;
  operand.position = pos_curr_token;
  operand.end_position = end_pos_curr_token;
  return operand;
}

an_expr_node* alloc_temp_init_node(a_type* type, a_dynamic_init* init) {
  an_expr_node* node = alloc_expr_node(enk_temp_init);
  node->type = type;
  node->dynamic_init = init;
  return node;
}

// Makes the node save its value in a temporary. It changes in place, as others may point to it.
void save_value_for_reuse(an_expr_node* node) {
  a_dynamic_init* init = alloc_dynamic_init(dik_expression);
  init->expression = copy_node(node);
  init->expression->next = nullptr;
  init->is_reused_value = true;
  overwrite_node(node, alloc_temp_init_node(node->type, init));
}

an_expr_node* clone_expr_for_reuse(an_expr_node* node) {
  if (node->kind != enk_temp_init || !node->dynamic_init->is_reused_value) save_value_for_reuse(node);
  an_expr_node* reuse = alloc_expr_node(enk_reuse_value);
  reuse->type = node->type;
  reuse->reused_value_init = node->dynamic_init;
  return reuse;
}

an_expr_node* clone_lvalue_for_reuse(an_expr_node* node);

an_expr_node* clone_selected_field(an_expr_node* node) {
  an_expr_node* object = node->operands;
  a_field* field = object->next->field;
  return field_lvalue_selection_expr(
      is_operation(node, eok_dot_field) ? clone_lvalue_for_reuse(object) : clone_expr_for_reuse(object),
      field);
}

an_expr_node* clone_choice_of_objects(an_expr_node* node) {
  an_expr_node* condition = node->operands;
  an_expr_node* second = condition->next;
  an_expr_node* third = second->next;
  an_expr_node* again =
      make_lvalue_operator_node(eok_question, node->type,
                                chain({clone_expr_for_reuse(condition), clone_lvalue_for_reuse(second),
                                       clone_lvalue_for_reuse(third)}));
  again->operation.returns_lvalue_instead_of_usual_rvalue =
      node->operation.returns_lvalue_instead_of_usual_rvalue;
  return again;
}

an_expr_node* clone_through_address(an_expr_node* node) {
  an_expr_node* address = add_address_of_to_node(copy_node(node));
  an_expr_node* again = clone_expr_for_reuse(address);
  overwrite_node(node, add_indirection_to_node(address));
  return add_indirection_to_node(again);
}

// A second lvalue of the same object. Bit-fields and components of vectors have no address, so they are
// selected once more.
an_expr_node* clone_lvalue_for_reuse(an_expr_node* node) {
  check_stack();
  if (is_invariant_expr(node, true)) return copy_expr_tree(node);
  if (is_bit_field_extract_node(node)) return clone_selected_field(node);
  if (is_operation(node, eok_question)) return clone_choice_of_objects(node);
  if (is_operation(node, eok_comma)) return clone_lvalue_for_reuse(node->operands->next);
  if (is_operation(node, eok_vector_proj))
    return vector_lvalue_proj_expr(clone_lvalue_for_reuse(node->operands), node->type,
                                   node->component_selector);
  if (is_operation(node, eok_vector_subscript)) {
    an_expr_node* index = node->operands->next;
    return make_lvalue_operator_node(
        eok_vector_subscript, node->type,
        chain({clone_lvalue_for_reuse(node->operands), clone_expr_for_reuse(index)}));
  }
  // An assignment gives what it has assigned to.
  if (node->operation.returns_lvalue_instead_of_usual_rvalue) return clone_lvalue_for_reuse(node->operands);
  return clone_through_address(node);
}

}  // namespace

an_operand make_error_operand() { return operand_at_curr_token(ok_error, error_type(), os_none); }

an_operand make_expression_operand(an_expr_node* node) {
  if (node->kind == enk_error || is_error_type(node->type)) return make_error_operand();
  const an_operand_state lvalue_state = is_function_type(node->type) ? os_function : os_lvalue;
  an_operand operand =
      operand_at_curr_token(ok_expression, node->type, node->is_lvalue ? lvalue_state : os_rvalue);
  operand.expr = node;
  return operand;
}

an_operand make_constant_operand(const a_constant& constant) {
  if (constant.kind == ck_error || is_error_type(constant.type)) return make_error_operand();
  an_operand operand = operand_at_curr_token(ok_constant, constant.type, os_rvalue);
  operand.constant = constant;
  operand.constant.next = nullptr;
  break_source_corresp(operand.constant.source_corresp);
  return operand;
}

an_operand make_integer_constant_operand(an_integer_value value, a_type* type) {
  a_constant constant;
  set_integer_constant(constant, value, type);
  return make_constant_operand(constant);
}

an_operand make_string_constant_operand(const a_constant& string) {
  an_operand operand = make_constant_operand(string);
  if (operand.is_error()) return operand;
  operand.state = os_lvalue;
  operand.string_literal = true;
  return operand;
}

// A kernel's __local variable is a reference to its storage.
an_operand make_lvalue_variable_operand(a_variable* variable) {
  if (!is_reference_type(variable->type)) return make_expression_operand(var_lvalue_expr(variable));
  return make_expression_operand(add_ref_indirection_to_node(var_rvalue_expr(variable)));
}

// The reference to an overload set waits for the member that the call chooses.
an_operand make_function_operand(a_symbol* symbol, a_source_position position) {
  an_operand operand = operand_at_curr_token(ok_indefinite_function, unknown_type(), os_function);
  operand.symbol = symbol;
  if (symbol->kind == sk_routine) {
    ref_entry(symbol, position);
    if (is_cplusplus()) check_not_deleted(symbol, position);
    operand = make_expression_operand(function_lvalue_expr(symbol->routine));
    operand.symbol = symbol;
  }
  operand.position = position;
  return operand;
}

an_operand make_operand_of_type(a_type* type, an_expr_node& node) {
  node.kind = enk_temp_init;
  node.is_lvalue = is_reference_type(type);
  node.type = node.is_lvalue ? type_pointed_to(type) : rvalue_type(type);
  an_operand operand = make_expression_operand(&node);
  operand.is_expiring = is_rvalue_reference_type(type) && operand.is_lvalue();
  return operand;
}

an_operand make_temporary_operand(a_type* type, a_dynamic_init* init) {
  add_destructor(init, type, pos_curr_token);
  an_expr_node* node = alloc_temp_init_node(type, init);
  node->is_lvalue = true;
  return make_expression_operand(node);
}

void hold_in_temporary(an_operand& value, a_type* type) {
  a_dynamic_init* init = alloc_dynamic_init(value.is_constant() ? dik_constant : dik_expression);
  if (value.is_constant())
    init->constant = alloc_unshared_constant(value.constant);
  else
    init->expression = value.expr;
  replace_operand(value, make_temporary_operand(type, init));
}

bool becomes_part_of_object(an_operand& operand) {
  if (!operand.is_expression()) return false;
  const an_expr_node* whole = operand.expr;
  while (is_member_of_object(whole)) whole = whole->operands;
  if (whole == operand.expr || whole->kind != enk_temp_init) return false;
  for (an_expr_node* node = operand.expr; node != whole; node = node->operands) node->is_lvalue = true;
  const_cast<an_expr_node*>(whole)->is_lvalue = true;
  operand.state = os_lvalue;
  return true;
}

an_expr_node* make_node_from_operand(const an_operand& operand) {
  if (operand.is_expression()) return operand.expr;
  if (!operand.is_constant()) return error_node();
  an_expr_node* node = alloc_node_for_constant(operand.constant);
  node->is_lvalue = operand.is_lvalue();
  node->expr_range = {operand.position, operand.end_position};
  return node;
}

an_expr_node* chain_arguments(const an_arg_operand_list& arguments) {
  an_expr_node* first = nullptr;
  an_expr_node** link = &first;
  for (const an_operand& argument : arguments) {
    *link = make_node_from_operand(argument);
    link = &(*link)->next;
  }
  return first;
}

a_constant extract_constant_from_operand(an_operand& operand) {
  if (operand.is_constant()) return operand.constant;
  error_in_operand(ec_expr_not_constant, operand);
  a_constant constant;
  set_error_constant(constant);
  return constant;
}

// In C++ a constant variable stands for its value, so that one with the value 0 is a null pointer constant.
static const a_constant* known_value(const an_operand& operand) {
  if (operand.is_constant()) return &operand.constant;
  const bool is_variable =
      operand.is_lvalue() && operand.is_expression() && operand.expr->kind == enk_variable;
  return is_cplusplus() && is_variable ? var_constant_value(operand.expr->variable) : nullptr;
}

a_conversion_source conversion_source(const an_operand& operand) {
  return {operand.type, known_value(operand), operand.string_literal};
}

void replace_operand(an_operand& operand, const an_operand& value) {
  const a_source_range range{operand.position, operand.end_position};
  a_ref_entry* reference = operand.ref_entry;
  operand = value;
  operand.position = range.start;
  operand.end_position = range.end;
  operand.ref_entry = reference;
  if (operand.is_expression()) operand.expr->expr_range = range;
}

void set_operand_positions(an_operand& operand, a_source_position start, a_source_position end) {
  operand.position = error_position = start;
  operand.end_position = end;
  if (operand.is_expression()) operand.expr->expr_range = {start, end};
}

void conv_to_error_operand(an_operand& operand) {
  change_operand_refs_to_error(operand);
  replace_operand(operand, make_error_operand());
}

an_operand make_reusable_operand_copy(an_operand& operand) {
  an_operand copy = operand;
  copy.ref_entry = nullptr;
  if (operand.is_expression())
    copy.expr =
        operand.is_lvalue() ? clone_lvalue_for_reuse(operand.expr) : clone_expr_for_reuse(operand.expr);
  return copy;
}

}  // namespace fe
