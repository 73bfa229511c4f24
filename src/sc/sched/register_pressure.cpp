#include "sc/sched/register_pressure.h"

#include <algorithm>

#include "sc/core/compiler.h"

namespace sc {

namespace {

bool IsCounted(const SCOperand* operand) { return operand && (operand->IsVector() || operand->IsScalar()); }

void Add(const SCOperand* operand, int sign, SCLiveRegisters* live) {
  (operand->IsVector() ? live->live_vgprs : live->live_sgprs) +=
      sign * static_cast<int>(operand->DwordSize());
}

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

struct SCOutsideRead {
  SCOperandUsage* usage;
  const SCBlock* block;
  bool atEnd;  // by a phi behind the block
  SCOutsideRead* next;
};

SCLiveValues::SCLiveValues(SCCFG* cfg)
    : cfg_(cfg), blocks_(&cfg->compiler->passArena, cfg->NumBlockIds()), path_(&cfg->compiler->passArena) {
  VisitOperands(cfg, [&](SCOperand* operand) {
    if (!operand->phaseData) operand->phaseData = cfg->compiler->passArena.New<SCOperandUsage>();
  });
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) NoteReads(inst);
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts)
      for (const SCOperand* dst : inst->Dsts())
        if (IsCounted(dst) && dst->Data<SCOperandUsage>()->reads) Follow(dst);
}

SCLiveValues::~SCLiveValues() {
  VisitOperands(cfg_, [](SCOperand* operand) { operand->phaseData = nullptr; });
}

void SCLiveValues::NoteReads(const SCInst* inst) {
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const SCOperand* operand = inst->GetSrcOperand(i);
    if (!IsCounted(operand)) continue;
    const bool atEnd = inst->IsPhi();
    const SCBlock* block = atEnd ? inst->block->WaysIn()[i] : inst->block;
    auto* usage = operand->Data<SCOperandUsage>();
    if (!atEnd && (operand->Def()->block == block || (usage->reads && usage->reads->block == block)))
      continue;
    usage->reads =
        cfg_->compiler->passArena.New<SCOutsideRead>(SCOutsideRead{usage, block, atEnd, usage->reads});
    usage->outlives = true;
  }
}

void SCLiveValues::Follow(const SCOperand* operand) {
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
  SCOutsideRead*& reads = operand->Data<SCOperandUsage>()->reads;
  for (const SCOutsideRead* read = reads; read; read = read->next) {
    read->atEnd ? leave(read->block) : enter(read->block);
    while (!path_.empty()) enter(path_.pop_back());
  }
  while (SCOutsideRead* read = reads) {
    reads = read->next;
    Block& block = blocks_[read->block->id];
    if (block.leaves != operand) {
      read->next = block.dying;
      block.dying = read;
    }
  }
}

void SCLiveValues::SetOutlives(const SCBlock* block, bool outlives) {
  for (const SCOutsideRead* read = blocks_[block->id].dying; read; read = read->next)
    read->usage->outlives = outlives;
}

// ---- an order ----

void SCPressureTracker::Restart() {
  live_ = before_;
  std::fill_n(inFlight_, int{SCLOAD_KINDS}, 0);
  const auto visit = [this](auto change) {
    for (uint32_t i = 0; i < dag_.inst_count; ++i)
      if (!dag_.nodes[i]->inst->IsPhi())
        for (const SCInst::src_desc& src : dag_.nodes[i]->inst->Srcs())
          if (IsCounted(src.operand)) change(src.operand->Data<SCOperandUsage>());
  };
  visit([](SCOperandUsage* usage) {
    usage->uses_left = 0;
    usage->inFlight = SCLOAD_NONE;
  });
  visit([](SCOperandUsage* usage) { ++usage->uses_left; });
}

void SCPressureTracker::get_register_usage_counts(const SCInstDAGNode* node) {
  const SCInst* inst = node->inst;
  for (const SCOperand* dst : inst->Dsts()) {
    if (!IsCounted(dst)) continue;
    auto* usage = dst->Data<SCOperandUsage>();
    if (usage->uses_left > 0 || usage->outlives) Add(dst, 1, &live_);
    if (node->load == SCLOAD_NONE || dst->IsVector() == (node->load == SCLOAD_SMEM)) continue;
    inFlight_[node->load] += dst->DwordSize();
    usage->inFlight = node->load;
  }
  for (uint32_t i = 0; i < inst->NumSrcs() && !inst->IsPhi(); ++i) {
    const SCOperand* source = inst->GetSrcOperand(i);
    if (!IsCounted(source)) continue;
    auto* usage = source->Data<SCOperandUsage>();
    if (--usage->uses_left > 0) continue;
    if (!usage->outlives) Add(source, -1, &live_);
    if (usage->inFlight == SCLOAD_NONE) continue;
    inFlight_[usage->inFlight] -= source->DwordSize();
    usage->inFlight = SCLOAD_NONE;
  }
  live_.peak_sgprs = std::max(live_.peak_sgprs, live_.live_sgprs);
  live_.peak_vgprs = std::max(live_.peak_vgprs, live_.live_vgprs);
}

}  // namespace sc
