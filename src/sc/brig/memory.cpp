#include "sc/brig/handlers.h"

const BrigHandlers kMemoryHandlers;

Addr BrigTranslator::DecomposeAddrOperand(HSAIL_ASM::Inst, uint32_t, bool) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

Addr BrigTranslator::AqlDataAddr(const AnyOperand&, uint64_t) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

bool BrigTranslator::use64bitAddresses(uint32_t) const { return largeModel; }

SCInst* BrigTranslator::GenMemoryOp(SCOpcode, const AnyOperand&, const Addr&, const AnyOperand&,
                                    MemoryScopeEnum, MemoryOrderEnum) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

void BrigTranslator::AddMemoryTokens(SCInst*, uint32_t, uint32_t) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

void BrigTranslator::GenLoad(const AnyOperand*, uint32_t, uint32_t, const Addr&, SCInst**) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

SCInst* BrigTranslator::GenLoad(const AnyOperand&, uint32_t, const Addr&) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

void BrigTranslator::GenStore(const AnyOperand*, uint32_t, uint32_t, const Addr&) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

AnyOperand BrigTranslator::GenJoinOperands(const AnyOperand*, uint32_t, uint32_t) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

void BrigTranslator::GenSplitOperand(const AnyOperand*, uint32_t, uint32_t, SCInst*, uint32_t, SCInst**) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

AnyOperand BrigTranslator::GenCastOperand(const AnyOperand&, uint32_t) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}

SCInst* BrigTranslator::GenExtend32to64(const AnyOperand&, const AnyOperand&, bool) {
  Fail(SCERR_UNSUPPORTED_INSTRUCTION, "Memory access can't be translated yet");
}
