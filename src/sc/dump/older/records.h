#pragma once
#include "kcl_shader_dovr.h"
#include "sc/core/chip.h"
#include "sc/dump/output.h"

namespace sc::older {

// The fields of a shader's output record. Without it, and a message, when it is shorter than the chip and the
// stage demand.
void DumpRecord(const DumpOutput& out, const ChipFacts& chip, const _SC_HWSHADER& shader);

}  // namespace sc::older
