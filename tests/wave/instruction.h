#pragma once
#include <cstdint>
#include <string_view>

#include "hx5/isa.h"
#include "wave.h"

namespace wave {

using namespace hx5;

struct Instruction;
using Step = void (*)(Wave&, const Instruction&);

// Codes of operands: scalar registers and constants as instructions have them, vector registers from 256 on.
enum : uint16_t {
  VCC = 106,
  M0 = 124,
  EXEC = 126,
  LITERAL = 255,
  VECTOR = 256,
};

// How the host must calculate for an instruction.
enum class Floats : uint8_t {
  Any,            // no floating point, or none that depends on this
  Single,         // by the mode register's fields of single precision
  Double,         // by those of double and half precision
  Flushed,        // single precision's rounding, without denormals
  Nearest,        // to nearest even, without denormals
  NearestSingle,  // to nearest even, with denormals as the mode register has them for single precision
  NearestDouble,  // the same for double precision
  Exact,          // to nearest even, with denormals
};

// An instruction taken apart once, so that running it costs a call.
struct Instruction {
  Step step = nullptr;  // null: not decoded yet
  Floats floats = Floats::Any;
  bool literal = false;   // the second word is a constant
  bool modified = false;  // a source is negated, made absolute or selected from parts or other lanes
  bool clamp = false;
  uint8_t omod = 0;
  uint8_t absolute = 0;  // a bit for each source, as the next
  uint8_t negated = 0;
  uint16_t source[4] = {};
  uint16_t destination = 0;
  uint16_t mask = 0;  // scalar pair for a bit of each lane
  int16_t immediate = 0;
  uint32_t at = 0;  // in words from the start of the code, as the next
  uint32_t next = 0;
  hx5_inst raw;

  uint32_t get(hx5_field field) const { return raw.get(field); }
  bool isSdwa() const { return modified && raw.extra() == hx5_enc::SDWA; }
  bool isDpp() const { return modified && raw.extra() == hx5_enc::DPP; }
};

const hx5_isa& isaOf(Chip);

// Throws Trouble for a word that is no instruction or has no semantics here.
Instruction decode(Chip, const std::vector<uint32_t>& code, uint32_t at);

// What an opcode does, by its name.
struct Operation {
  Step step = nullptr;
  Floats floats = Floats::Any;
};
Operation findOperation(std::string_view name);

}  // namespace wave
