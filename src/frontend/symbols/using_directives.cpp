// Follows using-directives. Each lookup visits a namespace once, however many directives lead to it.
#include "frontend/symbols/using_directives.h"

#include <algorithm>
#include <map>
#include <unordered_set>

#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il_text/il_text.h"
#include "frontend/symbols/hidden_friends.h"
#include "frontend/symbols/lookup.h"
#include "frontend/symbols/members.h"
#include "frontend/symbols/references.h"
#include "frontend/symbols/symbol_table.h"
#include "frontend/types/compare.h"

namespace fe {
namespace {

// All directives are such.
struct a_dated_directive : a_using_directive {
  // Taken from the counter of declarations, so that is_visible can compare it with a template's
  // newest_visible.
  uint64_t decl_seq_number;
};

// Caches the list for active_nominations. A rebuild replaces `list` and `nominated`, while
// `joined_functions` and `strong` are kept.
struct the_nominations {
  a_scope_number made_for = no_scope_number;  // the scope whose directives come first
  const a_translation_unit* made_in = nullptr;
  uint64_t newest_visible = 0;  // what holds for a template's instances
  std::vector<a_nomination> list;
  std::unordered_set<const a_scope*> nominated;  // those on the list

  // Function sets that were joined, by their newest members, so that a call finds the same set again.
  std::map<std::vector<const a_symbol*>, a_symbol*> joined_functions;

