/*
 * Writes the text of the generated C while it counts columns and source lines. Tokens pass through
 * `operator<<`, which breaks long lines, and `set_output_position` moves to a construct's source
 * line with empty lines or a `#line` directive. Both rely on `current_line_` matching what the C
 * compiler counts, so line ends must go through `end_line` and never be part of a token.
 */
#include "frontend/c_writer/c_text.h"

#include <string>
#include <utility>

#include "frontend/diag/diagnostics.h"
#include "frontend/host/files.h"

namespace fe {
namespace {

constexpr size_t longest_line = 300;
// Up to so many lines are filled with new lines instead of a directive.
constexpr a_line_number most_empty_lines = 5;

}  // namespace

void a_c_text::write(std::string_view text) {
  if (text.empty()) return;
  // The flag is cleared before the nested call, which would otherwise recurse without end.
  if (std::exchange(blank_is_due_, false) && text.find_first_of("),;[") != 0) write(" ");
  output_.write(text);
  column_ += text.size();
}

a_c_text& a_c_text::operator<<(std::string_view text) {
  // A break within a known source line repeats that line's number in a directive, so the rest
  // still counts as the same line. A token longer than the limit is written whole.
  if (column_ != 0 && column_ + text.size() > longest_line) {
    line_known_ ? write_line_directive(current_line_, line_file_) : end_line();
  }
  write(text);
  return *this;
}

a_c_text& a_c_text::operator<<(a_targ_size_t number) { return *this << std::to_string(number); }

void a_c_text::end_line() {
  blank_is_due_ = false;
  output_.write("\n");
  column_ = 0;
  ++current_line_;
}

void a_c_text::end_line_unless_empty() {
  if (column_ != 0) end_line();
}

void a_c_text::write_directive_line(std::string_view text) {
  end_line_unless_empty();
  write(text);
  end_line();
}

void a_c_text::write_line_directive(a_line_number line, const char* file) {
  // Compared before `line_file_` is overwritten; the file name is left out if it stays the same.
  const bool is_new_file = std::string_view(file) != line_file_;
  line_file_ = file;
  write_directive_line("#line " + std::to_string(line) + (is_new_file ? ' ' + quoted_file_name(file) : ""));
  // Set only after the directive is written, because ending its line has incremented the count.
  current_line_ = line;
  line_known_ = true;
}

void a_c_text::go_to_line(a_line_number line, const char* file) {
  const bool is_near = line_known_ && std::string_view(file) == line_file_ && line >= current_line_ &&
                       line <= current_line_ + most_empty_lines;
  if (!is_near) return write_line_directive(line, file);
  while (current_line_ != line) end_line();
}

void a_c_text::write_comment(const std::string& text) {
  if (has_debug_layout) *this << " /* " + text + " */";
}

void a_c_text::set_output_position(a_source_position position) {
  if (has_debug_layout) end_line_unless_empty();
  if (position.seq != 0) {
    error_position = position;
    const a_file_and_line place = conv_seq_to_file_and_line(position.seq);
    go_to_line(place.line != 0 ? place.line : 1, place.file_name());
  }
  blank_is_due_ = column_ != 0;
  if (has_debug_layout) write(std::string(indent, ' '));
}

}  // namespace fe
