/*
 * Copies the body of a loop one or more times, before the loop or at the end of its body, and
 * keeps the header's phis right. The constructor notes for each phi what it has now and what the
 * body leaves in it. WriteOne puts one copy on the edge between from_ and to_ and moves these on,
 * and Write then connects the last values to the phis. CanWrite must have held for the loop
 * before.
 */
#include "ilc/opt/loops/iterations.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/values/trace.h"

namespace ilc {

// Inputs of phis count from 1, predecessors from 0. The entry edge is simply the other one, so the
// header must have two predecessors.
int BackEdgeOf(const LoopRegion* loop) { return loop->header->WhichPredecessor(loop->footer) + 1; }
int EntryEdgeOf(const LoopRegion* loop) { return BackEdgeOf(loop) == 1 ? 2 : 1; }

// The count is taken as signed, so one with the bits 0xFFFFFFFF gives 0 rounds.
int32_t CountOf(const LoopRegion* loop) {
  const Value count = loop->isWhile ? Value{} : TraceValue(loop->start->In(1));
  return count.IsConstant() ? std::max(0, static_cast<int32_t>(count.bits)) : -1;
}

// A swizzled input isn't the value of one instruction as it stands, so a move at the end of the
// predecessor makes it one. Gives null where the phi has no instruction as input.
IRInst* ValueOnEdge(IRInst* phi, int edge) {
  const Operand& value = phi->In(edge);
  if (!value.parm() || IsStraightSwizzle(value.swizzle)) return value.parm();
  IRInst* move = NewIRInst(IrMovFloat, phi->cfg);
  move->SetDest(RegR, move->id);
  move->CopyOperand(1, value);
  phi->block->predecessors[edge - 1]->AppendBeforeControl(move);
  return move;
}

bool Iterations::CanWrite(const LoopRegion* loop) {
  const Block* header = loop->header;
  if (loop->numBreaks != 0 || loop->numContinues != 0 || header->predecessors.size() != 2 ||
      loop->footer->predecessors.size() != 1 || header->FirstAfterPhis() != loop->start)
    return false;
  const Block* before = header->predecessors[EntryEdgeOf(loop) - 1];
  for (const IRInst* phi = header->insts.First(); phi->op() == IrPhi; phi = phi->Next())
    if (!phi->GetParm(1) || !phi->GetParm(2)) return false;
  return before->successors.size() == 1 && BlockCopier::CanCopy(header->Next(), loop->footer);
}

Iterations::Iterations(LoopRegion* loop, BlockCopier* copier, Place place)
    : loop_(loop), copier_(*copier), carried_(&loop->header->cfg->compiler->passArena, 8) {
  CFG* cfg = loop->header->cfg;
  const int entry = EntryEdgeOf(loop), back = BackEdgeOf(loop);
  for (IRInst* phi = loop->header->insts.First(); phi->op() == IrPhi; phi = phi->Next()) {
    IRInst* last = ValueOnEdge(phi, back);
    // Copies before the loop begin with what enters it; copies in the body go on from what the
    // body has just left.
    carried_.push_back({phi, last, place == BeforeLoop ? ValueOnEdge(phi, entry) : last});
  }
  // What stands in the footer belongs to the body.
  last_ = loop->footer->predecessors[0];
  // Moves that ValueOnEdge made for the back edge stand in the footer as well. They are taken
  // along here, so that each copy has its own.
  if (!loop->footer->insts.IsEmpty()) {
    Block* end = cfg->NewBlock();
    cfg->InsertBefore(loop->footer, end);
    cfg->SplitEdge(last_, loop->footer, end);
    while (IRInst* inst = loop->footer->insts.First()) {
      inst->Remove();
      end->Append(inst);
    }
    last_ = end;
  }
  first_ = loop->header->Next();
  to_ = place == BeforeLoop ? loop->header : loop->footer;
  from_ = place == BeforeLoop ? loop->header->predecessors[entry - 1] : last_;
}

// All phis are replaced before the blocks are copied, and their new values are read only
// afterwards. For i + 1 starting at 0, the first copy computes 0 + 1 and the second adds 1 to
// that.
void Iterations::WriteOne() {
  copier_.Begin();
  for (const Carried& value : carried_) copier_.Replace(value.phi, value.now);
  copier_.Copy(first_, last_, to_->Prev());
  for (Carried& value : carried_) value.now = copier_.CopyOf(value.last);
  Block* end = copier_.CopyOf(last_);
  to_->cfg->SplitEdge(from_, to_, copier_.CopyOf(first_), end);
  from_ = end;
}

// The values already have their channels in order, so the old swizzle of the input must not be
// applied again. The loop's own count isn't changed here.
void Iterations::Write(int32_t count) {
  for (int32_t i = 0; i < count; ++i) WriteOne();
  const int edge = to_ == loop_->header ? EntryEdgeOf(loop_) : BackEdgeOf(loop_);
  for (const Carried& value : carried_) {
    value.phi->SetParm(edge, value.now);
    value.phi->In(edge).swizzle = kXYZW;
  }
}

// Without a round the phis keep what they had on entry. Their uses are replaced while the
// predecessors are still there to take a move.
void RemoveLoop(LoopRegion* loop) {
  const int entry = EntryEdgeOf(loop);
  while (IRInst* phi = loop->header->insts.First()) {
    if (phi->op() != IrPhi) break;
    phi->ReplaceUses(ValueOnEdge(phi, entry));
    phi->Kill();
  }
  RemoveBlocks(loop->header->Next(), loop->footer);
  DissolveLoop(loop);
}

}  // namespace ilc
