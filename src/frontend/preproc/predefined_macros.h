// The macros that exist before the first line of the source.
#pragma once

#include <string_view>
#include <vector>

namespace fe {

struct a_symbol;

// Defines an object-like macro. One of that name which the program or an option has defined stays as it is.
// `text` must live as long as the run.
a_symbol* enter_predef_macro(std::string_view text, std::string_view name, bool cannot_be_redefined = true);

// A "-D" or "-U" option.
struct a_def_undef {
  std::string_view text;
  bool is_undef;
};

// What __STDC__ says outside system headers.
bool stdc_value_is_one();

// The standard's macros and the compiler's, then what the options define and undefine.
void init_predefined_macros(const std::vector<a_def_undef>& defs_from_cmd_line);

}  // namespace fe
