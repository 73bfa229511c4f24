// Gives the preprocessor's tokens their meaning, and keeps those that have been looked at ahead of their
// time.
#include "frontend/lex/scanner.h"

#include <deque>
#include <optional>

#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/lex/literals.h"
#include "frontend/lex/token_stream.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

// The state of a token stream while another one is read.
struct a_suspended_stream {
  a_cached_token current;
  a_locator locator;
  a_constant constant;
  a_source_position error_position;
  a_stop_token_set stop_tokens;
  std::deque<a_cached_token> ahead;
};

struct the_scanner {
  std::deque<a_cached_token> ahead;
  std::optional<a_pp_token> behind_strings;  // read in search of another string literal
  std::vector<a_suspended_stream> suspended;
  uint64_t last_sequence_number = 0;
};

the_scanner& scanner() { return run_state<the_scanner>(); }

thread_local std::string_view curr_token_text;

a_cached_token start_token(const a_pp_token& source) {
  a_cached_token token;
  token.kind = source.kind;
  token.position = source.position;
  token.end_position =
      source.length ? position_within(source, source.start + source.length - 1) : source.position;
  token.sequence_number = ++scanner().last_sequence_number;
  token.text = source.text();
  token.header = source.header;
  return token;
}

// A literal without its closing quote is still taken for one, so that no syntax error follows.
a_token_kind report_error_token(const a_pp_token& token, a_constant& value) {
  const size_t quote = token.text().find_first_of("\"'");
  const bool is_unclosed = quote != std::string_view::npos;
  pos_diagnostic(is_unclosed ? ec_unclosed_string : ec_bad_token, token.position);
  set_error_constant(value);
  if (!is_unclosed) return tok_error;
  return token.start[quote] == '"' ? tok_string_literal : tok_char_constant;
}

// The kind that the parser sees, but for keywords. A literal's value goes to `value`.
a_token_kind convert_token(const a_pp_token& token, a_constant& value) {
  switch (token.kind) {
    case tok_pp_number:
      return conv_number(token, value);
    case tok_char_constant:
      conv_char_literal(token, value);
      return token.kind;
    case tok_string_literal:
      conv_string_literals({token}, value);
      return token.kind;
    case tok_error:
      return report_error_token(token, value);
    case tok_sharp:
    case tok_paste:
      pos_diagnostic(ec_bad_use_of_sharp, token.position);
      return tok_error;
    default:
      return token.kind;
  }
}

void concat_adjacent_string_literals(const a_pp_token& first, a_cached_token& token, a_constant& value) {
  a_pp_token_list literals;
  a_pp_token next = first;
  for (; next.kind == tok_string_literal; next = next_preprocessed_token()) literals.push_back(next);
  scanner().behind_strings = next;
  token.end_position = start_token(literals.back()).end_position;
  conv_string_literals(literals, value);
}

a_cached_token scan_source_token(a_constant& value) {
  std::optional<a_pp_token>& waiting = scanner().behind_strings;
  const a_pp_token source = waiting ? *std::exchange(waiting, std::nullopt) : next_preprocessed_token();
  a_cached_token token = start_token(source);
  token.pragmas = take_pragmas_before_token();
  if (source.kind == tok_identifier) {
    const a_symbol* keyword = find_keyword_symbol(source.header);
    if (keyword) token.kind = static_cast<a_token_kind>(keyword->keyword.token);
  } else if (source.kind == tok_string_literal) {
    concat_adjacent_string_literals(source, token, value);
  } else {
    token.kind = convert_token(source, value);
  }
  return token;
}

a_cached_token with_own_constant(a_cached_token token, const a_constant& value) {
  if (is_literal_token(token.kind)) token.constant = alloc_record<a_constant>(value);
  return token;
}

a_cached_token current_token() {
  a_cached_token token;
  token.kind = curr_token;
  token.position = pos_curr_token;
  token.end_position = end_pos_curr_token;
  token.sequence_number = curr_token_sequence_number;
  token.text = curr_token_text;
  token.header = locator_for_curr_id.header;
  token.pragmas = curr_token_pragmas;
  return token;
}

