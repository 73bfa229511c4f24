#include "sc/brig/handlers.h"

void BrigTranslator::InjectKernelDebugPrologue() {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Code for a debugger can't be translated yet");
}

// Nothing is handed to the kernel yet.
void BrigTranslator::SetKernelResources() {}
