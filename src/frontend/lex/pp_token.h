// Preprocessing tokens: pieces of text, before keywords and literals have got their meaning.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "frontend/lex/tokens.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_pp_token {
  const char* start = "";  // the text lives as long as the run
  uint32_t length = 0;
  a_token_kind kind = tok_end_of_source;  // a number is a tok_pp_number, a keyword a tok_identifier
  bool space_before = false;
  bool from_macro = false;
  bool inert = false;            // the name of a macro, met within its own expansion: it stays a name
  bool joins_arguments = false;  // a comma of Microsoft's that came from a macro's argument: it parts none
  a_source_position position{};  // in an expansion, that of the outermost invocation
  a_symbol_header* header = nullptr;  // of an identifier

  std::string_view text() const { return {start, length}; }
  bool is_identifier(std::string_view name) const { return kind == tok_identifier && text() == name; }
  bool ends_input() const { return kind == tok_newline || kind == tok_end_of_source; }
};
using a_pp_token_list = std::vector<a_pp_token>;

// The longest token at the start of a text that isn't empty. A stray character is a tok_error, and so is the
// rest of the text from a quote without its partner. Only kind and text are filled in.
a_pp_token cut_pp_token(std::string_view text);

// Gives an identifier its header.
void look_up_identifier(a_pp_token& token);

// A token that doesn't come from the source. The text is copied.
a_pp_token make_pp_token(std::string_view text, a_source_position position);

// The tokens' texts, with a blank where white space stood between them.
std::string spell_tokens(const a_pp_token_list& tokens);

bool is_identifier_char(char c);

}  // namespace fe
