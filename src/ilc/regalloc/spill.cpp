/*
 * Rewrites a program so that chosen ranges live in scratch memory instead of registers. A first
 * walk over the blocks finds the writers of these ranges. A second goes group by group, puts
 * reloads before a group and stores behind it, and notes when a value was stored so that readers
 * close by still use its register. Instructions keep their old names through both walks, because
 * ranges are looked up by name. Stores that nobody loads from, phis and self-copies go at the end,
 * and then the stored results get their new names.
 */
#include "ilc/regalloc/spill.h"

#include "ilc/groups/clause.h"
#include "ilc/ir/give_up.h"
#include "ilc/ir/undefined.h"
#include "ilc/regalloc/graph.h"

namespace ilc {

// ---- memory ----

int32_t SpillMemory::NewElement() {
  constexpr int32_t kMostElements = 8096;
  if (!free_.empty()) {
    const int32_t element = free_.back();
    free_.pop_back();
    return element;
  }
  // The array is made on first need. Its size is also the next unused element: the first call
  // returns 0 and leaves the size at 1.
  if (!memory_) {
    buffer_ = static_cast<int32_t>(cfg_->scratchSizes.size());
    cfg_->scratchSizes.push_back(0);
    memory_ = NewIRInst(IrMemInit, cfg_);
    memory_->SetDest(RegSMB, buffer_);
    cfg_->InsertLoad(memory_);
  }
  int32_t& size = cfg_->scratchSizes[buffer_];
  if (size == kMostElements) GiveUp(sc::SCERR_SCRATCH_LIMIT, "too many values find no register");
  return size++;
}

IRInst* SpillMemory::Access(Op op, int32_t element) {
  IRInst* access = NewIRInst(op, cfg_);
  access->Data<MemoryPayload>().buffer = buffer_;
  access->In(2).swizzle = ScalarSwizzle[0];
  SetConstArg(access, 2, element);
  return access;
}

IRInst* SpillMemory::Load(int32_t element, Channels channels) {
  IRInst* load = Access(IrScratchLoad, element);
  load->SetDest(RegR, load->id);
  load->SetParm(1, memory_);
  for (int c = 0; c < 4; ++c) load->mask[c] = channels >> c & 1 ? kWritten : kMasked;
  return load;
}

IRInst* SpillMemory::Store(IRInst* value, int32_t element) {
  IRInst* store = Access(IrScratchStore, element);
  store->SetDest(RegSMB, buffer_);
  store->SetParm(1, value);
  // Only what the value writes goes out, so the element's other channels keep what earlier stores
  // put there.
  for (int c = 0; c < 4; ++c) store->mask[c] = value->mask[c] == kMasked ? kMasked : kWritten;
  store->In(1).swizzle = DefaultSwizzleFromMask(store->mask);
  store->AddResource(memory_);
  return store;
}

// ---- ranges ----

namespace {

class Spiller {
 public:
  Spiller(CFG* cfg, const Ranges& ranges, const sc::Vector<int32_t>& home, const sc::BitSet& spilled,
          int32_t near, SpillMemory* memory, sc::Vector<bool>* isShort)
      : cfg_(cfg),
        near_(near),
        firstNew_(cfg->numInsts),
        ranges_(ranges),
        home_(home),
        spilled_(spilled),
        memory_(memory),
        isShort_(isShort),
        homes_(&cfg->compiler->passArena),
        read_(&cfg->compiler->passArena),
        written_(&cfg->compiler->passArena),
        renamed_(&cfg->compiler->passArena),
        isNoOp_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
        storedAt_(&cfg->compiler->passArena) {
    storedAt_.Assign(static_cast<uint32_t>(cfg->numInsts), 0);
    homes_.Assign(static_cast<uint32_t>(ranges.size()), {});
  }

