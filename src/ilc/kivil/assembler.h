// Text as a token stream.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace ilc::kivil {

struct Assembly {
  std::vector<uint32_t> tokens;  // with errors, the statements that had none
  int errors = 0;
  // The program declares its inputs and outputs by usage, is of a stage that does, or has "_ieee" arithmetic.
  bool usesGenericIo = false;
  bool readsFog = false;
};

// Gives `report` two pieces for each error: where it is, and what.
Assembly assemble(std::string_view text, const std::function<void(const std::string&)>& report);

}  // namespace ilc::kivil
