// What a precompiled header file holds, and its form.
//
// It is the program's own text: for each file that the source includes itself, the preprocessor's tokens, and
// between them what it did besides. To use it is to give the parser these tokens. So a damaged or hostile
// file can do no more than a source can.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "frontend/lex/pp_token.h"
#include "frontend/preproc/pch_events.h"

namespace fe {

// An option that the run has been given. Other ones may lead to other tokens.
struct a_pch_option {
  std::string name;
  std::string argument;

  friend bool operator==(const a_pch_option& a, const a_pch_option& b) {
    return a.name == b.name && a.argument == b.argument;
  }
};

// A file that was read, and how it is known again.
struct a_pch_source_file {
  std::string path;
  int64_t modification_time = 0;
  uint64_t size = 0;
  uint64_t hash = 0;
  bool once = false;  // it has a `#pragma once`
};

enum class a_pch_step_kind : uint8_t {
  token,
  define,  // the tokens of the directive, from the macro's name on
  undefine,
  pragma,
  pragma_operator,
  last
};

struct a_pch_step {
  a_pch_step_kind kind;
  a_source_position position;
  uint32_t token_count;
};

// Consecutive lines of one file.
struct a_pch_line_range {
  std::string_view file_name;
  a_line_number first_line = 0;
  bool is_system_header = false;
  std::vector<std::string_view> lines;
};

// All that an inclusion brings. Its lines are numbered from 1.
struct a_pch_inclusion {
  std::string path;
  std::vector<a_pch_line_range> lines;
  std::vector<a_pch_step> steps;
  a_pp_token_list tokens;  // of all steps
};

struct a_precompiled_header {
  std::string current_directory;
  std::string primary_source_directory;
  std::vector<a_pch_option> options;
  a_pch_event_list events;
  std::vector<a_pch_source_file> files;
  std::vector<a_pch_inclusion> inclusions;
};

std::string pch_file_text(const a_precompiled_header& header);

// Reads the text in two steps, as most of it is in vain if the header doesn't suit the source. The text must
// live as long as the run.
class a_pch_file_reader {
 public:
  explicit a_pch_file_reader(std::string_view text);

  bool is_of_this_version() const { return is_of_this_version_; }
  bool is_complete() const { return is_complete_; }
  // All but the inclusions.
  const a_precompiled_header& header() const { return header_; }
  // Nothing if the file is damaged.
  std::optional<std::vector<a_pch_inclusion>> read_inclusions();

 private:
  template <class Number>
  Number number();
  std::string_view string();
  a_pp_token token();
  a_pch_inclusion inclusion();
  template <class Read>
  auto list(Read read_item);

  std::string_view unread_;
  bool ok_ = true;
  bool is_of_this_version_ = false;
  bool is_complete_ = false;
  a_precompiled_header header_;
};

// Whether the text begins as our files do. Others are never replaced or deleted.
bool is_pch_file(std::string_view text);

}  // namespace fe
