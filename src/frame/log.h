#pragma once
#include <string_view>

#include "kcl.h"

// The build log: one text in the compiler record that tells the caller how the latest operation went.
namespace kcl {

// Appends a message, on a line of its own. The log keeps what it has when there is no memory for more.
void appendLogToCL(kclCompiler* compiler, std::string_view message);

void clearLog(kclCompiler& compiler);

// Hands a text, which ends with a zero, to the host's callback, when there is one. What that throws ends
// here.
void callLog(kclLogCallback log, const char* text, size_t size);

// Appends the text of a failure and hands the whole log to the callback, when there is one.
void reportFailure(kclCompiler* compiler, kclError error, kclLogCallback log);

}  // namespace kcl
