#include "ilc/chip/usage.h"

namespace ilc {

void ReportUsage(CFG* cfg) {
  constexpr uint32_t kProgramsOwn = (1u << 15) - 1;  // from which it can choose at run time
  uint32_t& used = cfg->compiler->output->constBufUsage;
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts)
      if (inst->op() == IrCbLoad) {
        const IRInst* buffer = inst->GetParm(1);
        used |= buffer->op() == IrSetCFIndex ? kProgramsOwn : 1u << (buffer->destNumber & 31);
      }
}

}  // namespace ilc
