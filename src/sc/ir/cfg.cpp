// The graph and its edits, which keep edges, regions and dominator trees right.
#include "sc/ir/cfg.h"

#include "sc/core/compiler.h"
#include "sc/ir/subr_descriptor.h"

namespace sc {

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

void AddEdge(SCBlock* from, SCBlock* to) {
  if (HasEdge(from, to)) return;
  from->succs.push_back(to);
  to->preds.push_back(from);
}

void RemoveEdge(SCBlock* from, SCBlock* to) {
  from->RemoveSuccessor(from->WhichSuccessor(to));
  to->RemovePredecessor(to->WhichPredecessor(from));
}

// Few blocks have many successors, but joins may have many predecessors.
bool HasEdge(const SCBlock* from, const SCBlock* to) { return from->WhichSuccessor(to) >= 0; }

void AddSequencingEdge(SCBlock* from, SCBlock* to) {
  if (HasSequencingEdge(from, to)) return;
  from->seqSuccs.push_back(to);
  to->seqPreds.push_back(from);
}

bool HasSequencingEdge(const SCBlock* from, const SCBlock* to) {
  return from->WhichSequencingSuccessor(to) >= 0;
}

void MoveEdgeEnd(SCBlock* block, SCBlock* old, SCBlock* now) {
  if (!HasEdge(block, old)) return;
  block->ReplaceSuccessor(old, now);
  old->RemovePredecessor(old->WhichPredecessor(block));
  now->preds.push_back(block);
}

void MoveEdgeStart(SCBlock* block, SCBlock* old, SCBlock* now) {
  if (!HasEdge(old, block)) return;
  block->ReplacePredecessor(old, now);
  old->RemoveSuccessor(old->WhichSuccessor(block));
  now->succs.push_back(block);
}

void AddCallEdge(SCBlock* block, FuncRegion* func, int position) {
  block->calledFunc = func;
  if (position < 0) {
    func->callSites.push_back(block);
  } else {
    func->callSites[position] = block;
  }
}

// ---- splitting and fusing ----

namespace {

using Tree = TreeLinks<SCBlock> SCBlock::*;

bool IsInTree(Tree tree, const SCBlock* block) {
  const bool isRoot = tree == &SCBlock::dom ? block->IsFuncEntry() : block->IsFuncExit();
  return isRoot || (block->*tree).parent || (block->*tree).firstChild;
}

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

// Whether every path from the block's parent in the tree to the block leads over the edge from the parent.
// `others` are the block's neighbours on that side, `parent` among them.
bool IsOnlyPath(Tree tree, SCBlock* parent, SCBlock* block, const Vector<SCBlock*>& others) {
  for (SCBlock* other : others) {
    if (other == parent) continue;
    // A neighbour below the block lies on a path back to it, and one outside the tree on none.
    while (other && other != block && other != parent) other = (other->*tree).parent;
    if (other == parent) return false;
  }
  return true;
}

// Finds the place of a new block between two neighbours, of which `upper` may be the other's parent.
void InsertIntoTree(Tree tree, SCBlock* mid, SCBlock* upper, SCBlock* lower, const Vector<SCBlock*>& uppers) {
  if (!IsInTree(tree, upper)) return;
  if ((lower->*tree).parent == upper && IsOnlyPath(tree, upper, lower, uppers)) {
    TakePlace(tree, mid, lower);
    SetOnlyChild(tree, mid, lower);
  } else if (tree == &SCBlock::dom) {
    AddDomRelation(upper, mid);
  } else {
    AddPostDomRelation(upper, mid);
  }
}

}  // namespace

SCBlock* CreateBlockOnEdge(SCBlock* from, SCBlock* to, bool afterFrom) {
  SCCFG* cfg = from->cfg;
  SCBlock* mid = afterFrom ? cfg->CreateBlockAfter(from) : cfg->CreateBlockBefore(to);
  mid->location = from->location;
  mid->region = from->GetRegionBehind();
  InsertIntoTree(&SCBlock::dom, mid, from, to, to->preds);
  InsertIntoTree(&SCBlock::postDom, mid, to, from, from->succs);
  from->ReplaceSuccessor(to, mid);
  to->ReplacePredecessor(from, mid);
  mid->preds.push_back(from);
  mid->succs.push_back(to);
  return mid;
}

void RetargetBranch(SCBlock* block, const SCBlock* old, SCBlock* now) {
  SCInst* branch = block->GetCFInst();
  for (uint32_t i = 0; branch && i < branch->NumSrcs(); ++i)
    if (branch->GetSrcOperand(i)->Label() == old) branch->SetSrcLabel(i, now);
}

namespace {

// Calls stay in their block. Branches go where the edges go.
SCInst* GetBranch(const SCBlock* block) {
  SCInst* last = block->GetCFInst();
  return last && !last->Is(op::call, op::hcall) ? last : nullptr;
}

int32_t GetLocationBehind(const SCBlock* block) {
  if (block->NumSuccs() == 1) return block->GetSuccessor(0)->location;
  return block->HasInstructions() ? block->insts.Last()->location : block->location;
}

void MoveInstructions(SCInst* first, SCBlock* to) {
  for (SCInst *inst = first, *next; inst; inst = next) {
    next = inst->Next();
    inst->block->Remove(inst);
    to->Append(inst);
  }
}

using Edges = Vector<SCBlock*> SCBlock::*;

// Successors keep their order, and in their own lists the place of the block that had them.
void MoveEdges(Edges out, Edges in, SCBlock* from, SCBlock* to) {
  for (SCBlock* succ : from->*out) {
    Vector<SCBlock*>& preds = succ->*in;
    preds[preds.Find(from)] = to;
    (to->*out).push_back(succ);
  }
  (from->*out).clear();
}

void MoveSuccessors(SCBlock* from, SCBlock* to) {
  MoveEdges(&SCBlock::succs, &SCBlock::preds, from, to);
  MoveEdges(&SCBlock::seqSuccs, &SCBlock::seqPreds, from, to);
}

void DivideTreePlaces(SCBlock* block, SCBlock* behind) {
  if (IsInTree(&SCBlock::dom, block)) {
    TakeChildren(&SCBlock::dom, behind, block);
    SetOnlyChild(&SCBlock::dom, block, behind);
  }
  if (IsInTree(&SCBlock::postDom, block)) {
    TakePlace(&SCBlock::postDom, behind, block);
    AddPostDomRelation(behind, block);
  }
}

void MoveCall(SCBlock* from, SCBlock* to) {
  if (!from->calledFunc) return;
  AddCallEdge(to, from->calledFunc, from->calledFunc->callSites.Find(from));
  from->calledFunc = nullptr;
}

// What made a block special in its region was either where it begins or where it ends.
void DivideRoles(SCBlock* block, SCBlock* behind) {
  CFRegion* region = block->region;
  behind->region = block->GetRegionBehind();
  if (!region) return;
  if (region->IsFuncRegion()) {
    if (region->exit == block) region->exit = behind;
  } else if (region->IsWhileLoop()) {
    if (region->footer == block) region->footer = behind;
  } else if (region->header == block) {
    region->header = behind;
    block->region = region->parent;
  }
}

}  // namespace

// Callers put blocks before the result. Before the block that a loop leads to they would lie in the loop, so
// that one is always split.
SCBlock* SCCFG::SplitBlockBefore(SCBlock* block, SCInst* inst) {
  assert(!inst || (inst->block == block && !inst->IsPhi()));
  if (inst && !inst->Prev() && block->NumPreds() == 1 && !block->IsPostLoopFooter()) return block;
  if (!inst && block->NumSuccs() == 1) {
    SCBlock* succ = block->GetSuccessor(0);
    if (succ->NumPreds() == 1 && !succ->IsPostLoopFooter()) return succ;
  }
  if (!inst) inst = GetBranch(block);

  SCBlock* behind = CreateBlockAfter(block);
  behind->nonResidential = block->nonResidential;
  behind->wholeQuad = block->wholeQuad;
  behind->location = inst ? inst->location : GetLocationBehind(block);
  MoveSuccessors(block, behind);
  AddEdge(block, behind);
  DivideTreePlaces(block, behind);
  DivideRoles(block, behind);
  if (inst) {
    MoveInstructions(inst, behind);
    MoveCall(block, behind);
  }
  return behind;
}

namespace {

bool HasOneEdge(const SCBlock* block, const SCBlock* next) {
  return block->NumSuccs() == 1 && block->GetSuccessor(0) == next && next->NumPreds() == 1 &&
         block->seqSuccs.empty() && next->seqPreds.empty();
}

bool HasBorder(const SCBlock* block, const SCBlock* next) {
  const CFRegion* region = block->region;
  return next->region != region ||
         (region && (region->header == block || region->header == next || region->IfEnd() == next));
}

bool CanFuse(const SCBlock* block, const SCBlock* next) {
  return HasOneEdge(block, next) && !HasBorder(block, next) && !block->GetCFInst() && !block->calledFunc &&
         !next->calledFunc && !(next->HasInstructions() && next->insts.First()->IsPhi()) &&
         block->nonResidential == next->nonResidential && block->wholeQuad == next->wholeQuad;
}

}  // namespace

bool FuseAdjacentBlocks(SCBlock* block) {
  SCBlock* next = block->Next();
  if (!next || !CanFuse(block, next)) return false;

  MoveInstructions(next->insts.First(), block);
  RemoveEdge(block, next);
  MoveSuccessors(next, block);
  if (block->region && block->region->footer == next) block->region->footer = block;
  TakeChildren(&SCBlock::dom, block, next);
  if (next->postDom.parent) {
    RemovePostDomRelation(next, block);
    TakePlace(&SCBlock::postDom, block, next);
  }
  next->RemoveAndDelete();
  return true;
}

}  // namespace sc
