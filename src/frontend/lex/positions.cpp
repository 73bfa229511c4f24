// The history of the lines that have been read.
#include "frontend/lex/positions.h"

#include <algorithm>
#include <iomanip>
#include <sstream>
#include <tuple>
#include <vector>

#include "frontend/diag/diagnostics.h"
#include "frontend/host/memory.h"

namespace fe {
namespace {

// That is 16777216 lines for all files of a run together; a header counts again each time its
// lines are recorded.
constexpr a_seq_number max_source_lines = 1 << 24;

// Consecutive lines of one file. They end where the next range begins.
struct a_line_range {
  a_seq_number first_seq;
  a_line_number first_line;
  const a_source_file* file;
};

struct the_source_history {
  // Ordered by `first_seq`, because ranges are only ever added at the end; the binary search
  // depends on it.
  std::vector<a_line_range> ranges;
  // Only views are kept, so the texts of the lines have to live as long as the history.
  std::vector<std::string_view> lines;  // by sequence number, less one
  std::string_view primary_file_name;   // empty until #line has given a name
};

the_source_history& history() { return run_state<the_source_history>(); }

}  // namespace

void record_start_of_source_lines(const a_source_file* file, a_line_number line) {
  // The range begins with the line recorded next, so this has to be called before that line is.
  history().ranges.push_back({seq_number_last_read() + 1, line, file});
}

a_seq_number record_source_line(std::string_view text) {
  std::vector<std::string_view>& lines = history().lines;
  if (lines.size() == max_source_lines) catastrophe(ec_program_too_large);
  lines.push_back(text);
  // The size after adding is the new line's number. Numbers thus begin with 1, and 0 is free to
  // mean no line.
  return lines.size();
}

bool names_primary_source_file(std::string_view name, a_line_number line) {
  std::string_view& primary = history().primary_file_name;
  // Decided by the first call and kept from then on: a name given on the very first line becomes
  // the primary one, otherwise the first range's file supplies it.
  if (primary.empty())
    primary = seq_number_last_read() == 1 && line == 1 ? name : history().ranges.front().file->file_name;
  return name == primary;
}

a_seq_number seq_number_last_read() { return history().lines.size(); }

a_file_and_line conv_seq_to_file_and_line(a_seq_number seq) {
  if (seq == 0) return {};
  const std::vector<a_line_range>& ranges = history().ranges;
  const auto behind = std::partition_point(ranges.begin(), ranges.end(),
                                           [&](const a_line_range& range) { return range.first_seq <= seq; });
  if (behind == ranges.begin()) return {};
  const a_line_range& range = behind[-1];
  // A number behind the last line read is still counted on from the last range, but marked as the
  // end of the source.
  return {range.file, range.first_line + (seq - range.first_seq), seq > seq_number_last_read()};
}

std::optional<std::string_view> source_line_text(a_seq_number seq) {
  if (seq == 0 || seq > seq_number_last_read()) return std::nullopt;
  return history().lines[seq - 1];
}

bool seq_is_in_system_header(a_seq_number seq) {
  const a_source_file* file = conv_seq_to_file_and_line(seq).file;
  // There is no file for number 0 or one before the first range, and the answer is then false.
  return file && file->from_system_include_dir;
}

bool seq_is_in_include_file(a_seq_number seq) {
  const a_source_file* file = conv_seq_to_file_and_line(seq).file;
  return file && file->is_include_file;
}

std::string db_source_lines() {
  std::ostringstream text;
  const std::vector<a_line_range>& ranges = history().ranges;
  for (size_t i = 0; i < ranges.size(); ++i) {
    // A range that got no lines shows a last number one below its first.
    const a_seq_number last = i + 1 < ranges.size() ? ranges[i + 1].first_seq - 1 : seq_number_last_read();
    text << "  first=" << std::setw(8) << ranges[i].first_seq << ", last=" << std::setw(8) << last
         << ", line=" << std::setw(8) << ranges[i].first_line << ", file=" << ranges[i].file->file_name
         << '\n';
  }
  const std::pair<const char*, a_seq_number> probes[] = {{"End of source", seq_number_last_read() + 1},
                                                         {"Last line of file", seq_number_last_read()}};
  for (const auto& [name, seq] : probes) {
    const a_file_and_line place = conv_seq_to_file_and_line(seq);
    text << name << ", physical_line=FALSE\nfile=" << (place.file ? place.file->file_name : "<NULL>")
         << ", line=" << place.line << ", end-of-source=" << place.at_end_of_source << '\n';
  }
  return text.str();
}

int compare_source_positions(a_source_position a, a_source_position b) {
  const auto of_a = std::tie(a.seq, a.column), of_b = std::tie(b.seq, b.column);
  // The line decides first, then the column. The difference of the two truth values is -1, 0 or 1:
  // for columns 2 and 7 of one line, 0 - 1 = -1.
  return (of_a > of_b) - (of_a < of_b);
}

}  // namespace fe
