// Builds expression nodes and simple statements.
#include "frontend/il/expressions.h"

#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/lower.h"
#include "frontend/types/compare.h"
#include "frontend/types/conversions.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Builds the nodes of expression trees and the simple statements that hold them. Nodes without
// operands come from one small helper, while operations go through set_node_operator, which also
// derives the kind of type the operation works on. Operands are linked through their own next
// fields, so a node belongs to one chain at a time and loses its old link when it is chained under
// a new parent. The functions that add an operation either wrap the expression or peel off an
// opposite operation. The mark for an unused result travels down from parent to operand, and is
// spread again when a marked node gets new contents.
an_expr_node* leaf(an_expr_node_kind kind, a_type* type, bool is_lvalue) {
  an_expr_node* node = alloc_expr_node(kind);
  node->type = type;
  node->is_lvalue = is_lvalue;
  return node;
}

// Chaining the operands overwrites their next links, so a caller that replaces a member of a list
// must have saved what followed it. The flag set at the end is what later lets
// add_address_of_to_node and add_indirection_to_node cancel this node.
an_expr_node* generated_node(an_expr_operator_kind op, a_type* type, bool is_lvalue,
                             std::initializer_list<an_expr_node*> operands) {
  an_expr_node* node = alloc_expr_node(enk_operation);
  set_node_operator(node, op, type, is_lvalue, chain(operands));
  node->operation.compiler_generated = true;
  return node;
}

// Structs and unions are handled alike.
a_type_kind operation_kind_of(const a_type* type) { return is_union_type(type) ? tk_struct : kind_of(type); }

// Reads the type, the operands and operation.kind of the node, so set_node_operator must have
// stored these before it calls this.
a_type_kind operation_type_kind(const an_expr_node* node) {
  const an_expr_operator_kind op = node->operation.kind;
  const an_expr_node* first = node->operands;
  switch (op) {
    case eok_address_of:
    case eok_reference_to:
    case eok_indirect:
    case eok_ref_indirect:
    case eok_padd:
    case eok_psubtract:
    case eok_pdiff:
    case eok_padd_assign:
    case eok_psubtract_assign:
    case eok_subscript:
      return tk_pointer;
    case eok_cast:
    case eok_lvalue_cast:
    case eok_lvalue_adjust:
      // A cast has a kind only if it stays within one: int to long gives tk_integer, int to float
      // gives tk_unknown.
      return kind_of(node->type) == kind_of(first->type) ? operation_kind_of(first->type) : tk_unknown;
    case eok_bool_cast:
    case eok_not:
    case eok_shiftl:
    case eok_shiftr:
    case eok_assign:
      // The first operand decides, since the result may be of another kind: a pointer cast to bool
      // is still an operation on a pointer. For shifts the type of the count plays no part.
      return operation_kind_of(first->type);
    case eok_array_to_pointer:
      return tk_array;
    case eok_land:
    case eok_lor:
      return tk_integer;
    case eok_jmultiply:
    case eok_jdivide:
      return tk_imaginary;
    case eok_error:
      return tk_error;
    default:
      break;
  }
  // The node's own type is that of the truth value and says nothing about what is compared, so
  // both operands are looked at.
  if (is_comparison_operator(op)) return binary_operation_type_kind(op, first->type, first->next->type);
  // The node has the type of the left operand, but the work may be done in another. With an int
  // `i` and a double `d`, `i += d` gives tk_float.
  if (is_compound_assignment_operator(op)) return operation_kind_of(compound_assignment_operation_type(node));
  // This depends on the order of the enumerators: an operator added between eok_dot_field and
  // eok_va_copy gets tk_unknown too.
  if (op == eok_comma || (op >= eok_dot_field && op <= eok_va_copy)) return tk_unknown;
  return operation_kind_of(node->type);
}

