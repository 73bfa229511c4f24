#include "sc/regalloc/spill.h"

// Values that a loop's first block expects in registers although a way back to it has lost them. The blocks
// that counted on such a holder load the value again, into the same registers, before they read it.

void SCRegSpill::ReconstructSSA() {
  const Vector<SCBlock*>& postOrder = context_.blocks[group_];
  for (bool changed = true; changed;) {
    changed = false;
    for (uint32_t i = postOrder.size(); i-- > 0;) changed |= FindLostHolders(&State(postOrder[i]));
  }
  for (uint32_t i = postOrder.size(); i-- > 0;)
    if (!State(postOrder[i]).lost.empty()) RestoreLostValues(postOrder[i]);
}

// Notes in the values how a block leaves them.
void SCRegSpill::NoteExit(const SCSpillBlock& way) {
  NewStamp();
  for (SCOperand* holder : way.atExit) {
    Value* value = ValueOf(holder);
    value->stamp = stamp_;
    value->found = holder;
    value->isLost = false;
    value->restored = nullptr;
  }
  for (const SCSpillBlock::Lost& lost : way.lost) {
    Value* value = ValueOf(lost.holder);
    if (value->stamp != stamp_ || value->found != lost.holder) continue;
    value->isLost = true;
    value->restored = lost.restored;
  }
}

// True when there are new ones.
bool SCRegSpill::FindLostHolders(SCSpillBlock* block) {
  const uint32_t before = block->lost.size();
  for (const SCSpillBlock* way : block->ways) {
    const bool goesBack = way->order >= block->order;
    if ((!goesBack && way->lost.empty()) || block->atEntry.empty()) continue;
    NoteExit(*way);
    uint32_t kept = 0;
    for (SCOperand* holder : block->atEntry) {
      const Value& value = *ValueOf(holder);
      const bool arrives = value.stamp == stamp_ && value.found == holder;
      if (!value.fixed && (arrives ? value.isLost : goesBack))
        block->lost.push_back({holder, nullptr});
      else
        block->atEntry[kept++] = holder;
    }
    block->atEntry.Truncate(kept);
  }
  return block->lost.size() > before;
}

// A reload serves the block, too, when all ways bring it.
void SCRegSpill::FindRestored(SCSpillBlock* block) {
  for (uint32_t i = 0; i < block->ways.size(); ++i) {
    const SCSpillBlock& way = *block->ways[i];
    NoteExit(way);
    for (SCSpillBlock::Lost& lost : block->lost) {
      const Value& value = *ValueOf(lost.holder);
      const bool arrives = way.order < block->order && value.stamp == stamp_ && value.found == lost.holder;
      lost.restored = arrives && (i == 0 || lost.restored == value.restored) ? value.restored : nullptr;
    }
  }
}

void SCRegSpill::RestoreLostValues(SCBlock* block) {
  SCSpillBlock& state = State(block);
  FindRestored(&state);
  NewStamp();
  for (const SCSpillBlock::Lost& lost : state.lost) {
    Value* value = ValueOf(lost.holder);
    value->stamp = stamp_;
    value->found = lost.holder;
    value->restored = lost.restored;
  }
  for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
    for (uint32_t i = 0; i < inst->NumSrcs() && IsConcerned(inst); ++i) {
      Value* value = ValueRead(inst, i);
      if (!value || value->stamp != stamp_ || value->found != inst->GetSrcOperand(i)) continue;
      if (!value->restored)
        value->restored = CreateReload(inst, value, GetCurrentRangeColor(*value, value->found),
                                       RegData(block)->live->liveIn);
      inst->ReplaceSrcOperand(i, value->restored);
    }
    if (group_ != SCREGS_VECTOR || !ActivatesLanes(inst)) continue;
    for (const SCSpillBlock::Lost& lost : state.lost) ValueOf(lost.holder)->restored = lost.restored;
  }
  for (SCSpillBlock::Lost& lost : state.lost) lost.restored = ValueOf(lost.holder)->restored;
}
