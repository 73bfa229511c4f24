// How the preprocessor has the parser's routines read the tokens of a #if or a pragma.
#pragma once

#include "frontend/lex/pp_token.h"
#include "frontend/lex/scanner.h"

namespace fe {

// Gives a token of a directive its meaning. There are no keywords, and strings aren't joined.
a_cached_token convert_directive_token(const a_pp_token& token);

// Sets the source's tokens aside, and makes the first of these current. The last one, which must end the
// input, repeats for ever.
void push_token_stream(const a_token_cache& tokens);
void pop_token_stream();

}  // namespace fe
