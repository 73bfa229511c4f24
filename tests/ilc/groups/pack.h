#pragma once
#include <vector>

#include "ilc/groups/slots.h"

namespace ilc {

// Puts neighbouring instructions of a plain schedule into groups, as many as fit, so that tests have groups
// of all sorts. What needs a result waits for the next one.
inline void PackGroups(CFG* cfg) {
  const auto needs = [](const IRInst* inst, const std::vector<IRInst*>& members) {
    for (int i = 1; i <= inst->NumInputs(); ++i)
      for (const IRInst* member : members)
        if (inst->GetParm(i) == member) return true;
    return false;
  };
  for (Block* block : cfg->blocks) {
    OpenGroup open(cfg);
    std::vector<IRInst*> members;
    for (IRInst* inst : block->insts) {
      if (inst->op() == IrPhi) continue;
      Placement placement = open.Check(inst);
      if (!placement || needs(inst, members)) {
        open.Close();
        open.BeginClause();  // results of the group before may move away from here
        members.clear();
        placement = open.Check(inst);
      }
      if (!members.empty()) members.back()->Mark(InstGrouped);
      members.push_back(inst);
      open.Apply(inst, placement);
    }
  }
}

}  // namespace ilc
