// What the names of OpenCL's overloaded builtins tell those who only see calls of them.
#pragma once
#include <string_view>

namespace kcl {

// What follows "__" and the name in that of an instance: "$1" stands for the code of the first parameter's
// type. Null if there is no builtin of that name with so many parameters.
const char* builtinSuffix(std::string_view name, unsigned parameterCount);

// Whether its vector forms treat each element by itself.
bool isElementwiseBuiltin(std::string_view name);

}  // namespace kcl
