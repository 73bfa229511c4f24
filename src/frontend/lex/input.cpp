// Cuts the current file into logical lines. Most are a piece of the file as it stands; only one with a splice
// or a trigraph is copied, with a note of where each of its parts came from.
#include "frontend/lex/input.h"

#include <algorithm>

#include "frontend/driver/settings.h"
#include "frontend/host/memory.h"
#include "frontend/lex/positions.h"
#include "frontend/preproc/listings.h"

namespace fe {
namespace {

constexpr int max_open_copies_of_a_file = 10;

// Thirty files that each include the next one twice would be read for hours.
constexpr size_t max_text_read = size_t{256} << 20;
constexpr size_t cost_of_an_inclusion = 1024;

// Some editors open a file of UTF-8 with it.
constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";

// From this offset on, the logical line is a copy of the source at this position.
struct a_line_part {
  size_t offset;
  a_source_position position;
};

struct the_inputs {
  std::vector<an_input> stack;
  std::vector<a_line_part> parts;  // of the current line, if it isn't plain
  size_t text_read = 0;
  bool trigraph_reported = false;
};

the_inputs& inputs() { return run_state<the_inputs>(); }

// The current line is a piece of its file as it stands.
thread_local bool line_is_plain = true;

a_source_position position_at(a_seq_number seq, size_t offset) {
  return {seq, static_cast<a_column_number>(offset + 1)};
}

std::string_view without_byte_order_mark(std::string_view text) {
  if (text.substr(0, byte_order_mark.size()) == byte_order_mark) text.remove_prefix(byte_order_mark.size());
  return text;
}

void start_of_lines(an_input_change change) {
  record_start_of_source_lines(curr_input->source_file, curr_input->next_line);
  list_input_change(change);
}

struct a_physical_line {
  std::string_view text;
  a_seq_number seq;
};

a_physical_line read_physical_line() {
  std::string_view& unread = curr_input->unread;
  std::string_view text = unread.substr(0, unread.find('\n'));
  unread.remove_prefix(std::min(text.size() + 1, unread.size()));
  while (!text.empty() && text.back() == '\r') text.remove_suffix(1);
  ++curr_input->next_line;
  if (f_raw_listing) list_source_line(text);
  return {text, record_source_line(text)};
}

constexpr size_t trigraph_length = 3;
constexpr size_t nowhere = std::string_view::npos;

// What "??" and `third` stand for, or 0.
char trigraph_meaning(char third) {
  constexpr std::string_view thirds = "=(/)'<!>-", meanings = "#[\\]^{|}~";
  const size_t index = thirds.find(third);
  return index == nowhere ? 0 : meanings[index];
}

size_t find_trigraph(std::string_view text, size_t from = 0) {
  for (size_t at = text.find("??", from); at != nowhere; at = text.find("??", at + 1)) {
    if (at + 2 < text.size() && trigraph_meaning(text[at + 2])) return at;
  }
  return nowhere;
}

// The offset of a backslash that only white space follows.
size_t find_splice(std::string_view text) {
  const size_t last = text.find_last_not_of(" \t\v\f");
  return last != nowhere && text[last] == '\\' ? last : nowhere;
}

void append_physical_line(std::string& logical_line, const a_physical_line& line) {
  size_t copied = 0;
  for (;;) {
    inputs().parts.push_back({logical_line.size(), position_at(line.seq, copied)});
    const size_t trigraph = find_trigraph(line.text, copied);
    if (trigraph == nowhere) break;
    if (!settings.trigraphs_allowed) {
      if (!std::exchange(inputs().trigraph_reported, true)) {
        pos_diagnostic(ec_trigraph_ignored, position_at(line.seq, trigraph));
      }
      break;
    }
    logical_line.append(line.text, copied, trigraph - copied) += trigraph_meaning(line.text[trigraph + 2]);
    copied = trigraph + trigraph_length;
  }
  logical_line.append(line.text, copied);
}

a_source_position position_of_offset(size_t offset) {
  const std::vector<a_line_part>& parts = inputs().parts;
  const a_line_part& part = std::partition_point(
      parts.begin(), parts.end(), [&](const a_line_part& other) { return other.offset <= offset; })[-1];
  return position_at(part.position.seq, part.position.column - 1 + offset - part.offset);
}

std::string_view join_physical_lines(a_physical_line line) {
  std::string joined;
  for (;; line = read_physical_line()) {
    const size_t start = joined.size();
    append_physical_line(joined, line);
    const size_t splice = find_splice(std::string_view(joined).substr(start));
    if (splice == nowhere) break;

    const a_source_position backslash = position_of_offset(start + splice);
    const bool has_white_space = start + splice + 1 != joined.size();
    if (has_white_space)
      pos_diagnostic(is_gnu() ? ec_white_space_inside_splice : ec_not_a_line_splice, backslash);
    if (has_white_space && !is_gnu()) break;
    joined.resize(start + splice);
    while (inputs().parts.back().offset > joined.size()) inputs().parts.pop_back();
    if (curr_input->unread.empty()) {
      pos_diagnostic(ec_last_line_backslash, backslash);
      break;
    }
  }
  return {copy_string(joined), joined.size()};
}

}  // namespace

const std::vector<an_input>& input_stack() { return inputs().stack; }

void push_input_stack(const an_input& input) {
  std::vector<an_input>& stack = inputs().stack;
  const auto is_same_file = [&](const an_input& open) { return open.contents == input.contents; };
  if (std::count_if(stack.begin(), stack.end(), is_same_file) >= max_open_copies_of_a_file) {
    catastrophe(ec_include_recursion, {input.path});
  }
  inputs().text_read += input.contents->text.size() + cost_of_an_inclusion;
  if (inputs().text_read > max_text_read) catastrophe(ec_program_too_large);

  curr_input = &stack.emplace_back(input);
  curr_input->unread = without_byte_order_mark(input.contents->text);
  start_of_lines(stack.size() == 1 ? an_input_change::other : an_input_change::entered_include);
}

void pop_input_stack() {
  if (curr_input->guard_state == a_guard_state::closed) curr_input->contents->guard = curr_input->guard;
  inputs().stack.pop_back();
  curr_input = &inputs().stack.back();
  start_of_lines(an_input_change::resumed);
}

void renumber_input(const a_source_file* source_file, a_line_number next_line) {
  curr_input->source_file = source_file;
  curr_input->next_line = next_line;
  start_of_lines(an_input_change::other);
}

bool read_logical_source_line() {
  if (curr_input->unread.empty()) return false;
  if (f_raw_listing) flush_raw_listing_line();
  inputs().parts.clear();
  const a_physical_line line = read_physical_line();
  curr_seq_number = line.seq;
  line_is_plain = find_splice(line.text) == nowhere && find_trigraph(line.text) == nowhere;
  curr_source_line = line_is_plain ? line.text : join_physical_lines(line);
  return true;
}

a_source_position conv_line_loc_to_source_pos(const char* location) {
  const size_t offset = location - curr_source_line.data();
  return line_is_plain ? position_at(curr_seq_number, offset) : position_of_offset(offset);
}

}  // namespace fe
