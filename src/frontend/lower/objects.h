// The lives of objects that have a destructor.
//
// Lowering walks a function in the order of the source and keeps the objects that live at the current point
// as a chain: variables, temporaries, and in a destructor the members that it destroys at its end. The end of
// a block, or of a full expression, destroys what is newer than its begin.
//
// A jump also destroys what its goal hasn't got. That code stands behind the function's body, once for each
// object and goal: it destroys the object, and goes on with the one made before it. So a thousand returns
// past a thousand objects need a thousand calls. Where a jump's label lies is only known at the end, so the
// jumps wait until then.
#pragma once

#include <vector>

#include "frontend/lower/lower.h"

namespace fe {

// The newest object at the point that is being lowered.
inline thread_local a_dynamic_init* newest_living_object = nullptr;

void append_to_living_objects(a_dynamic_init* object);

// Appends the object to the chain, once it is constructed. The returned step comes behind its construction:
// it notes that the object exists, if an operand isn't always evaluated or an exception may end the object's
// life. Null if there is nothing to note.
an_expr_node* begin_object_life(a_dynamic_init* object);

// Brackets such an operand.
class a_conditional_operand {
 public:
  a_conditional_operand() { ++depth; }
  ~a_conditional_operand() { --depth; }
  a_conditional_operand(const a_conditional_operand&) = delete;
  a_conditional_operand& operator=(const a_conditional_operand&) = delete;

  static inline thread_local int depth = 0;
};

// The calls that destroy the objects newer than `kept`, the newest first, which leave the chain; null if
// there is nothing to do.
an_expr_node* end_object_lives_down_to(a_dynamic_init* kept);

// Those of a constructor's arguments, which are newer than `before`. Where it builds the elements of an
// array, each element has its own: they leave the chain, the newest first, and end behind each construction.
void note_temporaries_of_arguments(const an_object_init* object, a_dynamic_init* before);
std::vector<a_dynamic_init*> take_temporaries_of_arguments(const an_object_init* object);
an_expr_node* end_temporaries_behind(an_expr_node* construction,
                                     const std::vector<a_dynamic_init*>& temporaries);

// The same for the members of an aggregate that are computed at run time. Each one's temporaries are newer
// than the members before it, though all have been lowered first.
using a_temporary_list = std::vector<a_dynamic_init*>;  // the newest first
void note_temporaries_of_member(const a_dynamic_init* member, a_dynamic_init* before);
a_temporary_list take_temporaries_of_member(const a_dynamic_init* member);
void return_temporaries_of_member(const a_dynamic_init* member, const a_temporary_list& temporaries);

// The elements of an aggregate newer than `kept` needn't be watched any more, as the whole is complete. The
// temporaries among them live on.
an_expr_node* end_lives_of_elements(a_dynamic_init* kept);

// Ends those newer than `kept` at the end of a full expression, whose value is saved. Temporaries that a
// reference is bound to live on.
void end_full_expression(an_expr_node* expr, a_dynamic_init* kept);

// Lets the temporaries newer than `kept` live as long as the variables of their block.
void prolong_temporaries(a_dynamic_init* kept);

// What a function has of jumps.
void note_label(const a_label* label);
void lower_goto(a_statement* statement);
// `kept` is the newest object at the beginning of the statement.
void lower_return(a_statement* statement, a_dynamic_init* kept);
// For the end of the body: places the code that the jumps go through.
void finish_jumps(a_scope* body);

}  // namespace fe
