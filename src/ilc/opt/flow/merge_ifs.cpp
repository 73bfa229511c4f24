/*
 * Moves the work of one if into a later one with the same condition. MergeIfs goes through the
 * headers in order, finds the if that ends before each and lets IfMerger move its paths and phis
 * over. Blocks and edges stay as they are, so the dominators found at the start hold to the end,
 * and of three such ifs in a row the work can travel on to the last.
 */
#include "ilc/opt/flow/merge_ifs.h"

#include "ilc/ir/dominators.h"
#include "ilc/opt/dead_code.h"
#include "ilc/opt/loops/iterations.h"

namespace ilc {
namespace {

bool HasOneBlockPaths(const IfRegion& region) {
  for (const Block* path : {region.thenBlock, region.elseBlock})
    if (!path->Is(BlockKind::Simple) || path->predecessors.size() != 1 || path->successors.size() != 1 ||
        path->successors[0] != region.footer)
      return false;
  return region.footer->predecessors.size() == 2;
}

// In SSA form the same definition means the same value. Operands are compared place by place, so a
// < b and b > a count as different.
bool AskForTheSame(const IRInst* a, const IRInst* b) {
  if (a->op() != b->op() || (a->op() != IrCmp1D && a->op() != IrCmp2) ||
      a->Data<ComparePayload>().relation != b->Data<ComparePayload>().relation)
    return false;
  for (int i = 1; i <= a->OperationInputs(); ++i) {
    const Operand &p = a->In(i), &q = b->In(i);
    if (p.parm() != q.parm() || FindBroadcastSwizzle(p.swizzle) != FindBroadcastSwizzle(q.swizzle) ||
        p.negate != q.negate || p.absolute != q.absolute)
      return false;
  }
  return true;
}

class IfMerger {
 public:
  IfMerger(const Dominators& dominators, IfRegion* first, IfRegion* second)
      : dominators_(dominators), first_(first), second_(second) {}

  // The first if's instructions move past whatever stands between the two, so they must be pure.
  // The second if's own instructions stay where they are and aren't looked at.
  bool MayMerge() const {
    if (!HasOneBlockPaths(*first_) || !AskForTheSame(first_->condition, second_->condition)) return false;
    for (const Block* path : {first_->thenBlock, first_->elseBlock})
      for (const IRInst* inst : path->insts)
        if (!IsPure(inst)) return false;
    // What the first if has chosen may be read where it is known which path was taken, or behind both ifs.
    for (const IRInst* phi = first_->footer->insts.First(); phi && phi->op() == IrPhi; phi = phi->Next()) {
      if (!phi->GetParm(1) || !phi->GetParm(2)) return false;
      // A reader between the ifs or in the second header stops the merge, as the phi will stand
      // behind it.
      for (const Operand* use = phi->readers().first(); use; use = use->NextReader())
        if (!PathOf(*use) && !dominators_.Dominates(second_->footer, use->reader()->block)) return false;
    }
    return true;
  }

  void Run() {
    Block* const footer = first_->footer;
    const int thenInput = footer->WhichPredecessor(first_->thenBlock) + 1;
    // The two footers may count their paths in different order; then the phi's inputs trade places
    // after the move.
    const bool isTurned = thenInput != second_->footer->WhichPredecessor(second_->thenBlock) + 1;
    while (IRInst* phi = footer->insts.First()) {
      if (phi->op() != IrPhi) break;
      for (Operand *use = phi->readers().first(), *next; use; use = next) {
        // SetParm takes the use off this phi's readers, so the next one is read before.
        next = use->NextReader();
        const Block* path = PathOf(*use);
        if (!path) continue;
        const int edge = path == second_->thenBlock ? thenInput : 3 - thenInput;
        IRInst* const reader = use->reader();
        const int input = reader->IndexOf(*use);
        // What a result keeps of an earlier one stays in its channels.
        if (reader->HasPWInput() && input == reader->NumInputs()) {
          reader->SetParm(input, ValueOnEdge(phi, edge));
          continue;
        }
        // If the phi took its x from the y of a value, a reader of the phi's x now reads that y.
        use->swizzle = CombineSwizzle(phi->In(edge).swizzle, use->swizzle);
        reader->SetParm(input, phi->GetParm(edge));
      }
      phi->Remove();
      second_->footer->Insert(phi);
      if (isTurned) phi->ExchangeSourceOperands(1, 2);
    }
    Move(first_->thenBlock, second_->thenBlock);
    Move(first_->elseBlock, second_->elseBlock);
  }

 private:
  // The second if's path on which something is read; null: elsewhere.
  const Block* PathOf(const Operand& use) const {
    const IRInst* reader = use.reader();
    const Block* block = reader->block;
    // A phi reads on the edge that brings the value, so the block that counts is the predecessor
    // for that input.
    if (reader->op() == IrPhi && block == second_->footer)
      block = block->predecessors.begin()[reader->IndexOf(use) - 1];
    return block == second_->thenBlock || block == second_->elseBlock ? block : nullptr;
  }

  static void Move(Block* from, Block* to) {
    // Goes from the last to the first and puts each in front, so their order stays and they come
    // before what reads them on the second path.
    while (IRInst* inst = from->insts.Last()) {
      inst->Remove();
      to->Insert(inst);
    }
  }

  const Dominators& dominators_;
  IfRegion* const first_;
  IfRegion* const second_;
};

// The if that ends before this one, with nothing but plain code between them.
IfRegion* IfBefore(const IfRegion& region) {
  const Block* block = region.header;
  while (block->predecessors.size() == 1 && block->predecessors[0]->successors.size() == 1) {
    block = block->predecessors[0];
    if (block->IsIfFooter()) return block->ifRegion;
    if (!block->Is(BlockKind::Simple)) return nullptr;
  }
  return nullptr;
}

}  // namespace

void MergeIfs(CFG* cfg) {
  FindDominators(cfg);
  const Dominators dominators(cfg);
  for (const Block* block : cfg->blocks) {
    if (!block->IsIfHeader() || !HasOneBlockPaths(*block->ifRegion)) continue;
    IfRegion* before = IfBefore(*block->ifRegion);
    if (!before) continue;
    IfMerger merger(dominators, before, block->ifRegion);
    if (merger.MayMerge()) merger.Run();
  }
}

}  // namespace ilc
