// Answers in place of what isn't built yet. Each gives way to the real function as soon as there is one.
#include "sc/emit/assembler.h"

#define PENDING __attribute__((weak))

PENDING void SCBlockHazards::Advance(int) {}
PENDING void SCDataHazard::MarkBusy(const SCOperand*) {}
PENDING int SCDataHazard::BeforeRead(const SCInst*, uint32_t) const { return 0; }
PENDING int SCDataHazard::BeforeWrite(const SCOperand*) const { return 0; }
