// `new` builds objects in memory that the program hands over, or that a function of the program finds.
#include <algorithm>
#include <utility>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/classes/special_members.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/array_loops.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/exceptions.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/temporaries.h"
#include "frontend/lower/virtual_tables.h"
#include "frontend/types/layout.h"
#include "frontend/types/predicates.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The objects of `new T[n]` are built one after the other.
an_expr_node* initialization_at(a_variable* pointer, a_variable* count, a_dynamic_init* init) {
  if (!init) return nullptr;
  an_expr_node* first = var_rvalue_expr(pointer);
  // Without a count there is one object, and neither an index nor a loop is needed.
  if (!count) return initialization_of(add_indirection_to_node(first), *init);
  a_variable* index = make_lowered_temporary(count->type);
  an_expr_node* step = initialization_of(element_at(first, index), *init);
  if (!step) return nullptr;
  std::vector<a_dynamic_init*> temporaries;  // an element that is an array itself has ended them
  if (init->object && !is_array_type(type_pointed_to(first->type)))
    temporaries = take_temporaries_of_arguments(init->object);
  // The guard gets the index too, so that it can tell how many elements exist if building one
  // fails.
  an_element_guard guard(first, index, init->object ? init->object->destructor : nullptr, temporaries);
  // The temporaries that an element's arguments needed end in the same round, before the next
  // element makes them again.
  step = guard.end_element(end_temporaries_behind(step, temporaries));
  // The `false` makes the loop run upwards; the destruction of elements passes `true`.
  return guard.around(loop_over_elements(index, var_rvalue_expr(count), false, step));
}

an_expr_node* when_not_null(a_variable* pointer, an_expr_node* step) {
  an_expr_node* nothing = discarded(nullptr);
  // Both arms are void, so the operator serves as an `if` within an expression.
  return make_operator_node(eok_question, void_type(),
                            chain({var_rvalue_expr(pointer), discarded(step), nothing}));
}

// In front of an array whose elements have a destructor lies their number, for `delete[]`. On a device nobody
// keeps it.
a_targ_size_t size_in_front_of(const a_type* element) {
  const bool is_for_device = settings.kiv_opencl_language_version != opencl_none;
  // For an element that is itself an array, the destructor of its innermost elements decides. A
  // result of 0 tells the callers that there is no number.
  if (is_for_device || has_trivial_destructor(skip_array_types(element))) return 0;
  // The space must hold the number and keep the first element aligned. With a size type of 8
  // bytes, an alignment of 4 gives 8 and an alignment of 16 gives 16.
  return std::max<a_targ_size_t>(alignment_of_type(element),
                                 size_of_type(integer_type(targ_size_t_int_kind)));
}

// Goes through `char *`, so that `bytes` is not multiplied by the size of an element. `op` is
// eok_padd or eok_psubtract.
an_expr_node* moved_by(an_expr_operator_kind op, an_expr_node* pointer, a_targ_size_t bytes, a_type* type) {
  a_type* byte_pointer = make_pointer_type(integer_type(ik_char));
  return add_cast(
      make_operator_node(op, byte_pointer, chain({add_cast(pointer, byte_pointer), size_constant(bytes)})),
      type);
}

// The number lies at the very start of the memory, not right before the first element. With 16
// bytes in front and memory at 4096, it is at 4096 and the elements begin at 4112.
an_expr_node* address_of_number(an_expr_node* memory) {
  return add_cast(memory, make_pointer_type(integer_type(targ_size_t_int_kind)));
}

an_expr_node* size_of_memory(const a_new_delete_supplement& creation, a_variable* count,
                             a_targ_size_t in_front) {
  an_expr_node* size = size_constant(size_of_type(creation.type));
  // Five elements of 12 bytes with 8 bytes in front make 5 * 12 + 8 = 68. size_of_deleted has to
  // arrive at the same sum.
  if (count) size = make_operator_node(eok_multiply, size->type, chain({size, var_rvalue_expr(count)}));
  if (in_front) size = make_operator_node(eok_add, size->type, chain({size, size_constant(in_front)}));
  return size;
}

