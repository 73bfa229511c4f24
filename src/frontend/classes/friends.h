// What a class says with `friend`.
#pragma once

#include "frontend/decl/parse_state.h"

namespace fe {

// The class that is being defined befriends another one.
void declare_friend_class(const a_decl_specifiers& specifiers, a_type* befriending_class);

// Of a function declarator. Tells whether there was a body, which ends the declaration.
bool declare_friend_function(a_decl_parse_state& state, a_type* befriending_class);

// template <class T> struct A { friend void f(A<T>); };    befriends no template, which many expect.
bool is_friend_without_template(const a_decl_parse_state& state, const a_token_span& declarator);

// All instances of the template are friends.
void befriend_template(a_type* befriending_class, a_template* templ);

}  // namespace fe
