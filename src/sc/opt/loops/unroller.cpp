// Takes the break out of a counted loop, and repeats its body inside it or in its place.
#include "sc/opt/loops/unroller.h"

#include "sc/analysis/dominators.h"
#include "sc/core/compiler.h"
#include "sc/opt/induction_vars.h"

namespace sc {
namespace {

using Source = SCInst::src_desc;

template <class Visit>
void ForEachPhi(const SCBlock* block, Visit visit) {
  for (SCInst* inst : block->insts) {
    if (!inst->IsPhi()) break;
    visit(inst);
  }
}

void SetSource(SCInst* inst, uint32_t i, const Source& source) {
  inst->SetSrcOperandSublocSize(i, source.operand, source.subLoc, source.size);
}

void SetOnlySource(SCInst* phi, Source source) {
  while (phi->NumSrcs() > 1) phi->RemoveSrcOperand(phi->NumSrcs() - 1);
  SetSource(phi, 0, source);
}

void DeleteBlock(SCBlock* block) {
  while (!block->preds.empty()) RemoveEdge(block->preds.back(), block);
  while (!block->succs.empty()) RemoveEdge(block, block->succs.back());
  if (FuncRegion* callee = block->calledFunc)
    callee->callSites.RemoveAt(static_cast<uint32_t>(callee->callSites.Find(block)));
  block->RemoveAndDelete();
}

// The header stays, with the values that it is entered with, and so does its exit edge.
void RemoveLoopBody(WhileLoop* loop) {
  ForEachPhi(loop->header, [](SCInst* phi) { phi->RemoveSrcOperand(kBackEdge); });
  for (const SCBlock* end = loop->footer->Next(); loop->header->Next() != end;)
    DeleteBlock(loop->header->Next());
  for (SCBlock* block = loop->header; block != loop->exit->Next(); block = block->Next())
    block->region = loop->parent;
}

}  // namespace

Unroller::Unroller(SCCFG* cfg) : cfg_(cfg), copier_(cfg), values_(&cfg->compiler->passArena) {}

// ---- the break ----

void Unroller::RemoveBreakFromLoop(WhileLoop* loop, IfWithBreak* test, bool repeatStart) {
  SCBlock* leave = test->header->GetSuccessor(0);
  const auto breakEdge = static_cast<uint32_t>(loop->exit->WhichPredecessor(leave));
  test->header->GetCFInst()->RemoveAndDelete();
  test->header->region = test->footer->region = loop;
  DeleteBlock(leave);
  if (repeatStart)
    RepeatStart(loop, test->header, breakEdge);
  else
    ForEachPhi(loop->exit, [&](SCInst* phi) { phi->RemoveSrcOperand(breakEdge); });
}

// The values that lanes took along at the break are there behind the copy, so the exit's phis move there, and
// with them what stands behind them in the exit, which may read them.
void Unroller::RepeatStart(const WhileLoop* loop, const SCBlock* testBlock, uint32_t breakEdge) {
  SCBlock* end = copier_.CopyLoopBody(loop->exit, loop->header->GetSuccessor(0), testBlock);
  SCBlock* behind = CreateBlockOnEdge(end, end->GetSuccessor(0), true);
  ForEachPhi(loop->exit, [&](SCInst* phi) {
    Source value = phi->Srcs()[breakEdge];
    value.operand = copier_.CopyOf(value.operand);
    SetOnlySource(phi, value);
  });
  while (SCInst* inst = loop->exit->insts.First()) {
    loop->exit->Remove(inst);
    behind->Append(inst);
  }
}

// ---- iterations ----

// Puts iterations on one of the two edges to the header. Returns their last block.
SCBlock* Unroller::CopyIterations(const WhileLoop* loop, SCBlock* after, uint32_t edge, int32_t count) {
  values_.clear();
  ForEachPhi(loop->header, [&](const SCInst* phi) { values_.push_back(phi->Srcs()[edge]); });
  for (int32_t iteration = 0; iteration < count; ++iteration) {
    after = copier_.CopyLoopBody(after, loop->header, loop->footer);
    Source* value = values_.begin();
    ForEachPhi(copier_.CopyOf(loop->header),
               [&](SCInst* phi) { SetOnlySource(phi, std::exchange(*value++, phi->Srcs()[kBackEdge])); });
  }
  const Source* value = values_.begin();
  ForEachPhi(loop->header, [&](SCInst* phi) { SetSource(phi, edge, *value++); });
  return after;
}

void Unroller::Unroll(WhileLoop* loop, int32_t factor) {
  loop->footer = CopyIterations(loop, loop->footer, kBackEdge, factor - 1);
}

// All iterations are peeled off. So the header's phis, which may be read behind the loop, get the last
// values.
void Unroller::UnrollFully(WhileLoop* loop, int32_t trips) {
  CopyIterations(loop, loop->header->GetPredecessor(kEntryEdge), kEntryEdge, trips);
  RemoveLoopBody(loop);
}

// ---- the seams ----

namespace {

bool IsSeam(const SCInst* inst) {
  return inst && inst->IsPhi() && inst->NumSrcs() == 1 && !inst->block->IsFuncEntry();
}

bool PassesWholeRegister(const SCInst* phi) {
  const SCOperand* value = phi->GetSrcOperand(0);
  return value->kind == phi->Dst()->kind && value->size == phi->Dst()->size;
}

void ReadPastSeams(SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i)
    if (const SCInst* def = inst->GetSrcDef(i); IsSeam(def) && PassesWholeRegister(def))
      inst->ReplaceSrcOperand(i, def->GetSrcOperand(0));
}

// Seams read past each other first, since a loop's header reads those that stand behind it.
void RemoveSeams(SCCFG* cfg) {
  Vector<SCInst*> seams(&cfg->compiler->passArena);
  for (const SCBlock* block : cfg->blocks)
    ForEachPhi(block, [&](SCInst* phi) {
      if (!IsSeam(phi)) return;
      ReadPastSeams(phi);
      seams.push_back(phi);
    });
  for (const SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) ReadPastSeams(inst);
  for (SCInst* seam : seams) {
    if (PassesWholeRegister(seam))
      seam->RemoveAndDelete();
    else
      seam->SetOpcode(op::merge);
  }
}

}  // namespace

void Unroller::Finish() {
  RemoveSeams(cfg_);
  FindDominators(cfg_);
  for (SCBlock* block = cfg_->blocks.First(); block; block = block->Next())
    while (FuseAdjacentBlocks(block)) continue;
}

}  // namespace sc
