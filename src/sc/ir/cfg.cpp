#include "sc/ir/cfg.h"

#include "sc/core/compiler.h"
#include "sc/ir/subr_descriptor.h"

// ---- the graph ----

SCCFG::SCCFG(CompilerBase* compiler)
    : compiler(compiler), subrs(&compiler->irArena, 2), roots_(&compiler->irArena, 16) {}

SCBlock* SCCFG::CreateBlockAtEnd() {
  SCBlock* block = compiler->irArena.New<SCBlock>(this, &compiler->irArena, nextBlockId_++);
  blocks.Append(block);
  return block;
}

SCBlock* SCCFG::CreateBlockBefore(SCBlock* block) {
  SCBlock* created = CreateBlockAtEnd();
  created->DListNode::Remove();
  created->DListNode::InsertBefore(block);
  return created;
}

SCBlock* SCCFG::CreateBlockAfter(SCBlock* block) {
  SCBlock* next = block->Next();
  return next ? CreateBlockBefore(next) : CreateBlockAtEnd();
}

void SCCFG::DeleteBlock(SCBlock* block) {
  assert(block->preds.empty() && block->succs.empty());
  for (SCInst* inst : block->insts) RemoveFromRootSet(inst);
  block->DListNode::Remove();
}

namespace {

SCBlock* FindMain(const SCCFG& cfg, SCBlock* CFRegion::*end) {
  for (FuncRegion* func : cfg.functions)
    if (func->isMain) return func->*end;
  return nullptr;
}

}  // namespace

SCBlock* SCCFG::GetMainEntry() const { return FindMain(*this, &CFRegion::header); }
SCBlock* SCCFG::GetMainExit() const { return FindMain(*this, &CFRegion::exit); }

SubrDescriptor* SCCFG::AppendNewSubrDescriptor() {
  Arena* arena = &compiler->irArena;
  auto* subr = arena->New<SubrDescriptor>(compiler, arena, static_cast<int32_t>(subrs.size()));
  subrs.push_back(subr);
  return subr;
}

// ---- edges ----

void SCCFGAddEdge(SCBlock* from, SCBlock* to) {
  if (SCCFGHasEdge(from, to)) return;
  from->succs.push_back(to);
  to->preds.push_back(from);
}

void SCCFGRemoveEdge(SCBlock* from, SCBlock* to) {
  from->succs.RemoveAt(static_cast<uint32_t>(from->WhichSuccessor(to)));
  to->preds.RemoveAt(static_cast<uint32_t>(to->WhichPredecessor(from)));
}

// Few blocks have many successors, but joins may have many predecessors.
bool SCCFGHasEdge(const SCBlock* from, const SCBlock* to) { return from->WhichSuccessor(to) >= 0; }

void SCCFGAddSequencingEdge(SCBlock* from, SCBlock* to) {
  if (SCCFGHasSequencingEdge(from, to)) return;
  from->seqSuccs.push_back(to);
  to->seqPreds.push_back(from);
}

bool SCCFGHasSequencingEdge(const SCBlock* from, const SCBlock* to) {
  return from->seqSuccs.Contains(const_cast<SCBlock*>(to));
}

void SCReplaceSuccessor(SCBlock* block, SCBlock* old, SCBlock* now) {
  const int place = block->WhichSuccessor(old);
  if (place < 0) return;
  block->succs[static_cast<uint32_t>(place)] = now;
  old->preds.RemoveAt(static_cast<uint32_t>(old->WhichPredecessor(block)));
  now->preds.push_back(block);
}

void SCReplacePredecessor(SCBlock* block, SCBlock* old, SCBlock* now) {
  const int place = block->WhichPredecessor(old);
  if (place < 0) return;
  block->preds[static_cast<uint32_t>(place)] = now;
  old->succs.RemoveAt(static_cast<uint32_t>(old->WhichSuccessor(block)));
  now->succs.push_back(block);
}

void SCCFGAddCallEdge(SCBlock* block, FuncRegion* func, int position) {
  block->calledFunc = func;
  if (position < 0) {
    func->callSites.push_back(block);
  } else {
    func->callSites[static_cast<uint32_t>(position)] = block;
  }
}

// ---- splitting and fusing ----

namespace {

using Tree = SCBlock::TreeLinks SCBlock::*;

bool IsInTree(Tree tree, SCBlock* block) { return (block->*tree).parent || (block->*tree).firstChild; }

// Puts a new block into the tree in place of another one, which keeps its children.
void TakePlace(Tree tree, SCBlock* now, SCBlock* old) {
  SCBlock* parent = (old->*tree).parent;
  (now->*tree).parent = parent;
  (now->*tree).next = (old->*tree).next;
  (old->*tree).parent = nullptr;
  (old->*tree).next = nullptr;
  if (!parent) return;
  SCBlock** place = &(parent->*tree).firstChild;
  while (*place != old) place = &((*place)->*tree).next;
  *place = now;
}

void TakeChildren(Tree tree, SCBlock* now, SCBlock* old) {
  (now->*tree).firstChild = (old->*tree).firstChild;
  (old->*tree).firstChild = nullptr;
  for (SCBlock* child = (now->*tree).firstChild; child; child = (child->*tree).next)
    (child->*tree).parent = now;
}

void SetOnlyChild(Tree tree, SCBlock* parent, SCBlock* child) {
  (parent->*tree).firstChild = child;
  (child->*tree).parent = parent;
  (child->*tree).next = nullptr;
}

// Whether every way from the block's parent in the tree to the block leads over the edge from the parent.
// `others` are the block's neighbours on that side, `parent` among them.
bool IsOnlyWay(Tree tree, SCBlock* parent, SCBlock* block, const Vector<SCBlock*>& others) {
  for (SCBlock* other : others) {
    if (other == parent) continue;
    // A neighbour below the block lies on a way back to it, and one outside the tree on none.
    while (other && other != block && other != parent) other = (other->*tree).parent;
    if (other == parent) return false;
  }
  return true;
}

// Finds the place of a new block between two neighbours, of which `upper` may be the other's parent.
void InsertIntoTree(Tree tree, SCBlock* mid, SCBlock* upper, SCBlock* lower, const Vector<SCBlock*>& uppers) {
  if (!IsInTree(tree, upper)) return;
  if ((lower->*tree).parent == upper && IsOnlyWay(tree, upper, lower, uppers)) {
    TakePlace(tree, mid, lower);
    SetOnlyChild(tree, mid, lower);
  } else if (tree == &SCBlock::dom) {
    SCCFGAddDirectDomRelation(upper, mid);
  } else {
    SCCFGAddDirectPostDomRelation(upper, mid);
  }
}

// The innermost region that holds both blocks.
CFRegion* CommonRegion(const SCBlock* a, const SCBlock* b) {
  CFRegion* region = a->region;
  while (region && b->region && !b->region->EnclosedIn(region)) region = region->parent;
  return region;
}

}  // namespace

