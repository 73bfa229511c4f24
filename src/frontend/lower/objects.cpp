// Destroys objects where their lives end.
#include "frontend/lower/objects.h"

#include <map>
#include <unordered_map>
#include <vector>

#include "frontend/classes/object_spaces.h"
#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/il/alloc.h"
#include "frontend/il/constants.h"
#include "frontend/il/entity_lists.h"
#include "frontend/il/expressions.h"
#include "frontend/il/make_types.h"
#include "frontend/lower/construction.h"
#include "frontend/lower/exceptions.h"
#include "frontend/lower/inline_copy.h"
#include "frontend/lower/temporaries.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

// Keeps the living objects of the function being lowered as a chain from newest_living_object
// through earlier_object, and creates the destructor calls wherever control leaves their lives.
// Expressions and scopes take objects off the chain as they end. Jumps and returns that leave
// objects behind are merely recorded, as a label further down may not have been met yet. After the
// body, finish_jumps sends them through shared exit code, attaches the exception entries and
// clears the state for the next function.
struct a_pending_jump {
  a_statement* statement;  // an stmk_goto
  // The chain from here back holds every object that was alive at the jump.
  a_dynamic_init* newest_object;
  const a_label* goal;  // null: the end of the function
};

struct a_function_state {
  std::vector<a_pending_jump> jumps;
  std::unordered_map<const a_label*, a_dynamic_init*> newest_object_at;  // without labels that have none
  // Made at its first use and shared by all returns of the function.
  a_variable* result = nullptr;
  std::vector<a_statement*> returns;  // those that leave the function
  // The objects before the first and the last of them.
  std::unordered_map<const an_object_init*, std::pair<a_dynamic_init*, a_dynamic_init*>> temporaries_of;
  // The same for the initialization of a member; both hold the range behind `first` up to and
  // including `second`.
  std::unordered_map<const a_dynamic_init*, std::pair<a_dynamic_init*, a_dynamic_init*>>
      temporaries_of_member;
};

a_function_state& function_state() { return run_state<a_function_state>(); }

const a_routine* curr_routine() { return innermost_function_scope->routine; }

// What the caller gets.
a_variable* result_variable(a_type* type) {
  a_variable*& result = function_state().result;
  // The type counts at the first call; later calls get the same variable.
  if (!result) result = make_lowered_temporary(rvalue_type(type));
  result->is_function_result = true;
  return result;
}

an_expr_node* place_of(const a_dynamic_init& object) {
  // The place is copied, because one object may end at several points and each needs its own tree.
  return object.variable ? var_lvalue_expr(object.variable) : copy_expr_tree(object.object->place);
}

an_expr_node* set_flag(a_variable* flag, bool value) {
  return make_assignment_expr(var_lvalue_expr(flag), node_for_integer_constant(value, ik_int));
}

// Whether the end of its scope ends the object.
bool needs_exit(const a_dynamic_init* object) { return !object->object->ends_by_exception_only; }

an_expr_node* call_of_destructor(const a_dynamic_init& object) {
  // A ready-made exit stands for the whole call, so destructor, preparation and flag are not
  // looked at.
  if (object.object->exit) return copy_expr_tree(object.object->exit);
  an_expr_node* call = destruction_of(place_of(object), object.object->destructor, object.object->is_base);
  if (object.object->preparation) call = make_comma_node(copy_expr_tree(object.object->preparation), call);
  // An object from a conditional operand may not have been built, so the call depends on its flag
  // at run time.
  if (!object.object->is_constructed) return call;
  an_expr_node* nothing = add_cast(node_for_integer_constant(0, ik_int), void_type());
  return make_operator_node(eok_question, void_type(),
                            chain({var_rvalue_expr(object.object->is_constructed), call, nothing}));
}

an_expr_node* destruction_of(const a_dynamic_init& object) {
  // The region goes back to the earlier object before the destructor is called, so an exception
  // from the destructor does not end this object a second time.
  an_expr_node* step = return_to_region(object.object->earlier_object);
  return needs_exit(&object) ? join_expressions(step, call_of_destructor(object)) : step;
}

// Depth counts the objects from the start of the chain: 1 for the oldest, 0 for none.
size_t life_depth(const a_dynamic_init* object) { return object ? object->object->depth : 0; }

a_dynamic_init* earlier_object(const a_dynamic_init* object) { return object->object->earlier_object; }

// What lies on the way of both.
a_dynamic_init* common_object(a_dynamic_init* a, a_dynamic_init* b) {
  while (a != b) {
    // The deeper one steps back until both meet. From C (3) on A-B-C and D (2) on A-D the steps
    // are C to B, B to A, D to A, and A is the answer. Chains without a common object meet at
    // null.
    if (life_depth(a) < life_depth(b)) std::swap(a, b);
    a = earlier_object(a);
  }
  return a;
}

