#pragma once
#include <cstddef>

#include "kcl_shader_compiler.h"

// What the library's other parts use of the shader compiler: its interface, and these of the table's
// functions.

#define SC_OFFSET(record, field, bytes) \
  static_assert(offsetof(record, field) == bytes, #record "::" #field " has to stay in its place")

extern "C" {
uint32_t SCGetInstructionSet(uint32_t family, uint32_t revision);
int SCGetSCOption(const uint32_t* words, int option);
void SCSetSCOption(uint32_t* words, int option, int on);
const char* SCGetErrorMessage(uint32_t code);
}
