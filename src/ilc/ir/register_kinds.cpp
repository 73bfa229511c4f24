// What sets the kinds of registers apart.
#include "ilc/ir/cfg.h"

namespace ilc {

void SetUpRegister(VRegInfo*, CFG*) {}

IRInst* GenerateInitializationCode(VRegInfo* reg, CFG* cfg) {
  const bool anything = reg->kind() == RegKind::TempValue;
  IRInst* inst = NewIRInst(anything ? IrUndefined : IrLoadTemp, cfg);
  // What the chip supplies keeps its name.
  anything ? inst->SetDest(reg) : inst->SetDest(reg->type, reg->number);
  cfg->InsertLoad(inst);
  return inst;
}

VRegInfo* GetReplacingTemp(VRegInfo* reg, SwizzleOrMaskInfo, CFG*) { return reg; }

}  // namespace ilc
