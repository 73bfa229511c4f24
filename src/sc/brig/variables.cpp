#include "sc/brig/handlers.h"

const BrigHandlers kVariableHandlers;

HSAVariable* BrigTranslator::DeclBrigVariable(HSAIL_ASM::DirectiveVariable) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Variables can't be translated yet");
}

uint16_t BrigTranslator::BrigToIsaMemory(uint32_t) const { return 0; }
