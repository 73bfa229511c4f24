// Sequence numbers count the lines of all files in the order in which they are read. Here they become files
// and lines again.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "frontend/il/il_def.h"

namespace fe {

struct a_file_and_line {
  const a_source_file* file = nullptr;  // null: no position
  a_line_number line = 0;
  bool at_end_of_source = false;

  const char* file_name() const { return file ? file->file_name : ""; }
};

// Honours #line.
a_file_and_line conv_seq_to_file_and_line(a_seq_number seq);
bool seq_is_in_system_header(a_seq_number seq);
bool seq_is_in_include_file(a_seq_number seq);
// The line as it stands in its file.
std::optional<std::string_view> source_line_text(a_seq_number seq);

// For traces: which lines of which files the numbers stand for.
std::string db_source_lines();

// Negative, zero or positive, as `a` stands before, at or behind `b`.
int compare_source_positions(a_source_position a, a_source_position b);

// For the reader of the source.

// The lines that are read from now on belong to `file`, and are numbered from `line`.
void record_start_of_source_lines(const a_source_file* file, a_line_number line);
// Gives the line its sequence number.
a_seq_number record_source_line(std::string_view text);
// Whether the name that #line gives to the next lines is that of the program's own file, not of a header. A
// preprocessed program tells it in its first line.
bool names_primary_source_file(std::string_view name, a_line_number line);
// The number behind the last line's stands for the end of the source.
a_seq_number seq_number_last_read();

}  // namespace fe
