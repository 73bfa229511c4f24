// Turns ifs whose parts are empty into selects.
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"

namespace sc {
namespace {

// ---- which ifs may go ----

// Blocks from the header to the exit that only lead on.
bool HasEmptyParts(const SCBlock* header) {
  const CFRegion* region = header->region;
  // A block of another region, such as a nested if, rules the header out, and so does running out
  // of blocks before the exit. If the exit follows at once, there is nothing to check.
  for (const SCBlock* block = header->Next(); block != region->exit; block = block->Next())
    if (!block || block->region != region || block->HasInstructions() || block->calledFunc) return false;
  return true;
}

// Whether the exit's first predecessor is on the path of the lanes that take the header's first successor.
// The parts are empty, so each is one chain of blocks.
bool FirstWayComesFirst(const SCBlock* header) {
  const SCBlock* exit = header->region->exit;
  // Starting at the header covers a first successor that is the exit itself: the header is then
  // the predecessor to look for.
  const SCBlock* last = header;
  for (const SCBlock* next = header->GetSuccessor(0); next && next != exit; next = next->GetSuccessor(0))
    last = next;
  return exit->GetPredecessor(0) == last;
}

// Pixels that are killed on one path; a kill can look at the condition by itself.
bool MergesKill(const SCInst* phi, const SCBlock* header) {
  const SCInst* branch = header->GetCFInst();
  const SCInst* kill = phi->GetSrcDef(0);
  // The phi must choose between the kill's result and the mask that went into the kill, on the
  // branch's own condition. The kill's result then already is the merged mask, so no select is
  // needed.
  return kill && kill->Is(op::killnz) && kill->GetSrcOperand(0) == branch->GetSrcOperand(0) &&
         kill->GetSrcOperand(1) == phi->GetSrcOperand(1) && branch->Is(op::if_th_bit1) &&
         FirstWayComesFirst(header);
}

bool CanSelect(const SCInst* phi, const SCBlock* header) {
  // A select has room for two values, one for set bits and one for clear bits.
  if (phi->NumSrcs() != 2) return false;
  if (phi->Dst()->kind == SCMEM_VALIDMASK) return MergesKill(phi, header);
  // The select is a vector instruction, so a phi in any other kind of register keeps its if.
  return phi->Dst()->kind == SCREG_VTEMP;
}

bool CanFlatten(const SCBlock* header) {
  const SCInst* branch = header->GetCFInst();
  // The header test comes before its region is used, and HasEmptyParts before the phis, since
  // FirstWayComesFirst relies on empty parts.
  if (!header->IsIfHeader() || !header->region->IsIfThenElse() || !branch ||
      !branch->Is(op::if_th_bit0, op::if_th_bit1) || !HasEmptyParts(header))
    return false;
  // One phi that can't be replaced keeps the whole if, because Flatten takes away the paths it
  // chooses between.
  for (const SCInst* phi = header->region->exit->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    if (!CanSelect(phi, header)) return false;
  return true;
}

// ---- phis become selects ----

class PhiSelector {
 public:
  // The branch and the edges are read here, so the selector must be made before Flatten removes
  // them. With if_th_bit1 and the first way first, source 0 belongs to the set lanes; if just one
  // of these changes, it is source 1. New instructions go behind the phis, which have to stay at
  // the top of the block.
  explicit PhiSelector(SCBlock* header)
      : cfg_(header->cfg),
        condition_(header->GetCFInst(), 0),
        ofSetLanes_(header->GetCFInst()->Is(op::if_th_bit1) == FirstWayComesFirst(header) ? 0 : 1),
        b_(cfg_->compiler) {
    b_.AfterPhis(header->region->exit);
  }

  void Replace(SCInst* phi) {
    SCOperand* result = phi->Dst();
    SCInst* now = result->kind == SCMEM_VALIDMASK ? phi->GetSrcDef(0) : Select(phi);
    // The new instruction takes over the phi's own result operand, so the users of that result
    // need no change. The root set must be updated while the phi still exists.
    now->SetDstOperand(0, result);
    if (cfg_->IsInRootSet(phi)) cfg_->AddToRootSet(now);
    phi->RemoveAndDelete();
  }

 private:
  SCInst* Select(const SCInst* phi) {
    const SCSource whenSet(phi, ofSetLanes_), whenClear(phi, 1 - ofSetLanes_);
    const uint32_t dwords = phi->Dst()->DwordSize();
    if (dwords == 1) return SelectDword(whenClear, whenSet, 0);
    SCInst* merge = b_.run(op::merge);
    // The selects have to stand before the merge that reads them. Afterwards the builder moves
    // behind the merge, ready for the next phi. A value of two dwords thus becomes two selects and
    // a merge.
    b_.Before(merge);
    for (uint32_t i = 0; i < dwords; ++i) merge->SetSrcOperand(i, SelectDword(whenClear, whenSet, i)->Dst());
    b_.After(merge);
    return merge;
  }

  SCInst* SelectDword(const SCSource& whenClear, const SCSource& whenSet, uint32_t i) {
    return b_.vop(op::v_cndmask_b32, condition_, whenClear.Dword(i), whenSet.Dword(i));
  }

  SCCFG* cfg_;
  const SCSource condition_;
  const uint32_t ofSetLanes_;  // the phis' source for lanes whose bit is set
  SCBuilder b_;
};

bool SelectPhis(SCBlock* header) {
  PhiSelector selector(header);
  bool changed = false;
  for (SCInst* phi : header->region->exit->insts) {
    // Phis stand first in a block and the selects are put behind them, so the loop ends before it
    // reaches its own output.
    if (!phi->IsPhi()) break;
    selector.Replace(phi);
    changed = true;
  }
  return changed;
}

// ---- blocks become one ----

void CutOut(SCBlock* block) {
  // Dominator links and edges are held at both ends, so all must go before the block is deleted.
  // The edge loops take the last entry until none is left, as each removal shortens the list.
  if (block->dom.parent) RemoveDomRelation(block->dom.parent, block);
  if (block->postDom.parent) RemovePostDomRelation(block->postDom.parent, block);
  while (!block->preds.empty()) RemoveEdge(block->preds.back(), block);
  while (!block->succs.empty()) RemoveEdge(block, block->succs.back());
}

void Flatten(SCBlock* header) {
  CFRegion* region = header->region;
  SCBlock* exit = region->exit;
  header->GetCFInst()->RemoveAndDelete();
  // Deleting a part brings the next one up behind the header, until the exit follows it directly.
  while (header->Next() != exit) {
    SCBlock* part = header->Next();
    CutOut(part);
    part->RemoveAndDelete();
  }
  AddEdge(header, exit);
  // The region has lost its parts, so both of its ends move to the enclosing one.
  header->region = exit->region = region->parent;

  // The first call can join the header with the exit and the second with the block after that; the
  // last tries the block before.
  FuseAdjacentBlocks(header);
  FuseAdjacentBlocks(header);
  if (SCBlock* pred = header->GetPredecessor(0)) FuseAdjacentBlocks(pred);
}

}  // namespace

bool FlattenIfs(SCCFG* cfg) {
  // Headers are collected first and flattened later, because Flatten deletes blocks and would
  // disturb the walk over cfg->blocks.
  Vector<SCBlock*> headers(&cfg->compiler->passArena);
  bool changed = false;
  for (SCBlock* block : cfg->blocks) {
    if (!CanFlatten(block)) continue;
    changed |= SelectPhis(block);
    headers.push_back(block);
  }
  for (SCBlock* header : headers) Flatten(header);
  return changed;
}

}  // namespace sc
