#pragma once
#include <cstdint>

#include "kcl_shader.h"
#include "sc/core/chip.h"
#include "sc/dump/output.h"

namespace sc::older {

struct CodeToList {
  const void* words;
  uint64_t byteLength;
  const char* name = nullptr;
  SCShaderStage stage = SC_STAGE_COMPUTE;
  bool isFetchShader = false;  // which ends where it returns
  // Registers up to the first number belong to the shader, the last ones to single clauses.
  uint32_t gprCount = 128;
  uint32_t tempGprCount = 0;
};

// What the code uses and how well its groups are filled.
struct CodeStatistics {
  uint32_t cfCount = 0;
  float aluPacking = 0;  // operations in each group
  uint32_t aluClauses = 0;
  uint32_t constBufUsage = 0;
  uint32_t texSamplerUsage = 0;
};

// Lists device code of the chips before the PD family, and what breaks the rules of the hardware. False when
// the list had to end before the code did, or when writes lack their marks.
bool Disassemble(const DumpOutput& out, const ChipFacts& chip, const CodeToList& code,
                 CodeStatistics* statistics);

}  // namespace sc::older
