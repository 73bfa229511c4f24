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
  void (*apply)(std::string_view argument);
};

// Applies the options from left to right. One that isn't in the table draws a warning.
void apply_options(const std::vector<std::string>& words, const an_option_descriptor* table, size_t rows);

}  // namespace fe
