// A member function takes the object's address as its first argument. A pointer to a data member is the
// member's offset plus one, and null is 0.
#include "frontend/lower/cxx_operators.h"

#include <algorithm>

#include "frontend/classes/class_parts.h"
#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/il/constants.h"
#include "frontend/il/expr_queries.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/lower_operators.h"
#include "frontend/lower/member_functions.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/type_info.h"
#include "frontend/lower/virtual_tables.h"
#include "frontend/symbols/base_classes.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// ---- members ----

bool is_destructor(const an_expr_node* function) {
  // A callee that leads to no known routine counts as an ordinary function.
  const a_routine* routine = routine_from_function_expr(function);
  return routine && special_kind_of(routine) == sfk_destructor;
}

// The operands come as function, object, arguments, and leave as an ordinary call of the function
// with the address in front of the arguments.
void lower_member_call(an_expr_node* call, bool through_pointer) {
  an_expr_node* function = call->operands;
  an_expr_node* object = function->next;
  an_expr_node* arguments = object->next;
  // The object is cut off from the arguments first, as it may be wrapped in new nodes or become
  // the operand of a comma.
  object->next = nullptr;
  // In S().f() the object is a mere value, which has to be put into a temporary before it has an
  // address. Through a pointer, the address is already there.
  if (!through_pointer) object = add_address_of_to_node(object_of_value(object));
  if (call->operation.is_virtual_call) {
    function->next = nullptr;
    return overwrite_node(
        call, virtual_call(function, object, is_destructor(function) ? complete_object_argument() : arguments,
                           call->type));
  }
  function->next = object;
  // An explicit call such as p->~S() destroys a complete object but leaves its storage alone, so
  // it passes 2.
  function->next->next = is_destructor(function) ? complete_object_argument() : arguments;
  call->operation.kind = eok_call;
}

// ---- pointers to related classes ----

a_type* byte_pointer_like(const a_type* pointer) {
  // The qualifiers of the target, such as `const`, carry over to the bytes.
  a_type* byte =
      f_make_qualified_type(integer_type(ik_char), f_get_type_qualifiers(type_pointed_to(pointer)));
  return make_pointer_type(byte);
}

// Steps through `char`, so that the distance counts bytes and not objects: for 8 it yields
// (T*)((char*)p + 8).
an_expr_node* moved_pointer(an_expr_node* pointer, a_targ_ptrdiff_t bytes, a_type* type) {
  if (bytes == 0) return add_cast(pointer, type);
  a_type* byte_pointer = byte_pointer_like(pointer->type);
  an_expr_node* distance = node_for_integer_constant(bytes, targ_ptrdiff_t_int_kind);
  return add_cast(
      make_operator_node(eok_padd, byte_pointer, chain({add_cast(pointer, byte_pointer), distance})), type);
}

// How far the base's part lies within an object of the derived class.
a_targ_ptrdiff_t offset_of_base(const a_type* derived, const a_type* base) {
  // Adds up the steps: a base at 8 that has its own base at 4 gives 12. The sum is fixed only if
  // no step is virtual, so lower_class_pointer_cast() asks about that first.
  a_targ_ptrdiff_t offset = 0;
  for (const a_base_class* step : find_base_path(derived, base).steps) offset += step->field->offset;
  return offset;
}

bool may_be_null(const an_expr_node* pointer) {
  // The address of an object and `this` are never null. Anything else is taken to be possibly
  // null.
  if (is_operation(pointer, eok_address_of)) return false;
  return pointer->kind != enk_variable || !pointer->variable->is_this_parameter;
}

bool leads_to_virtual_base(const a_type* derived, const a_type* base) {
  // A single virtual step is enough to make the offset depend on the complete object.
  const std::vector<const a_base_class*> steps = find_base_path(derived, base).steps;
  return std::any_of(steps.begin(), steps.end(), [](const a_base_class* step) { return step->is_virtual; });
}