  void Run() {
    // The writers must be known before the first reload is made, as a second writer rules out
    // running the first again.
    for (Block* block : cfg_->ReversePostOrder())
      for (IRInst* inst : block->insts) NoteWriter(inst);
    for (Block* block : cfg_->ReversePostOrder()) {
      // The jump makes stores of earlier blocks too old for IsAtHand. With near_ 2, a store at
      // time 10 in the last group is 4 behind the first group here.
      time_ += near_ + 1;
      for (Group group = FirstGroup(block), next; group; group = next) {
        // Taken before stores are put behind this group. Those put behind a bound chain still turn
        // up when the chain ends, so the id is checked as well.
        next = group.Next();
        if (group.first()->id >= firstNew_ || isNoOp_.Has(Index(group.first())))
          continue;  // made by this pass, or useless
        // A bound group keeps the stamp of the one before, so a chain shares one.
        if (!group.IsBound()) stamp_ = cfg_->NewVisit();
        ++time_;
        Load(group);
        Store(group);
      }
    }
    // Whether a range is ever reloaded is known only after the whole walk. If it isn't, its stores
    // go and its element is free again.
    for (const Renamed& renamed : renamed_)
      if (!Home(RangeOf(renamed.inst))->isLoaded) renamed.store->Kill();
    for (const RangeHome& home : homes_)
      if (home.element >= 0 && !home.isLoaded) memory_->Free(home.element);
    // Names change last, as ranges are found by them.
    for (IRInst* inst : written_) {
      // Results that were stored stay. Phis, self-copies and results that are computed anew for
      // their readers go.
      if (inst->op() != IrPhi && !isNoOp_.Has(Index(inst)) && !Home(RangeOf(inst))->source) continue;
      // Who still names it reads channels that nobody wrote.
      if (!inst->readers().empty()) inst->ReplaceUses(Undefined());
      KillMember(inst);
    }
    for (const Renamed& renamed : renamed_) {
      renamed.inst->SetDest(RegR, renamed.name);
      MarkShort(renamed.inst);
    }
  }

 private:
  // Where a range's value is found.
  struct RangeHome {
    IRInst* source = nullptr;  // its only writer, when that can run again
    int32_t writers = 0;
    int32_t element = -1;  // of the memory
    bool isLoaded = false;
  };
  struct Renamed {
    IRInst* inst;
    int32_t name;
    IRInst* store;
  };
  struct Reload {
    int32_t range;
    Channels channels;
    IRInst* value;
  };

  static uint32_t Index(const IRInst* inst) { return static_cast<uint32_t>(inst->id); }

  // The one whose place the result's range shares.
  int32_t RangeOf(const IRInst* inst) const {
    const int32_t range = ranges_.Of(inst);
    return range == Ranges::kNone ? range : home_[range];
  }
  // Null: the range stays in its register.
  RangeHome* Home(int32_t range) {
    const auto index = static_cast<uint32_t>(range);
    return range != Ranges::kNone && spilled_.Has(index) ? &homes_[index] : nullptr;
  }

  void MarkShort(const IRInst* inst) { (*isShort_)[inst->destNumber] = true; }

  void NoteWriter(IRInst* inst) {
    RangeHome* home = Home(RangeOf(inst));
    if (!home) return;
    written_.push_back(inst);
    if (CopiesToItself(inst)) return isNoOp_.Add(Index(inst));
    // The count never returns to 0, so a second writer clears the source for good. Self-copies
    // have left before this line and don't count.
    home->source = home->writers++ == 0 && CanRunAgain(inst) ? inst : nullptr;
  }
  // From one place of the memory to the same.
  bool CopiesToItself(const IRInst* inst) const {
    if (!IsPlainCopy(inst) || RangeOf(inst) != RangeOf(inst->GetParm(1))) return false;
    // It must stand alone, with nothing bound to it, since Run skips its whole group.
    const Group group(const_cast<IRInst*>(inst));
    return group.first() == group.last() && !group.IsBound() && PlaceBehind(group) == inst;
  }
  // Whether the instruction computes the same wherever it stands, from what needs no register.
  static bool CanRunAgain(const IRInst* inst) {
    if (!inst->Is(Attr::Alu) || inst->Is(Attr::Lds) || inst->HasPWInput() || inst->OperationInputs() == 0)
      return false;
    for (int i = 1; i <= inst->NumInputs(); ++i) {
      const IRInst* def = inst->GetParm(i);
      const bool isConstant =
          def && (def->IsLoadConst() || (def->destType == Regkc && def->GetParm(1)->op() != IrSetCFIndex));
      if (!isConstant) return false;
    }
    return true;
  }

  // Nothing comes between bound groups. So what one of them writes, the others read from its register.
  // The next groups do so, too: a load would take longer than the value has to wait.
  bool IsAtHand(const IRInst* def) const {
    if (def->visit == stamp_) return true;
    if (def->id >= firstNew_) return false;
    const int32_t time = storedAt_.Get(Index(def));
    // With near_ 2, a value stored at time 10 serves the groups at 11 and 12 and is reloaded at
    // 13. Its register may lack the channels it keeps: if it defines x and y (3) but writes x (1),
    // y remains and a reload is needed.
    return time > 0 && time_ - time <= near_ && (ranges_.DefinedBy(def) & ~WrittenChannels(def->mask)) == 0;
  }

