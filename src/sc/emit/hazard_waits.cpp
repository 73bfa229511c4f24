#include <algorithm>

#include "sc/emit/assembler.h"

void SCAssembler::AwaitSources(Hazard hazard, const SCInst* inst) {
  if (!emitter.hazards) return;
  int missing = 0;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    missing = std::max(missing, (emitter.hazards->*hazard).BeforeRead(inst, i));
  if (missing > 0) SCEmitSNop(missing);
}

void SCAssembler::AwaitWrite(Hazard hazard, const SCOperand* operand) {
  if (!emitter.hazards || !operand) return;
  const int missing = (emitter.hazards->*hazard).BeforeWrite(operand);
  if (missing > 0) SCEmitSNop(missing);
}

void SCAssembler::MarkBusy(Hazard hazard, const SCOperand* operand) {
  if (emitter.hazards && operand) (emitter.hazards->*hazard).MarkBusy(operand);
}
