// Liveness and register pressure of a program that is not yet allocated.
#include "sc/analysis/liveness.h"

#include <algorithm>

#include "sc/analysis/liveness_solver.h"
#include "sc/analysis/standalone_liveness.h"
#include "sc/core/compiler.h"
#include "sc/ir/subr_descriptor.h"

namespace sc {

CFRegion* FindEnclosingIf(const SCBlock* block) {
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

StandaloneLivenessAdapter::StandaloneLivenessAdapter(Arena* arena, FuncRegion* func, bool scalars, bool all)
    : arena_(arena), scalars_(scalars), all_(all), blocks_(arena), sets_(arena), values_(arena) {
  BuildRegionPostOrder(scalars, func->header, func->exit, &blocks_);
  NumberAllOperands();
}

void StandaloneLivenessAdapter::NumberAllOperands() {
  bool runsAllLanes = false;
  for (const SCBlock* block : blocks_) {
    for (const SCInst* inst : block->insts) {
      if (inst->Has(SCINST_REMOVED)) continue;
      FindGlobalRanges(inst);
      for (const SCOperand* dst : inst->Dsts()) NumberPhysical(dst);
      runsAllLanes |= block->wholeQuad || inst->Has(SCINST_WHOLE_QUAD);
    }
  }
  if (runsAllLanes && !scalars_) wholeQuadUnits_ = arena_->New<LiveSet>(arena_, NumUnits());
}

bool StandaloneLivenessAdapter::IsTracked(const SCOperand* operand) const {
  if (!operand) return false;
  if (!scalars_) return operand->IsVector();
  return operand->IsScalar() || operand->kind == SCREG_M_FIX || operand->kind == SCREG_MTEMP;
}

void StandaloneLivenessAdapter::FindGlobalRanges(const SCInst* inst) {
  for (const SCInst::src_desc& src : inst->Srcs()) {
    NumberPhysical(src.operand);
    if (!IsTracked(src.operand) || IsPhysical(src.operand)) continue;
    if (!all_ && !LeavesItsBlock(src.operand, inst)) continue;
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

// The pressures of one class of registers, as far as they are known.
struct GlobalInfo {
  explicit GlobalInfo(Arena* arena) : functions(arena), blocks(arena) {}
  Vector<uint32_t> functions;  // by the ids of their descriptors
  Vector<uint32_t> blocks;
};

// Walks the blocks of a function backwards and counts what is live.
class LiveRangePressure {
 public:
  LiveRangePressure(StandaloneLivenessAdapter& adapter, GlobalInfo& info)
      : adapter_(adapter), info_(info), live_(adapter.arena(), adapter.NumUnits()) {}

  // Notes the pressure of each block and returns the largest.
  uint32_t ComputeLiveRangePressure() {
    uint32_t most = 0;
    for (SCBlock* block : adapter_.Blocks()) {
      info_.blocks[block->id] = ComputeLiveRangePressureForBlock(block);
      most = std::max(most, info_.blocks[block->id]);
    }
    return most;
  }

 private:
  uint32_t ComputeLiveRangePressureForBlock(SCBlock* block) {
    live_ = adapter_.Sets(block)->liveOut;
    count_ = live_.Count();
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

  void Add(uint32_t first, uint32_t count) {
    for (uint32_t unit = first; unit < first + count; ++unit) {
      if (live_.Has(unit)) continue;
      live_.Add(unit);
      ++count_;
    }
  }
  void Remove(uint32_t first, uint32_t count) {
    for (uint32_t unit = first; unit < first + count; ++unit) count_ -= live_.Remove(unit) ? 1 : 0;
  }
  uint32_t PressureOfCallee(const SCInst* call) const {
    const SCOperand* callee = call->GetSrcOperand(1);
    return callee && callee->Subr() ? info_.functions[callee->Subr()->id] : 0;
  }

  StandaloneLivenessAdapter& adapter_;
  GlobalInfo& info_;
  LiveSet live_;
  uint32_t count_ = 0;
};

// Callees mostly stand behind their callers, so the last function comes first.
void MeasureFunctions(SCCFG* cfg, bool scalars, bool all, GlobalInfo& info) {
  for (FuncRegion* func : cfg->functions.Reversed()) {
    Arena arena(cfg->compiler);
    StandaloneLivenessAdapter adapter(&arena, func, scalars, all);
    BuildLiveness(adapter);
    const uint32_t most = LiveRangePressure(adapter, info).ComputeLiveRangePressure();
    if (func->subr) info.functions[func->subr->id] = most;
  }
}

}  // namespace

void ComputeBlockPressureForCFG(SCCFG* cfg, Vector<Pressure>* pressures, bool all) {
  Arena arena(cfg->compiler);
  GlobalInfo scalars(&arena), vectors(&arena);
  MeasureFunctions(cfg, true, all, scalars);
  MeasureFunctions(cfg, false, all, vectors);
  for (const SCBlock* block : cfg->blocks)
    (*pressures)[block->id] = {scalars.blocks[block->id], vectors.blocks[block->id]};
}

}  // namespace sc
