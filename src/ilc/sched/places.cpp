// Such a result binds the groups from the one that makes it to the last one that reads it: nothing may come
// between them, and the allocator must find registers for all that they want at once. So they are few.
#include "ilc/sched/places.h"

#include <algorithm>

#include "ilc/ir/cfg.h"

namespace ilc {
namespace {

class PlaceFinder {
 public:
  PlaceFinder(CFG* cfg, const RegisterFile& file)
      : cfg_(cfg),
        file_(file),
        groups_(&cfg->compiler->passArena),
        isBound_(&cfg->compiler->passArena),
        groupOf_(&cfg->compiler->passArena),
        busyUntil_(&cfg->compiler->passArena) {}

  void Walk(Block* block) {
    groups_.clear();
    isBound_.clear();
    uint32_t run = 0;
    bool wasAlu = false;
    for (Group group = FirstGroup(block); group; group = group.Next()) {
      const bool isAlu = KindOf(group) == ClauseKind::Alu;
      run += !isAlu || !wasAlu;
      wasAlu = isAlu;
      groups_.push_back({group, run, isAlu, false});
      for (const IRInst* inst : group) {
        // The queue of group memory and the address register bind groups, too.
        if (FillsQueue(inst) || inst->Is(Attr::MoveToAddress)) isBound_[run] = true;
        groupOf_[inst->id] = groups_.size();
        // A copy may come before it, or an instruction that sets the mode.
        groups_.back().isApart |= inst->HasPWInput() || FloatModeOf(inst) > FloatMode::Default;
      }
    }
    busyUntil_.Assign(4 * static_cast<uint32_t>(file_.clauseTemps), 0);
    boundFrom_ = boundTo_ = 0;
    for (IRInst* inst : block->insts) Place(inst);
  }

 private:
  struct GroupFacts {
    Group group;
    uint32_t run;  // of groups that one clause may hold
    bool isAlu;
    bool isApart;  // something may come before it
  };

  // The last group that reads the result, as groupOf_ counts; 0: it is wanted elsewhere, too.
  uint32_t LastReader(const IRInst* inst) const {
    uint32_t last = 0;
    const uint32_t own = groupOf_[inst->id];
    for (const Operand* use = inst->readers().first(); use; use = use->NextReader()) {
      const IRInst* reader = use->reader();
      const bool isKept = reader->HasPWInput() && reader->GetPWInput() == inst;
      // A move can vanish if both values have one register.
      if (reader->block != inst->block || isKept || reader->op() == IrPhi || reader->Is(InstControl) ||
          reader->Is(Attr::Move))
        return 0;
      const uint32_t group = groupOf_[reader->id];
      if (groups_[group - 1].run != groups_[own - 1].run) return 0;
      last = std::max(last, group);
    }
    return last;
  }

  void Place(IRInst* inst) {
    constexpr uint32_t kLongest = 6;  // groups that are bound to each other
    const SlotNeed need = SlotNeedOf(inst);
    const int channel = WrittenChannel(inst->mask);
    if ((need != SlotNeed::Channels && need != SlotNeed::Trans) || channel < 0 || inst->destType != RegR ||
        inst->Is(InstPreNamed) || inst->HasPWInput())
      return;
    const uint32_t own = groupOf_[inst->id], last = LastReader(inst);
    if (last == 0 || isBound_.Get(groups_[own - 1].run)) return;
    if (own > boundTo_) boundFrom_ = own;
    if (std::max(last, boundTo_) - boundFrom_ >= kLongest ||
        !FitInClause(boundFrom_, std::max(last, boundTo_)))
      return;
    const int32_t number = NumberFor(inst, channel, own, last);
    if (number < 0) return;
    boundTo_ = std::max(last, boundTo_);
    inst->SetDest(RegR, number);
    inst->Mark(InstPreNamed);
  }

  // Together they may read more constants than a clause sees.
  bool FitInClause(uint32_t first, uint32_t last) const {
    Clause clause(cfg_);
    for (uint32_t i = first; i <= last; ++i)
      if (!clause.Add(groups_[i - 1].group)) return false;
    return true;
  }

  int32_t NumberFor(const IRInst* inst, int channel, uint32_t own, uint32_t last) {
    const SlotSet slots = SlotsOf(inst);
    if (last == own + 1 && !groups_[last - 1].isApart && !groups_[own - 1].isApart) {
      if (slots == kTransSlot) return file_.PreviousScalar();
      if (slots == 1 << channel) return file_.PreviousVector();
    }
    for (int32_t i = 0; i < file_.clauseTemps; ++i) {
      uint32_t& busy = busyUntil_[4 * static_cast<uint32_t>(i) + static_cast<uint32_t>(channel)];
      if (busy > own) continue;
      busy = last;
      return file_.temps + i;
    }
    return -1;
  }

  CFG* const cfg_;
  const RegisterFile file_;
  sc::Vector<GroupFacts> groups_;   // of the block
  sc::Vector<bool> isBound_;        // by run
  sc::Vector<uint32_t> groupOf_;    // by instruction, counted from 1
  sc::Vector<uint32_t> busyUntil_;  // by register of the clause and channel: the last group that reads it
  uint32_t boundFrom_ = 0, boundTo_ = 0;  // the last groups that are bound to each other
};

}  // namespace

void FindPlacesInClauses(CFG* cfg, const RegisterFile& file) {
  PlaceFinder finder(cfg, file);
  for (Block* block : cfg->blocks) finder.Walk(block);
}

}  // namespace ilc
