// The instructions of KIVIL by number, and what readers of texts and streams need to know of each.
#pragma once
#include <cstdint>

namespace ilc::kivil {

enum Opcode : uint16_t {
  il_none = 0,
#define IL(name, number, operands, sources, group, omba, vessa) il_##name = number,
#include "ilc/kivil/instructions.def"
  kOpcodeCount,

  // No stream has these: they come from a program_reader.h.
  il_end_case = 712,      // the end of a case's statements
  il_break_switch = 713,  // leaves a switch from within an if
};

// Instructions that take the same modifiers and control words.
enum class Group : uint8_t {
#define GROUP(name, words, ...) name,
#include "ilc/kivil/modifiers.def"
  Count
};

// What numbers an instruction's sources are.
enum class Sources : uint8_t {
  Floats,
  Doubles,
  Halves,
  Ints,
  Ints16,
  Ints64,
  Bits64,
  FloatAndInt,
  DoubleAndInt,
  HalfAndInt,
  IntAndFloats
};

struct InstructionInfo {
  const char* name;      // the keyword; null for a number that is no instruction
  const char* operands;  // as in instructions.def
  Sources sources;
  Group group;
};

const InstructionInfo& info(Opcode opcode);

}  // namespace ilc::kivil
