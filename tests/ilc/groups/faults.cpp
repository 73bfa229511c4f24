/*
 * Walks a scheduled graph block by block and replays what the chip would hold at each group,
 * collecting a line of text for each rule that is broken. Registers are checked for all groups,
 * while slots, constants, the address register and the queue are checked for arithmetic groups
 * only. The state that groups hand on, such as previous results, the loaded address and the queue,
 * lasts for one clause and is cleared when the next begins. Each group is checked against the
 * state before it, and only then are its own results added.
 */
#include "faults.h"

#include <deque>
#include <map>

#include "ilc/groups/clause.h"
#include "ilc/ir/print.h"
#include "ilc/regalloc/ranges.h"

namespace ilc {
namespace {

class Checker {
 public:
  Checker(CFG* cfg, const RegisterFile& file, bool isAllocated)
      : cfg_(cfg), file_(file), isAllocated_(isAllocated), clause_(cfg) {}

  std::string Run() {
    for (const Block* block : cfg_->blocks) {
      BeginClause();
      for (Group group = FirstGroup(block); group; group = group.Next()) Check(group);
      EndClause();
    }
    return faults_;
  }

 private:
  // Checking goes on after a fault, so one mistake can give several lines.
  void Say(const char* what, const IRInst* inst) {
    faults_ += what;
    if (inst) faults_ += ": " + ToText(*inst);
    faults_ += '\n';
  }

  void BeginClause() {
    clause_ = Clause(cfg_);
    previous_ = {};
    clauseTemps_.clear();
    address_ = nullptr;
    queue_.clear();
  }
  // Must run before BeginClause, which empties the queue.
  void EndClause() {
    if (!queue_.empty()) Say("nobody takes it from the queue", queue_.front());
  }

  void Check(Group group) {
    const IRInst* operation = nullptr;
    // Groups without an operation that needs a slot have only their registers checked. They
    // neither end a clause nor change the previous results.
    for (const IRInst* inst : group)
      if (SlotNeedOf(inst) != SlotNeed::None) operation = inst;
    CheckRegisters(group);
    if (!operation) return;

    const ClauseKind kind = KindOf(group);
    if (group.BeginsClause() || kind != clause_.kind() || kind == ClauseKind::None) {
      EndClause();
      BeginClause();
      const bool begins = group.BeginsClause();
      group.SetBeginsClause(false);  // so that it can be added
      if (!clause_.Add(group)) Say("a clause can't hold it", operation);
      // The mark is put back, so the graph leaves the check as it came.
      group.SetBeginsClause(begins);
    } else if (!clause_.Add(group)) {
      Say("the clause is too long, or needs what it brings", operation);
      // The state is dropped without EndClause, so what still waits in the queue isn't reported on
      // top of this fault.
      BeginClause();
    }
    if (kind == ClauseKind::Alu) CheckOperations(group);
  }

  void CheckRegisters(Group group) {
    // Keyed by register and channel, and new for each group: two instructions may share a register
    // as long as they write different channels.
    std::map<std::pair<int32_t, int>, const IRInst*> written;
    for (const IRInst* inst : group) {
      if (!IsInRegister(inst) || inst->op() == IrPhi || inst->Is(Attr::LoadTemp)) continue;
      // Before allocation a result without a register is normal, and the checks below have no
      // number to work with.
      if (!inst->Is(InstPreNamed)) {
        if (isAllocated_) Say("it has no register", inst);
        continue;
      }
      if (inst->destNumber < 0 || inst->destNumber >= file_.Total()) Say("there is no such register", inst);
      // An instruction that writes some channels keeps the rest of an earlier value, which works
      // only if both have the same register.
      const IRInst* before = inst->GetPWInput();
      if (before && before->destNumber != inst->destNumber) Say("what it keeps lies elsewhere", inst);
      for (int c = 0; c < 4; ++c)
        if (inst->mask[c] != kMasked && !written.emplace(std::pair(inst->destNumber, c), inst).second)
          Say("a channel is written twice", inst);
    }
  }

  void CheckOperations(Group group) {
    SlotTable slots;
    for (const IRInst* inst : group) {
      const SlotSet taken = SlotsOf(inst);
      for (int slot = 0; slot < kSlots; ++slot)
        if (taken >> slot & 1 && slots.at[slot]) Say("its slot is taken", inst);
      slots.Put(inst, taken);
    }
    const IRInst* first = *group.begin();
    GroupLiterals literals;
    if (!CollectLiterals(slots, &literals)) Say("too many literals", first);
    if (!ConstantsFit(slots)) Say("too many constants", first);
    // Previous results matter here, so previous_ must still describe the group before this one.
    if (!FindReadOrders(slots, previous_, nullptr)) Say("too many registers are read", first);

    if (!IndexingFits(slots)) Say("the address register can't serve all", first);
    // The address register must hold this very instruction's result. Loads are noted only further
    // down, so one in the same group comes too late, and one from an earlier clause has been
    // forgotten.
    for (const IRInst* inst : slots.at)
      if (inst && AddressOf(inst) && AddressOf(inst) != address_)
        Say("its index isn't in the address register", inst);

    const IRInst* taken = nullptr;
    ForEachSource(slots, [&](int slot, int, const Place& place) {
      const IRInst* inst = slots.at[slot];
      if (place.kind == Place::Kind::Register && place.writer->Is(InstPreNamed)) {
        if (file_.IsPreviousOnly(place.number) && previous_.SlotOf(place) < 0)
          Say("that was no previous result", inst);
        // Only channels that the writer really writes are looked up; a masked one was never
        // recorded.
        const bool isWritten = place.writer->mask[place.channel] != kMasked;
        if (file_.IsClauseTemp(place.number) && isWritten &&
            !clauseTemps_.count({place.number, place.channel}))
          Say("another clause wrote it", inst);
      }
      if (place.kind != Place::Kind::LdsQueue) return;
      taken = place.writer;
      if (queue_.empty())
        Say("the queue is empty", inst);
      else if (queue_.front() != taken)
        Say("something else comes first in the queue", inst);
    });
    // Taken off once per group and after all sources were seen, so several sources can read the
    // same front entry.
    if (taken && !queue_.empty()) queue_.pop_front();

    // Noted after the reads, so a group can't see its own address, queue entries or registers.
    for (const IRInst* inst : group) {
      if (inst->Is(Attr::MoveToAddress) || inst->op() == IrSetCFIndex) address_ = inst;
      if (inst->Is(Attr::LdsRead) || inst->Is(Attr::LdsReturn)) queue_.push_back(inst);
      for (int c = 0; c < 4; ++c)
        if (inst->mask[c] != kMasked && inst->Is(InstPreNamed))
          clauseTemps_.insert({{inst->destNumber, c}, inst});
    }
    previous_ = ResultsOf(slots);
  }

  CFG* const cfg_;
  const RegisterFile file_;
  const bool isAllocated_;
  Clause clause_;
  PreviousResults previous_;
  std::map<std::pair<int32_t, int>, const IRInst*> clauseTemps_;  // and other registers that the clause wrote
  // In the order of the instructions that fill it; the front is the next that may be read.
  std::deque<const IRInst*> queue_;
  const IRInst* address_ = nullptr;  // what loaded the address register
  std::string faults_;
};

}  // namespace

std::string FindFaults(CFG* cfg, const RegisterFile& file, bool isAllocated) {
  return Checker(cfg, file, isAllocated).Run();
}

}  // namespace ilc
