// What using-directives bring into a lookup, in C++.
#pragma once

#include <vector>

#include "frontend/symbols/scope_stack.h"
#include "frontend/symbols/sought_names.h"

namespace fe {

// Of a block, a namespace or the file.
void add_using_directive(a_scope_stack_entry& scope, a_namespace* nominated, a_source_position position);
inline thread_local bool any_using_directives = false;

// `using namespace N __attribute__((strong))` in `user`: N seems to be a part of that namespace.
void note_strong_using_directive(const a_scope* user, const a_scope* nominated);
// The namespaces of which this one seems to be a part; mostly none.
std::vector<const a_scope*> strong_users_of(const a_scope* nominated);
inline thread_local bool any_strong_directives = false;

// The members of `nominated` seem to be declared in `seen_in`.
struct a_nomination {
  const a_scope* seen_in;
  const a_scope* nominated;
};

// By all directives that hold where the parser stands.
const std::vector<a_nomination>& active_nominations();

bool names_same_entity(const a_symbol* a, const a_symbol* b);

// What is found for one name in scopes that count as one.
class a_lookup_set {
 public:
  // Adds nothing for null. Functions join each other; of other things that differ, the name is ambiguous.
  void add(a_symbol* symbol);

  bool is_empty() const { return found_.empty(); }
  bool is_ambiguous() const { return is_ambiguous_; }
  // Functions from several scopes are one overload set.
  a_symbol* symbol() const;

 private:
  std::vector<a_symbol*> found_;  // several functions or sets, or one thing of another kind
  bool is_ambiguous_ = false;
};

// The name in the namespaces that the scope's own directives nominate, and those that these nominate. A set
// with functions only gets those of strong directives.
void add_members_of_nominated(a_lookup_set& set, const a_scope* scope, const a_symbol_header* header,
                              a_sought sought);

}  // namespace fe
