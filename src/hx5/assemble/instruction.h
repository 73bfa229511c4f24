#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "hx5/language/program.h"

namespace hx5 {

struct instruction_modifier {
  const std::string& name;
  value argument;  // none for a bare name
};

// An instruction as the language hands it over: all expressions have their values.
struct instruction_text {
  std::string_view name;
  std::vector<value> operands;
  std::vector<instruction_modifier> modifiers;
  uint32_t place;  // in the source
};

// Writes the instruction's words into the current clause, for the chip that is selected.
void hx5_gen_opcode(program&, const instruction_text&);

}  // namespace hx5
