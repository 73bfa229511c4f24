// Turns tokens back into lines. Each token goes on the line that it came from, behind the white space that
// it had there.
#include "frontend/preproc/listings.h"

#include <algorithm>
#include <cinttypes>

#include "frontend/driver/settings.h"
#include "frontend/host/characters.h"
#include "frontend/host/memory.h"
#include "frontend/lex/input.h"
#include "frontend/lex/lexer.h"
#include "frontend/lex/positions.h"
#include "support/text.h"

namespace fe {
namespace {

// A wider gap is bridged by a line directive.
constexpr a_line_number max_empty_lines = 5;

// The column counts from 1, so the head is what stands left of the token. If it is blank
// throughout, the search yields npos, which plus 1 is 0, and the whole indentation comes back. For
// x at column 7 of "  int x" the result is the one blank behind "int".
std::string_view blanks_before(a_source_position position) {
  const std::string_view head = source_line_text(position.seq).value_or("").substr(0, position.column - 1);
  return head.substr(head.find_last_not_of(" \t") + 1);
}

enum class a_character_class { alone, word, operator_ };

// Sorts a character by what it could merge with. A colon stands alone outside C++, where no "::"
// can form; a dot counts as a word character because it can continue a number.
a_character_class class_of(char c) {
  constexpr std::string_view never_joined = "(),;?[]{}~";
  if (never_joined.find(c) != std::string_view::npos || (c == ':' && !is_cplusplus()))
    return a_character_class::alone;
  return is_word_char(c) || c == '$' || c == '.' ? a_character_class::word : a_character_class::operator_;
}

// Whether the token could be read as something else if it stood right behind the text, which ends in the
// token `left`. When in doubt it could.
bool needs_separator(std::string_view text, std::string_view left, std::string_view right) {
  const auto is_exponent = [](char c) { return c == 'e' || c == 'E'; };
  const auto is_sign = [](char c) { return c == '-' || c == '+'; };
  const char before = text.back();
  const a_character_class class_before = class_of(before), class_behind = class_of(right[0]);
  if (class_before == a_character_class::alone || class_behind == a_character_class::alone) return false;
  // Two characters of one class may fuse, as "+" and "+" into "++". An "e" before a sign is parted
  // even at the end of a name, since "1e" and "+" would become one number.
  if (class_before == class_behind || (is_exponent(before) && is_sign(right[0]))) return true;
  // Catches the number that is already half written: text ending in "1e-" would swallow a
  // following 5.
  if (text.size() > 1 && is_sign(before) && is_exponent(text[text.size() - 2]) && is_digit(right[0]))
    return true;
  // The remaining pairs are settled by the lexer: if the first token cut from both spellings is
  // not exactly `left`, they merge. L before "x" in quotes gives a longer token, so it needs the
  // blank.
  return cut_pp_token(std::string(left).append(right)).length != left.size();
}

// A line of tokens in the making.
class a_token_line {
 public:
  void add(const a_pp_token& token) {
    // Tokens that share a position, as those of one expansion can, get the source's white space
    // just once.
    const bool is_new_place = compare_source_positions(token.position, last_.position) != 0;
    const std::string_view blanks = is_new_place ? blanks_before(token.position) : "";
    const bool is_next_to_expansion = token.from_macro || last_.from_macro;
    // Blanks of the source are copied as they are, even at the start of a line, which keeps the
    // indentation. Otherwise at most one blank is added, and none at the start.
    if (!blanks.empty()) {
      text_ += blanks;
    } else if (!text_.empty() &&
               (token.space_before || (is_next_to_expansion && !settings.no_token_separators_in_pp_output &&
                                       needs_separator(text_, last_.text(), token.text())))) {
      text_ += ' ';
    }
    text_ += token.text();
    has_expansion_ |= token.from_macro;
    last_ = token;
  }

  const std::string& text() const { return text_; }
  bool has_expansion() const { return has_expansion_; }

 private:
  std::string text_;
  a_pp_token last_;
  bool has_expansion_ = false;
};

// Keeps `file_` and `line_number_` in step with what a reader of the output would compute from the
// line directives and newlines. Whatever writes a newline must therefore also advance
// `line_number_`.
class the_pp_output {
 public:
  void add(const a_pp_token& token) {
    // A splice has joined a token to the one before it.
    const bool continues_line = !line_.text().empty() && !token.space_before;
    if (!continues_line) move_to(conv_seq_to_file_and_line(token.position.seq));
    line_.add(token);
  }

  // Passes the comment off as a token, so that it gets the same placing and spacing. The text is
  // copied because the line keeps its last token.
  void add_comment(std::string_view text, a_source_position position) {
    a_pp_token comment;
    comment.start = copy_string(text);
    comment.length = text.size();
    comment.space_before = true;
    comment.position = position;
    add(comment);
    line_number_ += std::count(text.begin(), text.end(), '\n');
    // Nothing may follow a "//" comment on its line, or it would become part of the comment.
    if (text[1] == '/') end_line();
  }

  void add_directive(const std::string& text, a_source_position position) {
    end_line();
    move_to(conv_seq_to_file_and_line(position.seq));
    f_pp_output->write(text + '\n');
    ++line_number_;
  }

