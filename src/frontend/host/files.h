// The front end's contact with files. Only regular ones are opened, as others may block for ever.
#pragma once

#include <ctime>
#include <string>
#include <string_view>

#include "frontend/diag/diagnostics.h"
#include "frontend/host/output.h"

namespace fe {

struct a_symbol_header;

// One for each file, by whatever names it is reached.
struct a_file_contents {
  std::string_view text;
  std::time_t modification_time = 0;       // 0: unknown
  bool once = false;                       // it has a `#pragma once`
  const a_symbol_header* guard = nullptr;  // all of it is skipped while this macro is defined
};

struct an_open_failure {
  enum a_reason { missing, system_error, not_regular, directory, invalid_name };
  a_reason reason = missing;
  int error_number = 0;
};

// Reads a file whole, when it is first asked for. Null if that fails.
a_file_contents* read_source_file(const std::string& name, an_open_failure& failure);

// `kind` is the phrase that tells what the file is for.
void file_open_error(an_error_severity severity, an_error_code kind, std::string_view name,
                     const an_open_failure& failure);

// These end the run if they fail.
an_output* open_output_file(const std::string& name, an_error_code kind, an_error_severity severity);
void close_output_file(an_output*& output, an_error_code kind);

bool is_same_directory(const std::string& a, const std::string& b);

// Up to the last "/", with it.
std::string_view directory_of(std::string_view name);
std::string_view start_of_file_name(std::string_view name);
// From the last "." of the file's own name on.
std::string_view suffix_of(std::string_view name);
std::string combine_dir_and_file_name(std::string_view directory, std::string_view name);

// The name as a string literal.
std::string quoted_file_name(std::string_view name);

// The local time in a format of `strftime`.
std::string format_time(std::time_t time, const char* format);

}  // namespace fe
