#pragma once
#include "ilc/groups/slots.h"
#include "ilc/ir/cfg.h"
#include "sc/core/live_set.h"

namespace ilc {

using Channels = uint8_t;  // bit 0: x

constexpr Channels WrittenChannels(SwizzleOrMaskInfo mask) {
  Channels channels = 0;
  for (int c = 0; c < 4; ++c)
    if (mask[c] != kMasked) channels |= ChannelBit(c);
  return channels;
}

// The names under which results go before they have registers, numbered from 0. Those whose register is
// decided come first: range n is register n.
class Ranges {
 public:
  static constexpr int32_t kNone = -1;

  Ranges(CFG* cfg, const RegisterFile& file, sc::Arena* arena);

  int32_t size() const { return count_; }
  int32_t numFixed() const { return numFixed_; }
  // kNone: the result takes no register, or one of those that live within a clause.
  int32_t Of(const IRInst* inst) const;
  // The same for what the instruction writes where it stands. Phis only name a value, and what the chip
  // supplies is there when the program begins.
  int32_t WrittenBy(const IRInst* inst) const {
    return inst->op() == IrPhi || IsSupplied(inst) ? kNone : Of(inst);
  }
  static bool IsSupplied(const IRInst* inst) {
    return inst->Is(Attr::LoadTemp) || inst->op() == IrLoadInterp || inst->op() == IrLoad;
  }
  // The channels of a result that hold something, those that it keeps among them.
  Channels DefinedBy(const IRInst* inst) const { return defined_[inst->id]; }
  // Calls visit(value, range, channels) for each input in a register. Channels that nobody wrote don't count.
  template <class Visit>
  void ForEachRead(const IRInst* inst, Visit&& visit) const;

 private:
  const int32_t numFixed_;
  int32_t count_;
  sc::Vector<int32_t> byName_;
  sc::Vector<Channels> defined_;  // by instruction id, kept ones among them
};

// Whether a result lies in a register.
inline bool IsInRegister(const IRInst* inst) {
  return inst && RegTypeIsGpr(inst->destType) && !inst->IsLoadConst() && !inst->Is(Attr::Undefined);
}
template <class Visit>
void Ranges::ForEachRead(const IRInst* inst, Visit&& visit) const {
  if (inst->op() == IrPhi) return;
  for (int i = 1; i <= inst->NumInputs() - inst->HasPWInput(); ++i) {
    const IRInst* def = inst->GetParm(i);
    if (!def) continue;
    const int32_t range = Of(def);
    if (range == kNone) continue;
    const RequiredChannels named = MarkReadChannels(inst->In(i).swizzle);
    Channels channels = 0;
    for (int c = 0; c < 4; ++c)
      if (named[c]) channels |= ChannelBit(c);
    channels &= defined_[def->id];
    if (channels) visit(def, range, channels);
  }
}

// Which channels of which ranges are alive at the blocks' ends: 4 * range + channel.
class Liveness {
 public:
  Liveness(CFG* cfg, const Ranges& ranges, sc::Arena* arena);

  const sc::LiveSet& LiveOut(const Block* block) const { return block_[block->id]->liveOut; }
  // What lives in the callers of a block's subroutine while it runs; null: nothing.
  const sc::LiveSet* LiveAcross(const Block* block) const { return across_[routine_[block->id]]; }

 private:
  struct BlockSets {
    BlockSets(sc::Arena* arena, uint32_t universe)
        : liveIn(arena, universe), liveOut(arena, universe), written(arena, universe) {}
    sc::LiveSet liveIn, liveOut, written;
  };

  void FindRoutine(const Block* block);
  void CollectFacts(const Block* block);
  bool Update(const Block* block);
  void FindLiveAcross(const CFG* cfg);

  const Ranges& ranges_;
  sc::Arena* const arena_;
  const uint32_t universe_;
  sc::Vector<BlockSets*> block_;     // by block id; null: unreachable
  sc::Vector<uint32_t> routine_;     // by block id: the id of the entry of its subroutine, or the program's
  sc::Vector<sc::LiveSet*> across_;  // by routine
  sc::Vector<sc::LiveSet*> writes_;  // by routine
  const sc::LiveSet nothing_;
};

}  // namespace ilc
