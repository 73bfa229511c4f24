// Copies of blocks, whose instructions read each other as the originals do.
#include "sc/opt/loops/block_copier.h"

#include "sc/core/compiler.h"

namespace sc {

BlockCopier::BlockCopier(SCCFG* cfg)
    : cfg_(cfg), blocks_(&cfg->compiler->passArena), insts_(&cfg->compiler->passArena) {}

SCBlock* BlockCopier::CopyOf(const SCBlock* block) const {
  const BlockCopy copy = blocks_[block->id];
  return copy.generation == generation_ ? copy.block : nullptr;
}

SCOperand* BlockCopier::CopyOf(SCOperand* operand) const {
  const SCInst* def = operand->Def();
  if (!def || !def->block || !CopyOf(def->block)) return operand;
  return insts_[def->id]->GetDstOperand(static_cast<uint32_t>(def->Dsts().Find(operand)));
}

SCBlock* BlockCopier::CopyLoopBody(SCBlock* after, const SCBlock* first, const SCBlock* last) {
  ++generation_;
  Vector<const SCBlock*> originals(&cfg_->compiler->passArena);
  for (const SCBlock* block = first; block != last->Next(); block = block->Next()) originals.push_back(block);
  SCBlock* end = after;
  for (const SCBlock* block : originals) end = CopyBlock(block, end);

  CFRegion* open = after->GetRegionBehind();
  for (const SCBlock* block : originals) {
    SCBlock* copy = CopyOf(block);
    const bool opensRegion = block->region->header == block && CopyOf(block->region->IfEnd());
    copy->region = opensRegion ? DuplicateCFRegion(block->region, open) : open;
    open = copy->GetRegionBehind();
    CopyEdges(block, first, last);
    for (SCInst* inst : copy->insts) RedirectDupSrc(inst);
  }

  MoveEdgeStart(after->GetSuccessor(0), after, end);
  AddEdge(after, CopyOf(first));
  return end;
}

SCBlock* BlockCopier::CopyBlock(const SCBlock* block, SCBlock* after) {
  SCBlock* copy = cfg_->CreateBlockAfter(after);
  copy->location = block->location;
  copy->nonResidential = block->nonResidential;
  copy->wholeQuad = block->wholeQuad;
  blocks_[block->id] = {copy, generation_};
  for (const SCInst* inst : block->insts) {
    SCInst* clone = inst->Clone(&cfg_->compiler->instArena, cfg_->compiler);
    insts_[inst->id] = clone;
    copy->Append(clone);
    if (cfg_->IsInRootSet(inst)) cfg_->AddToRootSet(clone);
  }
  if (block->calledFunc) AddCallEdge(copy, block->calledFunc, -1);
  return copy;
}

// Both lists keep their order, on which branches and phis rely. A loop header's own exit edge isn't copied.
void BlockCopier::CopyEdges(const SCBlock* block, const SCBlock* first, const SCBlock* last) const {
  SCBlock* copy = CopyOf(block);
  for (const SCBlock* pred : block->preds)
    if (block != first) copy->preds.push_back(CopyOf(pred));
  for (const SCBlock* succ : block->succs)
    if (block != last && CopyOf(succ)) copy->succs.push_back(CopyOf(succ));
}

CFRegion* BlockCopier::DuplicateCFRegion(CFRegion* region, CFRegion* parent) const {
  Arena& arena = cfg_->compiler->irArena;
  SCBlock* header = CopyOf(region->header);
  SCBlock* end = CopyOf(region->IfEnd());
  CFRegion* copy = nullptr;
  if (region->IsWhileLoop()) {
    copy = arena.New<WhileLoop>(header, end, CopyOf(region->footer), parent->LoopDepth() + 1);
  } else if (const JumpTableRegion* table = region->AsJumpTableRegion()) {
    copy = arena.New<JumpTableRegion>(&arena, header, end);
    copy->AsJumpTableRegion()->targetOffsets.Assign(table->targetOffsets);
  } else if (region->IsIfWithBreak()) {
    copy = arena.New<IfWithBreak>(header, end);
  } else {
    copy = arena.New<IfThenElse>(header, end);
  }
  copy->parent = parent;
  return copy;
}

void BlockCopier::RedirectDupSrc(SCInst* inst) const {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    SCOperand* operand = inst->GetSrcOperand(i);
    if (!operand->IsConstant()) inst->ReplaceSrcOperand(i, CopyOf(operand));
  }
}

}  // namespace sc
