// Tokens that the grammar demands, and finding one's feet again when they are missing.
#include <utility>

#include "frontend/lex/positions.h"
#include "frontend/lex/scanner.h"
#include "frontend/lex/token_stream.h"
#include "frontend/templates/parameters.h"

namespace fe {
namespace {

// A bracket that isn't closed within so many lines probably never is.
constexpr a_seq_number max_lines_in_parentheses = 2;
constexpr a_seq_number max_lines_in_braces = 20;
// A longer skip is worth telling.
constexpr a_seq_number max_lines_skipped_silently = 2;

bool at_end_of_input() { return curr_token == tok_end_of_source || curr_token == tok_newline; }

bool is_opening_bracket(a_token_kind kind) {
  return kind == tok_lparen || kind == tok_lbracket || kind == tok_lbrace;
}

a_token_kind partner_of(a_token_kind opening) {
  return opening == tok_lparen ? tok_rparen : opening == tok_lbracket ? tok_rbracket : tok_rbrace;
}

struct a_bracket_counts {
  void count(a_token_kind kind) {
    count(parentheses, kind, tok_lparen);
    count(brackets, kind, tok_lbracket);
    count(braces, kind, tok_lbrace);
  }
  static void count(size_t& open, a_token_kind kind, a_token_kind opening) {
    if (kind == opening) ++open;
    if (kind == partner_of(opening) && open > 0) --open;
  }
  bool all_closed() const { return !parentheses && !brackets && !braces; }

  size_t parentheses = 0;
  size_t brackets = 0;
  size_t braces = 0;
};

// Of the line's first character that isn't blank.
size_t first_column_of_line(a_seq_number line) {
  return source_line_text(line).value_or("").find_first_not_of(" \t") + 1;
}

// A word that begins a line is hardly what the last statement went on with: only its ";" has been forgotten.
// Callers come back to a word that nobody wants, and then it is passed over. So are a macro's other words,
// which all stand in one place.
bool begins_next_construct() {
  const bool is_word = curr_token == tok_identifier || is_keyword_token(curr_token);
  return is_word && pos_curr_token.column == first_column_of_line(pos_curr_token.seq) &&
         std::exchange(last_word_kept, pos_curr_token) != pos_curr_token;
}

}  // namespace

void flush_until_matching_token() {
  const a_token_kind partner = partner_of(curr_token);
  const a_seq_number last_seq =
      pos_curr_token.seq + (curr_token == tok_lbrace ? max_lines_in_braces : max_lines_in_parentheses);
  a_bracket_counts open;
  for (get_token(); !at_end_of_input() && pos_curr_token.seq <= last_seq; get_token()) {
    if (curr_token == partner && open.all_closed()) return;
    open.count(curr_token);
  }
}

void flush_tokens() {
  const a_seq_number start = pos_curr_token.seq;
  while (!curr_stop_tokens[curr_token] && !at_end_of_input()) {
    if (is_opening_bracket(curr_token))
      flush_until_matching_token();
    else if (curr_stop_tokens[tok_gt] && names_template(0))
      skip_tokens(end_of_template_arguments(1) - 1);
    if (!at_end_of_input()) get_token();
  }
  error_position = pos_curr_token;
  if (pos_curr_token.seq > start + max_lines_skipped_silently) diagnostic(ec_end_of_flush);
}

void flush_to_closing_paren() {
  const a_fresh_stop_token_set only_these;
  const a_stop_token parenthesis(tok_rparen), brace(tok_rbrace);
  flush_tokens();
}

void syntax_error(an_error_code message) {
  diagnostic(message);
  flush_tokens();
}

bool loop_token(a_token_kind kind) {
  error_position = pos_curr_token;
  if (curr_token != kind) return false;
  get_token();
  return true;
}

bool required_token_no_advance(a_token_kind kind, an_error_code message) {
  if (curr_token == kind) return true;
  const a_stop_token stop(kind);
  error_position = pos_curr_token;
  if (kind == tok_semicolon && begins_next_construct())
    diagnostic(message);
  else
    syntax_error(message);
  return curr_token == kind;
}

bool required_token(a_token_kind kind, an_error_code message) {
  return required_token_no_advance(kind, message) && loop_token(kind);
}

void expect_body_or_semicolon(a_source_position head) {
  if (first_column_of_line(pos_curr_token.seq) > first_column_of_line(head.seq))
    last_word_kept = pos_curr_token;
}

bool required_closing_brace(a_source_position opening_brace) {
  if (curr_token != tok_end_of_source) return required_token(tok_rbrace, ec_exp_rbrace);
  pos_diagnostic(ec_exp_rbrace, opening_brace);
  return false;
}

void closing_brace_missing_before(a_source_position position) {
  pos_diagnostic(ec_exp_rbrace, position);
  while (!at_end_of_input()) get_token();
}

}  // namespace fe
