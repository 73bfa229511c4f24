// Replaces instructions by copies of the registers that hold their values already.
#include "sc/opt/values/merging.h"

#include "sc/core/walk_dominated.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/values/operations.h"
#include "sc/opt/values/predicates.h"

namespace sc {
namespace {

// All lanes can read a scalar register, but only as long as it is theirs.
bool CanStandFor(const SCOperand* holder, const SCInst* inst) {
  const SCOperand* result = inst->Dst();
  const bool fits = holder->kind == result->kind || (holder->kind == SCREG_STEMP && result->IsVector());
  return fits && holder->size == result->size && HoldsIn(holder, inst->block);
}

// A move would only give way to another, and that would read past the holder again.
bool MayGiveWay(const SCInst* inst) {
  if (inst->IsPhi()) return !inst->block->cfg->IsInRootSet(inst);
  const bool isMove = IsCopy(inst) && inst->NumSrcs() == 1;
  return !isMove && !IsNonMovable(inst);
}

const SCOperand* LastSource(const SCInst* inst) { return inst->GetSrcOperand(inst->NumSrcs() - 1); }

}  // namespace

// Null where the instruction's value can't be held for others.
ValueNote* ValueMerger::LeaderOf(const SCInst* inst) {
  return DefIsTempRegister(inst) ? values_.PropOf(inst->Dst()).value.leader : nullptr;
}

bool ValueMerger::Dominates(const SCOperand* holder, const SCInst* inst) const {
  return dominators_.Dominates(holder->Def()->block, inst->block);
}

bool ValueMerger::CanBeHoisted(const SCOperand* holder, const SCInst* inst) const {
  if (!motion_ || !ReadMem(inst) || !ReadMem(holder->Def())) return false;
  const SCBlock* early = motion_->GetEarly(holder->Def());
  return dominators_.Dominates(early, inst->block) && ScalarHoldsIn(early, inst->block);
}

// True if the store writes what the one right before it wrote, to the same place.
bool ValueMerger::IsRemovableBufferStore(const SCInst* store) {
  if (!store->IsStore() || !store->ResourceBuffer() || store->NumDsts() != 1 ||
      store->Dst()->kind != SCMEM_UAV || store->As<SCInstMemBuf>()->order != SCORDER_NONE ||
      store->Has(SCINST_NO_MERGE))
    return false;
  const SCInst* before = LastSource(store)->kind == SCMEM_UAV ? LastSource(store)->Def() : nullptr;
  if (!before || before->NumSrcs() != store->NumSrcs() || !HaveSameProperties(before, store)) return false;
  for (uint32_t i = 0; i + 1 < store->NumSrcs(); ++i)
    if (!(values_.InputOf(before, i) == values_.InputOf(store, i))) return false;
  return true;
}

void ValueMerger::MergeInst(SCInst* inst) {
  if (IsRemovableBufferStore(inst)) return ReplaceByCopy(inst, SCSource(inst, inst->NumSrcs() - 1));
  if (motion_) motion_->ComputeEarlyPosition(inst);
  ValueNote* leader = LeaderOf(inst);
  if (!leader) return;
  SCOperand* holder = leader->available;
  if (!holder || !CanStandFor(holder, inst) || !(Dominates(holder, inst) || CanBeHoisted(holder, inst)))
    leader->available = inst->Dst();
  else if (MayGiveWay(inst))
    ReplaceByCopy(inst, holder);
}

// ---- along the tree of dominators ----

void ValueMerger::MergeInBlock(SCBlock* block, Vector<Hidden>& hidden) {
  for (SCInst* inst = block->insts.First(); inst; inst = inst->Next()) {
    ReadPastFolded(inst);
    ValueNote* leader = LeaderOf(inst);
    if (!leader) continue;
    if (!leader->available || !CanStandFor(leader->available, inst))
      hidden.push_back({leader, std::exchange(leader->available, inst->Dst())});
    else if (MayGiveWay(inst))
      ReplaceByCopy(inst, leader->available);
  }
}

void ValueMerger::MergeAlongTree() {
  Vector<Hidden> hidden(&cfg_->compiler->passArena);
  const auto enter = [&](SCBlock* block) {
    const uint32_t before = hidden.size();
    if (IsExecuted(block)) MergeInBlock(block, hidden);
    return before;
  };
  const auto leave = [&](uint32_t before) {
    for (; hidden.size() > before; hidden.pop_back()) hidden.back().leader->available = hidden.back().holder;
  };

  values_.ForgetHolders();
  for (const FuncRegion* func : cfg_->functions) WalkDominated(func->header, hidden.arena(), enter, leave);
}

}  // namespace sc