  std::vector<std::pair<const a_scope*, const a_scope*>> strong;  // the user and the nominated namespace
};

// The innermost scope around the nominated namespace that is open at `depth`.
const a_scope* common_scope(const a_scope* nominated, int depth) {
  // Goes outwards from the nominated namespace and compares each namespace around it with the open
  // ones. For A::B::C with just A open, B doesn't match and A is returned. If none matches, the
  // members seem to stand in the file scope.
  for (const a_scope* scope = nominated->parent; scope->kind == sck_namespace; scope = scope->parent)
    for (int open = scope_stack[depth].member_scope_depth; open;
         open = scope_stack[open - 1].member_scope_depth)
      if (scope_stack[open].il_scope == scope) return scope;
  return scope_stack[file_scope_depth].il_scope;
}

// A namespace keeps its directives itself, so they still hold when its scope has been closed.
a_using_directive* directives_of(const a_scope_stack_entry& entry) {
  return entry.kind == sck_namespace ? entry.il_scope->assoc_namespace->using_directives
                                     : entry.using_directives;
}
// For scopes that needn't be open. What isn't a namespace is taken for the file scope.
a_using_directive* directives_of(const a_scope* scope) {
  return scope->kind == sck_namespace ? scope->assoc_namespace->using_directives
                                      : scope_stack[file_scope_depth].using_directives;
}

// The scope around the one at `depth`. An instance of a template sees only the file scope behind its own.
int depth_around(int depth) {
  // The scopes skipped are those in which the instance was asked for. From the file scope the
  // result lies below file_scope_depth, which ends the loop in active_nominations.
  return scope_stack[depth].kind == sck_instantiation ? file_scope_depth : depth - 1;
}

// An instance doesn't see what stands behind the template. But all blocks that are open then are its own.
bool is_visible(const a_using_directive* directive, int depth) {
  // Zero means that no template limits what is seen. With 40, a directive numbered 41 in a
  // namespace is left out, but one in an open block holds. The cast relies on add_using_directive
  // making each directive an a_dated_directive.
  const uint64_t newest = innermost_scope().newest_visible;
  return !newest || scope_stack[depth].kind == sck_block || scope_stack[depth].kind == sck_function ||
         static_cast<const a_dated_directive*>(directive)->decl_seq_number <= newest;
}

// The directives of a nominated namespace hold as if they stood at the first one's place.
void follow_directives(the_nominations& state, const a_using_directive* first, int depth) {
  // Entries before `next` were followed by earlier calls for inner scopes. Those added here are
  // followed in turn until none is left.
  size_t next = state.list.size();
  for (;;) {
    for (const a_using_directive* directive = first; directive; directive = directive->next) {
      if (!is_visible(directive, depth)) continue;
      const a_scope* nominated = directive->nominated->assoc_scope;
      // The first directive that reaches a namespace decides where its members are seen. This also
      // ends the loop when two namespaces nominate each other.
      if (state.nominated.insert(nominated).second)
        state.list.push_back({common_scope(nominated, depth), nominated});
    }
    if (next == state.list.size()) return;
    first = directives_of(state.list[next++].nominated);
  }
}

bool is_type_symbol(const a_symbol* symbol) { return symbol->kind == sk_type || symbol->is_tag(); }

a_symbol* join_functions(const std::vector<a_symbol*>& functions) {
  // An overload set starts with its newest member, so a set that has grown gets a new key and
  // isn't answered with the old joint set. The order of the functions counts in the key too.
  std::vector<const a_symbol*> key;
  for (const a_symbol* found : functions)
    key.push_back(found->kind == sk_overloaded_function ? found->overloads : found);
  a_symbol*& joined = run_state<the_nominations>().joined_functions[key];
  if (joined) return joined;
  joined = make_joint_overload_set(functions);
  return joined;
}

}  // namespace

bool names_same_entity(const a_symbol* a, const a_symbol* b) {
  if (a == b) return true;
  // Two typedefs of one type are the same entity, even if they stand in different namespaces.
  if (is_type_symbol(a) && is_type_symbol(b)) return f_identical_types(a->type, b->type);
  if (a->kind != b->kind) return false;
  // An alias has a symbol of its own, but leads to the same scope as the namespace.
  if (a->kind == sk_namespace) return a->name_space->assoc_scope == b->name_space->assoc_scope;
  // Two symbols without an entry must not count as equal just because both give null.
  return source_corresp_entry_for_symbol(a) &&
         source_corresp_entry_for_symbol(a) == source_corresp_entry_for_symbol(b);
}

void add_using_directive(a_scope_stack_entry& entry, a_namespace* nominated, a_source_position position) {
  a_using_directive*& list = entry.kind == sck_namespace ? entry.il_scope->assoc_namespace->using_directives
                                                         : entry.using_directives;
  // The new directive goes to the front, with the old list behind it.
  list = alloc_record<a_dated_directive>(a_using_directive{list, nominated, position}, ++decl_seq_counter);
  any_using_directives = true;
  db_trace("using_dir", [&] {
    return "adding using-dir at depth " + std::to_string(entry.depth) + " for namespace " +
           form_name(nominated->source_corresp) + '\n';
  });
  // The same scope may be asked again, now with one directive more. Without this its old list
  // would still be taken as valid.
  run_state<the_nominations>().made_for = no_scope_number;
}

// Records just the pair; the directive itself has to be added by add_using_directive.
void note_strong_using_directive(const a_scope* user, const a_scope* nominated) {
  run_state<the_nominations>().strong.emplace_back(user, nominated);
  any_strong_directives = true;
}

std::vector<const a_scope*> strong_users_of(const a_scope* nominated) {
  std::vector<const a_scope*> users;
  if (!any_strong_directives) return users;
  for (const auto& [user, part] : run_state<the_nominations>().strong)
    if (part == nominated) users.push_back(user);
  return users;
}

// Returns the cached list itself, so a reference that is kept may show other contents after the
// next call. Inner scopes without directives are passed over first, so that nested blocks share
// the list of the scope around them.
const std::vector<a_nomination>& active_nominations() {
  the_nominations& state = run_state<the_nominations>();
  if (!any_using_directives) return state.list;
  int depth = depth_scope_stack;
  while (depth > file_scope_depth && !directives_of(scope_stack[depth])) depth = depth_around(depth);
  const uint64_t newest_visible = innermost_scope().newest_visible;
  // The scope's number isn't enough: file scopes of different sources have the same one, and
  // within a template's instance fewer directives may hold.
  if (state.made_for == scope_stack[depth].number && state.made_in == curr_translation_unit &&
      state.newest_visible == newest_visible)
    return state.list;
  state.made_for = scope_stack[depth].number;
  state.made_in = curr_translation_unit;
  state.newest_visible = newest_visible;
  state.list.clear();
  state.nominated.clear();
  for (; depth >= file_scope_depth; depth = depth_around(depth))
    follow_directives(state, directives_of(scope_stack[depth]), depth);
  return state.list;
}

void a_lookup_set::add(a_symbol* symbol) {
  symbol = skip_projection(symbol);
  if (!symbol) return;
  for (const a_symbol* found : found_)
    if (names_same_entity(found, symbol)) return;
  // The first find may be of any kind. If `int x` is found in two namespaces, the second isn't
  // stored but makes the name ambiguous.
  if (found_.empty() || (found_.front()->is_function() && symbol->is_function()))
    found_.push_back(symbol);
  else
    is_ambiguous_ = true;
}

a_symbol* a_lookup_set::symbol() const {
  // An ambiguous name still gives what was found first, so is_ambiguous has to be asked
  // separately.
  if (found_.empty()) return nullptr;
  return found_.size() == 1 ? found_.front() : join_functions(found_);
}

void add_members_of_nominated(a_lookup_set& set, const a_scope* scope, const a_symbol_header* header,
                              a_sought sought) {
  // A namespace that has the name itself hides what it nominates, but for functions of its parts.
  const auto is_part = [](const a_scope* user, const a_scope* nominated) {
    const std::vector<const a_scope*> users = strong_users_of(nominated);
    return std::find(users.begin(), users.end(), user) != users.end();
  };
  // Serves as both the queue and the record of what was visited. It grows within the loop, hence
  // the index.
  std::vector<const a_scope*> scopes{scope};
  for (size_t next = 0; next < scopes.size(); ++next) {
    const bool seeks_tag = sought == a_sought::tag;
    // The starting scope isn't searched, as what it has itself is expected in `set` already.
    a_symbol* member = next > 0 && !seeks_tag ? find_in_member_table(scopes[next], header) : nullptr;
    // A name may stand for a tag and something else at once, so if the first find isn't what is
    // sought, the tags are searched as well.
    if (next > 0 && (!member || !is_sought(member, sought)))
      member = find_in_member_table(scopes[next], header, true);
    if (member && !is_sought(member, sought)) member = nullptr;
    if (!seeks_tag) member = without_hidden_friends(member);
    set.add(member);
    const bool has_functions = next > 0 ? member && member->is_function() : !set.is_empty();
    // A variable or type found here hides what this namespace nominates, but the other scopes in
    // the queue are still searched.
    if (member && !has_functions) continue;
    for (const a_using_directive* directive = directives_of(scopes[next]); directive;
         directive = directive->next) {
      const a_scope* nominated = directive->nominated->assoc_scope;
      if (has_functions && !is_part(scopes[next], nominated)) continue;
      if (std::find(scopes.begin(), scopes.end(), nominated) == scopes.end()) scopes.push_back(nominated);
    }
  }
}

}  // namespace fe
