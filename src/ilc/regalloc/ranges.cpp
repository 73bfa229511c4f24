/*
 * Numbers the ranges of a program and finds which of their channels are live at the edges of
 * blocks. Fixed registers have the first numbers, and other names follow as they are met. Liveness
 * first gathers each block's own reads and writes, then passes them backwards until no set grows,
 * and last adds what callers hold over their calls. Its sets are sized by the number of ranges, so
 * these must be complete before it starts.
 */
#include "ilc/regalloc/ranges.h"

namespace ilc {

Ranges::Ranges(CFG* cfg, const RegisterFile& file, sc::Arena* arena)
    : numFixed_(file.temps),
      count_(file.temps),
      byName_(arena),
      defined_(arena, static_cast<uint32_t>(cfg->numInsts)) {
  byName_.Assign(static_cast<uint32_t>(cfg->numInsts), kNone);
  defined_.Assign(static_cast<uint32_t>(cfg->numInsts), 0);
  for (Block* block : cfg->ReversePostOrder()) {
    for (const IRInst* inst : block->insts) {
      if (!IsInRegister(inst)) continue;
      Channels& defined = defined_[inst->id];
      defined = WrittenChannels(inst->mask);
      // A partial write passes on the channels of its PW input, so they count as defined here,
      // too.
      if (const IRInst* before = inst->GetPWInput()) defined |= DefinedBy(before);
      // Its destNumber is the register itself and needs no new number. With 128 fixed registers,
      // the first other name gets 128.
      if (inst->Is(InstPreNamed)) continue;
      int32_t& range = byName_[inst->destNumber];
      if (range == kNone) range = count_++;
    }
  }
}

int32_t Ranges::Of(const IRInst* inst) const {
  if (!IsInRegister(inst)) return kNone;
  const auto name = static_cast<uint32_t>(inst->destNumber);
  // The bound catches names above those that were counted, and kNone those that no walked
  // instruction wrote.
  if (!inst->Is(InstPreNamed)) return name < byName_.size() ? byName_[name] : kNone;
  return inst->destNumber < numFixed_ ? inst->destNumber : kNone;
}

// ---- liveness ----

Liveness::Liveness(CFG* cfg, const Ranges& ranges, sc::Arena* arena)
    : ranges_(ranges),
      arena_(arena),
      universe_(4 * static_cast<uint32_t>(ranges.size())),
      block_(arena),
      routine_(arena),
      across_(arena),
      writes_(arena),
      nothing_(arena, universe_) {
  // Blocks that the order below doesn't reach keep null here, which is why later steps test
  // `block_` before they use it.
  block_.Assign(cfg->numBlocks, nullptr);
  routine_.Assign(cfg->numBlocks, cfg->entry->id);
  across_.Assign(cfg->numBlocks, nullptr);
  writes_.Assign(cfg->numBlocks, nullptr);
  const sc::Vector<Block*>& order = cfg->ReversePostOrder();
  for (const Block* block : order) CollectFacts(block);
  // Sets only grow and have a fixed size, so this ends. Going from last to first carries a value
  // through straight code in one pass; loops and calls need more.
  for (bool grew = true; grew;) {
    grew = false;
    for (uint32_t i = order.size(); i-- > 0;) grew |= Update(order[i]);
  }
  FindLiveAcross(cfg);
}

// Some predecessor was seen before, unless the block is an entry.
void Liveness::FindRoutine(const Block* block) {
  if (block->IsSubrEntry()) routine_[block->id] = block->id;
  for (const Block* predecessor : block->predecessors)
    if (block_[predecessor->id]) routine_[block->id] = routine_[predecessor->id];
}

void Liveness::CollectFacts(const Block* block) {
  FindRoutine(block);
  BlockSets& sets = *(block_[block->id] = arena_->New<BlockSets>(arena_, universe_));
  // One set for the whole routine, found by its entry's id. Update subtracts it at calls, so all
  // blocks must have been collected before.
  sc::LiveSet*& routine = writes_[routine_[block->id]];
  if (!routine) routine = arena_->New<sc::LiveSet>(arena_, universe_);
  // A group reads before it writes.
  for (Group group = FirstGroup(block); group; group = group.Next()) {
    for (const IRInst* inst : group)
      ranges_.ForEachRead(inst, [&](const IRInst*, int32_t range, Channels channels) {
        for (uint32_t c = 0; c < 4; ++c) {
          const uint32_t bit = 4 * static_cast<uint32_t>(range) + c;
          if (channels >> c & 1 && !sets.written.Has(bit)) sets.liveIn.Add(bit);
        }
      });
    for (const IRInst* inst : group) {
      const int32_t range = ranges_.WrittenBy(inst);
      for (uint32_t c = 0; range != Ranges::kNone && c < 4; ++c)
        if (WrittenChannels(inst->mask) >> c & 1) sets.written.Add(4 * static_cast<uint32_t>(range) + c);
    }
  }
  *routine |= sets.written;
}

// True if more is live at the block's start than before, which is all that other blocks can
// notice.
bool Liveness::Update(const Block* block) {
  BlockSets& sets = *block_[block->id];
  const auto beyond = [](const Block* call) {
    return call->successors.empty() ? nullptr : call->successors[0];
  };
  if (block->IsCall()) {
    const Block* entry = block->subroutine->entry;
    sets.liveOut |= block_[entry->id]->liveIn;
    // What is read beyond the call goes two ways. If the subroutine writes a but not b, b is live
    // out of the call block, while a becomes live at the subroutine's exit.
    if (const Block* next = beyond(block); next && block_[next->id])
      block_[next->id]->liveIn.AddDifferenceTo(sets.liveOut, *writes_[entry->id]);
  } else if (block->Is(BlockKind::SubrExit)) {
    // What its callers read of its results.
    for (const Block* call : block->subroutine->callers)
      if (const Block* next = beyond(call); next && block_[call->id] && block_[next->id])
        block_[next->id]->liveIn.AddCommonTo(sets.liveOut, *writes_[routine_[block->id]]);
  } else {
    for (const Block* successor : block->successors) sets.liveOut |= block_[successor->id]->liveIn;
  }
  return sets.liveOut.AddDifferenceTo(sets.liveIn, sets.written);
}

void Liveness::FindLiveAcross(const CFG* cfg) {
  // Needs the final live-in sets, so it runs last. Repeats because a subroutine's set feeds those
  // of the subroutines it calls, which may come earlier in the list.
  for (bool grew = !cfg->subroutines.empty(); grew;) {
    grew = false;
    for (const Subroutine* callee : cfg->subroutines) {
      const uint32_t entry = callee->entry->id;
      if (!block_[entry]) continue;
      if (!across_[entry]) across_[entry] = arena_->New<sc::LiveSet>(arena_, universe_);
      for (const Block* call : callee->callers) {
        if (!block_[call->id] || call->successors.empty()) continue;
        // Read after the return and not written by the callee: it must survive the whole callee,
        // whose own code may never mention it.
        grew |= block_[call->successors[0]->id]->liveIn.AddDifferenceTo(*across_[entry], *writes_[entry]);
        // Callers have callers.
        if (const sc::LiveSet* outer = LiveAcross(call))
          grew |= outer->AddDifferenceTo(*across_[entry], nothing_);
      }
    }
  }
}

}  // namespace ilc