// The code that jumps go through, behind the body.
class an_exit_code {
 public:
  explicit an_exit_code(a_scope* body) : last_(body->assoc_block->statements) {
    while (last_ && last_->next) last_ = last_->next;
  }

  // Builds the way out from the newest object back to the kept one, one labelled piece for each
  // object that needs an exit, and each piece jumps on to the next. Say A, B and C are alive at a
  // return: pieces for C, B and A arise. A later return with A and B alive just jumps to the piece
  // for B.
  void lead(const a_pending_jump& jump) {
    const auto target = function_state().newest_object_at.find(jump.goal);
    // Leaving the function, or going to a label where nothing was alive, ends all objects.
    const bool has_objects = jump.goal && target != function_state().newest_object_at.end();
    const a_dynamic_init* kept = common_object(jump.newest_object, has_objects ? target->second : nullptr);
    a_statement* last_goto = jump.statement;
    for (a_dynamic_init* object = jump.newest_object; object != kept; object = earlier_object(object)) {
      if (!needs_exit(object)) continue;
      // A reference into the map: a new entry is null and is filled in below.
      a_label*& label = exits_[{object, jump.goal}];
      const bool is_new = !label;
      if (is_new) label = new_label();
      last_goto->label = label;
      // An existing piece already leads on to this goal, so the rest of the way is done.
      if (!is_new) return;
      place(label);
      append(alloc_expr_statement(destruction_of(*object)));
      // This goto gets its label in the next round, or behind the loop if no object follows.
      last_goto = append(alloc_statement(stmk_goto));
    }
    last_goto->label = jump.goal ? const_cast<a_label*>(jump.goal) : end_of_function();
  }

 private:
  // More come only from a program that jumps from everywhere to everywhere.
  static constexpr size_t most_exits = 100000;

  a_statement* append(a_statement* statement) {
    statement->position = statement->end_position = code_pos_for_lowering;
    last_ = last_->next = statement;
    return statement;
  }

  a_label* new_label() {
    // The entry for the label has been added to the map already and counts here.
    if (exits_.size() > most_exits) catastrophe(ec_program_too_large);
    a_label* label = alloc_label();
    add_to_labels_list(label, innermost_function_scope);
    return label;
  }

  void place(a_label* label) {
    // Label and statement refer to each other, so both links have to be set.
    label->exec_stmt = append(alloc_statement(stmk_label));
    label->exec_stmt->label = label;
  }

  a_label* end_of_function() {
    // All jumps out of the function share one return. It joins the recorded returns, so that
    // finish_jumps handles it like those in the body. It carries no value, because lower_return
    // has put that into the result variable.
    if (!end_) {
      end_ = new_label();
      place(end_);
      function_state().returns.push_back(append(alloc_statement(stmk_return)));
    }
    return end_;
  }

  // A pending jump means that the body has a statement, so there is something to append to.
  a_statement* last_;
  a_label* end_ = nullptr;
  // The goal is part of the key, because the piece for one object leads on to different places for
  // different goals.
  std::map<std::pair<const a_dynamic_init*, const a_label*>, a_label*> exits_;
};

// The value is computed while the function can still catch what that throws.
void leave_function(a_statement* statement, an_expr_node* leaving) {
  an_expr_node* value = statement->expr;
  a_statement* first = alloc_expr_statement(leaving);
  a_statement* last = first;
  // A variable or a constant can't throw when it is read, so it may stay in the return behind the
  // leaving step.
  if (value && value->kind != enk_variable && value->kind != enk_constant) {
    first = alloc_expr_statement(make_assignment_expr(var_lvalue_expr(result_variable(value->type)), value));
    first->next = last;
    statement->expr = nullptr;
  }
  // The statement becomes a block in place, so whatever refers to it stays valid; the return
  // itself moves to the block's end.
  a_statement* exit = change_statement_into_block(statement);
  for (a_statement* step : each(first)) step->position = step->end_position = exit->position;
  statement->statements = first;
  last->next = exit;
}

}  // namespace

void append_to_living_objects(a_dynamic_init* object) {
  // Also used to put objects back that were taken off, so link and depth are set anew from the
  // present chain.
  object->object->earlier_object = newest_living_object;
  object->object->depth = life_depth(newest_living_object) + 1;
  newest_living_object = object;
}

