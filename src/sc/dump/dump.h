#pragma once
#include "sc/client.h"

// What the shader compiler takes and what it makes, as text for people. Every piece of the text goes to the
// client's function, which formats it; a format may leave its line open. Without that function, or without
// the record or the code, nothing is printed.
namespace sc {

using DumpPrintFunc = SCPrintCallback;

void DumpSrcShaderData(void* user, const _SC_SRCSHADER* shader, DumpPrintFunc print);

// The device code that the record describes. `copyShaderCode` is that of a geometry shader's copy shader.
void DumpHwShader(void* user, const _SC_HWSHADER* shader, const void* code, const void* copyShaderCode,
                  DumpPrintFunc print);
// The record's fields.
void DumpHwShaderData(void* user, const _SC_HWSHADER* shader, DumpPrintFunc print);
void DumpHwFetchShader(void* user, const void* code, uint32_t byteLength, uint32_t instructionSet,
                       const DumpPrintFunc* print);

}  // namespace sc