  void Load(Group group) {
    read_.clear();
    for (const IRInst* inst : group)
      ranges_.ForEachRead(inst, [this](const IRInst* def, int32_t, Channels channels) {
        const int32_t range = RangeOf(def);
        if (!Home(range) || IsAtHand(def)) return;
        // Reads of x and w from one range become a single reload of channels 9.
        for (Reload& reload : read_)
          if (reload.range == range) return void(reload.channels |= channels);
        read_.push_back({range, channels, nullptr});
      });
    for (Reload& reload : read_) reload.value = NewReload(reload.range, reload.channels, group);
    for (IRInst* inst : group) {
      if (inst->op() == IrPhi) continue;
      // Replaces the inputs that the reloads were made for. An input for kept channels is left to
      // KeepChannels.
      for (int i = 1; i <= inst->NumInputs() - inst->HasPWInput(); ++i)
        for (const Reload& reload : read_)
          if (inst->GetParm(i) && RangeOf(inst->GetParm(i)) == reload.range && !IsAtHand(inst->GetParm(i)))
            inst->SetParm(i, reload.value);
    }
  }

  IRInst* NewReload(int32_t range, Channels channels, Group group) {
    RangeHome& home = *Home(range);
    // This saves the range's stores from being killed at the end of Run.
    home.isLoaded = true;
    IRInst* value = home.source ? Clone(home.source) : memory_->Load(ElementOf(range), channels);
    value->Mark(InstGrouped | InstYield | InstBoundToPrevious | InstTransSlot,
                false);  // of the source's group
    value->SetDest(RegR, value->id);
    MarkShort(value);
    IRInst* place = PlaceBefore(group);
    place->block->InsertBefore(place, value);
    return value;
  }

  void Store(Group group) {
    IRInst* last = PlaceBehind(group);
    // True for each group of a chain, also the first, which is bound to nothing before it.
    const bool isBound = group.IsBound() || last != group.last();
    for (IRInst* inst : group) {
      const int32_t range = RangeOf(inst);
      if (ranges_.WrittenBy(inst) == Ranges::kNone || !Home(range) || Home(range)->source) continue;
      const int32_t name = KeepChannels(inst, isBound);
      inst->visit = stamp_;
      storedAt_[Index(inst)] = time_;
      IRInst* store = memory_->Store(inst, ElementOf(range));
      inst->block->InsertAfter(last, store);
      renamed_.push_back({inst, name, store});
      last = store;
    }
  }

  // The memory keeps the channels that a result doesn't write. But where bound groups follow, they may want
  // them in its register. Returns the result's new name.
  int32_t KeepChannels(IRInst* inst, bool isBound) {
    IRInst* before = inst->GetPWInput();
    if (!before) return inst->id;
    // The store leaves the kept channels in memory as they are, so the register needn't hold them.
    if (!isBound) {
      inst->SetPWInput(nullptr);
      return inst->id;
    }
    // The earlier result is still in its register, so this one writes into the same by taking its
    // name.
    if (IsAtHand(before)) {
      for (uint32_t i = renamed_.size(); i-- > 0;)
        if (renamed_[i].inst == before) return renamed_[i].name;
    }
    // If the earlier result defines x, y and z (7) and this one writes x (1), y and z (6) are
    // loaded, and the result takes over the reload's register. With nothing to keep, it gets its
    // own name.
    const Channels kept = ranges_.DefinedBy(before) & ~WrittenChannels(inst->mask);
    IRInst* value = kept ? NewReload(RangeOf(before), kept, Group(inst)) : nullptr;
    inst->SetPWInput(value);
    return value ? value->destNumber : inst->id;
  }

  IRInst* Undefined() { return undefined_ ? undefined_ : undefined_ = NewUndefined(cfg_); }

  int32_t ElementOf(int32_t range) {
    int32_t& element = Home(range)->element;
    return element >= 0 ? element : element = memory_->NewElement();
  }

  CFG* const cfg_;
  const int32_t near_;  // in groups
  // Ids from here on belong to instructions made by this pass, for which storedAt_ has no entry.
  const int32_t firstNew_;
  const Ranges& ranges_;
  const sc::Vector<int32_t>& home_;
  const sc::BitSet& spilled_;
  SpillMemory* const memory_;
  sc::Vector<bool>* const isShort_;  // by name
  sc::Vector<RangeHome> homes_;      // by range
  sc::Vector<Reload> read_;          // of one group
  sc::Vector<IRInst*> written_;
  sc::Vector<Renamed> renamed_;
  sc::BitSet isNoOp_;             // by instruction id
  sc::Vector<int32_t> storedAt_;  // by instruction id; 0: not yet
  int32_t time_ = 0;              // counts groups
  uint32_t stamp_ = 0;            // of what bound groups have written
  IRInst* undefined_ = nullptr;
};

}  // namespace

void SpillRanges(CFG* cfg, const Ranges& ranges, const sc::Vector<int32_t>& home, const sc::BitSet& spilled,
                 int32_t near, SpillMemory* memory, sc::Vector<bool>* isShort) {
  Spiller(cfg, ranges, home, spilled, near, memory, isShort).Run();
}

}  // namespace ilc
