// The files that are being read, and their logical lines: physical lines joined at their splices, with the
// trigraphs replaced.
#pragma once

#include <string_view>
#include <vector>

#include "frontend/host/files.h"
#include "frontend/il/il_def.h"

namespace fe {

// How much of a file has been seen to lie within one `#ifndef`.
enum class a_guard_state { nothing_seen, open, closed, not_guarded };

struct an_input {
  a_file_contents* contents = nullptr;
  const char* path = nullptr;
  const a_source_file* source_file = nullptr;  // as #line has renamed it
  size_t next_search_directory = 0;            // where #include_next goes on
  size_t base_pp_if_stack_depth = 0;           // the conditionals that were open at its start
  bool is_system_header = false;
  bool macros_only = false;  // the source seems to end with it

  std::string_view unread;
  a_line_number next_line = 1;
  a_guard_state guard_state = a_guard_state::nothing_seen;
  const a_symbol_header* guard = nullptr;
};

// The primary source file comes first.
const std::vector<an_input>& input_stack();
// The last of them. The pointer is good until the next push.
inline thread_local an_input* curr_input = nullptr;

void push_input_stack(const an_input& input);
void pop_input_stack();
// For #line.
void renumber_input(const a_source_file* source_file, a_line_number next_line);

// The text stays where it is for the rest of the run.
inline thread_local std::string_view curr_source_line;
inline thread_local a_seq_number curr_seq_number = 0;  // of its first physical line

// False at the end of the current file.
bool read_logical_source_line();

// Of a character of the current line, or of its end.
a_source_position conv_line_loc_to_source_pos(const char* location);

}  // namespace fe