// The object tells where such a base is, and nothing leads back from there.
void lower_virtual_base_cast(an_expr_node* node) {
  // Such a cast is reported, and the node stays as it is.
  if (node->operation.kind == eok_derived_class_cast)
    return pos_diagnostic(ec_bad_cast, node->expr_range.start);
  an_expr_sequence steps;
  // The pointer is read by the test and again by the access, so it is evaluated once and kept.
  a_variable* value = steps.save(node->operands);
  an_expr_node* object = add_indirection_to_node(var_rvalue_expr(value));
  // Goes base by base, as each one is found from the object reached before it.
  for (const a_base_class* step : find_base_path(object->type, type_pointed_to(node->type)).steps)
    object = base_in_object(object, step);
  an_expr_node* null = add_cast(node_for_integer_constant(0, targ_size_t_int_kind), node->type);
  an_expr_node* base = add_cast(add_address_of_to_node(object), node->type);
  // The object is looked into only in the branch where the pointer isn't null, since finding a
  // virtual base reads from it.
  overwrite_node(node, steps.yield(make_operator_node(eok_question, node->type,
                                                      chain({var_rvalue_expr(value), base, null}))));
}

// A null pointer stays null.
void lower_class_pointer_cast(an_expr_node* node) {
  const bool to_base = node->operation.kind == eok_base_class_cast;
  an_expr_node* pointer = node->operands;
  const a_type* from = type_pointed_to(pointer->type);
  const a_type* to = type_pointed_to(node->type);
  // The path always runs from the derived class to the base, so the two types swap places for a
  // cast the other way.
  if (leads_to_virtual_base(to_base ? from : to, to_base ? to : from)) return lower_virtual_base_cast(node);
  // With the base at 8, a cast to the base adds 8 and a cast to the derived class subtracts 8.
  const a_targ_ptrdiff_t distance = to_base ? offset_of_base(from, to) : -offset_of_base(to, from);
  // Null needs no care if nothing moves or the pointer can't be null, and then the test and the
  // variable are saved.
  if (distance == 0 || !may_be_null(pointer))
    return overwrite_node(node, moved_pointer(pointer, distance, node->type));

  an_expr_sequence steps;
  a_variable* value = steps.save(pointer);
  an_expr_node* null = add_cast(node_for_integer_constant(0, targ_size_t_int_kind), node->type);
  an_expr_node* moved = moved_pointer(var_rvalue_expr(value), distance, node->type);
  // Yields p ? (B*)((char*)p + 8) : 0 for a distance of 8. Without the test, null would turn into
  // the address 8.
  overwrite_node(node, steps.yield(make_operator_node(eok_question, node->type,
                                                      chain({var_rvalue_expr(value), moved, null}))));
}

// ---- pointers to data members ----

// A null pointer stays null.
void lower_member_pointer_cast(an_expr_node* node) {
  const a_type* from = f_skip_typerefs(node->operands->type)->class_of_which_a_member;
  const a_type* to = f_skip_typerefs(node->type)->class_of_which_a_member;
  const bool to_derived = node->operation.kind == eok_pm_derived_class_cast;
  // A member at 4 in the base is stored as 5. If the base lies at 8 in the derived class, the
  // result is 13, which is again the offset 12 plus one.
  const a_targ_ptrdiff_t distance = to_derived ? offset_of_base(to, from) : -offset_of_base(from, to);
  // Pointers to member functions have another form, but need the same distance.
  if (is_ptr_to_member_function_type(node->type)) return lower_member_function_cast(node, distance);
  a_type* number = integer_type(targ_ptrdiff_t_int_kind);
  an_expr_sequence steps;
  // Computed as a number, and kept because both the test and the sum read it.
  a_variable* value = steps.save(add_cast(node->operands, number));
  an_expr_node* moved = make_operator_node(
      eok_add, number,
      chain({var_rvalue_expr(value), node_for_integer_constant(distance, targ_ptrdiff_t_int_kind)}));
  an_expr_node* null = node_for_integer_constant(0, targ_ptrdiff_t_int_kind);
  an_expr_node* result =
      make_operator_node(eok_question, number, chain({var_rvalue_expr(value), moved, null}));
  overwrite_node(node, steps.yield(add_cast(result, node->type)));
}

