// Takes the preprocessing tokens from the lines of the current file, and passes over what lies between them.
#pragma once

#include <optional>

#include "frontend/lex/pp_token.h"

namespace fe {

// The end of the line ends the input: it is a tok_newline, however often it is asked for.
inline thread_local bool in_preprocessing_directive = false;
// The tokens are going to be dropped: identifiers get no header, and little is reported.
inline thread_local bool currently_in_pp_if_skip = false;
inline thread_local bool va_args_allowed = false;
// As within Microsoft's attributes: one without quotes is taken for a string.
inline thread_local bool guids_are_tokens = false;

// The token that was taken last is the first of its line.
inline thread_local bool lexed_token_starts_line = false;

// Gives tok_end_of_source at the end of each file.
a_pp_token lex_token();

// The first character of the next token, or 0 at the end of the input.
char next_token_character();

// Takes a name between quotes or angle brackets, if one comes next. A backslash means nothing in it.
std::optional<a_pp_token> lex_header_name();
// The rest of the line as it was written; it isn't taken.
std::string_view rest_of_source_line();

// The tokens of a text that lives as long as the run, all placed at one position.
a_pp_token_list tokenize(std::string_view text, a_source_position position);

}  // namespace fe
