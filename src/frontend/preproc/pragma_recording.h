// How a pragma enters: from its tokens to its place in the queue, or to its handler.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

enum class a_pragma_form { directive, pragma_operator, microsoft_operator };

// The first token is the pragma's name.
void record_pragma(const a_pp_token_list& tokens, a_source_position position, a_pragma_form form);

}  // namespace fe
