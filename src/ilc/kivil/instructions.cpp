// The table of instructions, by number.
#include "ilc/kivil/instructions.h"

#include <array>

namespace ilc::kivil {
namespace {

constexpr auto kInstructions = [] {
  std::array<InstructionInfo, kOpcodeCount> all{};
#define IL(name, number, operands, sources, group, omba, vessa) \
  all[number] = {#name, operands, Sources::sources, Group::group};
#include "ilc/kivil/instructions.def"
  return all;
}();

}  // namespace

const InstructionInfo& info(Opcode opcode) {
  return kInstructions[opcode < kOpcodeCount ? opcode : static_cast<Opcode>(il_none)];
}

}  // namespace ilc::kivil
