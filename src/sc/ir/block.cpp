// Where instructions stand in a block, and a block's own end of its edges.
#include "sc/ir/cfg.h"

namespace sc {
namespace {

// Clears the removed mark too, so an instruction taken out by Remove can be put in again, here or
// in another block. It is handed back so that the callers can link it in the same expression.
SCInst* Settle(SCBlock* block, SCInst* inst) {
  inst->block = block;
  inst->Set(SCINST_REMOVED, false);
  return inst;
}

// The new block takes over the old one's index, so the order of the edges stays. Without such an
// edge nothing happens.
void Replace(Vector<SCBlock*>& edges, SCBlock* old, SCBlock* now) {
  if (const int place = edges.Find(old); place >= 0) edges[place] = now;
}

}  // namespace

// The edges must have been cut at both ends before.
void SCBlock::RemoveAndDelete() {
  assert(preds.empty() && succs.empty());
  for (SCInst* inst : insts) cfg->RemoveFromRootSet(inst);
  DListNode::Remove();
}

void SCBlock::ReplaceSuccessor(SCBlock* old, SCBlock* now) { Replace(succs, old, now); }

void SCBlock::ReplacePredecessor(SCBlock* old, SCBlock* now) { Replace(preds, old, now); }

void SCBlock::Insert(SCInst* inst) { insts.Insert(Settle(this, inst)); }

void SCBlock::Append(SCInst* inst) { insts.Append(Settle(this, inst)); }

void SCBlock::InsertBefore(SCInst* position, SCInst* inst) {
  assert(position->block == this);
  Settle(this, inst)->DListNode::InsertBefore(position);
}

void SCBlock::InsertAfter(SCInst* position, SCInst* inst) {
  assert(position->block == this);
  Settle(this, inst)->DListNode::InsertAfter(position);
}

void SCBlock::InsertBeforeCF(SCInst* inst) {
  SCInst* last = GetCFInst();
  last ? InsertBefore(last, inst) : Append(inst);
}

void SCBlock::InsertAfterPhis(SCInst* inst) {
  SCInst* first = GetFirstAfterPhis();
  first ? InsertBefore(first, inst) : Append(inst);
}

// The instruction keeps its block pointer, so only the mark tells that it is no longer in the
// list.
void SCBlock::Remove(SCInst* inst) {
  assert(inst->block == this);
  inst->DListNode::Remove();
  inst->Set(SCINST_REMOVED);
}

// Null when the block is empty or holds nothing but phis; InsertAfterPhis then appends.
SCInst* SCBlock::GetFirstAfterPhis() const {
  SCInst* inst = insts.First();
  while (inst && inst->IsPhi()) inst = inst->Next();
  return inst;
}

SCInst* SCBlock::GetCFInst() const {
  SCInst* last = insts.Last();
  return last && last->IsCF() ? last : nullptr;
}

bool SCBlock::IsFork() const {
  const SCInst* last = GetCFInst();
  return last && last->Is(op::s_cbranch_fork);
}

// Climbs the dominator tree from the given block, so the cost grows with its depth. A block
// dominates itself, and null is dominated by none.
bool SCBlock::DominatesSlow(const SCBlock* block) const {
  while (block && block != this) block = block->dom.parent;
  return block != nullptr;
}

bool SCBlock::DominateOwningFuncExit() const {
  const FuncRegion* func = GetOwningFunc();
  return func && DominatesSlow(func->exit);
}

namespace {

// Whether the wave never comes to the next block this way.
bool LeadsAway(const SCInst* branch) {
  // Conditional branches aren't among these, as a wave may fall through them.
  return branch->Is(op::s_branch, op::s_endpgm, op::ret, op::s_setpc_b64);
}

}  // namespace

// The next block is the one that follows in the layout, not one taken from succs. After an
// s_branch only the target is set, after a conditional branch both can be.
SCWaveSuccessors::SCWaveSuccessors(const SCBlock* block) {
  const SCInst* branch = block->GetCFInst();
  if (!branch || !LeadsAway(branch)) next = block->Next();
  // The first operand with a label decides.
  for (uint32_t i = 0; branch && !target && i < branch->NumSrcs(); ++i)
    if (const SCOperand* operand = branch->GetSrcOperand(i)) target = operand->Label();
}

}  // namespace sc
