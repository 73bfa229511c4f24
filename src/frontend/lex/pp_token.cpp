// Finds where a preprocessing token ends, and of which kind it is.
#include "frontend/lex/pp_token.h"

#include <algorithm>
#include <array>

#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "frontend/lex/universal_characters.h"
#include "frontend/symbols/symbol_table.h"

namespace fe {
namespace {

// Cuts one token off the front of a text. cut_pp_token looks at the first two characters and hands
// the text to the cutter for numbers, quoted literals, identifiers or punctuators, which answers
// with a kind and a length; the token points into the text it was given. Punctuators come from a
// table built at compile time, while the settings decide at run time which optional ones count.
// make_pp_token adds a position and a symbol header to the result.
struct a_punctuator {
  std::string_view spelling;
  a_token_kind kind;
  bool is_optional = false;  // a digraph, or a token of C++
};

constexpr a_punctuator punctuators[] = {
#define TOKEN(name, text)
#define KEYWORD(name, text)
#define PUNCTUATOR(name, spelling) {spelling, tok_##name, is_cplusplus_token(tok_##name)},
#include "frontend/lex/tokens.def"
    {"<:", tok_lbracket, true}, {":>", tok_rbracket, true}, {"<%", tok_lbrace, true},
    {"%>", tok_rbrace, true},   {"%:", tok_sharp, true},    {"%:%:", tok_paste, true},
};

// For each character the punctuators that begin with it, the longest first; a null ends them.
constexpr auto punctuators_by_first_character = [] {
  constexpr size_t longest_spelling = 4, most_candidates = 7, characters = 128;
  std::array<std::array<const a_punctuator*, most_candidates + 1>, characters> table{};
  std::array<size_t, characters> counts{};
  // Going through the lengths from 4 down to 1 puts "%:%:" before "%:" before "%", so the first
  // candidate that fits is the longest.
  for (size_t length = longest_spelling; length > 0; --length) {
    for (const a_punctuator& punctuator : punctuators) {
      const size_t first = punctuator.spelling[0];
      if (punctuator.spelling.size() == length) table[first][counts[first]++] = &punctuator;
    }
  }
  return table;
}();

a_pp_token token_of(a_token_kind kind, std::string_view text, size_t length) {
  a_pp_token token;
  token.kind = kind;
  token.start = text.data();
  token.length = length;
  return token;
}

bool is_enabled(const a_punctuator& optional) {
  if (optional.kind == tok_minimum || optional.kind == tok_maximum) return settings.gpp_mode;
  // Digraphs share their kinds with tokens of C, such as tok_lbracket, so they end up at the
  // setting for alternative tokens.
  return is_cplusplus_token(optional.kind) ? is_cplusplus() : settings.alternative_tokens_allowed;
}

// Curly quotes, blanks of other widths and the like, which an editor has put there.
a_pp_token cut_foreign_characters(std::string_view text) {
  const auto is_ascii = [](char c) { return static_cast<unsigned char>(c) < 128; };
  // Starting behind the first character makes the token at least one long. A character of several
  // bytes gives one error, not one for each byte.
  return token_of(tok_error, text, std::find_if(text.begin() + 1, text.end(), is_ascii) - text.begin());
}

a_pp_token cut_punctuator(std::string_view text) {
  if (!is_printable(text[0])) return cut_foreign_characters(text);
  for (const a_punctuator* candidate : punctuators_by_first_character[text[0]]) {
    if (!candidate) break;
    const size_t length = candidate->spelling.size();
    if (length > 1 && text.substr(0, length) != candidate->spelling) continue;
    // A candidate that is switched off lets the search go on to shorter ones: without digraphs
    // "<:" gives "<", and ":" is left for the next cut.
    if (!candidate->is_optional || is_enabled(*candidate)) return token_of(candidate->kind, text, length);
  }
  return token_of(tok_error, text, 1);
}

// Letters, digits and the underscore.
constexpr auto word_characters = [] {
  std::array<bool, 256> table{};
  for (int c = 0; c < 128; ++c) table[c] = is_word_char(static_cast<char>(c));
  return table;
}();

a_pp_token cut_identifier(std::string_view text) {
  const char* cursor = text.data();
  const char* const end = cursor + text.size();
  for (;;) {
    while (cursor != end && word_characters[static_cast<unsigned char>(*cursor)]) ++cursor;
    // The table is fixed at compile time, so the dollar sign, which hangs on a setting, is asked
    // for here.
    if (cursor != end && *cursor == '$' && is_identifier_char('$')) {
      ++cursor;
      continue;
    }
    if (cursor == end || *cursor != '\\' || !starts_universal_character({cursor, size_t(end - cursor)}))
      break;
    ++cursor;  // the letter and the digits pass as they are
  }
  return token_of(tok_identifier, text, cursor - text.data());
}

// In "0xE+1" the sign is an operator, although the standard would have one token of it.
a_pp_token cut_number(std::string_view text) {
  const bool is_hex = text.size() > 1 && text[0] == '0' && to_lower(text[1]) == 'x';
  size_t length = 1;
  // Takes "1e+5" and "0x1p-3" whole, and "1.2.3" too, as only the extent matters here. In "0xE+1"
  // the "E" is a hex digit, so the token ends after three characters.
  for (; length < text.size(); ++length) {
    const char c = text[length], before = to_lower(text[length - 1]);
    const bool is_exponent_sign = (c == '+' || c == '-') && (before == 'p' || (before == 'e' && !is_hex));
    if (!is_identifier_char(c) && c != '.' && !is_exponent_sign) break;
  }
  return token_of(tok_pp_number, text, length);
}

a_pp_token cut_quoted(std::string_view text, size_t prefix_length) {
  const char quote = text[prefix_length];
  for (size_t i = prefix_length + 1; i < text.size(); ++i) {
    if (text[i] == quote) return token_of(quote == '"' ? tok_string_literal : tok_char_constant, text, i + 1);
    // The character behind a backslash can't close the literal, so "a\"b" is cut as six
    // characters.
    if (text[i] == '\\') ++i;
  }
  return token_of(tok_error, text, text.size());
}

bool is_quote(char c) { return c == '"' || c == '\''; }

bool is_literal_prefix(char c) { return c == 'L' || ((c == 'u' || c == 'U') && settings.uliterals_enabled); }

}  // namespace

bool is_identifier_char(char c) { return is_word_char(c) || (c == '$' && settings.allow_dollar_in_id_chars); }

a_pp_token cut_pp_token(std::string_view text) {
  const char first = text[0], second = text.size() > 1 ? text[1] : '\0';
  if (is_digit(first) || (first == '.' && is_digit(second))) return cut_number(text);
  // Must come before the test for words: the prefix is a word character too, and L"x" would fall
  // apart into a name and a string.
  if (is_quote(second) && is_literal_prefix(first)) return cut_quoted(text, 1);
  if (is_word_char(first) || is_identifier_char(first) || starts_universal_character(text))
    return cut_identifier(text);
  return is_quote(first) ? cut_quoted(text, 0) : cut_punctuator(text);
}

void look_up_identifier(a_pp_token& token) {
  if (token.kind != tok_identifier) return;
  const std::string_view name = token.text();
  // A name with a backslash is brought into its canonical form first. That takes the token's
  // position, which therefore has to be set before the call.
  token.header = name.find('\\') == std::string_view::npos
                     ? find_symbol_header(name)
                     : find_symbol_header(make_canonical_identifier(name, token.position));
}

a_pp_token make_pp_token(std::string_view text, a_source_position position) {
  // Cut from the copy, so that the token doesn't point into the caller's text. Only the first
  // token of the text is returned.
  a_pp_token token = cut_pp_token({copy_string(text), text.size()});
  token.position = position;
  token.from_macro = true;
  look_up_identifier(token);
  return token;
}

std::string spell_tokens(const a_pp_token_list& tokens) {
  std::string text;
  for (const a_pp_token& token : tokens) {
    if (token.space_before && !text.empty()) text += ' ';
    text += token.text();
  }
  return text;
}

}  // namespace fe