void make_current(const a_cached_token& token) {
  curr_token = token.kind;
  pos_curr_token = error_position = token.position;
  end_pos_curr_token = token.end_position;
  curr_token_sequence_number = token.sequence_number;
  curr_token_text = token.text;
  curr_token_pragmas = token.pragmas;
  locator_for_curr_id = {token.header, token.position};
  undefined_id_for_curr_token = token.kind == tok_int_constant ? token.header : nullptr;
  if (token.constant) const_for_curr_token = *token.constant;
}

bool is_reading_source() { return scanner().suspended.empty(); }

void take_token_from_ahead() {
  std::deque<a_cached_token>& ahead = scanner().ahead;
  make_current(ahead.front());
  if (is_reading_source() || ahead.size() > 1) ahead.pop_front();
}

void trace_token() {
  const int length = curr_token_text.size();
  if (debug_level > 2) {
    f_debug->print("get_token: pos = %u/%2u, %-10s, \"%.*s\"\n", pos_curr_token.seq, pos_curr_token.column,
                   token_names[curr_token], length, curr_token_text.data());
  } else if (debug_flag_is_set("tokens")) {
    f_debug->print("%.*s\n", length, curr_token_text.data());
  }
}

}  // namespace

a_token_kind get_token() {
  if (curr_token_pragmas) process_curr_token_pragmas();
  if (scanner().ahead.empty()) {
    make_current(scan_source_token(const_for_curr_token));
  } else {
    take_token_from_ahead();
  }
  if (debug_level > 0 || db_active) trace_token();
  return curr_token;
}

const a_cached_token& peek_token(size_t distance) {
  std::deque<a_cached_token>& ahead = scanner().ahead;
  while (ahead.size() < distance && is_reading_source()) {
    a_constant value;
    const a_cached_token token = scan_source_token(value);
    ahead.push_back(with_own_constant(token, value));
  }
  return ahead[std::min(distance, ahead.size()) - 1];
}

a_cached_token convert_directive_token(const a_pp_token& source) {
  a_cached_token token = start_token(source);
  a_constant value;
  if (source.kind == tok_identifier && in_pp_if_expression) {
    set_integer_constant(value, 0, targ_intmax_kind);
    value.from_undefined_preproc_id = true;
    token.kind = tok_int_constant;
  } else {
    token.kind = convert_token(source, value);
  }
  return with_own_constant(token, value);
}

void push_token_stream(const a_token_cache& tokens) {
  the_scanner& state = scanner();
  state.suspended.push_back(
      {current_token(), locator_for_curr_id, const_for_curr_token, error_position, curr_stop_tokens, {}});
  state.suspended.back().ahead.swap(state.ahead);
  state.ahead.assign(tokens.begin(), tokens.end());
  curr_stop_tokens = {};
  take_token_from_ahead();
}

void pop_token_stream() {
  the_scanner& state = scanner();
  a_suspended_stream& stream = state.suspended.back();
  make_current(stream.current);
  locator_for_curr_id = stream.locator;
  const_for_curr_token = stream.constant;
  error_position = stream.error_position;
  curr_stop_tokens = stream.stop_tokens;
  state.ahead.swap(stream.ahead);
  state.suspended.pop_back();
}

bool curr_token_is_identifier_string(std::string_view text) {
  return curr_token == tok_identifier && locator_for_curr_id.header->text() == text;
}

bool loop_identifier(std::string_view text) {
  return curr_token_is_identifier_string(text) && loop_token(tok_identifier);
}

const char* il_string_for_curr_token() { return copy_string(curr_token_text); }

bool same_string_ignoring_underscores(std::string_view name, std::string_view candidate) {
  return candidate == name ||
         (candidate.size() == name.size() + 4 && candidate == "__" + std::string(name) + "__");
}

}  // namespace fe