// Whether an `&` or `*` may be dropped in favour of its opposite. The user's own are kept for the checks.
bool can_be_undone(const an_expr_node* node, an_expr_operator_kind op) {
  return is_operation(node, op) && (node->operation.compiler_generated || il_lowering_underway);
}

}  // namespace

an_expr_node* error_node() { return leaf(enk_error, error_type(), false); }

an_expr_node* var_lvalue_expr(a_variable* variable) {
  an_expr_node* node = leaf(enk_variable, variable->type, true);
  node->variable = variable;
  return node;
}

an_expr_node* var_rvalue_expr(a_variable* variable) {
  an_expr_node* node = leaf(enk_variable, rvalue_type(variable->type), false);
  node->variable = variable;
  return node;
}

an_expr_node* var_addr_expr(a_variable* variable) {
  return add_address_of_to_node(var_lvalue_expr(variable));
}

an_expr_node* function_lvalue_expr(a_routine* routine) {
  an_expr_node* node = leaf(enk_routine, routine->type, true);
  node->routine = routine;
  return node;
}

an_expr_node* function_rvalue_expr(a_routine* routine) {
  an_expr_node* node = leaf(enk_routine, make_pointer_type(routine->type), false);
  node->routine = routine;
  return node;
}

an_expr_node* function_addr_expr(a_routine* routine) {
  // No address-of operation is built here, so the routine has to be flagged by hand.
  routine->address_taken = true;
  return function_rvalue_expr(routine);
}

an_expr_node* field_expr(a_field* field) {
  an_expr_node* node = leaf(enk_field, field->type, false);
  node->field = field;
  return node;
}

an_expr_node* alloc_node_for_allocated_constant(a_constant* constant) {
  an_expr_node* node = leaf(enk_constant, constant->type, false);
  node->constant = constant;
  return node;
}

an_expr_node* alloc_node_for_constant(const a_constant& constant) {
  // The argument may be a local of the caller, as in node_for_integer_constant, so the node must
  // point to the allocated constant and not to the argument.
  return alloc_node_for_allocated_constant(alloc_shareable_constant(constant));
}

an_expr_node* node_for_integer_constant(an_integer_value value, an_integer_kind kind) {
  a_constant constant;
  set_integer_constant(constant, value, kind);
  return alloc_node_for_constant(constant);
}

// Also works on a node that is already in a tree. It leaves the node's kind alone, so the node
// must be an enk_operation by the time it is used.
void set_node_operator(an_expr_node* node, an_expr_operator_kind op, a_type* type, bool is_lvalue,
                       an_expr_node* operands) {
  node->type = type;
  node->is_lvalue = is_lvalue;
  node->operands = operands;
  node->operation.kind = op;
  // Outside lowering this clears the flag, which is why make_comma_node sets it again afterwards.
  node->operation.returns_lvalue_instead_of_usual_rvalue =
      is_lvalue && il_lowering_underway && (op == eok_assign || op == eok_comma || op == eok_question);
  node->operation.type_kind = operation_type_kind(node);
  // Only the head of the chain is marked, the left operand; the value of a comma is that of its
  // right one.
  if (op == eok_comma) set_expr_result_not_used(operands);
  // A node that was marked before it got this operator still has to pass the mark on to its new
  // operands.
  if (node->result_is_not_used) set_expr_result_not_used(node);
}

an_expr_node* make_operator_node(an_expr_operator_kind op, a_type* type, an_expr_node* operands) {
  an_expr_node* node = alloc_expr_node(enk_operation);
  set_node_operator(node, op, type, false, operands);
  return node;
}

an_expr_node* make_lvalue_operator_node(an_expr_operator_kind op, a_type* type, an_expr_node* operands) {
  an_expr_node* node = make_operator_node(op, type, operands);
  node->is_lvalue = true;
  return node;
}