SCBlock* SCCFGCreateBlockOnEdge(SCBlock* from, SCBlock* to, bool afterFrom) {
  SCCFG* cfg = from->cfg;
  SCBlock* mid = afterFrom ? cfg->CreateBlockAfter(from) : cfg->CreateBlockBefore(to);
  mid->location = from->location;
  mid->region = CommonRegion(from, to);
  InsertIntoTree(&SCBlock::dom, mid, from, to, to->preds);
  InsertIntoTree(&SCBlock::postDom, mid, to, from, from->succs);
  from->succs[static_cast<uint32_t>(from->WhichSuccessor(to))] = mid;
  to->preds[static_cast<uint32_t>(to->WhichPredecessor(from))] = mid;
  mid->preds.push_back(from);
  mid->succs.push_back(to);
  return mid;
}

namespace {

int32_t LocationBehind(const SCBlock* block) {
  if (block->NumSuccs() == 1) return block->GetSuccessor(0)->location;
  return block->HasInstructions() ? block->insts.Last()->location[1] : block->location;
}

void MoveInstructions(SCInst* first, SCBlock* to) {
  for (SCInst *inst = first, *next; inst; inst = next) {
    next = inst->Next();
    inst->block->Remove(inst);
    to->Append(inst);
  }
}

// The edges, and with them the places in the trees, go over to the block behind.
void MoveSuccessors(SCBlock* block, SCBlock* behind) {
  while (!block->succs.empty()) SCReplacePredecessor(block->GetSuccessor(0), block, behind);
  SCCFGAddEdge(block, behind);
  if (IsInTree(&SCBlock::dom, block)) {
    TakeChildren(&SCBlock::dom, behind, block);
    SetOnlyChild(&SCBlock::dom, block, behind);
  }
  if (IsInTree(&SCBlock::postDom, block)) {
    TakePlace(&SCBlock::postDom, behind, block);
    SetOnlyChild(&SCBlock::postDom, behind, block);
  }
}

void MoveCall(SCBlock* from, SCBlock* to) {
  if (!from->calledFunc) return;
  const int site = from->calledFunc->callSites.Find(from);
  SCCFGAddCallEdge(to, from->calledFunc, site);
  from->calledFunc = nullptr;
}

}  // namespace

SCBlock* SCCFG::SplitBlockBefore(SCBlock* block, SCInst* inst) {
  assert(!inst || (inst->block == block && !inst->IsPhi()));
  if (inst && !inst->Prev() && block->NumPreds() == 1) return block;
  if (!inst && block->NumSuccs() == 1 && block->GetSuccessor(0)->NumPreds() == 1)
    return block->GetSuccessor(0);

  SCBlock* behind = CreateBlockAfter(block);
  behind->region = block->region;
  behind->nonResidential = block->nonResidential;
  behind->location = inst ? inst->location[1] : LocationBehind(block);
  MoveSuccessors(block, behind);
  if (inst) {
    MoveInstructions(inst, behind);
    MoveCall(block, behind);
  }
  return behind;
}

namespace {

bool BelongTogether(const SCBlock* block, const SCBlock* next) {
  const CFRegion* region = block->region;
  return block->NumSuccs() == 1 && block->GetSuccessor(0) == next && next->NumPreds() == 1 &&
         !block->GetCFInst() && !block->calledFunc && !next->calledFunc &&
         block->nonResidential == next->nonResidential && next->region == region &&
         !(next->HasInstructions() && next->insts.First()->IsPhi()) &&
         !(region && (region->header == block || region->header == next || region->exit == next ||
                      (region->IsIfWithBreak() && region->footer == next)));
}

}  // namespace

bool SCCFGFuseAdjacentBlocks(SCBlock* block) {
  SCBlock* next = block->Next();
  if (!next || !BelongTogether(block, next)) return false;

  MoveInstructions(next->insts.First(), block);
  SCCFGRemoveEdge(block, next);
  while (!next->succs.empty()) SCReplacePredecessor(next->GetSuccessor(0), next, block);
  if (block->region && block->region->footer == next) block->region->footer = block;
  TakeChildren(&SCBlock::dom, block, next);
  if (next->postDom.parent) {
    SCCFGRemoveDirectPostDomRelation(next, block);
    TakePlace(&SCBlock::postDom, block, next);
  }
  block->cfg->DeleteBlock(next);
  return true;
}
