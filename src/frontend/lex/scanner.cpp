// Gives the preprocessor's tokens their meaning, and keeps those that have been looked at ahead of their
// time.
#include "frontend/lex/scanner.h"

#include <algorithm>
#include <cassert>
#include <optional>
#include <utility>
#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/driver/settings.h"
#include "frontend/host/debug.h"
#include "frontend/host/memory.h"
#include "frontend/il/constants.h"
#include "frontend/lex/literals.h"
#include "frontend/lex/microsoft_words.h"
#include "frontend/lex/token_stream.h"
#include "frontend/preproc/expansion.h"
#include "frontend/preproc/pragmas.h"
#include "frontend/types/target.h"

namespace fe {
namespace {

struct the_scanner {
  a_token_cache source_tokens;  // in C, those that have been looked at ahead; in C++, all
  a_token_stream stream{{}, is_cplusplus()};
  std::optional<a_pp_token> behind_strings;  // read in search of another string literal
  uint64_t last_sequence_number = 0;
  a_token_kind last_kinds[2] = {tok_error, tok_error};  // of what the source has brought, the last one first
};

the_scanner& scanner() { return run_state<the_scanner>(); }

// The end position is that of the last character, not the one behind it, so a token of one
// character ends where it starts. Each call uses up a sequence number, even if only the end
// position is wanted: the numbers rise, but may have gaps.
a_cached_token start_token(const a_pp_token& source, the_scanner& state = scanner()) {
  a_cached_token token;
  token.kind = source.kind;
  token.position = source.position;
  token.end_position =
      source.length ? position_within(source, source.start + source.length - 1) : source.position;
  token.sequence_number = ++state.last_sequence_number;
  token.text = source.text();
  token.header = source.header;
  return token;
}

// A literal without its closing quote is still taken for one, so that no syntax error follows.
a_token_kind report_error_token(const a_pp_token& token, a_constant& value) {
  // The quote needn't come first, since a prefix such as L may precede it. An error token without
  // a quote is a stray character.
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

// Takes strings until something else comes. That token has been read too early and waits in
// behind_strings, where scan_next_token looks first: of "a" "b" ; the semicolon waits. The joined
// token keeps the start of the first literal and gets the end of the last.
void concat_adjacent_string_literals(const a_pp_token& first, a_cached_token& token, a_constant& value) {
  a_pp_token_list literals;
  a_pp_token next = first;
  for (; next.kind == tok_string_literal; next = next_preprocessed_token()) literals.push_back(next);
  scanner().behind_strings = next;
  token.end_position = start_token(literals.back()).end_position;
  conv_string_literals(literals, value);
}

// __identifier ( word )     is the word as a name, though it be a keyword
a_cached_token scan_identifier_operator(a_source_position position) {
  const a_pp_token parenthesis = next_preprocessed_token();
  if (parenthesis.kind != tok_lparen) pos_diagnostic(ec_exp_lparen, position);
  const a_pp_token word = next_preprocessed_token();
  // Only an identifier has a header, and to the preprocessor a keyword is one too. As the word
  // isn't looked up as a keyword here, it stays a name.
  if (!word.header) pos_diagnostic(ec_exp_cpp_keyword, word.position);
  if (next_preprocessed_token().kind != tok_rparen) pos_diagnostic(ec_exp_rparen, position);
  a_cached_token token = start_token(word);
  token.kind = token.header ? tok_identifier : tok_error;
  return token;
}

// __asm { instructions }     or, without braces, up to the end of the line. The token's text is that of the
// instructions.
void scan_microsoft_asm(a_cached_token& token) {
  a_pp_token next = next_preprocessed_token();
  const bool has_braces = next.kind == tok_lbrace;
  std::string text;
  a_seq_number line = has_braces ? next.position.seq : token.position.seq;
  if (has_braces) next = next_preprocessed_token();
  bool in_comment = false;  // from a semicolon to the end of its line
  for (int depth = 0; next.kind != tok_end_of_source && (has_braces || next.position.seq == line);
       next = next_preprocessed_token()) {
    // A new line ends the comment before its first token is judged. In "nop ; }" the brace is part
    // of the comment, while one at the start of the next line can close the block.
    in_comment &= next.position.seq == line;
    if (next.kind == tok_rbrace && !in_comment && depth-- == 0) break;
    if (next.kind == tok_lbrace && !in_comment) ++depth;
    in_comment |= next.kind == tok_semicolon;
    if (next.position.seq != line)
      text += '\n';
    else if (next.space_before && !text.empty())
      text += ' ';
    text += next.text();
    line = next.position.seq;
  }
  // The token that ended a text without braces belongs to what follows, such as the last brace of
  // "{ __asm nop }". The closing brace of a braced text is used up.
  if (!has_braces || next.kind == tok_end_of_source) scanner().behind_strings = next;
  token.text = copy_string(text);
}

a_cached_token scan_next_token(a_constant& value, the_scanner& state = scanner()) {
  std::optional<a_pp_token>& waiting = state.behind_strings;
  const a_pp_token source = waiting ? *std::exchange(waiting, std::nullopt) : next_preprocessed_token();
  a_cached_token token = start_token(source, state);
  token.pragmas = take_pragmas_before_token();
  if (source.kind == tok_identifier) {
    const a_symbol* keyword = find_keyword_symbol(source.header);
    if (keyword) token.kind = static_cast<a_token_kind>(keyword->keyword);
    // A word that is known as a keyword but maps to tok_identifier is reported, and then goes on
    // as a plain name.
    if (keyword && token.kind == tok_identifier)
      pos_diagnostic(ec_unimplemented_keyword, token.position, keyword);
    if (token.kind == tok_identifier_operator) {
      a_cached_token name = scan_identifier_operator(token.position);
      name.pragmas = token.pragmas;
      return name;
    }
    if (token.kind == tok_asm && settings.microsoft_mode && token.text != "asm") scan_microsoft_asm(token);
  } else if (source.kind == tok_string_literal) {
    concat_adjacent_string_literals(source, token, value);
  } else {
    token.kind = convert_token(source, value);
  }
  return token;
}

void pass_over_microsoft_words(a_cached_token& token, a_constant& value) {
  // These still describe what stood before the run, since scan_next_token doesn't touch them;
  // scan_source_token updates them once the run is over.
  const a_token_kind* before = scanner().last_kinds;
  a_run_of_microsoft_words words(before[0], before[0] == tok_star && before[1] == tok_colon_colon);
  while (is_microsoft_word(token)) {
    words.add(token);
    a_pending_pragma* pragmas = token.pragmas;
    token = scan_next_token(value);
    if (!token.pragmas) token.pragmas = pragmas;
  }
  words.end_before(token);
}

a_cached_token scan_source_token(a_constant& value, the_scanner& state = scanner()) {
  a_cached_token token = scan_next_token(value, state);
  if (is_microsoft_word(token)) pass_over_microsoft_words(token, value);
  state.last_kinds[1] = std::exchange(state.last_kinds[0], token.kind);
  return token;
}

// A kept token outlives the `value` that its scan wrote to, so a literal gets a record of its own.
a_cached_token with_own_constant(a_cached_token token, const a_constant& value) {
  if (is_literal_token(token.kind)) token.constant = alloc_record<a_constant>(value);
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
  convention_before_curr_token = token.convention;
  // An integer constant has a header only if convert_directive_token made it from an undefined
  // name in #if.
  undefined_id_for_curr_token = token.kind == tok_int_constant ? token.header : nullptr;
  // A literal scanned directly in C has no record: its value was written to const_for_curr_token
  // during the scan, and must be left alone here.
  if (token.constant) const_for_curr_token = *token.constant;
}

// Pragmas are unlinked as they take effect, but a kept token must have them whenever it is scanned.
void make_kept_token_current(const a_cached_token& token) {
  make_current(token);
  curr_token_pragmas = copy_of_pragmas(token.pragmas);
}

void keep_halves_of_shift(a_token_cache& tokens, a_cached_token shift) {
  shift.kind = tok_gt;
  shift.text = shift.text.substr(0, 1);
  a_cached_token second = shift;
  second.position = second.end_position;
  second.sequence_number = ++scanner().last_sequence_number;
  second.pragmas = nullptr;
  shift.end_position = shift.position;
  shift.is_half_of_shift = true;
  tokens.push_back(shift);
  tokens.push_back(second);
}

const a_cached_token& source_token_at(size_t place) {
  a_token_cache& tokens = scanner().source_tokens;
  while (tokens.size() <= place) {
    a_constant value;
    const a_cached_token token = scan_source_token(value);
    if (token.kind == tok_shift_right && is_cplusplus())
      keep_halves_of_shift(tokens, token);
    else
      tokens.push_back(with_own_constant(token, value));
  }
  return tokens[place];
}

// Places count from the start of the underlying tokens, in a replay too. From the end of the
// replayed range onwards each place yields the terminator, so reading on can't run into the tokens
// behind it.
const a_cached_token& token_at(size_t place) {
  const a_token_stream& stream = scanner().stream;
  if (!stream.range.tokens) return source_token_at(place);
  return place < stream.range.end ? (*stream.range.tokens)[place] : stream.terminator;
}

void go_to_place(size_t place) {
  const a_cached_token& token = token_at(place);
  a_token_stream& stream = scanner().stream;
  stream.curr = place;
  stream.next = place + 1;
  make_kept_token_current(token);
}

void take_token_of_c_source(the_scanner& state) {
  a_token_cache& ahead = state.source_tokens;
  if (ahead.empty()) return make_current(scan_source_token(const_for_curr_token, state));
  make_current(ahead.front());
  ahead.pop_front();
}

// The opening bracket that the token closes, or tok_error.
a_token_kind opening_partner(a_token_kind kind) {
  return kind == tok_rparen     ? tok_lparen
         : kind == tok_rbracket ? tok_lbracket
         : kind == tok_rbrace   ? tok_lbrace
                                : tok_error;
}
bool is_opening_bracket(a_token_kind kind) {
  return kind == tok_lparen || kind == tok_lbracket || kind == tok_lbrace;
}

// The place behind the partner of the bracket at `place`, or that of the end of the source. Each token is
// seen only once, as the brackets inside get their partners too. One that lacks its partner is passed over.
size_t place_behind_brackets(size_t place) {
  std::vector<size_t> open;
  std::array<size_t, tok_last> open_of_kind{};
  for (size_t current = place;; ++current) {
    const a_cached_token& token = token_at(current);
    if (token.kind == tok_end_of_source) return current;
    const a_token_kind opening = opening_partner(token.kind);
    // An earlier walk has found this partner: jump to it, and the loop then steps behind it.
    if (token.partner_distance) {
      current += token.partner_distance;
    } else if (is_opening_bracket(token.kind)) {
      open.push_back(current);
      ++open_of_kind[token.kind];
    } else if (open_of_kind[opening] > 0) {
      size_t partner;
      // Brackets opened after the partner lack their own and are dropped. In "( a [ b ) c" the ")"
      // at place 4 discards the "[" at 2 and gives the "(" at 0 the distance 4; the result is 5.
      do {
        partner = open.back();
        open.pop_back();
        --open_of_kind[token_at(partner).kind];
      } while (token_at(partner).kind != opening);
      token_at(partner).partner_distance = current - partner;
    }
    if (open.empty()) return current + 1;
  }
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
  const bool has_pragmas = curr_token_pragmas;
  the_scanner& state = scanner();
  if (has_pragmas) process_curr_token_pragmas();
  state.stream.by_place ? go_to_place(state.stream.next) : take_token_of_c_source(state);
  const a_token_kind kind = curr_token;
  if (debug_level > 0 || db_active) trace_token();
  return kind;
}

// Drops what has been read ahead, including the token in behind_strings. In C++ the tokens stay in
// the cache, as their places must not shift, and only `next` moves behind them. The current token
// remains until the next get_token.
void skip_to_next_source() {
  the_scanner& state = scanner();
  state.behind_strings.reset();
  if (state.stream.by_place)
    state.stream.next = state.source_tokens.size();
  else
    state.source_tokens.clear();
}

// Makes one >> of two halves where the operator is wanted. Only a first half is marked, so "> >"
// with a blank isn't joined. After get_token the end position is already the second half's, and
// just the start has to be put back. The cached tokens don't change, so a replay meets the halves
// again.
void join_halves_of_shift() {
  if (curr_token != tok_gt || !is_cplusplus() || !token_at(scanner().stream.curr).is_half_of_shift) return;
  const a_source_position start = pos_curr_token;
  get_token();
  curr_token = tok_shift_right;
  pos_curr_token = error_position = start;
}

const a_cached_token& peek_token(size_t distance) {
  const the_scanner& state = scanner();
  // Distance 1 is the token behind the current one. In C the current token has left the cache, so
  // that one is at index 0; a token not yet read is scanned and kept by token_at.
  if (!state.stream.by_place && distance <= state.source_tokens.size())
    return state.source_tokens[distance - 1];
  return token_at(state.stream.next + distance - 1);
}

size_t curr_token_place() {
  assert(is_cplusplus());
  return scanner().stream.curr;
}

a_token_span tokens_since(size_t place) {
  const the_scanner& state = scanner();
  const a_token_cache* tokens = state.stream.range.tokens;
  return {tokens ? tokens : &state.source_tokens, place, curr_token_place()};
}

// Expects the opening bracket as the current token. The span takes in both brackets, and the token
// behind them becomes current.
a_token_span skip_bracketed_tokens() {
  const size_t start = curr_token_place();
  if (curr_token_pragmas) process_curr_token_pragmas();
  go_to_place(place_behind_brackets(start));
  return tokens_since(start);
}

a_token_span skip_tokens(size_t count) {
  const size_t start = curr_token_place();
  if (curr_token_pragmas) process_curr_token_pragmas();
  if (count > 0) go_to_place(start + count);
  return tokens_since(start);
}

// Only looks ahead; the current token stays. For "( a )" with the bracket at distance 0 the result
// is 3.
size_t distance_behind_brackets(size_t distance) {
  const size_t start = curr_token_place();
  return place_behind_brackets(start + distance) - start;
}

a_token_span skip_tokens_before(std::initializer_list<a_token_kind> kinds) {
  const size_t start = curr_token_place();
  if (curr_token_pragmas) process_curr_token_pragmas();
  size_t place = start;
  for (;;) {
    const a_token_kind kind = token_at(place).kind;
    // Asked before brackets are jumped over, so a listed opening bracket stops the search, but a
    // comma inside brackets doesn't: in "f(a, b), c" a search for a comma passes six tokens.
    if (kind == tok_end_of_source || std::count(kinds.begin(), kinds.end(), kind)) break;
    place = is_opening_bracket(kind) ? place_behind_brackets(place) : place + 1;
  }
  if (place != start) go_to_place(place);
  return tokens_since(start);
}

// In C++, "#if FOO and true" gives 0 for `FOO`, which keeps its header for
// undefined_id_for_curr_token, the operator for `and`, and 1 without a header for `true`. In C
// `true` is an undefined name like others. Outside #if such names stay identifiers.
a_cached_token convert_directive_token(const a_pp_token& source) {
  a_cached_token token = start_token(source);
  a_constant value;
  const a_symbol* keyword =
      source.kind == tok_identifier && is_cplusplus() ? find_keyword_symbol(source.header) : nullptr;
  if (keyword && keyword->keyword != tok_identifier &&
      !is_keyword_token(static_cast<a_token_kind>(keyword->keyword))) {
    token.kind = static_cast<a_token_kind>(keyword->keyword);  // `and` and its kin
  } else if (source.kind == tok_identifier && in_pp_if_expression) {
    const bool is_true = is_cplusplus() && source.is_identifier("true");
    const bool is_false = is_cplusplus() && source.is_identifier("false");
    set_integer_constant(value, is_true, targ_intmax_kind);
    value.from_undefined_preproc_id = !is_true && !is_false;
    if (!value.from_undefined_preproc_id) token.header = nullptr;
    token.kind = tok_int_constant;
  } else {
    token.kind = convert_token(source, value);
  }
  return with_own_constant(token, value);
}

std::string spell_tokens(const a_token_span& tokens) {
  constexpr size_t longest_text = 500;
  std::string text;
  for (size_t place = tokens.first; place < tokens.end; ++place) {
    const a_cached_token& token = (*tokens.tokens)[place];
    if (text.size() + token.text.size() > longest_text) return text + "...";
    if (place > tokens.first) {
      const a_source_position previous_end = (*tokens.tokens)[place - 1].end_position;
      // end_position is that of the last character: behind one in column 5, a token in column 6
      // touches it, and one in column 7 gets a blank.
      if (token.position.seq != previous_end.seq || token.position.column > previous_end.column + 1)
        text += ' ';
    }
    text += token.text;
  }
  return text;
}

a_token_replay::a_token_replay(const a_token_span& range) : outer_stream_(scanner().stream) {
  a_cached_token last;
  if (!range.empty()) last = (*range.tokens)[range.end - 1];
  a_cached_token terminator = last;
  // The newline of a directive serves as its own terminator. Otherwise an end of source is made up
  // where the last token ends.
  if (last.kind != tok_newline) {
    terminator = {};
    terminator.kind = tok_end_of_source;
    terminator.position = terminator.end_position = last.end_position;
    terminator.sequence_number = ++scanner().last_sequence_number;
  }
  // by_place is set in C too, as the replayed tokens have places. An empty range starts at the
  // terminator at once.
  scanner().stream = {range, true, range.first, range.first, terminator};
  go_to_place(range.first);
}

// Replays can nest, as each puts back the stream that it found, but they have to end in the
// reverse order.
a_token_replay::~a_token_replay() { scanner().stream = outer_stream_; }

bool curr_token_is_identifier_string(std::string_view text) {
  // The kind is asked first, as tokens of other kinds may have no header.
  return curr_token == tok_identifier && locator_for_curr_id.header->text() == text;
}

bool loop_identifier(std::string_view text) {
  return curr_token_is_identifier_string(text) && loop_token(tok_identifier);
}

const char* il_string_for_curr_token() { return copy_string(curr_token_text); }

bool same_string_ignoring_underscores(std::string_view name, std::string_view candidate) {
  // For the name "packed" both "packed" and "__packed__" fit. The size test, 10 = 6 + 4, spares
  // building a string for candidates that can't match.
  return candidate == name ||
         (candidate.size() == name.size() + 4 && candidate == "__" + std::string(name) + "__");
}

}  // namespace fe
