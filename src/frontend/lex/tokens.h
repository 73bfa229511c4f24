// The kinds of token.
#pragma once

#include <cstdint>

namespace fe {

// Both the enum and the table of names are made from tokens.def, so a kind is the index of its
// text. The range tests below depend on the order of that list.
enum a_token_kind : uint8_t {
#define TOKEN(name, text) tok_##name,
#define PUNCTUATOR TOKEN
#define KEYWORD TOKEN
#include "frontend/lex/tokens.def"
  tok_last
};

inline constexpr const char* token_names[] = {
#define TOKEN(name, text) text,
#define PUNCTUATOR TOKEN
#define KEYWORD TOKEN
#include "frontend/lex/tokens.def"
};

constexpr bool is_cplusplus_token(a_token_kind kind) { return kind >= tok_colon_colon; }

constexpr bool is_keyword_token(a_token_kind kind) {
  return kind >= tok_auto && (kind < tok_colon_colon || kind > tok_arrow_star);
}

constexpr bool is_literal_token(a_token_kind kind) {
  return kind >= tok_float_constant && kind <= tok_string_literal;
}

}  // namespace fe
