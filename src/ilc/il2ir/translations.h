#pragma once
#include "ilc/kivil/instructions.h"
#include "ilc/opcodes/op_tables.h"

namespace ilc::il2ir {

// Sequences of instructions, by name: expansions.def.
enum class ExpansionId : uint8_t {
#define EXPANSION(name, ...) name,
#include "ilc/il2ir/expansions.def"
#undef EXPANSION
};

// What a chip makes of a KIVIL instruction, as kivil/instructions.def says.
struct Translation {
  enum Kind : uint8_t { None, Control, Special, Single, Each, Expand, Lds, Gds, Uav, Flat };
  Kind kind = None;
  ExpansionId expansion = {};
  Op op = IrNone;
};
const Translation& TranslationOf(kivil::Opcode opcode, Generation generation);

}  // namespace ilc::il2ir
