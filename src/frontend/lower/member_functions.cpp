// Takes pointers to member functions apart. The program computes them, so nothing is known of their values.
#include "frontend/lower/member_functions.h"

#include <utility>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/virtual_functions.h"
#include "frontend/driver/settings.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/virtual_tables.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// Turns operations on pointers to member functions into plain reads, additions and tests of a
// struct with three fields, and constants of such types into aggregates of the same shape. The
// expression functions save the pointer in a temporary first, because its fields are read at
// several places while its operand must run once. Calls and `(void *)(o.*p)` share
// choose_function, which leaves the moved object address in a variable and returns the function to
// use. lower_member_function_types comes last, since the constant and call code still asks the
// types for their class or function.
constexpr a_targ_ptrdiff_t number_of_ordinary_functions = -1;

// The selection is built as an lvalue and then marked as a value in place. Each use gets a tree of
// its own, so one pointer can be read at several places of a result.
an_expr_node* read_field(a_variable* pointer, a_field* field) {
  an_expr_node* value = field_lvalue_selection_expr(var_lvalue_expr(pointer), field);
  value->is_lvalue = false;
  value->type = rvalue_type(value->type);
  return value;
}
// The cast gives both numbers the type that integer() uses, so that sums and comparisons have
// operands of one type whatever the field's own type is.
an_expr_node* number_in(a_variable* pointer, a_field* field) {
  return add_cast(read_field(pointer, field), integer_type(targ_ptrdiff_t_int_kind));
}
an_expr_node* number_of(a_variable* pointer) { return number_in(pointer, table_entry_type().number); }
an_expr_node* distance_of(a_variable* pointer) { return number_in(pointer, table_entry_type().distance); }
an_expr_node* function_of(a_variable* pointer) { return read_field(pointer, table_entry_type().function); }

an_expr_node* integer(a_targ_ptrdiff_t value) {
  return node_for_integer_constant(value, targ_ptrdiff_t_int_kind);
}

// The result is an int, as in C, also for eok_land and eok_lor; callers convert it where the node
// had another type.
an_expr_node* test(an_expr_operator_kind op, an_expr_node* a, an_expr_node* b) {
  return make_operator_node(op, integer_type(ik_int), chain({a, b}));
}

a_type* byte_pointer() { return make_pointer_type(integer_type(ik_char)); }

// The distance counts bytes, because the pointer that is added to has the type `char *`.
an_expr_node* byte_at(a_variable* place, an_expr_node* distance) {
  return make_operator_node(eok_padd, byte_pointer(), chain({var_rvalue_expr(place), distance}));
}

// Finds the function in the object's table, and moves `object` to the place where the function expects it.
an_expr_node* virtual_function(a_variable* object, a_variable* pointer) {
  a_type* entry = make_pointer_type(table_entry_type().type);
  a_variable* found = make_local_temporary(entry);
  // For a virtual function `f` holds no address but the offset of the table pointer, so it is read
  // back as an integer.
  an_expr_node* distance = add_cast(function_of(pointer), integer_type(targ_ptrdiff_t_int_kind));
  // Reads *(entry **)(object + f). With the object at 1000 and an `f` of 8, the table's address is
  // taken from 1008.
  an_expr_node* table =
      add_indirection_to_node(add_cast(byte_at(object, distance), make_pointer_type(entry)));
  table->is_lvalue = false;
  an_expr_sequence steps;
  // The entry's address is kept in a variable, because the next step changes `object`, and the
  // table could not be found from the moved address.
  steps.add(make_assignment_expr(var_lvalue_expr(found),
                                 make_operator_node(eok_padd, entry, chain({table, number_of(pointer)}))));
  const auto field = [&](a_field* sought) {
    an_expr_node* value =
        field_lvalue_selection_expr(add_indirection_to_node(var_rvalue_expr(found)), sought);
    value->is_lvalue = false;
    return value;
  };
  // The entry has a distance of its own, which comes on top of the pointer's `d`. If it is -16, an
  // object at 1000 moves to 984.
  steps.add(
      make_assignment_expr(var_lvalue_expr(object), byte_at(object, field(table_entry_type().distance))));
  return steps.yield(field(table_entry_type().function));
}

