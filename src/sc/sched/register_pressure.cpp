/*
 * Counts the registers that values hold, first across blocks and then along an order within one
 * block. LiveValues hangs an OperandUsage on each register operand, walks from the reads in other
 * blocks up to the definition, and sums what is live where a block begins. PressureTracker starts
 * from that sum and adds and frees registers as instructions are counted. Both meet in the usage:
 * Enter has to clear `outlives` for values that end in a block before the tracker counts there,
 * and Leave sets it again.
 */
#include "sc/sched/register_pressure.h"

#include <algorithm>

#include "sc/core/compiler.h"

namespace sc {

namespace {

bool IsCounted(const SCOperand* operand) { return operand && (operand->IsVector() || operand->IsScalar()); }

void Add(const SCOperand* operand, int sign, LiveRegisters* live) {
  (operand->IsVector() ? live->liveVgprs : live->liveSgprs) += sign * static_cast<int>(operand->DwordSize());
}

// Calls `visit` once per mention, so an operand may come several times and the visitor must bear
// that.
template <class Visit>
void VisitOperands(const SCCFG* cfg, Visit visit) {
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) {
      for (SCOperand* dst : inst->Dsts())
        if (IsCounted(dst)) visit(dst);
      for (const SCInst::src_desc& src : inst->Srcs())
        if (IsCounted(src.operand)) visit(src.operand);
    }
}

}  // namespace

// ---- live values ----

struct OutsideRead {
  // Lets SetOutlives reach the value from a block's list.
  OperandUsage* usage;
  const SCBlock* block;
  bool atEnd;  // by a phi behind the block
  // Links the reads of one value at first; Follow then moves some of them to the `dying` list of
  // their block.
  OutsideRead* next;
};

LiveValues::LiveValues(SCCFG* cfg)
    : cfg_(cfg), blocks_(&cfg->compiler->passArena, cfg->NumBlockIds()), path_(&cfg->compiler->passArena) {
  VisitOperands(cfg, [&](SCOperand* operand) {
    if (!operand->phaseData) operand->phaseData = cfg->compiler->passArena.New<OperandUsage>();
  });
  // All reads must be noted before the first value is followed, since a phi may read what a later
  // block defines.
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) NoteReads(inst);
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      for (const SCOperand* dst : inst->Dsts())
        if (IsCounted(dst) && dst->Data<OperandUsage>()->reads) Follow(dst);
}

LiveValues::~LiveValues() {
  VisitOperands(cfg_, [](SCOperand* operand) { operand->phaseData = nullptr; });
}

void LiveValues::NoteReads(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    if (!IsCounted(operand)) continue;
    const bool atEnd = inst->IsPhi();
    // A phi reads its source i at the end of predecessor i. That is noted even if the value is
    // defined there, as it has to last until that end.
    const SCBlock* block = atEnd ? inst->block->PhiPreds()[i] : inst->block;
    auto* usage = operand->Data<OperandUsage>();
    if (!atEnd && (operand->Def()->block == block || (usage->reads && usage->reads->block == block)))
      continue;
    usage->reads = cfg_->compiler->passArena.New<OutsideRead>(OutsideRead{usage, block, atEnd, usage->reads});
    usage->outlives = true;
  }
}

// Walks against the flow of control. The marks in `enters` and `leaves` name the value, so they
// need no reset between values, count it once per block and end the walk in loops.
void LiveValues::Follow(const SCOperand* operand) {
  const SCBlock* const origin = operand->Def()->block;
  const auto leave = [&](const SCBlock* block) {
    if (blocks_[block->id].leaves == operand) return;
    blocks_[block->id].leaves = operand;
    path_.push_back(block);
  };
  const auto enter = [&](const SCBlock* block) {
    if (block == origin || blocks_[block->id].enters == operand) return;
    blocks_[block->id].enters = operand;
    Add(operand, 1, &blocks_[block->id].before);
    for (const SCBlock* before : block->preds) leave(before);
  };
  OutsideRead*& reads = operand->Data<OperandUsage>()->reads;
  for (const OutsideRead* read = reads; read; read = read->next) {
    read->atEnd ? leave(read->block) : enter(read->block);
    while (!path_.empty()) enter(path_.pop_back());
  }
  // Only now is it known at which ends the value is live. A value from before a loop that is read
  // inside it leaves by the back edge, too, and so doesn't die there.
  while (OutsideRead* read = reads) {
    reads = read->next;
    Block& block = blocks_[read->block->id];
    if (block.leaves != operand) {
      read->next = block.dying;
      block.dying = read;
    }
  }
}

void LiveValues::SetOutlives(const SCBlock* block, bool outlives) {
  for (const OutsideRead* read = blocks_[block->id].dying; read; read = read->next)
    read->usage->outlives = outlives;
}

// ---- an order ----

void PressureTracker::Restart() {
  live_ = before_;
  std::fill_n(inFlight_, int{SCLOAD_KINDS}, 0);
  const auto visit = [this](auto change) {
    for (uint32_t i = 0; i < dag_.instCount; ++i)
      if (!dag_.nodes[i]->inst->IsPhi())
        for (const SCInst::src_desc& src : dag_.nodes[i]->inst->Srcs())
          if (IsCounted(src.operand)) change(src.operand->Data<OperandUsage>());
  };
  // Clearing needs a pass of its own, or a value's second read would wipe out the count of its
  // first.
  visit([](OperandUsage* usage) {
    usage->usesLeft = 0;
    usage->inFlight = SCLOAD_NONE;
  });
  visit([](OperandUsage* usage) { ++usage->usesLeft; });
}

void PressureTracker::Count(const InstDAGNode* node) {
  const SCInst* inst = node->inst;
  for (const SCOperand* dst : inst->Dsts()) {
    if (!IsCounted(dst)) continue;
    auto* usage = dst->Data<OperandUsage>();
    // A result that nobody reads takes no register here.
    if (usage->usesLeft > 0 || usage->outlives) Add(dst, 1, &live_);
    if (node->load == SCLOAD_NONE || dst->IsVector() == (node->load == SCLOAD_SMEM)) continue;
    inFlight_[node->load] += dst->DwordSize();
    usage->inFlight = node->load;
  }
  // Restart leaves out the reads of phis, so counting them down here would wrap `usesLeft`.
  for (uint32_t i = 0; i < inst->NumSrcs() && !inst->IsPhi(); ++i) {
    const SCOperand* source = inst->GetSrcOperand(i);
    if (!IsCounted(source)) continue;
    auto* usage = source->Data<OperandUsage>();
    if (--usage->usesLeft > 0) continue;
    if (!usage->outlives) Add(source, -1, &live_);
    if (usage->inFlight == SCLOAD_NONE) continue;
    inFlight_[usage->inFlight] -= source->DwordSize();
    usage->inFlight = SCLOAD_NONE;
  }
  // Peaks are taken after the sources are freed, so a result may reuse their registers: with 10
  // live, a result of one dword and two such sources that end give 9, not 11.
  live_.peakSgprs = std::max(live_.peakSgprs, live_.liveSgprs);
  live_.peakVgprs = std::max(live_.peakVgprs, live_.liveVgprs);
}

}  // namespace sc