an_expr_node* chain(std::initializer_list<an_expr_node*> nodes) {
  an_expr_node* first = nullptr;
  // Points to where the next node goes: first to the result, then to the next field of the last
  // node. For {a, b} this sets a->next to b and b->next to null, whatever b was followed by
  // before. An empty list gives null.
  an_expr_node** link = &first;
  for (an_expr_node* node : nodes) {
    *link = node;
    link = &node->next;
  }
  *link = nullptr;
  return first;
}

an_expr_node* add_cast(an_expr_node* expr, a_type* type) {
  return generated_node(eok_cast, type, false, {expr});
}

an_expr_node* add_cast_if_necessary(an_expr_node* expr, a_type* type) {
  // Without a cast the expression comes back untouched, with its next link still in place.
  return cast_identical_types(expr->type, type) ? expr : add_cast(expr, type);
}

an_expr_node* add_address_of_to_node(an_expr_node* expr) {
  if (expr->kind == enk_error) return expr;
  // For a generated `*p` the result is `p` itself. No new address is formed, so nothing is
  // recorded as having its address taken.
  if (can_be_undone(expr, eok_indirect)) return expr->operands;
  set_address_taken_for_variable_or_routine_expr(expr);
  return generated_node(eok_address_of, make_pointer_type(expr->type), false, {expr});
}

an_expr_node* add_indirection_to_node(an_expr_node* expr) {
  if (expr->kind == enk_error) return expr;
  if (can_be_undone(expr, eok_address_of)) return expr->operands;
  // An operand that is neither a pointer nor a reference still gets its indirection, but one of
  // error type.
  a_type* object = is_ptr_or_ref_type(expr->type) ? type_pointed_to(expr->type) : error_type();
  return generated_node(eok_indirect, object, true, {expr});
}

an_expr_node* add_ref_indirection_to_node(an_expr_node* expr) {
  // The type is changed in the node itself, so whoever else holds this node sees a pointer from
  // now on.
  if (is_reference_type(expr->type)) expr->type = make_pointer_type(type_pointed_to(expr->type));
  return add_indirection_to_node(expr);
}

an_expr_node* make_comma_node(an_expr_node* first, an_expr_node* second) {
  an_expr_node* comma = generated_node(eok_comma, second->type, second->is_lvalue, {first, second});
  // Set at any time, while set_node_operator does so only during lowering.
  comma->operation.returns_lvalue_instead_of_usual_rvalue = second->is_lvalue;
  return comma;
}

an_expr_node* vector_lvalue_proj_expr(an_expr_node* vector, a_type* type, const char* selector) {
  an_expr_node* node = generated_node(eok_vector_proj, type, true, {vector});
  node->component_selector = copy_string(selector);
  return node;
}

an_expr_node* field_lvalue_selection_expr(an_expr_node* object, a_field* field) {
  const bool is_arrow = is_pointer_type(object->type);
  const a_type* parent = is_arrow ? type_pointed_to(object->type) : object->type;
  // The field takes on the qualifiers of the object: an int field reached through a pointer to a
  // const struct has type const int, unless it is mutable.
  return generated_node(is_arrow ? eok_points_to_field : eok_dot_field,
                        make_field_selection_type(field, f_get_type_qualifiers(parent)), true,
                        {object, field_expr(field)});
}

// The mark goes further down only through void operations whose result is that of an operand. For
// a void `c ? f() : g()` both calls are marked, but not `c`.
void set_expr_result_not_used(an_expr_node* expr) {
  check_stack();
  expr->result_is_not_used = true;
  if (expr->kind != enk_operation || !is_void_type(expr->type)) return;
  const an_expr_operator_kind op = expr->operation.kind;
  if (op != eok_cast && op != eok_parens && op != eok_comma && op != eok_question) return;
  // A condition is used, and the first operand of a comma has been marked.
  an_expr_node* passed_on = op == eok_cast || op == eok_parens ? expr->operands : expr->operands->next;
  // A marked operand is skipped with all that is below it. That is enough because
  // set_node_operator and overwrite_node spread the mark again when they change a marked node.
  for (an_expr_node* operand : each(passed_on))
    if (!operand->result_is_not_used) set_expr_result_not_used(operand);
}

