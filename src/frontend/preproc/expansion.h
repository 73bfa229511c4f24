// The tokens of the source after its directives and its macros.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

// The next token of the program. It is also written to the preprocessing output, if there is one.
a_pp_token next_preprocessed_token();

// For the directives. Both take first from what is left of an expansion.
a_pp_token next_expanded_token();
a_pp_token next_unexpanded_token();

// Expands the macros in these tokens as if nothing followed them.
a_pp_token_list expand_tokens(const a_pp_token* first, const a_pp_token* last);

// Count tokens, or their worth in text, that an expansion makes; too many of them end the run. Those that
// pass are gone when the invocation at work has been replaced.
void charge_passing_tokens(size_t tokens);
void charge_lasting_tokens(size_t tokens);

}  // namespace fe
