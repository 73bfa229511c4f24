// What the export table has for programs in KIVIL, besides compiling them.
#pragma once
#include "kcl_shader_compiler.h"

_E_SC_RETURNCODE ILMacroExpand(void* client, const void* tokens, uint32_t words,
                               void* (*allocate)(void* client, uint32_t size), int, SCExpandedTokens* result);
void SCDumpILShader(void* client, const void* tokens, uint32_t size, SCPrintCallback print);
