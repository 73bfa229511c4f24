#pragma once
#include "ilc/ir/block.h"

namespace ilc {

// How code stands for the chips that issue groups, from the scheduler on:
//
// - A block is a sequence of groups. The instructions of a group issue together and read all their sources
//   before any of them writes. `InstGrouped` ties each to the next one of its group.
// - `InstYield` on a member says that a clause begins with its group. A clause of another kind than the one
//   before (ALU, fetches, memory) begins without it, too.
// - `InstBoundToPrevious` on a group's first member says that it needs something from the groups before that
// a
//   clause's end would lose (clause.h). Nothing may come between such groups.
// - An ALU operation stands in the slots of the channels that it writes, or in t, where it has
//   `InstTransSlot`. Instructions with `InstNoSlot` take none: literals, phis, declarations.
// - Inputs still name the instruction that defines the value, and a result that keeps channels of an earlier
//   one has it as its last input (`InstPartialWrite`) and lies in its register.
// - A result with `InstPreNamed` has its register in `destNumber`, counted as RegisterFile does. After
//   allocation all results in registers have it.

enum Slot : uint8_t { SlotX, SlotY, SlotZ, SlotW, SlotT };
constexpr int kSlots = 5;

// One group, named by its first instruction. Walks over its living members, in order.
class Group {
 public:
  Group() = default;
  explicit Group(IRInst* member);  // the group that it belongs to

  explicit operator bool() const { return first_; }
  IRInst* first() const { return first_; }
  IRInst* last() const;
  Group Next() const;  // null behind the block's last one
  Group Previous() const;

  bool BeginsClause() const;
  // The mark sits on the first living member.
  void SetBeginsClause(bool on) const;
  // Whether the group needs something that would be lost between it and the group before: see BindGroups.
  bool IsBound() const { return first_->Is(InstBoundToPrevious); }

  class Iterator {
   public:
    explicit Iterator(IRInst* at) : at_(at) { SkipDead(); }
    IRInst* operator*() const { return at_; }
    Iterator& operator++() {
      Step();
      SkipDead();
      return *this;
    }
    friend bool operator!=(Iterator a, Iterator b) { return a.at_ != b.at_; }

   private:
    void Step() { at_ = at_->Is(InstGrouped) ? at_->Next() : nullptr; }
    void SkipDead() {
      while (at_ && !at_->IsAlive()) Step();
    }
    IRInst* at_;
  };
  Iterator begin() const { return Iterator(first_); }
  Iterator end() const { return Iterator(nullptr); }

 private:
  IRInst* first_ = nullptr;
};

// Kills an instruction and leaves the rest of its group as it was.
void KillMember(IRInst* inst);

inline Group FirstGroup(const Block* block) {
  return block->insts.IsEmpty() ? Group() : Group(static_cast<IRInst*>(block->insts.First()));
}

}  // namespace ilc
