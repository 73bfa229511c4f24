// White space, comments and the places of tokens.
#include "frontend/lex/lexer.h"

#include <charconv>
#include <utility>

#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "frontend/lex/input.h"
#include "frontend/lex/positions.h"
#include "frontend/preproc/listings.h"
#include "frontend/preproc/pragmas.h"
#include "support/text.h"

namespace fe {
namespace {

std::string_view without_leading_blanks(std::string_view text) {
  // A text of blanks alone gives npos here, which substr would answer with an exception; the size
  // gives an empty text instead.
  return text.substr(std::min(text.find_first_not_of(" \t"), text.size()));
}

// The comments by which a program silences warnings of the checker `lint`.
void note_lint_comment(std::string_view comment, a_source_position position) {
  static constexpr std::pair<std::string_view, a_pragma_kind> markers[] = {
      {"ARGSUSED", pk_lint_argsused}, {"VARARGS", pk_lint_varargs}, {"NOTREACHED", pk_lint_notreached}};
  comment = without_leading_blanks(comment);
  for (const auto& [word, kind] : markers) {
    if (!kcl::startsWith(comment, word)) continue;
    // `VARARGSX` is an ordinary comment, while `VARARGS2` or `VARARGS 2` is a marker with the
    // count 2.
    if (comment.size() > word.size() && is_letter(comment[word.size()])) return;
    const std::string_view count_text = without_leading_blanks(comment.substr(word.size()));
    int16_t count = 0;
    // Without digits from_chars leaves the count at 0, as it does when the number doesn't fit; a
    // negative number is raised to 0 below.
    std::from_chars(count_text.data(), count_text.data() + count_text.size(), count);
    add_pseudo_pragma(kind, position).lint_count = std::max<int>(count, 0);
    return;
  }
}

void report_null_character(a_source_position position) {
  // Outside the GNU and Microsoft modes one report per line is enough. The exchange notes the
  // current line even as it compares; in those modes it isn't reached, so each null character is
  // reported.
  thread_local a_seq_number last_reported_line = 0;
  const bool is_ignored = is_gnu() || settings.microsoft_mode;
  if (is_ignored || std::exchange(last_reported_line, curr_seq_number) != curr_seq_number)
    pos_diagnostic(is_ignored ? ec_null_char_ignored : ec_invalid_char, position);
}

bool is_outside_directives() { return !in_preprocessing_directive && !currently_in_pp_if_skip; }

bool comments_are_kept() { return settings.keep_comments_in_pp_output && is_outside_directives(); }

// Before version 3.3, GNU's strings ran on over the ends of lines.
bool runs_on(const a_pp_token& token) {
  const std::string_view text = token.text();
  return is_gnu() && settings.gnu_version < 30300 && !currently_in_pp_if_skip &&
         (text[0] == '"' || kcl::startsWith(text, "L\""));
}

// Cuts lines into tokens on demand. Positions are computed from pointers into the current line, so
// `unscanned_` has to stay a view of that line and must never be set to a copy. The two flags
// gather what was passed over until take_token hands them to the next token.
class the_lexer {
 public:
  a_pp_token take_next() {
    // Both are read before white space is skipped, so the token is treated by what held when it
    // was asked for.
    const bool is_skipped = currently_in_pp_if_skip, may_be_guid = guids_are_tokens;
    if (settings.SVR4_C_mode && in_preprocessing_directive && va_args_allowed)
      if (const std::optional<a_pp_token> joining = lex_joining_comment()) return *joining;
    if (!skip_white_space()) return end_of_input_token();
    if (may_be_guid)
      if (const std::optional<a_pp_token> guid = lex_guid()) return *guid;
    a_pp_token token = take_token(cut_token());
    if (token.kind == tok_error && runs_on(token)) return lex_rest_of_string(token);
    if (token.kind == tok_lbracket || token.kind == tok_sharp) check_digraph(token);
    if (token.kind != tok_identifier || is_skipped) return token;
    look_up_identifier(token);
    if (token.text() == "__VA_ARGS__" && !va_args_allowed) {
      pos_diagnostic(ec_VA_ARGS_not_allowed, token.position);
    }
    return token;
  }

  // Takes no token, so asking again gives the same character. White space is really passed over,
  // though, and outside a directive this may read further lines; `space_skipped_` remembers it for
  // the token that follows.
  char next_character() { return skip_white_space() ? unscanned_[0] : '\0'; }

  std::optional<a_pp_token> take_header_name() {
    const char opening = next_character();
    if (opening != '<' && opening != '"') return std::nullopt;
    // The search starts behind the opening character, or a quote would be its own end. In `<a.h>`
    // the closing bracket is at 4, so the length is 5. If there is none, only white space has been
    // consumed.
    const size_t closing = unscanned_.find(opening == '<' ? '>' : '"', 1);
    if (closing == unscanned_.npos) return std::nullopt;
    return take_token({unscanned_.data(), static_cast<uint32_t>(closing + 1), tok_header_name});
  }

  std::string_view rest_of_line() {
    // Outside a directive this goes on to a later line if nothing but white space is left on this
    // one.
    skip_white_space();
    return unscanned_;
  }

