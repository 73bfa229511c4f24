// Sequence numbers count the lines of all files in the order in which they are read. Here they become files
// and lines again.
#pragma once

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

// Negative, zero or positive, as `a` stands before, at or behind `b`.
int compare_source_positions(a_source_position a, a_source_position b);

}  // namespace fe
