// Replaces a program's macro calls by what the macros say.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

namespace ilc::kivil {

struct MacroExpansion {
  enum Status : uint32_t {
    Complete = 0,
    UndefinedMacro = 2,  // the calls of this macro are still there
    WrongCounts = 3,     // a call of this macro has other operands than its definition
    Broken = 4           // the stream is damaged, or its macros unfold without end
  };

  Status status = Complete;
  uint32_t macro = 0;  // the last one with a fault
  std::vector<uint32_t> tokens;
};

// Calls to functions become their statements as well, where a function returns only at its end, unless that
// makes the program far too long.
MacroExpansion expandMacros(const uint32_t* tokens, size_t count);

}  // namespace ilc::kivil
