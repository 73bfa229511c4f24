#pragma once
#include <map>
#include <vector>

#include "ilc/groups/clause.h"
#include "ilc/regalloc/ranges.h"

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
    OpenGroup open;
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

// Puts results that are wanted only soon into registers of the clause, and those that are wanted only in the
// next group nowhere: they are read as previous results.
inline void UseClauseRegisters(CFG* cfg, const RegisterFile& file) {
  constexpr int kLongest = 12;  // groups that hang together
  const auto writesOneSlot = [](const IRInst* inst) {
    const SlotNeed need = SlotNeedOf(inst);
    return (need == SlotNeed::Channels || need == SlotNeed::Trans) && WrittenChannel(inst->mask) >= 0;
  };
  for (Block* block : cfg->blocks) {
    std::map<const IRInst*, int> groupOf;
    std::vector<ClauseKind> kinds;
    std::vector<bool> keeps;  // a copy may come before the group
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      for (const IRInst* inst : group) groupOf[inst] = static_cast<int>(kinds.size());
      kinds.push_back(KindOf(group));
      keeps.push_back(false);
      for (const IRInst* inst : group) keeps.back() = keeps.back() || inst->HasPWInput();
    }
    std::vector<int> freeFrom(static_cast<size_t>(file.clauseTemps));
    int start = 0, end = 0;  // of the groups that hang together
    for (IRInst* inst : block->insts) {
      const int own = groupOf[inst];
      if (!IsInRegister(inst) || inst->Is(InstPreNamed) || inst->HasPWInput() || !writesOneSlot(inst))
        continue;
      int last = own;
      bool isLocal = !inst->readers().empty();
      for (const Operand* use = inst->readers().first(); use; use = use->NextReader()) {
        const IRInst* reader = use->reader();
        const bool isKept = reader->HasPWInput() && reader->GetPWInput() == inst;
        isLocal &=
            reader->block == block && !isKept && reader->op() != IrPhi && KindOf(reader) == ClauseKind::Alu;
        if (isLocal) last = std::max(last, groupOf[reader]);
      }
      for (int i = own; i <= last && isLocal; ++i) isLocal = kinds[static_cast<size_t>(i)] == ClauseKind::Alu;
      if (own > end) start = own;
      if (!isLocal || std::max(last, end) - start > kLongest) continue;
      int number = -1;
      if (last == own + 1 && own % 2 && !keeps[static_cast<size_t>(last)]) {
        number = SlotsOf(inst) == kTransSlot ? file.PreviousScalar() : file.PreviousVector();
      } else {
        for (size_t i = 0; i < freeFrom.size() && number < 0; ++i)
          if (freeFrom[i] <= own) {
            freeFrom[i] = last;
            number = file.temps + static_cast<int>(i);
          }
      }
      if (number < 0) continue;
      end = std::max(end, last);
      inst->SetDest(RegR, number);
      inst->Mark(InstPreNamed);
    }
  }
}

}  // namespace ilc
