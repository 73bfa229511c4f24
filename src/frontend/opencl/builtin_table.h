// The rows that describe what OpenCL predeclares, by the names that they stand for.
#pragma once

#include <string>
#include <vector>

#include "frontend/opencl/builtin_row.h"

namespace fe {

struct a_builtin_name {
  const a_builtin_row* row;
  std::string_view pattern;  // one of the row's names
  an_element_code element;   // what the pattern's marks stand for; ec_none and 0 if it has none
  int width;

  // A text with the same marks: the pattern itself, or a macro's text.
  std::string spell(std::string_view text) const;
};

// In the order of the rows. Most names have none.
std::vector<a_builtin_name> builtins_of_name(std::string_view name, uint32_t hash);
std::vector<a_builtin_name> builtins_of_group(a_builtin_group group);

}  // namespace fe
