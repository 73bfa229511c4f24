#pragma once
#include <cstdint>

#include "hx5/hx5.h"
#include "sc/core/compiler.h"
#include "sc/dump/output.h"

// Prints the device code of a PD-family chip, or what is wrong with it. The name may be null.
void DisassembleTravo(const SCDumpOutput& out, SCTargetChip chip, const void* code, uint32_t byteLength,
                      const char* name, hx5_shader_type type);

// Built in: disassemble.cpp
