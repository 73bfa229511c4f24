// An aggregate with members that are computed at run time is first set to its constant part, with zeros in
// their places, and then these members are assigned.
#include "frontend/lower/init_lower.h"

#include <string>
#include <unordered_map>
#include <vector>

#include "frontend/classes/special_members.h"
#include "frontend/driver/settings.h"
#include "frontend/expr/vector_selector.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/complex.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/member_functions.h"
#include "frontend/lower/objects.h"
#include "frontend/lower/static_objects.h"
#include "frontend/lower/temporaries.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Where a member lies in the object that is initialized.
struct an_init_pos_descr {
  // Positions form a chain of objects on the stack of extract_dynamic_members, so a position must
  // not outlive the call that made it.
  const an_init_pos_descr* parent;  // null: the object itself
  // Read only at the root of the chain; inner positions merely carry the same pointer along.
  an_expr_node* object;
  // Null in an array, where `index` tells the element instead.
  a_field* field = nullptr;
  a_targ_size_t index = 0;
};

// Recurses up to the root, copies the object's expression there, and wraps one selection around it
// per level on the way back. For element 2 of field `a` in `x` this gives x, then x.a, then
// x.a[2]. Each call builds a new tree, so the results can go into different expressions.
an_expr_node* make_init_entity_lvalue(const an_init_pos_descr& position) {
  check_stack();
  if (!position.parent) return copy_expr_tree(position.object);
  an_expr_node* parent = make_init_entity_lvalue(*position.parent);
  // The field has to be tested first: `index` is also counted up while the members of a class are
  // visited, but means nothing there.
  if (position.field) return field_lvalue_selection_expr(parent, position.field);
  return array_element_lvalue_expr(parent, position.index);
}

// The zero gets the lowered form of complex and member function constants too, because it is put
// into a constant that is used as it stands. It must be unshared, since append_to_aggregate links
// it into a list.
a_constant* zero_of(a_type* type) {
  a_constant zero;
  make_zero_of_proper_type(rvalue_type(type), zero);
  lower_c99_complex_constant(zero);
  lower_member_function_constant(zero);
  return alloc_unshared_constant(zero);
}

// "s23"
const char* lane_selector(a_targ_size_t first, a_targ_size_t count) {
  // Each lane adds one character, the last one of its own selector, so first = 2 and count = 2
  // give the text above.
  std::string selector = "s";
  for (a_targ_size_t lane = first; lane != first + count; ++lane)
    selector += vector_element_selector(lane).back();
  // The local string ends with this call, so the characters have to be copied.
  return copy_string(selector);
}

using an_assignment_list = std::vector<an_expr_node*>;
using a_member_temporaries = std::unordered_map<const a_dynamic_init*, a_temporary_list>;

// A computed member of a vector may be a shorter vector.
void extract_dynamic_lanes(a_constant& vector, const an_init_pos_descr& position,
                           an_assignment_list& assignments) {
  // The member list is taken off and built anew, because one computed member can stand for several
  // lanes while the constant needs one member for each. With four lanes from 1, a computed pair
  // and 5, the constant becomes 1, 0, 0, 5 and the pair is assigned to "s12".
  a_constant* members = vector.first_constant;
  vector.first_constant = vector.last_constant = nullptr;
  a_targ_size_t lane = 0;
  for (a_constant* member : each(members)) {
    // The member must leave the old list before it is appended to the new one; the loop relies on
    // `each` having fetched the following member already.
    member->next = nullptr;
    if (member->kind != ck_dynamic_init) {
      append_to_aggregate(vector, member);
      ++lane;
      continue;
    }
    an_expr_node* value = member->dynamic_init->expression;
    // A scalar fills one lane, a vector as many as it has elements.
    const a_targ_size_t count =
        is_vector_type(value->type) ? f_skip_typerefs(value->type)->number_of_elements : 1;
    an_expr_node* lanes = vector_lvalue_proj_expr(make_init_entity_lvalue(position), rvalue_type(value->type),
                                                  lane_selector(lane, count));
    assignments.push_back(make_assignment_expr(lanes, value));
    // The zeros keep the constants that follow in their own lanes. `end` is fixed beforehand
    // because `lane` moves in the loop.
    for (const a_targ_size_t end = lane + count; lane != end; ++lane) {
      append_to_aggregate(vector, zero_of(array_element_type(vector.type)));
    }
  }
}