an_expr_node* begin_object_life(a_dynamic_init* object) {
  an_object_init* life = object->object;
  // Its exit is ready-made, so it needs neither a flag nor a region of its own.
  if (life && life->exit) {
    append_to_living_objects(object);
    return nullptr;
  }
  if (!life || !life->destructor) return nullptr;
  // The caller ends a returned object. Here it ends only if an exception stops the function, and
  // without exceptions it need not be on the chain at all.
  life->ends_by_exception_only |= life->is_returned;
  if (life->ends_by_exception_only && !exceptions_are_enabled()) return nullptr;
  append_to_living_objects(object);
  an_expr_node* note = nullptr;
  // The operand may not run, so a flag set after the construction records that the object exists.
  // end_full_expression clears it ahead of the expression.
  if (a_conditional_operand::depth != 0) {
    life->is_constructed = make_lowered_temporary(integer_type(ik_int));
    note = set_flag(life->is_constructed, true);
  }
  return join_expressions(note, enter_region(object, place_of(*object)));
}

an_expr_node* end_object_lives_down_to(a_dynamic_init* kept) {
  an_expr_node* calls = nullptr;
  // Goes from the newest to the oldest, the reverse of the construction. `kept` must be null or on
  // the chain, and it is left alive.
  for (; newest_living_object != kept; newest_living_object = earlier_object(newest_living_object)) {
    calls = join_expressions(calls, destruction_of(*newest_living_object));
  }
  return calls;
}

void note_temporaries_of_arguments(const an_object_init* object, a_dynamic_init* before) {
  // Nothing is noted when the arguments made no lasting temporaries, and taking them then gives an
  // empty list.
  if (newest_living_object != before)
    function_state().temporaries_of[object] = {before, newest_living_object};
}

std::vector<a_dynamic_init*> take_temporaries_of_arguments(const an_object_init* object) {
  std::vector<a_dynamic_init*> taken, newer;
  const auto known = function_state().temporaries_of.find(object);
  if (known == function_state().temporaries_of.end()) return taken;
  const auto [before, newest] = known->second;
  a_dynamic_init* living = newest_living_object;
  // Objects begun after the noted range are set aside. If the end of the range is no longer alive,
  // the chain stays as it was.
  for (; living && living != newest; living = earlier_object(living)) newer.push_back(living);
  if (!living) return taken;
  for (; living != before; living = earlier_object(living)) taken.push_back(living);
  newest_living_object = before;
  // The newer objects are put back oldest first. From A, T1, T2, X with T1 and T2 noted, T2 and T1
  // are returned and A, X remain; the depth of X falls from 4 to 2.
  for (auto other = newer.rbegin(); other != newer.rend(); ++other) append_to_living_objects(*other);
  return taken;
}

void note_temporaries_of_member(const a_dynamic_init* member, a_dynamic_init* before) {
  if (newest_living_object != before)
    function_state().temporaries_of_member[member] = {before, newest_living_object};
}

a_temporary_list take_temporaries_of_member(const a_dynamic_init* member) {
  a_temporary_list taken;
  const auto known = function_state().temporaries_of_member.find(member);
  if (known == function_state().temporaries_of_member.end()) return taken;
  const auto [before, newest] = known->second;
  // Unlike with arguments, nothing is taken if newer objects lie on top.
  if (newest_living_object != newest) return taken;
  for (; newest_living_object != before; newest_living_object = earlier_object(newest_living_object))
    taken.push_back(newest_living_object);
  return taken;
}

void return_temporaries_of_member(const a_dynamic_init* member, const a_temporary_list& temporaries) {
  if (temporaries.empty()) return;
  a_dynamic_init* const before = newest_living_object;
  // The list has the newest first, so it is walked backwards to get the old order back, and each
  // region is linked to its new neighbour.
  for (auto object = temporaries.rbegin(); object != temporaries.rend(); ++object) {
    append_to_living_objects(*object);
    link_region(*object);
  }
  // The temporaries now lie behind another object. The noted range must start there, or
  // take_temporaries_of_arguments would walk past its beginning.
  const auto arguments = function_state().temporaries_of.find(member->object);
  if (arguments != function_state().temporaries_of.end()) arguments->second.first = before;
}

an_expr_node* end_temporaries_behind(an_expr_node* construction,
                                     const std::vector<a_dynamic_init*>& temporaries) {
  an_expr_node *flags = nullptr, *calls = nullptr;
  for (a_dynamic_init* object : temporaries) {
    // The flags are cleared ahead of the construction, because in a loop they would still be set
    // from the round before.
    if (object->object->is_constructed)
      flags = join_expressions(flags, set_flag(object->object->is_constructed, false));
    calls = join_expressions(calls, destruction_of(*object));
  }
  return join_expressions(flags, join_expressions(construction, calls));
}

an_expr_node* end_lives_of_elements(a_dynamic_init* kept) {
  std::vector<a_dynamic_init*> others;
  bool any_elements = false;
  for (a_dynamic_init* object = newest_living_object; object != kept; object = earlier_object(object)) {
    // Elements guarded against exceptions leave the chain once the whole is built, since its own
    // destructor then covers them; the other objects stay.
    any_elements |= object->object->ends_by_exception_only;
    if (!object->object->ends_by_exception_only) others.push_back(object);
  }
  if (!any_elements) return nullptr;
  newest_living_object = kept;
  an_expr_node* region = return_to_region(kept);
  for (auto object = others.rbegin(); object != others.rend(); ++object) {
    append_to_living_objects(*object);
    // The last object that has a region to move decides; if there is none, the region of `kept`
    // holds.
    if (an_expr_node* moved = move_region(*object)) region = moved;
  }
  return region;
}

