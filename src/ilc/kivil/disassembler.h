// Token streams as text.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>

namespace ilc::kivil {

// Gives `print` the program line by line, each with its line feed. What makes no sense in the stream shows as
// a mark with exclamation marks.
void disassemble(const uint32_t* tokens, size_t count, const std::function<void(const std::string&)>& print);

}  // namespace ilc::kivil
