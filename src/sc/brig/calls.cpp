#include "sc/brig/handlers.h"

const BrigHandlers kCallHandlers;

void BrigTranslator::StartArgScope(HSAIL_ASM::DirectiveArgScopeStart) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Calls can't be translated yet");
}

void BrigTranslator::EndArgScope(HSAIL_ASM::DirectiveArgScopeEnd) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Calls can't be translated yet");
}

void BrigTranslator::SetupFunctionCalls() {}