// If a later element throws, this one must be destroyed.
an_expr_node* begin_life_of_element(an_expr_node* place) {
  // Without exceptions, or without a destructor, nothing has to be recorded, and the null result
  // tells the caller to add no step.
  a_routine* destructor =
      exceptions_are_enabled() ? destructor_for_object(place->type, code_pos_for_lowering) : nullptr;
  if (!destructor) return nullptr;
  // This record describes only a life: the element has been initialized by the step before, hence
  // dik_none.
  a_dynamic_init* life = alloc_dynamic_init(dik_none);
  life->object = alloc_record<an_object_init>();
  life->object->place = place;
  life->object->destructor = destructor;
  // On the normal path the element lives on as a part of the whole object, so it must not be
  // destroyed here.
  life->object->ends_by_exception_only = true;
  return begin_object_life(life);
}

// Takes what the members have of temporaries, from the last to the first.
void take_temporaries(const a_constant& value, a_member_temporaries& temporaries) {
  check_stack();
  if (value.kind == ck_dynamic_init) {
    a_temporary_list taken = take_temporaries_of_member(value.dynamic_init);
    // Only members that have temporaries get an entry; extract_dynamic_members takes a missing one
    // to mean that there is nothing to return.
    if (!taken.empty()) temporaries[value.dynamic_init] = std::move(taken);
  }
  // Lanes of a vector are passed over, in step with extract_dynamic_lanes, which returns no
  // temporaries.
  if (value.kind != ck_aggregate || is_vector_type(value.type)) return;
  // The members are linked forwards only, so they are gathered first to be visited backwards.
  std::vector<const a_constant*> members;
  for (const a_constant* member : each(value.first_constant)) members.push_back(member);
  for (auto member = members.rbegin(); member != members.rend(); ++member)
    take_temporaries(**member, temporaries);
}

// Leaves zeros in their places.
void extract_dynamic_members(a_constant& value, const an_init_pos_descr& position,
                             const a_member_temporaries& temporaries, an_assignment_list& assignments) {
  check_stack();
  if (value.kind == ck_dynamic_init) {
    // The member's temporaries have to be back before its initialization is built. As all of them
    // were taken beforehand, those of later members are not among the living ones yet.
    if (const auto own = temporaries.find(value.dynamic_init); own != temporaries.end())
      return_temporaries_of_member(own->first, own->second);
    if (an_expr_node* step = initialization_of(make_init_entity_lvalue(position), *value.dynamic_init))
      assignments.push_back(step);
    // This comes after the initialization, because an element whose construction throws has never
    // lived and must not be destroyed.
    if (an_expr_node* note = begin_life_of_element(make_init_entity_lvalue(position)))
      assignments.push_back(note);
    // The constant is overwritten in place, as its aggregate links to it. Without saving `next`,
    // the members after it would be lost.
    a_constant* next = value.next;
    value = *zero_of(value.type);
    value.next = next;
    return;
  }
  // Any other constant is part of the constant value already and stays.
  if (value.kind != ck_aggregate) return;
  if (is_vector_type(value.type)) return extract_dynamic_lanes(value, position, assignments);

  // A class starts at its first initializable field. An array has none, so `field` stays null and
  // `index` counts from 0.
  an_init_pos_descr inner{&position, position.object,
                          next_initializable_field(f_skip_typerefs(value.type)->field_list)};
  for (a_constant* member : each(value.first_constant)) {
    // A designator is no value itself; it only says which field the next member belongs to.
    if (member->kind == ck_designator) {
      inner.field = member->field;
      continue;
    }
    extract_dynamic_members(*member, inner, temporaries, assignments);
    // A repeated member stands for `count` elements: after three single ones and a repeat of 5,
    // the next index is 8.
    inner.index += member->kind == ck_init_repeat ? member->count : 1;
    if (inner.field) inner.field = next_initializable_field(inner.field->next);
  }
}

