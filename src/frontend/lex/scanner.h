// The parser's view of the source: the current token, looking ahead, and recovery from syntax errors.
#pragma once

#include <array>
#include <deque>
#include <string_view>

#include "frontend/diag/diagnostics.h"
#include "frontend/lex/tokens.h"
#include "frontend/symbols/symbol.h"

namespace fe {

struct a_pending_pragma;

// The current token. An identifier, and a keyword too, is in `locator_for_curr_id`.
inline thread_local a_token_kind curr_token = tok_error;
inline thread_local a_source_position pos_curr_token{};
inline thread_local a_source_position end_pos_curr_token{};
inline thread_local a_constant const_for_curr_token{};        // of a literal; adjacent strings are joined
inline thread_local uint64_t curr_token_sequence_number = 0;  // differs from token to token
inline thread_local std::string_view curr_token_text;
inline thread_local a_pending_pragma* curr_token_pragmas = nullptr;  // those that stand before it

// Microsoft's words for how a function is called, as they are written before a token.
enum class a_written_convention : uint8_t { none, cdecl, fastcall, stdcall, thiscall };
inline thread_local a_written_convention convention_before_curr_token = a_written_convention::none;

// The tokens are those of a #if: integers are 64 bits wide, and a name has become the constant 0.
inline thread_local bool in_pp_if_expression = false;
// The name that the current constant 0 stands for in a #if, or null.
inline thread_local const a_symbol_header* undefined_id_for_curr_token = nullptr;

// Makes the next token current, and moves `error_position` to it.
a_token_kind get_token();

// At the end of the source, where another one follows: drops the tokens that have been looked at behind it.
void skip_to_next_source();

// Takes the current token if it is of this kind.
bool loop_token(a_token_kind kind);
// The same; but any other token is a syntax error, and is passed over as far as recovery goes.
bool required_token(a_token_kind kind, an_error_code message);
bool required_token_no_advance(a_token_kind kind, an_error_code message);
// Takes the "}". At the end of the source, the "{" that lacks it tells more than the place.
bool required_closing_brace(a_source_position opening_brace);

bool curr_token_is_identifier_string(std::string_view text);
// Takes the current token if it is this identifier.
bool loop_identifier(std::string_view text);
// The current token as it was written.
const char* il_string_for_curr_token();
// Whether `candidate` is `name` or `__name__`.
bool same_string_ignoring_underscores(std::string_view name, std::string_view candidate);

// Where ">>" may close two argument lists, it comes as two tokens. An expression joins them again: the
// current token becomes the operator, if it is the first half.
void join_halves_of_shift();
inline void join_right_shift() {
  if (curr_token == tok_gt) join_halves_of_shift();
}

// Looking ahead.

// All that is known of a token.
struct a_cached_token {
  a_token_kind kind = tok_error;
  a_source_position position;
  a_source_position end_position;
  uint64_t sequence_number = 0;
  std::string_view text;
  a_symbol_header* header = nullptr;      // of an identifier or keyword
  const a_constant* constant = nullptr;   // of a literal
  a_pending_pragma* pragmas = nullptr;    // those that stand before it
  mutable uint32_t partner_distance = 0;  // of an opening bracket; 0 until its partner has been sought
  a_written_convention convention = a_written_convention::none;  // written before it
  bool is_half_of_shift = false;  // the first ">" of a ">>" that may close two argument lists
};
using a_token_cache = std::deque<a_cached_token>;  // its tokens never move

// The token that many places behind the current one. The reference holds until that token is taken.
const a_cached_token& peek_token(size_t distance = 1);
inline a_token_kind next_token() { return peek_token().kind; }

// Recovery.

// Reports an error at `error_position`, then skips to a stop token.
void syntax_error(an_error_code message);
void flush_tokens();
void flush_to_closing_paren();
// For a function that begins within another one, or within a struct. Nobody knows to what the rest of the
// source belongs, so it isn't parsed.
void closing_brace_missing_before(a_source_position position);
// From an opening bracket to its partner, which is then current.
void flush_until_matching_token();

// Behind the head of a function: an indented line belongs to a body without its "{", and isn't kept when the
// ";" is missing.
void expect_body_or_semicolon(a_source_position head);

// Where a missing ";" was reported last, and the word behind it kept.
inline thread_local a_source_position last_word_kept{};

// How many of the constructs that are being scanned stop recovery at each kind of token.
using a_stop_token_set = std::array<uint32_t, tok_last>;
inline thread_local a_stop_token_set curr_stop_tokens{};

inline void add_stop_token(a_token_kind kind) { ++curr_stop_tokens[kind]; }

// Recovery stops at a kind of token while this lives.
class a_stop_token {
 public:
  explicit a_stop_token(a_token_kind kind) : kind_(kind) { add_stop_token(kind); }
  ~a_stop_token() { --curr_stop_tokens[kind_]; }
  a_stop_token(const a_stop_token&) = delete;
  a_stop_token& operator=(const a_stop_token&) = delete;

 private:
  a_token_kind kind_;
};

// The stop tokens of the enclosing constructs don't count while this lives.
class a_fresh_stop_token_set {
 public:
  a_fresh_stop_token_set() : saved_(curr_stop_tokens) { curr_stop_tokens = {}; }
  ~a_fresh_stop_token_set() { curr_stop_tokens = saved_; }
  a_fresh_stop_token_set(const a_fresh_stop_token_set&) = delete;
  a_fresh_stop_token_set& operator=(const a_fresh_stop_token_set&) = delete;

 private:
  a_stop_token_set saved_;
};

}  // namespace fe