  // The pending line is ended first, since it belongs to the old place. The new place is noted
  // even when no directive is wanted, because move_to() compares with it.
  void start_file(const a_source_file* file, a_line_number line) {
    end_line();
    file_ = file;
    line_number_ = line;
    if (!settings.gen_line_info_in_pp_output) return;
    f_pp_output->print("#%s %" PRIu64 " %s\n", settings.gen_old_style_line_dirs ? "" : "line", line,
                       quoted_file_name(file->file_name).c_str());
  }

  // An empty line is neither written nor counted here; move_to() makes up for the gap.
  void end_line() {
    if (line_.text().empty()) return;
    f_pp_output->write(std::exchange(line_, {}).text() + '\n');
    ++line_number_;
  }

 private:
  void move_to(const a_file_and_line& place) {
    if (place.file == file_ && place.line == line_number_) return;
    end_line();
    if (place.file != file_ || place.line < line_number_ || place.line - line_number_ > max_empty_lines) {
      return start_file(place.file, place.line);
    }
    if (settings.gen_line_info_in_pp_output) f_pp_output->write(std::string(place.line - line_number_, '\n'));
    line_number_ = place.line;
  }

  a_token_line line_;
  const a_source_file* file_ = nullptr;
  a_line_number line_number_ = 0;  // of the line in the making
};

// What is held back for one logical line: its physical lines and the tokens they came to. The
// views must stay valid until the flush.
struct the_raw_listing {
  std::vector<std::string_view> source_lines;
  bool is_skipped = false;
  bool has_comment = false;  // outside directives
  a_token_line expanded_line;
};

the_pp_output& pp_output() { return run_state<the_pp_output>(); }
the_raw_listing& raw_listing() { return run_state<the_raw_listing>(); }

}  // namespace

void list_input_change(an_input_change change) {
  if (settings.generate_pp_output) pp_output().start_file(curr_input->source_file, curr_input->next_line);
  if (!f_raw_listing) return;
  // The line held back was read before the change, so it has to come out ahead of the "L" line.
  flush_raw_listing_line();
  const char* flag = change == an_input_change::entered_include ? " 1"
                     : change == an_input_change::resumed       ? " 2"
                                                                : "";
  f_raw_listing->print("L %" PRIu64 " \"%s\"%s\n", curr_input->next_line, curr_input->source_file->file_name,
                       flag);
}

void list_token(const a_pp_token& token) {
  if (token.ends_input()) return;
  if (settings.generate_pp_output) pp_output().add(token);
  if (f_raw_listing) raw_listing().expanded_line.add(token);
}

void list_comment(std::string_view text, a_source_position position) {
  if (settings.generate_pp_output) pp_output().add_comment(text, position);
}

void list_pragma(const a_pp_token_list& tokens, a_source_position position) {
  const std::string text = spell_tokens(tokens);
  if (settings.generate_pp_output)
    pp_output().add_directive(kcl::startsWith(text, "#") ? text : "#pragma " + text, position);
}

void list_source_line(std::string_view text) {
  raw_listing().source_lines.push_back(text);
  // With several physical lines, the state at the last one counts.
  raw_listing().is_skipped = currently_in_pp_if_skip;
}

void list_removed_comment() { raw_listing().has_comment = true; }

// Writes the physical lines with N or S in front, then an X line if the tokens differ from what
// was read. The exchange empties the state for the next line.
void flush_raw_listing_line() {
  const the_raw_listing line = std::exchange(raw_listing(), {});
  // Skipping must hold both when the line was read and now. So a directive that starts or ends the
  // skipping is itself listed with N.
  const bool is_skipped = line.is_skipped && currently_in_pp_if_skip;
  for (const std::string_view text : line.source_lines)
    f_raw_listing->write((is_skipped ? 'S' : 'N') + std::string(text) + '\n');
  // Two physical lines joined by a splice yield two N lines and an X line with the joined text,
  // provided that any tokens came of them.
  const bool is_spliced = line.source_lines.size() > 1 && !line.expanded_line.text().empty();
  if (line.expanded_line.has_expansion() || (line.has_comment && !is_skipped) || is_spliced)
    f_raw_listing->write('X' + line.expanded_line.text() + '\n');
}

void list_included_file(const char* path) {
  // The width indents the path by one blank for each level of nesting; with a single input on the
  // stack it is 0.
  if (settings.list_included_files)
    f_error->print("%*s%s\n", static_cast<int>(input_stack().size() - 1), "", path);
}

void list_dependency(const char* path) {
  if (!settings.list_makefile_dependencies) return;
  std::string_view stem = start_of_file_name(settings.primary_source_file_name);
  stem.remove_suffix(suffix_of(stem).size());
  f_pp_output->write(std::string(stem) + ".o: " + path + '\n');
}

// Both outputs hold back their last line until something follows it, so it must be pushed out
// here.
void finish_listings() {
  if (settings.generate_pp_output) pp_output().end_line();
  if (f_raw_listing) flush_raw_listing_line();
}

}  // namespace fe
