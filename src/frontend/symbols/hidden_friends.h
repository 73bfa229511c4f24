// Friends that nothing but a class has declared. Ordinary lookups pass them by until they are declared
// outside of a class as well; only the arguments of a call bring them in. Older compilers know no such
// friends.
#pragma once

#include <optional>

#include "frontend/symbols/symbol.h"

namespace fe {

// Whether such friends are names like others, as the options say.
inline thread_local std::optional<bool> friend_injection;

inline thread_local bool any_hidden_friends = false;

// Hides what a friend declaration has declared, unless it was declared before `last_declaration`.
void hide_new_friend(const a_symbol* symbol, uint64_t last_declaration);
// The function, template or class has been declared outside of a class.
void show_friend(const a_symbol* symbol);

bool is_hidden_friend(const a_symbol* symbol);
// The symbol, a set of those of its functions that aren't hidden, or null.
a_symbol* without_hidden_friends(a_symbol* symbol);

}  // namespace fe
