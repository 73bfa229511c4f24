// Reads the words of a command line: `--name`, `--name=argument` or `--name argument`, where the name may be
// abbreviated, and groups of letters, of which the last may have an argument: `-wDx` or `-wD x`.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace fe {

struct an_option_descriptor {
  std::string_view name;
  char letter;  // 0: none
  bool takes_arg;
  void (*apply)(std::string_view argument);  // null: the name is known and not in use
};

struct an_applied_option {
  std::string_view name;
  std::string_view argument;  // lies in the words
};

// Applies the options from left to right, and returns them under their full names. One that isn't in the
// table draws a warning.
std::vector<an_applied_option> apply_options(const std::vector<std::string>& words,
                                             const an_option_descriptor* table, size_t rows);

}  // namespace fe
