// Scans tokens that were kept: those of a #if or a pragma, and the parts of a C++ program that are scanned
// later or more than once.
//
// In C++ the scanner keeps all tokens of the source. So the body of a member function, a default argument or
// a template is a range of places, and costs nothing until it is scanned:
//
//   const a_token_span body = skip_bracketed_tokens();  // at its "{"
//   ...
//   const a_token_replay replay(body);  // while it lives, the parser reads these tokens
//
// Nothing but keywords and literals has been looked up in them, so each scan sees the symbols of its own
// moment.
#pragma once

#include <initializer_list>

#include "frontend/expr/expr_stack.h"
#include "frontend/host/scoped_value.h"
#include "frontend/lex/pp_token.h"
#include "frontend/lex/scanner.h"
#include "frontend/stmt/stmt_stack.h"

namespace fe {

struct a_token_span {
  const a_token_cache* tokens = nullptr;
  size_t first = 0;
  size_t end = 0;  // the place behind the last one

  bool empty() const { return first == end; }
};

// These are for C++ alone, as C forgets its tokens.

// The current token's place, by which a declaration can be told from all others.
size_t curr_token_place();
// The tokens from that place to the one before the current token.
a_token_span tokens_since(size_t place);
// Passes over the tokens from an opening bracket to its partner, and returns them. The token behind them is
// current; without a partner, it is the end of the source.
a_token_span skip_bracketed_tokens();
// The same up to the first token of one of these kinds that doesn't lie in brackets.
a_token_span skip_tokens_before(std::initializer_list<a_token_kind> kinds);

// Passes over this many tokens, beginning with the current one.
a_token_span skip_tokens(size_t count);
// For those who look ahead (peek_token): the distance of the token behind the partner of an opening bracket.
size_t distance_behind_brackets(size_t distance);

// The tokens as text, with single blanks where there is white space between them. Long texts are cut.
std::string spell_tokens(const a_token_span& tokens);

// All that the parser keeps from one token to the next, but for the scope stack: what is scanned in between
// opens its scopes on top. It is set aside when the object is made, and comes back when it dies.
struct a_suspended_parser {
  a_scoped_value<a_token_kind> kind{curr_token, tok_error};
  a_scoped_value<a_source_position> position{pos_curr_token, a_source_position{}};
  a_scoped_value<a_source_position> end_position{end_pos_curr_token, a_source_position{}};
  a_scoped_value<uint64_t> sequence_number{curr_token_sequence_number, 0};
  a_scoped_value<std::string_view> text{curr_token_text, std::string_view{}};
  a_scoped_value<a_locator> name{locator_for_curr_id, a_locator{}};
  a_scoped_value<a_constant> constant{const_for_curr_token, a_constant{}};
  a_scoped_value<const a_symbol_header*> undefined_id{undefined_id_for_curr_token, nullptr};
  a_scoped_value<a_pending_pragma*> pragmas{curr_token_pragmas, nullptr};
  a_scoped_value<a_source_position> reported_position{error_position, a_source_position{}};
  a_scoped_value<a_stop_token_set> stop_tokens{curr_stop_tokens, a_stop_token_set{}};
  a_scoped_value<a_source_position> word_kept{last_word_kept, a_source_position{}};
  a_scoped_value<an_expr_stack_entry*> expressions{expr_stack, nullptr};
  a_scoped_value<a_body_in_progress> body{curr_body, a_body_in_progress{}};
};

// What the scanner reads at present.
struct a_token_stream {
  a_token_span range;           // without tokens: the source
  bool by_place = false;        // false for the source in C, whose tokens aren't kept
  size_t curr = 0;              // the place of the current token
  size_t next = 0;              // the place of the token behind it
  a_cached_token terminator{};  // stands behind the range, however often it is asked for
};

// While it lives, the parser reads the tokens of the range, beginning with the first. Behind them comes a
// tok_end_of_source, or the last token again if that ends a directive.
class a_token_replay {
 public:
  explicit a_token_replay(const a_token_span& range);
  explicit a_token_replay(const a_token_cache& tokens) : a_token_replay({&tokens, 0, tokens.size()}) {}
  ~a_token_replay();

 private:
  a_suspended_parser suspended_;
  a_token_stream outer_stream_;
};

// Gives a token of a directive its meaning. There are no keywords, and strings aren't joined.
a_cached_token convert_directive_token(const a_pp_token& token);

}  // namespace fe
