#include "sc/analysis/liveness.h"

#include <algorithm>

#include "sc/analysis/liveness_solver.h"
#include "sc/analysis/standalone_liveness.h"
#include "sc/core/compiler.h"
#include "sc/ir/subr_descriptor.h"

CFRegion* SCFindEnclosingIf(const SCBlock* block) {
  CFRegion* region = block->IsIfHeader() ? block->region->parent : block->region;
  while (region && !region->IsIf()) region = region->parent;
  return region;
}

// ---- registers of a program that is not yet allocated ----

namespace {

bool IsPhysical(const SCOperand* operand) {
  return operand->kind == SCREG_S_FIX || operand->kind == SCREG_V_FIX;
}

bool LeavesItsBlock(const SCOperand* operand, const SCInst* reader) {
  return reader->IsPhi() || !operand->Def() || operand->Def()->block != reader->block;
}

}  // namespace

StandaloneLivenessAdapter::StandaloneLivenessAdapter(Arena* arena, FuncRegion* func, bool scalars)
    : arena_(arena), scalars_(scalars), blocks_(arena), sets_(arena), values_(arena) {
  SESERegionBuildPostOrder(scalars, func->header, func->exit, &blocks_);
  bool runsAllLanes = false;
  for (const SCBlock* block : blocks_) {
    for (const SCInst* inst : block->insts) {
      if (inst->Has(SCINST_REMOVED)) continue;
      NumberSources(inst);
      for (const SCOperand* dst : inst->Dsts()) NumberPhysical(dst);
      runsAllLanes |= block->wholeQuad || inst->Has(SCINST_WHOLE_QUAD);
    }
  }
  if (runsAllLanes && !scalars) wholeQuadUnits_ = arena->New<LiveSet>(arena, NumUnits());
}

bool StandaloneLivenessAdapter::IsTracked(const SCOperand* operand) const {
  if (!operand) return false;
  if (!scalars_) return operand->IsVector();
  return operand->IsScalar() || operand->kind == SCREG_M_FIX || operand->kind == SCREG_MTEMP;
}

void StandaloneLivenessAdapter::NumberSources(const SCInst* inst) {
  for (const SCInst::src_desc& src : inst->Srcs()) {
    NumberPhysical(src.operand);
    if (!IsTracked(src.operand) || IsPhysical(src.operand) || !LeavesItsBlock(src.operand, inst)) continue;
    if (values_.Contains(src.operand)) continue;
    values_.Insert(src.operand, valueUnits_ + 1);
    valueUnits_ += src.operand->DwordSize();
  }
}

void StandaloneLivenessAdapter::NumberPhysical(const SCOperand* operand) {
  if (!IsTracked(operand) || !IsPhysical(operand)) return;
  physicalUnits_ = std::max(physicalUnits_, static_cast<uint32_t>(operand->num) + operand->DwordSize());
}

uint32_t StandaloneLivenessAdapter::FirstUnit(const SCOperand* operand) const {
  if (!IsTracked(operand)) return kNoUnit;
  if (IsPhysical(operand)) return static_cast<uint32_t>(operand->num);
  const uint32_t unit = values_.Lookup(operand);
  return unit ? physicalUnits_ + unit - 1 : kNoUnit;
}

// ---- pressure ----

namespace {

// Walks the blocks of a function backwards and counts what is live.
class PressureMeter {
 public:
  // Functions are known by their descriptors' ids.
  PressureMeter(StandaloneLivenessAdapter& adapter, const Vector<uint32_t>& functions)
      : adapter_(adapter), functions_(functions), live_(adapter.arena(), adapter.NumUnits()) {}

  uint32_t Measure(SCBlock* block) {
    live_ = adapter_.Sets(block)->liveOut;
    count_ = live_.count();
    const auto add = [this](uint32_t first, uint32_t count) { Add(first, count); };
    const auto remove = [this](uint32_t first, uint32_t count) { Remove(first, count); };
    adapter_.VisitPhiUses(block, add);
    uint32_t most = count_;
    for (const SCInst* inst : block->insts.Reversed()) {
      if (inst->Has(SCINST_REMOVED)) continue;
      adapter_.VisitDefs(inst, remove);
      if (inst->Is(op::call)) most = std::max(most, count_ + PressureOfCallee(inst));
      adapter_.VisitUses(inst, add);
      most = std::max(most, count_);
    }
    return most;
  }

 private:
  void Add(uint32_t first, uint32_t count) {
    for (uint32_t unit = first; unit < first + count; ++unit) {
      if (live_.get(unit)) continue;
      live_.set(unit);
      ++count_;
    }
  }
  void Remove(uint32_t first, uint32_t count) {
    for (uint32_t unit = first; unit < first + count; ++unit) count_ -= live_.reset(unit) ? 1 : 0;
  }
  uint32_t PressureOfCallee(const SCInst* call) const {
    const SCOperand* callee = call->GetSrcOperand(1);
    return callee && callee->Subr() ? functions_[static_cast<uint32_t>(callee->Subr()->id)] : 0;
  }

  StandaloneLivenessAdapter& adapter_;
  const Vector<uint32_t>& functions_;
  LiveSet live_;
  uint32_t count_ = 0;
};

void ComputePressure(SCCFG* cfg, bool scalars, uint32_t SCPressure::*pressure,
                     Vector<SCPressure>* pressures) {
  Arena results(cfg->compiler);
  Vector<uint32_t> functions(&results);
  for (FuncRegion* func : cfg->functions.Reversed()) {
    Arena arena(cfg->compiler);
    StandaloneLivenessAdapter adapter(&arena, func, scalars);
    BuildLiveness(adapter);
    PressureMeter meter(adapter, functions);
    uint32_t most = 0;
    for (SCBlock* block : adapter.Blocks()) {
      const uint32_t found = meter.Measure(block);
      (*pressures)[block->id].*pressure = found;
      most = std::max(most, found);
    }
    if (func->subr) functions[static_cast<uint32_t>(func->subr->id)] = most;
  }
}

}  // namespace

void ComputeBlockPressureForCFG(SCCFG* cfg, Vector<SCPressure>* pressures) {
  ComputePressure(cfg, true, &SCPressure::scalars, pressures);
  ComputePressure(cfg, false, &SCPressure::vectors, pressures);
}