 private:
  a_source_position scan_position() { return conv_line_loc_to_source_pos(unscanned_.data()); }

  bool read_next_line() {
    if (!read_logical_source_line()) return false;
    unscanned_ = curr_source_line;
    return true;
  }

  // Skips the part of a block comment that lies on this line, and tells whether the comment ends here.
  bool skip_comment_text() {
    if (f_raw_listing && is_outside_directives()) list_removed_comment();
    // Without an end, npos makes `text` the whole rest of the line. With one, an opening behind it
    // belongs to another comment and isn't reported as nested.
    const size_t end = unscanned_.find("*/");
    const std::string_view text = unscanned_.substr(0, end);
    for (size_t at = text.find("/*"); at != text.npos; at = text.find("/*", at + 1)) {
      pos_diagnostic(ec_nested_comment, conv_line_loc_to_source_pos(text.data() + at));
    }
    unscanned_.remove_prefix(end == text.npos ? text.size() : end + 2);
    return end != text.npos;
  }

  void skip_block_comment() {
    // Kept from the start, since reading further lines moves `unscanned_` away from the opening.
    const a_source_position position = scan_position();
    const char* start_on_line = unscanned_.data();
    unscanned_.remove_prefix(2);
    if (is_outside_directives()) note_lint_comment(unscanned_, position);

    std::string kept_text;
    for (;;) {
      const bool ended = skip_comment_text();
      // Both pointers lie in the same line, so this has to happen before the next line is read.
      // The first piece includes the opening, as `start_on_line` was set before it was removed.
      if (comments_are_kept()) kept_text.append(start_on_line, unscanned_.data()).append(ended ? "" : "\n");
      if (ended) break;
      // Lines are read here even within a directive, so a comment carries the directive on to the
      // line where it ends. `at_start_of_line_` isn't set: a token behind the comment doesn't
      // start a line on that account.
      if (!read_next_line()) return pos_diagnostic(ec_comment_unclosed_at_eof, position);
      start_on_line = unscanned_.data();
    }
    if (comments_are_kept()) list_comment(kept_text, position);
  }

  void skip_line_comment() {
    if (f_raw_listing && is_outside_directives()) list_removed_comment();
    if (comments_are_kept()) list_comment(unscanned_, scan_position());
    unscanned_.remove_prefix(unscanned_.size());
  }

  // Passes over one piece of white space within a line; false if a token begins here.
  bool skip_separator() {
    switch (unscanned_[0]) {
      case '/':
        // A slash at the very end of the line is a token, and there is no second character to look
        // at.
        if (unscanned_.size() == 1) return false;
        if (unscanned_[1] != '*' && (unscanned_[1] != '/' || !settings.end_of_line_comments_allowed))
          return false;
        unscanned_[1] == '*' ? skip_block_comment() : skip_line_comment();
        return true;
      case '\r':
        pos_diagnostic(ec_stray_carriage_return, scan_position());
        break;
      case '\0':
        report_null_character(scan_position());
        break;
      case ' ':
      case '\t':
      case '\v':
      case '\f':
        break;
      default:
        return false;
    }
    unscanned_.remove_prefix(1);
    return true;
  }

  // False at the end of the input.
  bool skip_white_space() {
    for (;;) {
      if (!unscanned_.empty()) {
        // The quick way out for most characters. Where char is signed, bytes above 127 are
        // negative and fail this test, but skip_separator then finds that they begin a token.
        if (unscanned_[0] > ' ' && unscanned_[0] != '/') return true;
        const bool is_comment = unscanned_[0] == '/';
        if (!skip_separator()) return true;
        if (is_comment && settings.pcc_preprocessing_mode) continue;  // it leaves nothing
      } else if (!in_preprocessing_directive && read_next_line()) {
        at_start_of_line_ = true;
      } else {
        return false;
      }
      space_skipped_ = true;
    }
  }

  // In C++11 `A<::B>` is `A< ::B>`, but `a<::>` and `a<:::b:>` keep their bracket.
  a_pp_token cut_token() const {
    a_pp_token token = cut_pp_token(unscanned_);
    if (token.kind != tok_lbracket || token.length == 1 || !settings.cpp11_mode) return token;
    const bool is_scope = kcl::startsWith(unscanned_, "<::") && !kcl::startsWith(unscanned_, "<:::") &&
                          !kcl::startsWith(unscanned_, "<::>");
    // Cutting from a text of one character gives `<` alone and leaves `::` for the next token.
    return is_scope ? cut_pp_token(unscanned_.substr(0, 1)) : token;
  }

  // Tokens cut from the line have to pass through here: the flags go to this token and are cleared
  // for the next, and `unscanned_` moves on. `token.start` must point into the current line.
  a_pp_token take_token(a_pp_token token) {
    token.position = conv_line_loc_to_source_pos(token.start);
    token.space_before = std::exchange(space_skipped_, false);
    lexed_token_starts_line = std::exchange(at_start_of_line_, false);
    unscanned_.remove_prefix(token.length);
    return token;
  }

