#include "sc/brig/passes.h"
#include "sc/brig/translator.h"

void SCInlineAllCalls(BrigTranslator& translator) {
  if (!translator.callRecords.empty())
    translator.Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Calls can't be inlined yet");
}