void end_full_expression(an_expr_node* expr, a_dynamic_init* kept) {
  std::vector<a_dynamic_init*> living_on;
  an_expr_node *flags = nullptr, *calls = nullptr;
  for (a_dynamic_init* object = newest_living_object; object != kept; object = earlier_object(object)) {
    // Flags are cleared for objects that live on too, since their operand may not run either.
    if (object->object->is_constructed)
      flags = join_expressions(flags, set_flag(object->object->is_constructed, false));
    if (object->object->lives_as_long_as_reference)
      living_on.push_back(object);
    else
      calls = join_expressions(calls, destruction_of(*object));
  }
  newest_living_object = kept;
  an_expr_node* region = nullptr;
  for (auto object = living_on.rbegin(); object != living_on.rend(); ++object) {
    append_to_living_objects(*object);
    // If nothing ends, the links between the survivors are unchanged and no region has to move.
    if (calls) region = move_region(*object);
  }
  if (calls) calls = join_expressions(calls, region);

  if (!flags && !calls) return;
  // The expression is overwritten in place, so its old content moves to a copy. The copy gives up
  // its link, or the operands behind it would appear twice.
  an_expr_node* whole = copy_node(expr);
  whole->next = nullptr;
  if (calls && (expr->result_is_not_used || is_void_type(expr->type))) {
    whole = join_expressions(whole, calls);
  } else if (calls) {
    // A value that is still needed is saved before the destructors run, because it may be read
    // from a temporary that they end.
    an_expr_sequence steps;
    a_variable* value = steps.save(whole);
    steps.add(calls);
    whole = steps.yield(var_rvalue_expr(value));
  }
  overwrite_node(expr, join_expressions(flags, whole));
}

void prolong_temporaries(a_dynamic_init* kept) {
  for (a_dynamic_init* object = newest_living_object; object != kept; object = earlier_object(object))
    object->object->lives_as_long_as_reference = true;
}

void note_label(const a_label* label) {
  // A label without living objects is left out; lead takes a missing entry as none.
  if (newest_living_object) function_state().newest_object_at[label] = newest_living_object;
}

void lower_goto(a_statement* statement) {
  // With nothing alive there is nothing to end, and the goto stays as written.
  if (newest_living_object)
    function_state().jumps.push_back({statement, newest_living_object, statement->label});
}

void lower_return(a_statement* statement, a_dynamic_init* kept) {
  a_dynamic_init* init = std::exchange(statement->dynamic_init, nullptr);
  const a_variable* returned = init && init->object ? init->object->returned_variable : nullptr;
  // The returned variable already is the result, so it was built in place and needs no copy.
  if (returned && returned->is_function_result) init = nullptr;
  // This return keeps its expression; leave_function takes that out later if there is something to
  // do on leaving.
  if (!init && !newest_living_object) return function_state().returns.push_back(statement);
  an_expr_node* value = std::exchange(statement->expr, nullptr);
  if (init)
    value = initialization_of(var_lvalue_expr(result_variable(return_type_of(curr_routine()->type))), *init);
  else if (value)
    value = make_assignment_expr(var_lvalue_expr(result_variable(value->type)), value);

  a_statement* exit = statement;
  if (value) {
    // Marked before the temporaries end, so that end_full_expression does not save a value that
    // nobody reads.
    set_expr_result_not_used(value);
    end_full_expression(value, kept);
    exit = change_statement_into_block(statement);
    statement->statements = alloc_expr_statement(value);
    statement->statements->position = statement->statements->end_position = exit->position;
    statement->statements->next = exit;
  }
  // The temporaries of the expression may have been the last objects, so this is asked again after
  // they have ended.
  if (!newest_living_object) return function_state().returns.push_back(exit);
  set_statement_kind(exit, stmk_goto);
  function_state().jumps.push_back({exit, newest_living_object, nullptr});
}

void finish_jumps(a_scope* body) {
  a_function_state& state = function_state();
  if (!state.jumps.empty()) {
    an_exit_code exits(body);
    // Comes before the returns are handled, because it may add the shared return to them.
    for (const a_pending_jump& jump : state.jumps) exits.lead(jump);
  }
  if (an_expr_node* leaving = add_exception_entries(body))
    for (a_statement* statement : state.returns) leave_function(statement, copy_expr_tree(leaving));
  newest_living_object = nullptr;
  state = {};
}

}  // namespace fe
