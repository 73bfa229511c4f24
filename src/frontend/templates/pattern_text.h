// How patterns write what depends on parameters: by their places, as each declaration may give them other
// names. Equal texts mean the same.
#pragma once

#include <string>

#include "frontend/templates/template.h"

namespace fe {

// A parameter that stands for itself.
std::string coordinates_text(a_template_param_coordinates coordinates);

// Arguments that name such parameters.
std::string text_in_pattern(const a_template_arg_list& arguments);

}  // namespace fe
