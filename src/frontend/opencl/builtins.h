// Declares builtin functions at file scope.
#pragma once

#include <string_view>

#include "frontend/opencl/builtin_row.h"

namespace fe {

// Makes the names of the group's rows known, as far as the language version has them.
void enter_builtin_group(a_builtin_group group);

// A function that the linker knows by its own name.
void enter_opencl_builtin_nonoverloaded(std::string_view name, a_type* type, a_builtin_function_kind kind);
// One of the overloads of `name`, which the linker knows as `instance_name`.
void enter_builtin_instance(std::string_view name, std::string_view instance_name, a_type* type,
                            a_builtin_function_kind kind);

// Calls `visit` with each word of a text in which single blanks separate them.
template <class Visit>
void for_each_word(std::string_view words, Visit visit) {
  while (!words.empty()) {
    const size_t length = std::min(words.find(' '), words.size());
    visit(words.substr(0, length));
    words.remove_prefix(std::min(length + 1, words.size()));
  }
}

}  // namespace fe
