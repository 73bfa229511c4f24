// What sets the kinds of registers apart.
#include "ilc/ir/cfg.h"

namespace ilc {

void SetUpRegister(VRegInfo*, CFG*) {}

IRInst* GenerateInitializationCode(VRegInfo* reg, CFG* cfg) {
  IRInst* inst = NewIRInst(IrUndefined, cfg);
  inst->SetDest(reg);
  cfg->InsertLoad(inst);
  return inst;
}

VRegInfo* GetReplacingTemp(VRegInfo* reg, SwizzleOrMaskInfo, CFG*) { return reg; }

}  // namespace ilc