// What `operator new` is to get, with its size in front.
an_expr_node* allocation(const a_new_delete_supplement& creation, a_variable* count, a_targ_size_t in_front) {
  an_expr_node* size = size_of_memory(creation, count, in_front);
  an_expr_node* callee = function_rvalue_expr(creation.routine);
  // The operands are one chain: the function, the size, then the arguments written in the `new`
  // expression.
  callee->next = size;
  size->next = creation.arguments;
  return make_operator_node(eok_call, return_type_of(creation.routine->type), callee);
}

// What `operator new` gets besides the size, `operator delete` may get again.
std::vector<a_variable*> save_placement(an_expr_sequence& steps, an_expr_node*& arguments) {
  std::vector<a_variable*> saved;
  for (an_expr_node *argument = arguments, *next; argument; argument = next) {
    // The link is cut before the argument is saved, or the rest of the chain would go along with
    // it.
    next = std::exchange(argument->next, nullptr);
    saved.push_back(steps.save(argument));
  }
  an_expr_node** link = &arguments;
  // The chain is built anew from the variables, so `operator new` reads the saved values and
  // nothing is computed twice.
  for (a_variable* variable : saved) {
    *link = var_rvalue_expr(variable);
    link = &(*link)->next;
  }
  return saved;
}

// Only memory that the program hands over itself is surely there.
void lower_new(an_expr_node* node, a_new_delete_supplement& creation) {
  an_expr_sequence steps;
  a_variable* count = nullptr;
  // The count is computed first and once; the size, the loop and the stored number all read this
  // variable.
  if (creation.count) {
    count = make_lowered_temporary(integer_type(targ_size_t_int_kind));
    steps.add(
        make_assignment_expr(var_lvalue_expr(count), add_cast_if_necessary(creation.count, count->type)));
  }
  std::vector<a_variable*> placement;
  // Memory that the program hands over gets no number in front, so the objects start exactly where
  // it said.
  const a_targ_size_t in_front = count && creation.routine ? size_in_front_of(creation.type) : 0;
  if (creation.storage) placement = save_placement(steps, creation.arguments);
  // Without placement arguments, a deallocation function with a second parameter gets the size
  // there, computed now from the same count.
  if (creation.storage && placement.empty() &&
      routine_type_info(creation.deallocation->type)->param_type_list->next)
    placement.push_back(steps.save(size_of_memory(creation, count, in_front)));
  a_variable* pointer = make_lowered_temporary(rvalue_type(node->type));
  // With a number in front, the start of the memory and the first element are different addresses.
  // Otherwise one variable serves for both.
  a_variable* memory = in_front ? make_lowered_temporary(pointer->type) : pointer;
  an_expr_node* found = creation.routine ? allocation(creation, count, in_front) : creation.arguments;
  steps.add(make_assignment_expr(var_lvalue_expr(memory), add_cast(found, pointer->type)));
  an_expr_node* initialization = initialization_at(pointer, count, creation.dynamic_init);
  // The storage is watched just while the objects are being built. After end_storage it belongs to
  // the result of `new`.
  if (initialization)
    initialization = join_expressions(begin_storage(creation, memory, placement),
                                      join_expressions(initialization, end_storage(creation)));
  if (in_front) {
    // The pointer takes the unmoved address first. If the memory is null, the steps below are
    // skipped and the result is null, not an address 8 bytes behind it.
    steps.add(make_assignment_expr(var_lvalue_expr(pointer), var_rvalue_expr(memory)));
    an_expr_node* first = moved_by(eok_padd, var_rvalue_expr(memory), in_front, pointer->type);
    // The pointer has to be moved before the initialization, which builds the objects where it
    // points.
    initialization = join_expressions(
        make_comma_node(
            make_assignment_expr(add_indirection_to_node(address_of_number(var_rvalue_expr(memory))),
                                 var_rvalue_expr(count)),
            make_assignment_expr(var_lvalue_expr(pointer), first)),
        initialization);
  }
  if (initialization) steps.add(creation.routine ? when_not_null(memory, initialization) : initialization);
  // The program gets the address of the first object; `delete[]` goes back from there to the
  // number.
  overwrite_node(node, steps.yield(var_rvalue_expr(pointer)));
}

