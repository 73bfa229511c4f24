#include "sc/sched/register_pressure.h"

#include <algorithm>

#include "sc/core/compiler.h"

namespace sc {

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

void build_operand_usage_count(const SCCFG* cfg) {
  Arena& arena = cfg->compiler->passArena;
  VisitRegisters(cfg, [&](SCOperand* operand, bool isRead) {
    if (!operand->phaseData) {
      auto* usage = arena.New<SCOperandUsage>();
      usage->inFlight = SCLOAD_NONE;
      operand->phaseData = usage;
    }
    operand->Data<SCOperandUsage>()->committed_uses += isRead;
  });
}

void ForgetOperandUses(const SCCFG* cfg) {
  VisitRegisters(cfg, [](SCOperand* operand, bool) { operand->phaseData = nullptr; });
}

// ---- an order ----

template <class Visit>
void SCPressureTracker::VisitSources(Visit visit) const {
  for (uint32_t i = 0; i < dag_.inst_count; ++i)
    for (const SCInst::src_desc& src : dag_.nodes[i]->inst->Srcs())
      if (IsCounted(src.operand)) visit(src.operand->Data<SCOperandUsage>());
}

void SCPressureTracker::Restart() {
  live_ = before_;
  std::fill_n(inFlight_, int{SCLOAD_KINDS}, 0);
  VisitSources([](SCOperandUsage* usage) {
    usage->uses_left = usage->committed_uses;
    usage->dead = usage->committed_dead;
    usage->inFlight = SCLOAD_NONE;
  });
}

void SCPressureTracker::Finish() {
  VisitSources([](SCOperandUsage* usage) {
    usage->committed_uses = usage->uses_left;
    usage->committed_dead = usage->dead;
  });
}

void SCPressureTracker::get_register_usage_counts(const SCInstDAGNode* node) {
  const SCInst* inst = node->inst;
  const auto change = [this](const SCOperand* operand, int sign) {
    (operand->IsVector() ? live_.live_vgprs : live_.live_sgprs) +=
        sign * static_cast<int>(operand->DwordSize());
  };
  for (const SCOperand* dst : inst->Dsts()) {
    if (!IsCounted(dst)) continue;
    auto* usage = dst->Data<SCOperandUsage>();
    if (usage->uses_left > 0) {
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
    --usage->uses_left;
    // A phi takes its value over, even if others still read it.
    if (usage->live && !usage->dead && (usage->uses_left == 0 || inst->IsPhi())) {
      change(src.operand, -1);
      usage->dead = true;
    }
    if (usage->uses_left > 0 || usage->inFlight == SCLOAD_NONE) continue;
    inFlight_[usage->inFlight] -= src.operand->DwordSize();
    usage->inFlight = SCLOAD_NONE;
  }
  live_.peak_sgprs = std::max(live_.peak_sgprs, live_.live_sgprs);
  live_.peak_vgprs = std::max(live_.peak_vgprs, live_.live_vgprs);
}

}  // namespace sc
