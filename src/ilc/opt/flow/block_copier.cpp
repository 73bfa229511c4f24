/*
 * Clones a run of blocks in two passes, with tables from each original's id to its copy. The first
 * pass makes the blocks and instructions, whose inputs still name the originals. The second copies
 * inner edges and region records and turns inputs to the copies, which by then all exist. Begin
 * has to come before each new copy, or entries of the last one would still apply; Replace comes
 * between Begin and Copy. The tables stay filled afterwards, so that the caller can ask CopyOf
 * while it connects the edges.
 */
#include "ilc/opt/flow/block_copier.h"

namespace ilc {

BlockCopier::BlockCopier(CFG* cfg)
    : cfg_(cfg),
      insts_(&cfg->compiler->passArena, static_cast<uint32_t>(cfg->numInsts)),
      blocks_(&cfg->compiler->passArena, cfg->numBlocks),
      copied_(&cfg->compiler->passArena, 64),
      copiedBlocks_(&cfg->compiler->passArena, 16),
      originals_(&cfg->compiler->passArena, 16) {}

// A jump table's blocks belong to more than one region.
bool BlockCopier::CanCopy(const Block* first, const Block* last) {
  // The end is the block behind `last`, so `last` is looked at, too.
  for (const Block* block = first; block != last->Next(); block = block->Next())
    if (block->Is(BlockKind::JumpTableHeader)) return false;
  return true;
}

// Clears only the entries that were set, so the cost follows the size of the last copy and not
// that of the program.
void BlockCopier::Begin() {
  for (uint32_t id : copied_) insts_[id] = nullptr;
  for (uint32_t id : copiedBlocks_) blocks_[id] = nullptr;
  copied_.clear();
  copiedBlocks_.clear();
}

// A value that stands in the stretch itself is cloned later, and its clone then takes the place of
// `by`.
void BlockCopier::Replace(IRInst* value, IRInst* by) {
  insts_[value->id] = by;
  copied_.push_back(static_cast<uint32_t>(value->id));
}

IRInst* BlockCopier::CopyOf(IRInst* value) const {
  // Without an entry a value stands for itself: what is defined outside the stretch is shared by
  // both.
  IRInst* copy = value ? insts_[value->id] : nullptr;
  return copy ? copy : value;
}

Block* BlockCopier::CopyOf(Block* block) const {
  Block* copy = block ? blocks_[block->id] : nullptr;
  return copy ? copy : block;
}

void BlockCopier::Copy(Block* first, Block* last, Block* position) {
  originals_.clear();
  // The list is complete before anything is inserted, so both passes go over originals alone.
  for (Block* block = first; block != last; block = block->Next()) originals_.push_back(block);
  originals_.push_back(last);
  for (Block* block : originals_) {
    Block* copy = NewCopy(block);
    cfg_->InsertAfter(position, copy);
    position = copy;
    CopyInstructions(block, copy);
  }
  // Phis of loops read what comes later.
  for (Block* block : originals_) {
    Block* copy = CopyOf(block);
    // A block that is its own copy lies outside the stretch, so its edge is skipped. The others
    // keep their order, which phi inputs depend on.
    for (Block* successor : block->successors)
      if (CopyOf(successor) != successor) copy->successors.push_back(CopyOf(successor));
    for (Block* predecessor : block->predecessors)
      if (CopyOf(predecessor) != predecessor) copy->predecessors.push_back(CopyOf(predecessor));
    CopyRegion(block, copy);
    ReadCopies(copy);
  }
}

Block* BlockCopier::NewCopy(Block* block) {
  Block* copy = cfg_->NewBlock(block->kind);
  copy->ifDepth = block->ifDepth;
  copy->routine = block->routine;
  blocks_[block->id] = copy;
  copiedBlocks_.push_back(block->id);
  return copy;
}

void BlockCopier::CopyInstructions(Block* block, Block* copy) {
  for (IRInst* inst : block->insts) {
    IRInst* clone = Clone(inst);
    // A result numbered by its own id gets the clone's id: 57 in instruction 57 becomes 90 in
    // clone 90. Any other number is kept.
    if (clone->destType == RegR && clone->destNumber == inst->id) clone->destNumber = clone->id;
    copy->Append(clone);
    Replace(inst, clone);
  }
}

void BlockCopier::ReadCopies(Block* copy) {
  for (IRInst* inst : copy->insts)
    for (int i = 1; i <= inst->NumInputs(); ++i) {
      IRInst* value = CopyOf(inst->GetParm(i));
      if (value != inst->GetParm(i)) inst->SetParm(i, value);
    }
}

// Each header makes a record of its own, which comes before the blocks that name it.
void BlockCopier::CopyRegion(const Block* block, Block* copy) {
  switch (block->kind) {
    case BlockKind::IfHeader: {
      auto* region = cfg_->arena->New<IfRegion>(*block->ifRegion);
      for (Block** part :
           {&region->header, &region->thenBlock, &region->elseBlock, &region->footer, &region->switchBlock})
        *part = CopyOf(*part);
      region->condition = CopyOf(region->condition);
      copy->ifRegion = region;
      break;
    }
    case BlockKind::IfFooter:
      // The header was handled earlier in this pass, so its copy has its new record already. This
      // needs the header to be in the stretch.
      copy->ifRegion = CopyOf(block->ifRegion->header)->ifRegion;
      break;
    case BlockKind::LoopHeader: {
      auto* region = cfg_->arena->New<LoopRegion>(*block->loop);
      for (Block** part : {&region->header, &region->footer, &region->postFooter}) *part = CopyOf(*part);
      region->start = CopyOf(region->start);
      copy->loop = region;
      break;
    }
    case BlockKind::LoopFooter:
    case BlockKind::PostLoopFooter:
    case BlockKind::Break:
    case BlockKind::Continue:
      copy->loop = CopyOf(block->loop->header)->loop;
      break;
    case BlockKind::Call: {
      Subroutine* callee = copy->subroutine = block->subroutine;
      // Entry phis have an input for each caller, in the callers' order and counted from 1: the
      // caller at index 2 has input 3. The copy becomes the last caller, so its input is added at
      // the end, too, with what the original call passes.
      const int call = callee->callers.Find(const_cast<Block*>(block)) + 1;
      callee->callers.push_back(copy);
      for (IRInst* phi = callee->entry->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next()) {
        const int input = phi->AddInput();
        phi->CopyOperand(input, phi->In(call));
        phi->SetParm(input, CopyOf(phi->GetParm(input)));
      }
      break;
    }
    case BlockKind::SyncBarrier:
      copy->barrier = CopyOf(block->barrier);
      break;
    case BlockKind::InlineFuncEnd:
      copy->function = block->function;
      break;
    default:
      break;
  }
}

}  // namespace ilc