  // `A<::B>` is hardly meant as `A[:B>`.
  void check_digraph(const a_pp_token& token) {
    if (token.length == 1 || !is_cplusplus() || !kcl::startsWith(unscanned_, ":")) return;
    // The digraph has been taken already, so `unscanned_` begins with the colon behind it. In
    // C++11 mode cut_token has split `<::B`, so the bracket's message can only come up in older
    // modes.
    const char behind = unscanned_.size() > 1 ? unscanned_[1] : '\0';
    if (behind == ':' || (behind == '>' && token.kind == tok_lbracket)) return;
    pos_diagnostic(token.kind == tok_lbracket ? ec_probable_inadvertent_lbracket_digraph
                                              : ec_probable_inadvertent_sharp_digraph,
                   token.position);
  }

  // Takes nothing, so it can be repeated. The end of a source is placed one line behind the last
  // one read, which conv_seq_to_file_and_line marks as the end of the source.
  a_pp_token end_of_input_token() {
    a_pp_token token;
    token.kind = in_preprocessing_directive ? tok_newline : tok_end_of_source;
    token.position =
        in_preprocessing_directive ? scan_position() : a_source_position{seq_number_last_read() + 1};
    return token;
  }

  // In SVR4's C, a macro's text joins tokens by a comment without text.
  std::optional<a_pp_token> lex_joining_comment() {
    constexpr std::string_view comment = "/**/";
    const char behind = unscanned_.size() > comment.size() ? unscanned_[comment.size()] : ' ';
    if (!kcl::startsWith(unscanned_, comment) || behind == ' ' || behind == '\t') return std::nullopt;
    const a_pp_token token = take_token({unscanned_.data(), uint32_t(comment.size()), tok_paste});
    pos_diagnostic(ec_svr4_token_pasting_comment, token.position);
    return token;
  }

  std::optional<a_pp_token> lex_guid() {
    constexpr size_t length = 36, first_hyphen = 8;
    const size_t length_with_braces = length + (unscanned_[0] == '{' ? 2 : 0);
    // Only the length and the first hyphen are checked, at 8 or, behind a brace, at 9. The length
    // comes first, so that the index is within the text.
    if (unscanned_.size() < length_with_braces || unscanned_[first_hyphen + (unscanned_[0] == '{')] != '-')
      return std::nullopt;
    const std::string text = '"' + std::string(unscanned_.substr(0, length_with_braces)) + '"';
    // Called to move past the GUID and use up the flags; the token returned is made from the
    // quoted text instead.
    take_token({unscanned_.data(), uint32_t(length_with_braces), tok_string_literal});
    return make_pp_token(text, scan_position());
  }

  // Each further line gets a quote in front so that cut_pp_token reads it as a string. With `"abc`
  // and then `def" x`, the piece is `"def"`, the text becomes `"abc\ndef"` with the escape spelled
  // out, and four characters are taken from the line. At the end of the input the error token is
  // returned as it came.
  a_pp_token lex_rest_of_string(a_pp_token token) {
    std::string text(token.text());
    while (read_next_line()) {
      const std::string line = '"' + std::string(unscanned_);
      const a_pp_token rest = cut_pp_token(line);
      text.append("\\n").append(rest.text().substr(1));
      unscanned_.remove_prefix(rest.length - 1);
      if (rest.kind != tok_string_literal) continue;
      token.kind = tok_string_literal;
      // `text` is local, so the token needs a copy that outlives it.
      token.start = copy_string(text);
      token.length = text.size();
      break;
    }
    return token;
  }

  std::string_view unscanned_;  // the rest of the current line
  bool space_skipped_ = false;  // since the last token
  bool at_start_of_line_ = false;
};

the_lexer& lexer() { return run_state<the_lexer>(); }

}  // namespace

a_pp_token lex_token() { return lexer().take_next(); }
char next_token_character() { return lexer().next_character(); }
std::optional<a_pp_token> lex_header_name() { return lexer().take_header_name(); }
std::string_view rest_of_source_line() { return lexer().rest_of_line(); }

a_pp_token_list tokenize(std::string_view text, a_source_position position) {
  a_pp_token_list tokens;
  tokens.reserve(4);  // most texts are those of small macros
  bool space_before = false;
  while (!text.empty() && !kcl::startsWith(text, "//")) {
    size_t length = 1;
    const bool is_comment = kcl::startsWith(text, "/*");
    // The lower bound keeps out bytes above 127 where char is signed; they belong to tokens.
    const bool is_space = is_comment || (text[0] >= '\0' && text[0] <= ' ');
    if (is_comment) {
      const size_t end = text.find("*/", 2);
      if (end == text.npos) pos_diagnostic(ec_comment_unclosed_at_eof, position);
      // An unclosed comment swallows the rest of the text, which ends the loop.
      length = end == text.npos ? text.size() : end + 2;
    } else if (!is_space) {
      a_pp_token& token = tokens.emplace_back(cut_pp_token(text));
      token.position = position;
      token.space_before = space_before;
      look_up_identifier(token);
      length = token.length;
    }
    space_before = is_space;
    text.remove_prefix(length);
  }
  return tokens;
}

}  // namespace fe