void overwrite_node(an_expr_node* target, const an_expr_node* source) {
  // All is gathered in a local before the target is written, so the source may be an operand of
  // the target. Afterwards both nodes point to the same operands.
  an_expr_node replacement = *source;
  replacement.next = target->next;
  replacement.result_is_not_used = target->result_is_not_used;
  *target = replacement;
  if (target->result_is_not_used) set_expr_result_not_used(target);
}

a_statement* alloc_expr_statement(an_expr_node* expr) {
  a_statement* statement = alloc_statement(stmk_expr);
  statement->expr = expr;
  set_expr_result_not_used(expr);
  return statement;
}

void copy_statement(const a_statement* from, a_statement* to) {
  a_statement copy = *from;
  copy.next = to->next;
  *to = copy;
  // Labels, switch cases and scopes point back at their statement, and would otherwise still lead
  // to the place it was copied from.
  if (to->kind == stmk_label) to->label->exec_stmt = to;
  if (to->kind == stmk_switch_case) to->case_entry->stmt = to;
  if (to->kind == stmk_block && to->block->assoc_scope) to->block->assoc_scope->assoc_block = to;
}

a_statement* change_statement_into_block(a_statement* statement) {
  auto* former = new_il<a_statement>();
  // The copy must come before the kind changes. It keeps the next link of the new record, so the
  // statements that followed stay behind the block and don't move into it.
  copy_statement(statement, former);
  set_statement_kind(statement, stmk_block);
  statement->statements = former;
  statement->position = statement->end_position = null_source_position;
  return former;
}

a_type* compound_assignment_operation_type(const an_expr_node* node) {
  a_type* left = rvalue_type(node->operands->type);
  a_type* right = node->operands->next->type;
  switch (node->operation.kind) {
    case eok_shiftl_assign:
    case eok_shiftr_assign:
      // The count has no influence: a short shifted by a long is computed in int.
      return type_after_integral_promotion(left);
    case eok_padd_assign:
    case eok_psubtract_assign:
      // For `p += 1` this is the type of `p`, not the int on the right.
      return is_bool_type(left) ? right : left;
    default:
      // The right operand must therefore already have the type of the computation.
      return right;
  }
}

a_type_kind binary_operation_type_kind(an_expr_operator_kind op, const a_type* left, const a_type* right) {
  if (op == eok_land || op == eok_lor) return tk_integer;
  const a_type_kind left_kind = operation_kind_of(left);
  const a_type_kind right_kind = operation_kind_of(right);
  // Two imaginary operands can mostly be handled as real numbers: bi + di is (b + d)i, and bi / di
  // is b / d. Their product is -(b * d), and the change of sign makes it an operation of its own.
  if (left_kind == right_kind) return left_kind == tk_imaginary && op != eok_multiply ? tk_float : left_kind;

  const auto either_is = [=](a_type_kind kind) { return left_kind == kind || right_kind == kind; };
  // The order of these tests is a ranking: an error outweighs a pointer, and a pointer outweighs a
  // number, so comparing a pointer with an integer gives tk_pointer.
  if (either_is(tk_error)) return tk_error;
  if (either_is(tk_pointer)) return tk_pointer;
  if (!either_is(tk_imaginary)) return tk_integer;
  if (either_is(tk_complex) || (op >= eok_fjadd && op <= eok_jfsubtract)) return tk_complex;
  // A real number divided by an imaginary one changes sign, as a / bi is -(a / b)i, and so needs
  // its own kind. In ai / b or a * bi the sign stays, and a real operation will do.
  return right_kind == tk_imaginary && (op == eok_divide || op == eok_divide_assign) ? tk_imaginary
                                                                                     : tk_float;
}

}  // namespace fe
