#include "sc/sched/register_pressure.h"

#include <algorithm>

#include "sc/core/compiler.h"

// ---- uses ----

namespace {

bool IsCounted(const SCOperand* operand) { return operand && (operand->IsVector() || operand->IsScalar()); }

template <class Visit>
void VisitRegisters(const SCCFG* cfg, Visit visit) {
  for (const SCBlock* block : cfg->blocks) {
    for (const SCInst* inst : block->insts) {
      for (SCOperand* dst : inst->Dsts())
        if (IsCounted(dst)) visit(dst, false);
      for (const SCInst::src_desc& src : inst->Srcs())
        if (IsCounted(src.operand)) visit(src.operand, true);
    }
  }
}

}  // namespace

void CountOperandUses(const SCCFG* cfg) {
  Arena& arena = cfg->compiler->passArena;
  VisitRegisters(cfg, [&](SCOperand* operand, bool isRead) {
    if (!operand->phaseData) {
      auto* usage = arena.New<SCOperandUsage>();
      usage->inFlight = SCLOAD_NONE;
      operand->phaseData = usage;
    }
    operand->Data<SCOperandUsage>()->reads += isRead;
  });
}

void ForgetOperandUses(const SCCFG* cfg) {
  VisitRegisters(cfg, [](SCOperand* operand, bool) { operand->phaseData = nullptr; });
}

// ---- an order ----

template <class Visit>
void SCPressureTracker::VisitSources(Visit visit) const {
  for (uint32_t i = 0; i < dag_.size(); ++i)
    for (const SCInst::src_desc& src : dag_[i].inst->Srcs())
      if (IsCounted(src.operand)) visit(src.operand->Data<SCOperandUsage>());
}

void SCPressureTracker::Restart() {
  live_ = before_;
  std::fill_n(inFlight_, int{SCLOAD_KINDS}, 0);
  VisitSources([](SCOperandUsage* usage) {
    usage->readsLeft = usage->reads;
    usage->dead = usage->wasDead;
    usage->inFlight = SCLOAD_NONE;
  });
}

void SCPressureTracker::Finish() {
  VisitSources([](SCOperandUsage* usage) {
    usage->reads = usage->readsLeft;
    usage->wasDead = usage->dead;
  });
}

void SCPressureTracker::Issue(const DAGNode* node) {
  const SCInst* inst = node->inst;
  const auto change = [this](const SCOperand* operand, int sign) {
    (operand->IsVector() ? live_.vgprs : live_.sgprs) += sign * static_cast<int>(operand->DwordSize());
  };
  for (const SCOperand* dst : inst->Dsts()) {
    if (!IsCounted(dst)) continue;
    auto* usage = dst->Data<SCOperandUsage>();
    if (usage->readsLeft > 0) {
      change(dst, 1);
      usage->live = true;
    }
    if (node->load == SCLOAD_NONE || dst->IsVector() == (node->load == SCLOAD_SMEM)) continue;
    inFlight_[node->load] += dst->DwordSize();
    usage->inFlight = node->load;
  }
  for (const SCInst::src_desc& src : inst->Srcs()) {
    if (!IsCounted(src.operand)) continue;
    auto* usage = src.operand->Data<SCOperandUsage>();
    --usage->readsLeft;
    // A phi takes its value over, even if others still read it.
    if (usage->live && !usage->dead && (usage->readsLeft == 0 || inst->IsPhi())) {
      change(src.operand, -1);
      usage->dead = true;
    }
    if (usage->readsLeft > 0 || usage->inFlight == SCLOAD_NONE) continue;
    inFlight_[usage->inFlight] -= src.operand->DwordSize();
    usage->inFlight = SCLOAD_NONE;
  }
  live_.peakSgprs = std::max(live_.peakSgprs, live_.sgprs);
  live_.peakVgprs = std::max(live_.peakVgprs, live_.vgprs);
}
