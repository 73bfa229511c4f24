// The values and types of literals. After an error, which is reported, the constant is the error constant.
#pragma once

#include "frontend/lex/pp_token.h"

namespace fe {

// Returns tok_int_constant or tok_float_constant.
a_token_kind conv_number(const a_pp_token& token, a_constant& constant);

void conv_char_literal(const a_pp_token& token, a_constant& constant);

// Joins adjacent literals. The result is wide if one of them is.
void conv_string_literals(const a_pp_token_list& tokens, a_constant& constant);

// The characters of an ordinary string literal.
std::string string_literal_value(const a_pp_token& token);

// Of a run of decimal digits; false if the text is something else, or the value too large.
bool conv_digit_sequence(std::string_view text, uint64_t& value);

// Where a character of the token stands, as far as that can be told.
inline a_source_position position_within(const a_pp_token& token, const char* location) {
  if (token.from_macro) return token.position;
  return {token.position.seq, token.position.column + static_cast<a_column_number>(location - token.start)};
}

}  // namespace fe
