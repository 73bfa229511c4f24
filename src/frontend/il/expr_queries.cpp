// Questions about expressions: what they designate, and whether they can be evaluated twice or not at all.
#include "frontend/il/expr_queries.h"

#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/walk.h"
#include "frontend/lower/lower.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Expressions are examined here for what they do when evaluated, whether they can be repeated, and
// which variable or routine they lead to. Predicates about a single node are applied to whole
// trees by any_node or a walker, while is_invariant_expr and designates_one_object call each other
// down the operands. The functions that record a taken address are the ones that change entities.
// Some answers depend on the language mode, the current FENV_ACCESS state and whether lowering is
// underway, so the same tree may be judged differently at another time.
bool is_variable_argument_operator(an_expr_operator_kind op) {
  return op >= eok_va_start && op <= eok_va_copy;
}

// Such range tests rely on the order of the entries in operators.def; an operator inserted between
// the two ends becomes a call here.
bool is_call(an_expr_operator_kind op) { return op >= eok_call && op <= eok_points_to_pm_call; }

bool changes_its_operand(an_expr_operator_kind op) {
  return is_incr_or_decr_operator(op) || is_assignment_operator(op) || is_variable_argument_operator(op);
}

// C allows both `p[2]` and `2[p]`. In the second, the first operand is no pointer, so the next one
// is taken.
const an_expr_node* pointer_operand(const an_expr_node* node) {
  return is_ptr_or_ref_type(node->operands->type) ? node->operands : node->operands->next;
}

// The operand that leads to the object which an lvalue designates or a pointer points into; else null.
const an_expr_node* operand_toward_object(const an_expr_node* node) {
  const an_expr_node* first = node->operands;
  switch (node->operation.kind) {
    case eok_comma:
      // The value of the left operand is dropped, so the right one alone can lead to the object.
      return first->next;
    case eok_subscript:
      // A subscript that yields a value has read the element, and the way to the object ends
      // there. The same holds for the member accesses below.
      return node->is_lvalue ? pointer_operand(node) : nullptr;
    case eok_padd:
      return pointer_operand(node);
    case eok_indirect:
    case eok_dot_field:
    case eok_points_to_field:
    case eok_lvalue_adjust:
    case eok_lvalue_cast:
    case eok_real_part:
    case eok_imag_part:
    case eok_vector_proj:
    case eok_vector_subscript:
      return node->is_lvalue ? first : nullptr;
    case eok_address_of:
    case eok_array_to_pointer:
    case eok_parens:
    case eok_psubtract:
      return first;
    case eok_cast:
      // A cast from an integer to a pointer ends the search, as no object is known behind the
      // number.
      return is_ptr_or_ref_type(node->type) && is_ptr_or_ref_type(first->type) ? first : nullptr;
    default:
      // An operator with this flag, such as an assignment in C++, designates its first operand.
      return node->operation.returns_lvalue_instead_of_usual_rvalue ? first : nullptr;
  }
}

bool may_raise_floating_exception(const an_expr_node* node) {
  if (!settings.c99_mode) return false;
  const an_expr_operator_kind op = node->operation.kind;
  const bool computes =
      op == eok_cast || op == eok_negate || (op >= eok_add && op <= eok_divide) || is_comparison_operator(op);
  return computes && (is_floating_type(node->type) || is_floating_type(node->operands->type)) &&
         (il_lowering_underway || curr_fenv_access_state != spv_off);
}

// An rvalue's own type has lost the qualifiers of the object that it reads.
bool reads_volatile_object(const an_expr_node* node) {
  // An lvalue merely designates the object; the read happens in the node that yields the value.
  if (node->is_lvalue) return false;
  if (node->kind == enk_variable) return is_volatile_qualified_type(node->variable->type);
  if (node->kind != enk_operation) return false;

  const auto points_to_volatile = [](const an_expr_node* pointer) {
    return is_ptr_or_ref_type(pointer->type) && is_volatile_qualified_type(type_pointed_to(pointer->type));
  };
  const an_expr_node* first = node->operands;
  switch (node->operation.kind) {
    case eok_indirect:
    case eok_ref_indirect:
      return points_to_volatile(first);
    case eok_subscript:
      return points_to_volatile(pointer_operand(node));
    case eok_points_to_field:
      // The second operand is the field, so this covers a volatile structure behind the pointer as
      // well as a volatile member in an ordinary one.
      return points_to_volatile(first) || is_volatile_qualified_type(first->next->type);
    case eok_dot_field:
      return is_volatile_qualified_type(first->type) || is_volatile_qualified_type(first->next->type);
    case eok_lvalue_adjust:
    case eok_real_part:
    case eok_imag_part:
    case eok_vector_proj:
    case eok_vector_subscript:
      return is_volatile_qualified_type(first->type);
    default:
      return false;
  }
}

// The node itself, whatever its operands do.
bool is_side_effect(const an_expr_node* node) {
  switch (node->kind) {
    case enk_error:
    case enk_temp_init:
    case enk_statement:
    case enk_new_delete:
    case enk_lambda:
    case enk_throw:
      return true;
    case enk_typeid:
      return node->typeid_operand->expr != nullptr;  // of an object that tells its type, if there is one
    case enk_constant:
      return node->constant->kind == ck_error;
    case enk_operation:
      if (changes_its_operand(node->operation.kind) || is_call(node->operation.kind) ||
          node->operation.kind == eok_ref_dynamic_cast)
        return true;
      return may_raise_floating_exception(node) || reads_volatile_object(node);
    default:
      return reads_volatile_object(node);
  }
}

