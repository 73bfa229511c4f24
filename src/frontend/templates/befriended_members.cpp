// Finds, in each class that comes from a template, the members that others have befriended.
#include "frontend/templates/befriended_members.h"

#include "frontend/classes/friends.h"
#include "frontend/diag/error_trap.h"
#include "frontend/host/memory.h"
#include "frontend/host/scoped_value.h"
#include "frontend/symbols/scope_stack.h"
#include "frontend/templates/scopes.h"
#include "frontend/types/predicates.h"

namespace fe {
namespace {

struct a_befriended_member {
  const a_template* templ;
  a_template_text text;
  a_type* befriending_class;
};

struct the_befriended_members {
  std::deque<a_befriended_member> members;
  std::vector<a_template_instance*> classes;  // those that may have them
};

// A class that the program defines may lack the member, which then is no error.
void declare_friend(a_template_instance& class_instance, const a_befriended_member& member) {
  const a_scope_depth_guard scopes;
  const an_error_trap trap;
  const a_scoped_value pattern(in_template_pattern, false);
  open_template_scope(*class_instance.templ, member.text, class_instance.arguments, &class_instance);
  const a_token_replay replay(member.text.tokens);
  const a_decl_specifiers specifiers = decl_specifiers(a_decl_context::ordinary);
  if (curr_token == tok_end_of_source) return declare_friend_class(specifiers, member.befriending_class);
  a_decl_parse_state state(specifiers, a_decl_context::ordinary);
  declarator(state);
  if (trap.has_caught() || !is_function_type(state.type)) return;
  declare_friend_function(state, member.befriending_class);
}

}  // namespace

void befriend_member_of_template(a_template& templ, const a_template_text& text, a_type* befriending_class) {
  the_befriended_members& state = run_state<the_befriended_members>();
  state.members.push_back({&templ, text, befriending_class});
  for (a_template_instance* instance : state.classes)
    if (instance->templ == &templ) declare_friend(*instance, state.members.back());
}

void note_members_that_are_friends(a_template_instance& class_instance) {
  the_befriended_members& state = run_state<the_befriended_members>();
  state.classes.push_back(&class_instance);
  for (size_t i = 0; i < state.members.size(); ++i)
    if (state.members[i].templ == class_instance.templ) declare_friend(class_instance, state.members[i]);
}

}  // namespace fe
