#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Stands for what nobody wrote.
inline IRInst* NewUndefined(CFG* cfg) {
  IRInst* undefined = NewIRInst(IrUndefined, cfg);
  undefined->SetDest(RegR, undefined->id);
  cfg->InsertLoad(undefined);
  return undefined;
}

}  // namespace ilc
