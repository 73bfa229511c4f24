#include "sc/brig/handlers.h"

const BrigHandlers kFloatArithmeticHandlers;

SCInst* BrigTranslator::GenNativeFloatOp(const AnyOperand&, const AnyOperand&, uint32_t, SCOpcode, SCOpcode) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Native float operations can't be translated yet");
}
