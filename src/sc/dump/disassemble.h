#pragma once
#include <cstdint>

#include "hx5/hx5.h"
#include "sc/core/chip.h"
#include "sc/dump/output.h"

namespace sc {

// Prints the device code of a PD-family chip.
class TravoDisassembler {
 public:
  TravoDisassembler(const DumpOutput& out, const ChipFacts& chip) : out_(out), chip_(chip) {}

  // The listing, and behind it what is wrong with the code. The name may be null.
  void Disassemble(const void* code, uint32_t byteLength, const char* name,
                   hx5::hx5_shader_type hx5Kind) const;

 private:
  DumpOutput out_;
  const ChipFacts& chip_;
};

}  // namespace sc