// From an object to the part that points to its table.
a_targ_ptrdiff_t distance_to_table_pointer(const a_type*& type) {
  // `type` is changed too: on return it is the class that has the table pointer itself, which the
  // caller needs for the pointer's offset. If the table is shared with a base at 8, which shares
  // it with its own base at 0, the result is 8. The class must have a table, or the loop finds no
  // end.
  a_targ_ptrdiff_t distance = 0;
  while (!type->class_type_supplement->table_pointer) {
    const a_base_class* base = base_with_shared_table(type);
    distance += base->field->offset;
    type = base->type;
  }
  return distance;
}

bool may_have_virtual_functions(const a_type* object_type) {
  // A class without a scope yet counts as having virtual functions, because choose_function leaves
  // out the test of the number when the answer is no.
  const a_type* type = f_skip_typerefs(object_type);
  return !type->assoc_scope || type->class_type_supplement->any_virtual_functions;
}

}  // namespace

void lower_member_function_constant(a_constant& constant) {
  if (constant.kind != ck_ptr_to_member || !is_ptr_to_member_function_type(constant.type)) return;
  const a_member_address member = *constant.member_address;
  const a_type* class_type = f_skip_typerefs(constant.type)->class_of_which_a_member;
  a_type* function_type = table_entry_type().function->type;
  // These values stay as they are for a null pointer, which thus becomes {0, 0, 0}.
  a_targ_ptrdiff_t distance = 0, number = 0;
  a_constant function;
  make_zero_of_proper_type(function_type, function);
  const a_function_supplement* supplement = member.routine ? function_supplement(member.routine) : nullptr;
  if (supplement && supplement->is_virtual) {
    // The search starts from the class in the function's own type, to which member.offset leads,
    // and not from the class of the pointer. With an offset of 16, a shared base at 8 and the
    // table pointer at 0 in that base, `d` is 24 and `f` is 0.
    const a_type* type = f_skip_typerefs(f_skip_typerefs(member.routine->type)->object_type);
    distance = member.offset + distance_to_table_pointer(type);
    // The scheme needs numbers above 0 here, since 0 means null and a negative number means an
    // ordinary function.
    number = supplement->virtual_number;
    function.integer_value = type->class_type_supplement->table_pointer->offset;
  } else if (member.routine) {
    distance = member.offset;
    number = number_of_ordinary_functions;
    set_routine_address_constant(member.routine, function, true);
    member.routine->source_corresp.referenced = true;
    // The field has one type for all functions, so the constant gets that type; the call casts it
    // back.
    function.type = function_type;
  }
  constant.kind = ck_aggregate;
  constant.member_address = nullptr;
  // The elements have to follow the order of the struct's fields: distance, number, function.
  append_to_aggregate(constant, table_entry_number(distance, class_type));
  append_to_aggregate(constant, table_entry_number(number, class_type));
  append_to_aggregate(constant, alloc_unshared_constant(function));
}

void lower_member_function_constant_expr(an_expr_node* node) {
  if (node->constant->kind != ck_ptr_to_member) return;
  // The change is made in a copy, so that other users of the old constant keep what they had.
  node->constant = alloc_unshared_constant(*node->constant);
  lower_member_function_constant(*node->constant);
}

// t = (char *)&o + p.d, p.i < 0 ? p.f : the table's    `place` becomes t.
static an_expr_node* choose_function(an_expr_node* object, an_expr_node* member, an_expr_sequence& steps,
                                     a_variable*& place) {
  const a_type* object_type = f_skip_typerefs(type_pointed_to(member->type))->object_type;
  // The object is computed before the pointer, and each of them once.
  place = steps.save(add_cast(add_address_of_to_node(object), byte_pointer()));
  a_variable* pointer = steps.save(member);
  steps.add(make_assignment_expr(var_lvalue_expr(place), byte_at(place, distance_of(pointer))));
  an_expr_node* chosen = function_of(pointer);
  // If the class is known to have no virtual functions, the number can't be that of one, and `f`
  // is called without a test.
  if (settings.pointer_to_member_call_optimization_allowed && !may_have_virtual_functions(object_type))
    return chosen;
  // The last operand also moves `place`, and it runs only when the number is not negative.
  an_expr_node* operands =
      chain({test(eok_lt, number_of(pointer), integer(0)), chosen, virtual_function(place, pointer)});
  chosen = make_operator_node(eok_question, table_entry_type().function->type, operands);
  // Saving the choice makes it a step of its own, so `place` has its final value before the caller
  // reads it as an argument.
  return var_rvalue_expr(steps.save(chosen));
}