// Serves initializers, where the search doesn't start from an expression node. It stops at the
// first hit, and terminated() then tells the caller that there was one.
struct a_side_effect_search final : an_il_walker {
  bool enter_expr(an_expr_node* node) override {
    if (is_side_effect(node)) terminate();
    return true;
  }
  bool enter_constant(a_constant* constant) override {
    if (constant->kind == ck_error) terminate();
    return true;
  }
};

// Whether the lvalue leads to the same object even if variables change in between. `s.x` does, and
// so does `a[2]` for an array; `a[i]` and `*p` don't, since `i` and `p` are named variables that
// may get other values. Operators not listed count as changing.
bool designates_one_object(const an_expr_node* lvalue) {
  if (lvalue->kind == enk_variable) return true;
  if (lvalue->kind != enk_operation) return false;
  switch (lvalue->operation.kind) {
    case eok_indirect:
    case eok_dot_field:
    case eok_points_to_field:
    case eok_vector_proj:
      return is_invariant_expr(lvalue->operands, true);
    case eok_subscript:
      return is_invariant_expr(lvalue->operands, true) && is_invariant_expr(lvalue->operands->next, true);
    default:
      return false;
  }
}

}  // namespace

bool is_cast_operation_node(const an_expr_node* expr) {
  return expr->kind == enk_operation && expr->operation.kind >= eok_cast &&
         expr->operation.kind <= eok_bool_cast;
}

bool is_operator_returning_bool(an_expr_operator_kind op) {
  return is_comparison_operator(op) || op == eok_bool_cast || op == eok_not || op == eok_land ||
         op == eok_lor;
}

bool is_member_of_object(const an_expr_node* expr) {
  return is_operation(expr, eok_dot_field) || is_operation(expr, eok_pm_field);
}

a_routine* routine_from_function_expr(const an_expr_node* expr) {
  if (expr->kind == enk_constant) {
    const a_constant& address = *expr->constant;
    const bool is_routine = address.kind == ck_address && address.address.kind == abk_routine;
    // An offset or an implicit cast means that the constant is not simply the routine under its
    // own type, so the result is null as for a computed address.
    return is_routine && address.address.offset == 0 && !address.implicit_cast ? address.address.routine
                                                                               : nullptr;
  }
  if (is_operation(expr, eok_address_of)) expr = expr->operands;
  return expr->kind == enk_routine ? expr->routine : nullptr;
}

void set_variable_address_taken(a_variable* variable) {
  variable->address_taken = true;
  // Writes through the address can't be traced to the parameter, so its value counts as changed
  // from now on.
  if (variable->is_parameter) variable->param_value_has_been_changed = true;
  // A register variable can't have its address taken. Both classes lack static storage, so the
  // variable is still on the right list of its scope.
  if (il_lowering_underway && variable->storage_class == sc_register) variable->storage_class = sc_auto;
}

void set_address_taken_for_variable_or_routine_expr(const an_expr_node* lvalue) {
  check_stack();
  if (!lvalue->is_lvalue) return;
  const an_expr_node* node = lvalue;
  while (node && node->kind == enk_operation) {
    if (node->is_lvalue && node->operation.kind == eok_question) {
      // Either arm may be the object: in `&(c ? a : b)` the recursion marks `a`, and the loop goes
      // on with `b`. The condition is left alone.
      set_address_taken_for_variable_or_routine_expr(node->operands->next);
      node = node->operands->next->next;
    } else {
      node = operand_toward_object(node);
    }
  }
  if (!node) return;
  // The test for an lvalue tells `&s.x` from `&p->x`. The first ends at `s` as an object, the
  // second at the value of `p`, whose own address isn't taken.
  if (node->kind == enk_variable && node->is_lvalue) set_variable_address_taken(node->variable);
  if (node->kind == enk_routine) node->routine->address_taken = true;
}

bool node_has_side_effects(const an_expr_node* expr) { return any_node(expr, is_side_effect); }

bool dynamic_init_has_side_effects(const a_dynamic_init* init) {
  // A constructor or destructor is a call that doesn't show as an expression node, so it is
  // checked before the search.
  if (init->object && (init->object->constructor || init->object->destructor)) return true;
  a_side_effect_search search;
  search.traverse(const_cast<a_dynamic_init*>(init));
  return search.terminated();
}

bool has_statement_expression(const an_expr_node* expr) {
  return any_node(expr, [](const an_expr_node* node) { return node->kind == enk_statement; });
}

bool is_invariant_expr(const an_expr_node* expr, bool variables_may_change, bool lvalue_as_value) {
  check_stack();
  // If nothing runs in between, a second evaluation can differ only through effects of the
  // expression itself.
  if (!variables_may_change) return !node_has_side_effects(expr);
  if (expr->kind == enk_constant || expr->kind == enk_routine) return true;
  // For an lvalue the question is about the object, not its contents: a named variable `x` passes
  // here, but with `lvalue_as_value` it goes on to the next test and fails.
  if (expr->is_lvalue && !lvalue_as_value) return designates_one_object(expr);
  // The program can't name a temporary, so it can't change one.
  if (expr->kind == enk_variable)
    return !expr->variable->source_corresp.name && !expr->variable->address_taken;
  const bool is_address = is_operation(expr, eok_address_of) || is_operation(expr, eok_array_to_pointer);
  // An address is as constant as the designation of its object: `&s.x` passes, `&p->x` doesn't.
  // Other operations, even `1 + t` on a temporary, are taken as variable.
  return is_address && expr->operands->is_lvalue && is_invariant_expr(expr->operands, true);
}

}  // namespace fe
