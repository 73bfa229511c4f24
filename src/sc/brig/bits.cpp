#include "sc/brig/handlers.h"

const BrigHandlers kBitHandlers;

SCInst* BrigTranslator::GenBFExtract32(bool, const AnyOperand&, uint32_t, uint32_t) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Bit fields can't be translated yet");
}

SCInst* BrigTranslator::GenFirstbit(const AnyOperand&, const AnyOperand&, uint32_t, bool) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Bit searches can't be translated yet");
}

AnyOperand BrigTranslator::GenBitMask32(const AnyOperand&, const AnyOperand&) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Bit masks can't be translated yet");
}
