#include "sc/regalloc/spill.h"

// Values that a loop's first block expects in their registers although a way back to it has lost them.

// Looks at the ways from a block that has just been left to those that were entered before.
void SCRegSpill::FindLostValues(const SCBlock* block) {
  ForEachWayFrom(block, [&](const SCBlock* to) {
    const BlockState* state = blocks_[to->id];
    if (!state) return;
    LiveSetIterator it(state->counted);
    for (uint32_t range; (range = it.NextBit()) != LiveSet::kNone;)
      if (values_[range]->current != values_[range]->def) Lose(to, values_[range]);
  });
}

void SCRegSpill::Lose(const SCBlock* block, Value* value) {
  LiveSet& lost = blocks_[block->id]->lost;
  if (lost.get(value->range)) return;
  lost.set(value->range);
  lost_.push_back({value, block});
}

// Blocks behind count on them, too.
void SCRegSpill::RestoreLostValues() {
  while (!lost_.empty()) {
    const Lost lost = lost_.pop_back();
    ForEachWayFrom(lost.in, [&](const SCBlock* to) {
      if (blocks_[to->id] && blocks_[to->id]->counted.get(lost.value->range)) Lose(to, lost.value);
    });
  }
  const Vector<SCBlock*>& postOrder = context_.blocks[group_];
  for (uint32_t i = postOrder.size(); i-- > 0;)
    if (const LiveSet& lost = blocks_[postOrder[i]->id]->lost; !lost.empty())
      RestoreLostValues(postOrder[i], lost);
}

// The registers are still the values' own, so that the first reader can load them again.
void SCRegSpill::RestoreLostValues(SCBlock* block, const LiveSet& lost) {
  for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
    if (!IsConcerned(inst)) continue;
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
      Value* value = ValueRead(inst, i);
      if (!value || !lost.get(value->range) || value->def->block == block) continue;
      if (value->repairedIn != block) {
        SCBuilder b = PlaceFor(inst);
        value->repaired = Reload(b, value, RegisterOf(*value, value->def), RegData(block)->live->liveIn);
        value->repairedIn = block;
      }
      inst->ReplaceSrcOperand(i, value->repaired, 0);
    }
  }
}
