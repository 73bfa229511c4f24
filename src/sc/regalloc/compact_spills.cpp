#include <algorithm>

#include "sc/ir/inst_classes.h"
#include "sc/regalloc/interference.h"
#include "sc/regalloc/regalloc.h"

namespace {

// Each spilled value has a slot of its own in scratch memory. Here values that aren't needed at the same time
// get the same one.
class SpillCompactor {
 public:
  explicit SpillCompactor(SCRegAlloc& alloc)
      : alloc_(alloc),
        subr_(*alloc.context->Subr()),
        blocks_(alloc.context->blocks[SCREGS_VECTOR]),
        count_(static_cast<uint32_t>(subr_.spillEnd - subr_.spillBegin)),
        fixed_(alloc.arena, count_),
        ends_(alloc.arena),
        newSlots_(alloc.arena, count_) {}

  void Run() {
    if (count_ < 2) return;
    alloc_.BuildLivenessForSpills();
    FindEnds();
    for (uint32_t slot = 0; slot < count_; ++slot) newSlots_.push_back(kNone);
    ShareSlots();
    const uint32_t count = NumberSlots();
    if (count == count_) return;
    for (SCBlock* block : blocks_)
      for (SCInst* inst : block->insts)
        if (const uint32_t slot = SlotOf(inst); slot != kNone && !fixed_.Has(slot))
          MoveAccess(inst, subr_.spillBegin + static_cast<int32_t>(newSlots_[slot]));
    subr_.spillEnd = subr_.spillBegin + static_cast<int32_t>(count);
  }

 private:
  static constexpr uint32_t kNone = 0xffffffff;
  static constexpr uint32_t kLargestOffset = 4095;

  // Where a slot is needed for the last time, in the order of the code.
  struct End {
    const SCBlock* block;  // at its end
    const SCInst* reload;  // or here
    uint32_t slot;
  };

  // What spill code accesses, counted from the function's first slot.
  uint32_t SlotOf(const SCInst* inst) const {
    if (!inst->Is(op::buffer_load_dword, op::buffer_store_dword, op::s_buffer_load_dword,
                  op::s_buffer_store_dword))
      return kNone;
    const SCInstRegAllocData* record = RegData(inst);
    if (!record->IsSpillCode() || record->spillSlot < subr_.spillBegin) return kNone;
    const auto slot = static_cast<uint32_t>(record->spillSlot - subr_.spillBegin);
    return slot < count_ ? slot : kNone;
  }

  static void RemoveAddress(SCInst* access) {
    SCInst* address = access->GetSrcDef(0);
    if (address && RegData(address) && RegData(address)->spillAddress && address->IsLinked())
      address->block->Remove(address);
  }

  // Walks against the order of the code. A store whose value isn't needed behind it goes.
  void FindEnds() {
    BitSet seen(alloc_.arena, count_);
    const auto end = [&](const SCBlock* block, const SCInst* reload, uint32_t slot) {
      if (seen.Has(slot)) return;
      seen.Add(slot);
      ends_.push_back({block, reload, slot});
    };
    for (SCBlock* block : blocks_) {
      LiveSetIterator it(RegData(block)->live->liveOut);
      for (uint32_t slot; (slot = it.NextBit()) != LiveSet::kNone;) end(block, nullptr, slot);
      for (SCInst *inst = block->insts.Last(), *before; inst; inst = before) {
        before = inst->Prev();
        const uint32_t slot = SlotOf(inst);
        if (slot == kNone) continue;
        if (inst->Is(op::buffer_load_dword)) {
          end(nullptr, inst, slot);
        } else if (!inst->Is(op::buffer_store_dword)) {
          fixed_.Add(slot);  // scalar values keep their places
        } else if (!seen.Has(slot)) {
          RemoveAddress(inst);
          before = inst->Prev();
          block->Remove(inst);
        }
      }
    }
  }

  // Takes the lowest place that is free when a slot is needed first, and gives it back where it ends.
  void ShareSlots() {
    BitSet busy(alloc_.arena, count_);
    for (uint32_t b = blocks_.size(); b-- > 0;) {
      for (const SCInst* inst : blocks_[b]->insts) {
        const uint32_t slot = SlotOf(inst);
        if (slot == kNone || fixed_.Has(slot)) continue;
        if (newSlots_[slot] == kNone) newSlots_[slot] = static_cast<uint32_t>(FirstUnset(busy, 0, 1, 1));
        busy.Add(newSlots_[slot]);
        if (!ends_.empty() && ends_.back().reload == inst) busy.Remove(newSlots_[ends_.pop_back().slot]);
      }
      while (!ends_.empty() && ends_.back().block == blocks_[b])
        busy.Remove(newSlots_[ends_.pop_back().slot]);
    }
  }

  // Gives the places their numbers so that no value moves up: an access may have no room for a larger offset.
  // Returns how many slots are left.
  uint32_t NumberSlots() {
    Vector<uint32_t> numbers(alloc_.arena, count_);
    for (uint32_t slot = 0; slot < count_; ++slot) numbers.push_back(kNone);
    uint32_t next = 0;
    uint32_t count = 0;
    for (uint32_t slot = 0; slot < count_; ++slot) {
      if (fixed_.Has(slot)) count = slot + 1;
      if (fixed_.Has(slot) || newSlots_[slot] == kNone) continue;
      uint32_t& number = numbers[newSlots_[slot]];
      if (number == kNone) {
        while (fixed_.Has(next)) ++next;
        number = next++;
      }
      newSlots_[slot] = number;
    }
    return std::max(count, next);
  }

  void MoveAccess(SCInst* inst, int32_t slot) {
    auto* access = inst->As<SCInstMemBuf>();
    const uint32_t offset = 4 * (alloc_.spillArea.offset + static_cast<uint32_t>(slot));
    RegData(inst)->spillSlot = slot;
    if (access->offen && offset > kLargestOffset) return access->GetSrcDef(0)->SetSrcImmed(0, offset);
    if (access->offen) {
      RemoveAddress(inst);
      inst->SetSrcImmed(0, 0);
      access->offen = false;
    }
    access->offset = offset;
  }

  SCRegAlloc& alloc_;
  SubrDescriptor& subr_;
  const Vector<SCBlock*>& blocks_;
  const uint32_t count_;
  BitSet fixed_;
  Vector<End> ends_;  // the last first
  Vector<uint32_t> newSlots_;
};

}  // namespace

void SCRegAlloc::ReallocateSpills() { SpillCompactor(*this).Run(); }