// The elements end from the last to the first.
an_expr_node* destruction_of_elements(a_variable* pointer, a_routine* destructor, an_expr_node* memory) {
  a_variable* count = make_lowered_temporary(integer_type(targ_size_t_int_kind));
  a_variable* index = make_lowered_temporary(count->type);
  an_expr_node* step = destruction_of(element_at(var_rvalue_expr(pointer), index), destructor);
  // The loop's count comes from the number that `new` stored, so it has to be read before the
  // memory is released.
  an_expr_node* number = make_operator_node(eok_indirect, count->type, address_of_number(memory));
  return join_expressions(make_assignment_expr(var_lvalue_expr(count), number),
                          loop_over_elements(index, var_rvalue_expr(count), true, step));
}

// Read from the array before its memory goes.
an_expr_node* size_of_deleted(const a_new_delete_supplement& deletion, a_variable* pointer,
                              a_targ_size_t in_front) {
  an_expr_node* size = size_constant(size_of_type(deletion.type));
  if (!in_front) return size;
  // From the first element the number is found by going back as far as `new` went forward. A
  // stored 5 with elements of 12 bytes and 8 in front gives 68 again.
  an_expr_node* number = make_operator_node(
      eok_indirect, size->type,
      address_of_number(moved_by(eok_psubtract, var_rvalue_expr(pointer), in_front, pointer->type)));
  size = make_operator_node(eok_multiply, size->type, chain({size, number}));
  return make_operator_node(eok_add, size->type, chain({size, size_constant(in_front)}));
}

void lower_delete(an_expr_node* node, const a_new_delete_supplement& deletion) {
  // This must be the distance that lower_new used for the same type, since both the number and the
  // start of the memory are found by it.
  const a_targ_size_t in_front = deletion.is_array ? size_in_front_of(deletion.type) : 0;
  // Where no number is kept, nothing tells how many destructors to call, so the program is
  // refused.
  if (deletion.is_array && deletion.destructor && !in_front)
    pos_diagnostic(ec_cannot_translate, node->expr_range.start, "delete[] of objects with a destructor");
  an_expr_sequence steps;
  a_variable* pointer = steps.save(deletion.arguments);
  an_expr_node* end = nullptr;
  an_expr_node* memory = var_rvalue_expr(pointer);
  const a_function_supplement* function =
      deletion.destructor ? function_supplement(deletion.destructor) : nullptr;
  if (in_front && deletion.destructor) {
    memory = moved_by(eok_psubtract, memory, in_front, make_pointer_type(void_type()));
    // The tree is copied because `memory` is used once more, as the argument of the deallocation
    // function.
    end = destruction_of_elements(pointer, deletion.destructor, copy_expr_tree(memory));
  } else if (function && function->is_virtual) {
    // The pointer may lead to a part of the object that was created.
    a_variable* whole = make_lowered_temporary(make_pointer_type(void_type()));
    // The address of the whole object is saved before the destructor runs, since it is found
    // through the object, which is gone afterwards. The memory is released by this address.
    end = make_assignment_expr(var_lvalue_expr(whole), complete_object_address(var_rvalue_expr(pointer)));
    memory = var_rvalue_expr(whole);
    end =
        make_comma_node(end, virtual_call(function_rvalue_expr(deletion.destructor), var_rvalue_expr(pointer),
                                          complete_object_argument(!deletion.routine), void_type()));
  } else if (deletion.destructor)
    end = destruction_of(add_indirection_to_node(var_rvalue_expr(pointer)), deletion.destructor);
  // Without a deallocation function only the objects end, and the memory stays.
  if (deletion.routine) {
    an_expr_node* callee = function_rvalue_expr(deletion.routine);
    a_type* parameter = routine_type_info(deletion.routine->type)->param_type_list->type;
    callee->next = add_cast(memory, parameter);
    // A second parameter gets the size. As an argument it is computed before the call, while the
    // number in front can still be read.
    if (routine_type_info(deletion.routine->type)->param_type_list->next)
      callee->next->next = size_of_deleted(deletion, pointer, in_front);
    // The destructors come first, because they still use the memory.
    end = join_expressions(end, make_operator_node(eok_call, void_type(), callee));
  }
  // Deleting a null pointer does nothing: neither destructor nor deallocation function is called.
  overwrite_node(node, steps.yield(when_not_null(pointer, discarded(end))));
}

}  // namespace

void lower_new_delete(an_expr_node* node) {
  a_new_delete_supplement& supplement = *node->new_delete;
  supplement.is_new ? lower_new(node, supplement) : lower_delete(node, supplement);
}

}  // namespace fe
