// For signal handlers of the library, which stand in front of the process's own.
#pragma once
#include <signal.h>

namespace kcl {

// Calls the handler that the action names, as the system would.
void callHandler(const struct sigaction& action, int signal, siginfo_t* info, void* context);

}  // namespace kcl
