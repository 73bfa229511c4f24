/*
 * Legalises the operands, then clears the group marks, so that each instruction ends its own
 * group.
 */
#include "ilc/sched/plain.h"

#include "ilc/sched/operands.h"

namespace ilc {

void SchedulePlainly(CFG* cfg) {
  LegaliseOperands(cfg);
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts) inst->Mark(InstGrouped | InstYield | InstTransSlot, false);
}

}  // namespace ilc