// (o.*p)(a)  is  f((T *)t, a)  with the function and the place that have been chosen
void lower_call_by_member_pointer(an_expr_node* call) {
  an_expr_node* member = call->operands;
  an_expr_node* object = member->next;
  an_expr_node* arguments = object->next;
  // The operands are cut apart because each goes to a different place; the arguments stay chained
  // behind one another.
  member->next = object->next = nullptr;
  a_type* function = type_pointed_to(member->type);
  an_expr_sequence steps;
  a_variable* place = nullptr;
  // All functions share one type in the struct. The cast brings back the real one, without the
  // object, which becomes the first argument.
  an_expr_node* callee = add_cast(choose_function(object, member, steps, place), make_pointer_type(function));
  callee->next = add_cast(var_rvalue_expr(place), make_pointer_type(f_skip_typerefs(function)->object_type));
  callee->next->next = arguments;
  overwrite_node(call, steps.yield(make_operator_node(eok_call, call->type, callee)));
}

void lower_function_of_object(an_expr_node* node) {
  an_expr_node* object = node->operands;
  // Here the object comes first and the pointer second, the other way round than in a call.
  an_expr_node* member = std::exchange(object->next, nullptr);
  an_expr_sequence steps;
  a_variable* place = nullptr;
  an_expr_node* function = choose_function(object, member, steps, place);
  overwrite_node(node, steps.yield(add_cast(function, node->type)));
}

// Of null pointers only the number counts.
void lower_member_function_comparison(an_expr_node* node) {
  an_expr_node* right = node->operands->next;
  an_expr_sequence steps;
  a_variable* a = steps.save(node->operands);
  a_variable* b = steps.save(right);
  an_expr_node* same_place = test(eok_land, test(eok_eq, distance_of(a), distance_of(b)),
                                  test(eok_eq, function_of(a), function_of(b)));
  // Equal numbers are needed in any case; distance and function matter when the number is not 0.
  // So {8, 0, 0} equals {0, 0, 0}, but {8, -1, f} differs from {0, -1, f}.
  an_expr_node* are_equal = test(eok_land, test(eok_eq, number_of(a), number_of(b)),
                                 test(eok_lor, test(eok_eq, number_of(a), integer(0)), same_place));
  if (node->operation.kind == eok_ne)
    are_equal = test(eok_eq, are_equal, node_for_integer_constant(0, ik_int));
  overwrite_node(node, steps.yield(add_cast_if_necessary(are_equal, node->type)));
}

void lower_member_function_cast(an_expr_node* node, a_targ_ptrdiff_t bytes) {
  an_expr_sequence steps;
  a_variable* pointer = steps.save(node->operands);
  a_field* distance = table_entry_type().distance;
  // The bytes are added without a test for null: a null pointer may get a distance of 8, but its
  // number stays 0, and by that it is recognized. The saved copy is changed, not the operand.
  if (bytes != 0)
    steps.add(make_assignment_expr(field_lvalue_selection_expr(var_lvalue_expr(pointer), distance),
                                   add_cast(make_operator_node(eok_add, integer_type(targ_ptrdiff_t_int_kind),
                                                               chain({distance_of(pointer), integer(bytes)})),
                                            distance->type)));
  an_expr_node* value = var_rvalue_expr(pointer);
  // Giving the value another type is enough, because both pointer types end as names of the same
  // struct.
  value->type = node->type;
  overwrite_node(node, steps.yield(value));
}

an_expr_node* member_function_is_not_null(an_expr_node* pointer) {
  an_expr_sequence steps;
  a_variable* value = steps.save(pointer);
  return steps.yield(test(eok_ne, number_of(value), integer(0)));
}

void lower_member_function_types() {
  // The types are changed in place, so whatever refers to them sees the struct without being
  // visited.
  for (a_type* type : member_function_pointer_types()) {
    type->typeref_type = table_entry_type().type;
    type->kind = tk_typeref;
  }
}

}  // namespace fe
