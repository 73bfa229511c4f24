#pragma once
#include <vector>

#include "ilc/ir/cfg.h"

namespace ilc {

// Takes a graph that has left SSA form at its word: instructions read and write the registers that they name,
// and phis are gone.
inline void PutOnRegisters(CFG* cfg) {
  const auto isValue = [](const IRInst* inst) {
    return inst && inst->destType == RegR && !inst->IsLoadConst();
  };
  const auto registerOf = [&](const IRInst* inst) {
    return cfg->registers.FindOrCreate(RegR, 1'000'000 + inst->destNumber);
  };
  std::vector<IRInst*> phis;
  for (Block* block : cfg->blocks) {
    for (IRInst* inst : block->insts) {
      if (inst->op() == IrPhi) {
        if (isValue(inst)) phis.push_back(inst);
        continue;
      }
      if (isValue(inst->GetPWInput())) {
        IRInst* before = inst->GetPWInput();
        inst->SetPWInput(nullptr);
        IRInst* kept = NewIRInst(IrMovFloat, cfg);
        kept->SetRegister(1, registerOf(before));
        block->InsertBefore(inst, kept);
        kept->SetDest(registerOf(inst));
      }
      for (int i = 1; i <= inst->NumInputs(); ++i)
        if (isValue(inst->GetParm(i))) inst->SetRegister(i, registerOf(inst->GetParm(i)));
    }
  }
  // Only now, as names are needed up to here.
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      if (isValue(inst) && inst->op() != IrPhi && !inst->dest()) inst->SetDest(registerOf(inst));
  for (IRInst* phi : phis) phi->Kill();
  cfg->inSsa = false;
}

}  // namespace ilc