void lower_member_selection(an_expr_node* node) {
  an_expr_node* object = node->operands;
  an_expr_node* member = object->next;
  if (is_ptr_to_member_function_type(member->type)) return lower_function_of_object(node);
  // The member pointer is used on its own below, so it must no longer hang behind the object.
  object->next = nullptr;
  if (node->operation.kind == eok_pm_field) object = add_address_of_to_node(object_of_value(object));
  a_type* byte_pointer = byte_pointer_like(object->type);
  // Takes off the one that keeps the offset 0 apart from null: a stored 13 selects the byte at 12.
  an_expr_node* distance = make_operator_node(eok_subtract, integer_type(targ_ptrdiff_t_int_kind),
                                              chain({add_cast(member, integer_type(targ_ptrdiff_t_int_kind)),
                                                     node_for_integer_constant(1, targ_ptrdiff_t_int_kind)}));
  an_expr_node* address =
      make_operator_node(eok_padd, byte_pointer, chain({add_cast(object, byte_pointer), distance}));
  // The member lies in the same address space as its object, which its declared type doesn't say.
  a_type* type = f_make_qualified_type(
      node->type, f_get_type_qualifiers(type_pointed_to(object->type)) & TQ_ADDRESS_SPACE);
  an_expr_node* selected = add_indirection_to_node(add_cast(address, make_pointer_type(type)));
  // A member of a mere value is no lvalue, although it is reached through a temporary's address
  // here.
  selected->is_lvalue = node->is_lvalue;
  overwrite_node(node, selected);
}

// ---- operators that yield an object ----

// (a = b)  is  a = b, a
void lower_object_change(an_expr_node* node) {
  an_expr_sequence steps;
  // The object is designated twice, so side effects have to be taken out first: in a[i++] = b, i
  // may grow only once.
  stabilize_lvalue(node->operands, steps);
  an_expr_node* object = copy_expr_tree(node->operands);
  // The change works on a copy, because the node itself is overwritten with the whole sequence. As
  // in C, the copy yields a plain value.
  an_expr_node* change = copy_node(node);
  change->next = nullptr;
  change->is_lvalue = false;
  change->type = rvalue_type(node->type);
  lower_c99_operator(change);
  steps.add(change);
  overwrite_node(node, steps.yield(object));
}

// (c ? a : b)  is  *(c ? &a : &b)
void lower_object_choice(an_expr_node* node) {
  // The branches are fetched before chain() links them anew.
  an_expr_node* condition = node->operands;
  an_expr_node* if_false = condition->next->next;
  an_expr_node* if_true = condition->next;
  an_expr_node* operands =
      chain({condition, add_address_of_to_node(if_true), add_address_of_to_node(if_false)});
  // Only the chosen operand is evaluated, and the result designates that very object, not a copy
  // of it.
  overwrite_node(node, add_indirection_to_node(
                           make_operator_node(eok_question, make_pointer_type(node->type), operands)));
}

}  // namespace

void lower_cplusplus_operator(an_expr_node* node) {
  const an_expr_operator_kind op = node->operation.kind;
  const bool is_change = is_assignment_operator(op) || op == eok_pre_incr || op == eok_pre_decr;
  // In C, assignments, prefix increments and choices yield values, so where C++ treats the result
  // as an object they have to be rewritten.
  if (node->is_lvalue && (is_change || op == eok_question)) {
    if (!node->result_is_not_used) return is_change ? lower_object_change(node) : lower_object_choice(node);
    // If nobody looks at the result, as in the statement `a = b;`, it is enough to call it a
    // value.
    node->is_lvalue = false;
    node->type = rvalue_type(node->type);
  }
  switch (node->operation.kind) {
    case eok_dot_pm_call:
      return lower_call_by_member_pointer(node);
    case eok_eq:
    case eok_ne:
      // Pointers to data members are plain numbers and compare as they are.
      if (is_ptr_to_member_function_type(node->operands->type)) lower_member_function_comparison(node);
      return;
    case eok_cast:
      // The distance is 0, as this kind of cast doesn't move between related classes.
      if (is_ptr_to_member_function_type(node->type)) lower_member_function_cast(node, 0);
      return;
    case eok_dot_member_call:
      return lower_member_call(node, false);
    case eok_points_to_member_call:
      return lower_member_call(node, true);
    case eok_reference_to:
      return set_address_taken_for_variable_or_routine_expr(node->operands);
    case eok_base_class_cast:
    case eok_derived_class_cast:
      return lower_class_pointer_cast(node);
    case eok_dynamic_cast:
    case eok_ref_dynamic_cast:
      return lower_dynamic_cast(node);
    case eok_pm_base_class_cast:
    case eok_pm_derived_class_cast:
      return lower_member_pointer_cast(node);
    case eok_pm_field:
    case eok_pm_points_to_field:
      return lower_member_selection(node);
    default:
      return;
  }
}

}  // namespace fe