// Makes a dik_constant of a dik_nonconstant_aggregate, and returns what is left to do after it.
an_assignment_list lower_dynamic_init(an_expr_node* target, a_dynamic_init& init) {
  an_assignment_list assignments;
  // Other kinds stay unchanged, and the empty list tells the caller that no steps follow.
  if (init.kind != dik_nonconstant_aggregate) return assignments;
  // Goes in front of the members' assignments, so it is evaluated before all of them.
  if (init.expression) assignments.push_back(init.expression);
  a_member_temporaries temporaries;
  // With no living object there are no temporaries to take. All of them must be taken before the
  // first member is extracted.
  if (newest_living_object) take_temporaries(*init.constant, temporaries);
  extract_dynamic_members(*init.constant, {nullptr, target}, temporaries, assignments);
  // True only from here on, when zeros have replaced the computed members. initial_value relies on
  // the new kind.
  init.kind = dik_constant;
  init.expression = nullptr;
  return assignments;
}

// A dik_nonconstant_aggregate must have gone through lower_dynamic_init before, or its computed
// members would still be inside the constant.
an_expr_node* initial_value(const a_dynamic_init& init) {
  return init.kind == dik_expression ? init.expression : alloc_node_for_allocated_constant(init.constant);
}

// Whether C has no such initialization.
bool concerns_object(const a_dynamic_init& init, const a_type* type) {
  return init.object || (is_cplusplus() && is_class_struct_union_type(type) && init.kind == dik_expression);
}

// The variable's own life begins when the temporaries are gone.
void lower_object_statement(a_statement* statement, a_dynamic_init* kept) {
  a_dynamic_init* init = statement->dynamic_init;
  an_expr_node* object = init->variable ? var_lvalue_expr(init->variable) : init->object->place;
  an_expr_node* construction = initialization_of(object, *init);
  // Null if nothing is left to do at run time; then there is no full expression to end either.
  if (construction) {
    set_expr_result_not_used(construction);
    end_full_expression(construction, kept);
  }
  // begin_object_life must not be called before end_full_expression, which would otherwise find
  // the new object among those that are newer than `kept`.
  construction = join_expressions(construction, begin_object_life(init));
  set_statement_kind(statement, construction ? stmk_expr : stmk_empty);
  statement->expr = construction;
}

}  // namespace

// `target` is copied for the constant part and again for each computed member, so it is evaluated
// several times and must give the same place each time.
an_expr_node* aggregate_initialization(an_expr_node* target, a_dynamic_init& init) {
  // Must be read before the lowering, which can add lives of elements; end_lives_of_elements ends
  // those that came after it.
  a_dynamic_init* kept = newest_living_object;
  const an_assignment_list assignments = lower_dynamic_init(target, init);
  an_expr_sequence steps;
  // The constant part covers the whole object, so it has to be stored first, or its zeros would
  // wipe out the computed members.
  steps.add(make_assignment_expr(copy_expr_tree(target), initial_value(init)));
  for (an_expr_node* assignment : assignments) steps.add(assignment);
  if (an_expr_node* end = end_lives_of_elements(kept)) steps.add(end);
  // The sequence needs a last operand but has no value, so it yields a void zero.
  return steps.yield(discarded(nullptr));
}

