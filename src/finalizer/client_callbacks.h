#pragma once
#include "sc/client.h"

namespace kivcl {

// Fills in the functions that the shader compiler calls. Their client is a scCompileImpl.
void setupClientFunctions(_SC_SC2CLIENT_INTERFACE& client);

// For printing into a compile object's text.
int32_t scClientOutputDebugString(void* client, const char* prefix, const char* format, va_list arguments);

// True when the environment sets a variable to "0".
bool isSwitchedOff(const char* variable);

}  // namespace kivcl
