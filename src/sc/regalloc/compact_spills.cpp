// Each spilled dword has a slot of its own at first. Here those that aren't needed at the same time get the
// same one.
#include <algorithm>

#include "sc/core/interference.h"
#include "sc/ir/inst_classes.h"
#include "sc/regalloc/allocation.h"

namespace sc {

namespace {

class SpillCompactor {
 public:
  explicit SpillCompactor(AllocationState& alloc)
      : alloc_(alloc),
        group_(alloc.group),
        blocks_(alloc.context->blocks[group_]),
        firstSlot_(alloc.context->SlotsBegin(group_)),
        count_(static_cast<uint32_t>(alloc.context->SlotsEnd(group_) - firstSlot_)),
        slots_(alloc.arena->NewArray<Slot>(count_)),
        byBegin_(alloc.arena) {}

  void Run() {
    if (count_ < 2) return;
    alloc_.ListInsts([this](const SCInst* inst) { return GetSpillSlot(inst, group_) >= 0; });
    BuildLivenessForSpills(alloc_);
    FindLives();
    const uint32_t places = ShareSlots();
    NumberPlaces(places);
    for (const SCBlock* block : blocks_)
      for (SCInst* inst : alloc_.Listed(block)) MoveOrRemove(inst, *SlotOf(inst));
    alloc_.context->SlotsEnd(group_) = firstSlot_ + static_cast<int32_t>(places);
  }

 private:
  // A slot is needed somewhere from `begin` to `end`, which count accesses and borders of blocks from 1 on.
  struct Slot {
    uint32_t begin;
    uint32_t end;
    bool isLoaded;
    uint32_t place;  // where it goes
  };

  Slot* SlotOf(const SCInst* access) const { return &slots_[RegData(access)->spillSlot - firstSlot_]; }

  void FindLives() {
    uint32_t now = 0;
    const auto need = [&](Slot* slot) {
      if (slot->begin == 0) {
        slot->begin = now;
        byBegin_.push_back(slot);
      }
      slot->end = now;
    };
    const auto needAll = [&](const LiveSet& live) {
      ++now;
      live.ForEach([&](uint32_t slot) { need(&slots_[slot]); });
    };
    for (uint32_t b = blocks_.size(); b-- > 0;) {
      needAll(RegData(blocks_[b])->live->liveIn);
      for (const SCInst* inst : alloc_.Listed(blocks_[b])) {
        Slot* slot = SlotOf(inst);
        ++now;
        need(slot);
        slot->isLoaded |= inst->Is(GetReloadOpc(group_));
      }
      needAll(RegData(blocks_[b])->live->liveOut);
    }
  }

  // Each slot takes the lowest place that is free where it begins. Returns how many places there are.
  uint32_t ShareSlots() {
    const auto endsLater = [](const Slot* a, const Slot* b) { return a->end > b->end; };
    Vector<Slot*> open(alloc_.arena);  // a heap
    BitSet busy(alloc_.arena, count_);
    uint32_t places = 0;
    for (Slot* slot : byBegin_) {
      if (!slot->isLoaded) continue;
      while (!open.empty() && open[0]->end < slot->begin) {
        std::pop_heap(open.begin(), open.end(), endsLater);
        busy.Remove(open.pop_back()->place);
      }
      slot->place = static_cast<uint32_t>(FirstClearRun(busy, 1, 1));
      busy.Add(slot->place);
      places = std::max(places, slot->place + 1);
      open.push_back(slot);
      std::push_heap(open.begin(), open.end(), endsLater);
    }
    return places;
  }

  // Gives the places their numbers so that no value moves up: an access may have no room for a larger offset.
  void NumberPlaces(uint32_t places) {
    auto* numbers = alloc_.arena->NewArray<uint32_t>(places);  // from 1 on
    uint32_t last = 0;
    for (Slot* slot = slots_; slot != slots_ + count_; ++slot) {
      if (!slot->isLoaded) continue;
      if (numbers[slot->place] == 0) numbers[slot->place] = ++last;
      slot->place = numbers[slot->place] - 1;
    }
  }

  static void RemoveAddress(const SCInst* access) {
    SCInst* address = access->GetSrcDef(0);
    if (address && RegData(address)->spillAddress) address->block->Remove(address);
  }

  static void RemoveAccess(SCInst* access) {
    RemoveAddress(access);
    access->block->Remove(access);
  }

  // Of a store that only copies another slot, the load; else null.
  static SCInst* GetTransfer(const SCInst* access) {
    SCInst* load = access->Is(op::buffer_store_dword) ? access->GetSrcDef(1) : nullptr;
    return load && load->Is(op::buffer_load_dword) &&
                   RegData(load)->dsts[0].color.reg == RegColor::kSpillReload
               ? load
               : nullptr;
  }

  void MoveOrRemove(SCInst* access, const Slot& slot) {
    const int32_t now = firstSlot_ + static_cast<int32_t>(slot.place);
    SCInst* transfer = GetTransfer(access);
    if (slot.isLoaded && (!transfer || RegData(transfer)->spillSlot != now)) return MoveAccess(access, now);
    if (transfer) RemoveAccess(transfer);
    RemoveAccess(access);
  }

  void MoveAccess(SCInst* inst, int32_t slot) {
    RegData(inst)->spillSlot = slot;
    auto* access = inst->As<SCInstMemBuf>();
    if (!access) return;
    const uint32_t offset = alloc_.spillArea.OffsetOf(slot);
    if (offset > AllocationState::SpillArea::kLargestOffset)
      return access->GetSrcDef(0)->SetSrcImmed(0, offset);
    RemoveAddress(inst);
    inst->SetSrcImmed(0, 0);
    access->offen = false;
    access->offset = offset;
  }

  AllocationState& alloc_;
  const RegGroup group_;
  const Vector<SCBlock*>& blocks_;
  const int32_t firstSlot_;
  const uint32_t count_;
  Slot* const slots_;
  Vector<Slot*> byBegin_;
};

}  // namespace

void ReallocateSpills(AllocationState& alloc) { SpillCompactor(alloc).Run(); }

}  // namespace sc