void lower_init_statement(a_statement* statement, a_dynamic_init* kept) {
  a_dynamic_init& init = *statement->dynamic_init;
  // An assignment after the declaration is enough only for a plain variable without new
  // temporaries. If the newest object has changed since the statement began, there are temporaries
  // to end.
  if (!init.variable || concerns_object(init, init.variable->type) || newest_living_object != kept)
    return lower_object_statement(statement, kept);
  if (init.kind != dik_nonconstant_aggregate) return;
  // For int a[3] = {1, f(), 3} the variable keeps the constant initializer {1, 0, 3}, and a[1] =
  // f() follows as a statement.
  const an_assignment_list assignments = lower_dynamic_init(var_lvalue_expr(init.variable), init);
  a_statement* last = change_statement_into_block(statement);
  for (an_expr_node* assignment : assignments) {
    // Appends behind the last statement and moves on to the new one, so the assignments keep the
    // order of the members.
    last = last->next = alloc_expr_statement(assignment);
    last->position = last->end_position = code_pos_for_lowering;
  }
}

// A temporary object lives to the end of the full expression, or as long as a reference to it. For a static
// reference it has been given a variable.
static void lower_temporary_object(an_expr_node* node) {
  a_dynamic_init* init = node->dynamic_init;
  if (init->object && init->object->builds_outer_object) return;  // see assignment_to_new
  // Has to be read before the next line, which gives every other temporary a variable too.
  const bool is_static = init->variable;
  if (!is_static) init->variable = make_lowered_temporary(rvalue_type(node->type));
  an_expr_sequence steps;
  if (an_expr_node* construction = initialization_of(var_lvalue_expr(init->variable), *init))
    steps.add(construction);
  // Follows the construction, so that an object that was never completed isn't destroyed. A static
  // one asks for its destruction instead of joining the living objects.
  an_expr_node* note = is_static ? request_for_destruction(init->variable, *init) : begin_object_life(init);
  if (note) steps.add(note);
  // The node stays an lvalue or an rvalue as before, so the expression around it needs no change.
  overwrite_node(
      node, steps.yield(node->is_lvalue ? var_lvalue_expr(init->variable) : var_rvalue_expr(init->variable)));
}

void lower_temp_init(an_expr_node* node) {
  a_dynamic_init& init = *node->dynamic_init;
  if (concerns_object(init, node->type)) return lower_temporary_object(node);
  // Lvalues and arrays need a place in memory; other values can do without one.
  const bool is_object = node->is_lvalue || is_array_type(node->type);
  // A plain value that is used once simply replaces the node. A reused one needs a variable,
  // because lower_reuse_value_expr reads it.
  if (!is_object && !init.is_reused_value && init.kind != dik_nonconstant_aggregate) {
    return overwrite_node(node, initial_value(init));
  }
  // A compound literal lives to the end of its block.
  init.variable =
      is_object ? make_lowered_temporary(node->type) : make_local_temporary(rvalue_type(node->type));
  init.variable->is_compound_literal = is_object && init.is_compound_literal;
  const an_assignment_list assignments = lower_dynamic_init(var_lvalue_expr(init.variable), init);

  an_expr_sequence steps;
  // For {1, f()} this stores {1, 0}, and the assignment of f() to the second member follows.
  steps.add(make_assignment_expr(var_lvalue_expr(init.variable), initial_value(init)));
  for (an_expr_node* assignment : assignments) steps.add(assignment);
  // In C a comma expression is no lvalue, so for an object the sequence yields the address of the
  // variable, and the indirection makes an lvalue of it again.
  overwrite_node(node, is_object ? add_indirection_to_node(steps.yield(var_addr_expr(init.variable)))
                                 : steps.yield(var_rvalue_expr(init.variable)));
}

// The initialization whose value is reused must have been lowered before, because lower_temp_init
// sets the variable that is read here.
void lower_reuse_value_expr(an_expr_node* node) {
  overwrite_node(node, var_rvalue_expr(node->reused_value_init->variable));
}

}  // namespace fe
