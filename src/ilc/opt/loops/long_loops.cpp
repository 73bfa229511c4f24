/*
 * Turns loops with a known count above kMostRounds into loops that count for themselves and end by
 * a break. CountDown makes the counter and its test, and EndByBreak builds the blocks around them
 * and puts these between header and body. The regions are brought up to date once, after all loops
 * are done.
 */
#include "ilc/opt/loops/long_loops.h"

#include "ilc/opt/flow/regions.h"
#include "ilc/opt/loops/iterations.h"
#include "ilc/opt/values/compute.h"

namespace ilc {
namespace {

constexpr int32_t kMostRounds = 4095;

// Counts down to 0. Gives the test that ends the loop.
IRInst* CountDown(LoopRegion* loop, Block* place) {
  // The test reads the phi, not the decreased value. With a count of 5000 the body sees 5000 down
  // to 1, and the next round finds 0 and leaves before the body.
  CFG* cfg = place->cfg;
  IRInst* left = NewIRInst(IrPhi, cfg);
  left->SetDest(RegR, left->id);
  left->mask = ScalarMask[0];
  left->AddInput();
  left->AddInput();
  loop->header->Insert(left);
  IRInst* next = NewOperation(cfg, IrAddInt, Value::Of(left, 0), Value::OfBits(~0u));
  place->Append(next);
  left->CopyOperand(EntryEdgeOf(loop), loop->start->In(1));
  left->SetParm(BackEdgeOf(loop), next);
  for (int i : {1, 2}) left->In(i).swizzle = ScalarSwizzle[0];
  IRInst* test = NewIRInst(IrCmp1D, cfg);
  test->Data<ComparePayload>().relation = RelIntEq;
  test->SetParm(1, left);
  test->In(1).swizzle = ScalarSwizzle[0];
  return test;
}

void EndByBreak(LoopRegion* loop) {
  CFG* cfg = loop->header->cfg;
  Block *const header = loop->header, *const body = header->successors[0],
               *const exit = header->successors[1];
  Block* const counter = cfg->NewBlock();
  IfRegion* const region = cfg->NewIf(CountDown(loop, counter), nullptr)->ifRegion;
  region->elseBlock = cfg->NewBlock();
  Block* const end = cfg->NewBlock(BlockKind::Break);
  end->loop = loop;
  Block* last = header;
  // The order matters: a region's blocks must stand between its header and footer, and the whole
  // test before the body.
  for (Block* block : {counter, region->header, region->thenBlock, end, region->elseBlock, region->footer}) {
    block->routine = header->routine;
    cfg->InsertAfter(last, block);
    last = block;
  }
  cfg->MakeEdge(counter, region->header);
  cfg->MakeEdge(region->header, region->elseBlock);
  cfg->MakeEdge(region->elseBlock, region->footer);
  cfg->SplitEdge(header, body, counter, region->footer);
  // What the loop leaves when it has counted, it leaves by the break.
  cfg->SplitEdge(exit, exit->successors[0], end);
  // These have to move before their old block is removed, which would take them with it.
  while (IRInst* inst = exit->insts.First()) {
    inst->Remove();
    end->Append(inst);
  }
  cfg->RemoveEdge(exit, end);
  cfg->MakeEdge(region->thenBlock, end);
  RemoveBlocks(exit, exit);
  loop->start->SetOpCode(IrWhileStart);
  loop->isWhile = true;
}

}  // namespace

void CountLongLoops(CFG* cfg) {
  bool changed = false;
  for (Block* block : cfg->blocks) {
    // An unknown count is -1 and so stays below the limit. The counter's phi has just two inputs,
    // hence the two predecessors.
    if (!block->IsLoopHeader() || block->loop->isWhile || CountOf(block->loop) <= kMostRounds ||
        block->predecessors.size() != 2)
      continue;
    EndByBreak(block->loop);
    changed = true;
  }
  if (changed) UpdateRegions(cfg);
}

}  // namespace ilc
