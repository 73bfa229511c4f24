#include "sc/sched/list_schedule.h"

#include <algorithm>
#include <functional>

// ---- ready lists ----

void SCReadyList::Add(uint64_t key) {
  keys_.push_back(key);
  std::push_heap(keys_.begin(), keys_.end(), std::greater<>());
}

uint32_t SCReadyList::Take() {
  std::pop_heap(keys_.begin(), keys_.end(), std::greater<>());
  return static_cast<uint32_t>(keys_.pop_back());
}

// ---- orders ----

SCListScheduler::SCListScheduler(SCBlockDAG& dag, const SCRegisterLimits& limits,
                                 const SCLiveRegisters& before, Arena* arena)
    : dag_(dag),
      limits_(limits),
      pressure_(dag, before),
      types_(arena, dag.size()),
      ready_{SCReadyList(arena), SCReadyList(arena), SCReadyList(arena),
             SCReadyList(arena), SCReadyList(arena), SCReadyList(arena)} {
  for (uint32_t i = 0; i < dag.size(); ++i) {
    types_.push_back(TypeOf(dag[i].inst));
    hasLoads_ |= types_.back() < LIST_OTHER;
  }
}

SCListScheduler::ListType SCListScheduler::TypeOf(const SCInst* inst) {
  if (inst->IsKill() || inst->IsExport()) return LIST_EXPORT_STORE;
  if (!inst->IsVector()) return inst->IsScalar() && inst->IsLoad() ? LIST_SMEM_LOAD : LIST_OTHER;
  if (!inst->AccessDataShare() && !inst->AccessMemory()) return LIST_OTHER;
  if (inst->IsLoad() || (inst->IsAtomic() && inst->Dst() && inst->Dst()->IsVector()))
    return inst->AccessDataShare() ? LIST_DS_LOAD : LIST_VMEM_LOAD;
  if (!inst->IsStore() && !inst->IsAtomic()) return LIST_OTHER;
  return inst->AccessDataShare() ? LIST_DS_STORE : LIST_EXPORT_STORE;
}

void SCListScheduler::KeepOrder(SCSchedule* schedule) {
  pressure_.Restart();
  for (uint32_t i = 0; i < dag_.size(); ++i) {
    schedule->push_back(&dag_[i]);
    pressure_.Issue(&dag_[i]);
  }
}

// `offer` takes nodes that wait for no others any more, `select` picks one of them.
template <class Offer, class Select>
void SCListScheduler::Schedule(SCSchedule* schedule, Offer offer, Select select) {
  const auto place = [&](DAGNode* node) {
    schedule->push_back(node);
    pressure_.Issue(node);
    for (const DAGEdge* edge = node->succs; edge; edge = edge->nextSucc)
      if (--edge->to->waitsFor == 0 && dag_.IsInBody(edge->to)) offer(edge->to);
  };
  pressure_.Restart();
  dag_.ForgetPlaces();
  for (uint32_t i = dag_.BodyBegin(); i < dag_.BodyEnd(); ++i)
    if (dag_[i].waitsFor == 0) offer(&dag_[i]);
  for (uint32_t i = 0; i < dag_.BodyBegin(); ++i) place(&dag_[i]);
  for (uint32_t i = dag_.BodyBegin(); i < dag_.BodyEnd(); ++i) place(&dag_[select()]);
  for (uint32_t i = dag_.BodyEnd(); i < dag_.size(); ++i) place(&dag_[i]);
}

void SCListScheduler::ScheduleByLatency(SCSchedule* schedule) {
  dag_.ComputeWeights();
  SCReadyList& ready = ready_[LIST_OTHER];
  // The heaviest first. Among equals vector loads, then scalar ones, then the rest.
  const auto offer = [&](const DAGNode* node) {
    constexpr uint64_t kMostWeight = (1 << 30) - 1;
    const SCInst* inst = node->inst;
    const uint64_t rank = !inst->IsLoad() ? 2 : inst->IsVector() ? 0 : 1;
    ready.Add((kMostWeight - static_cast<uint64_t>(node->weight)) << 34 | rank << 32 | node->order);
  };
  Schedule(schedule, offer, [&] { return ready.Take(); });
}

void SCListScheduler::ScheduleInGroups(const SCLoadGroupLimits& groups, SCSchedule* schedule) {
  CloseGroups();
  const auto offer = [&](const DAGNode* node) { ready_[types_[node->order]].Add(node->order); };
  Schedule(schedule, offer, [&] {
    const uint32_t order = SelectFromGroups(groups);
    sinceVmemLoad_ = dag_[order].load == SCLOAD_VMEM ? 0 : sinceVmemLoad_ + 1;
    return order;
  });
}

// ---- groups of loads ----

void SCListScheduler::CloseGroups() { std::fill_n(groupLeft_, int{SCLOAD_KINDS}, 0); }

bool SCListScheduler::IsUsable(int kind, const SCLoadGroupLimits& groups) const {
  return !ready_[kind].IsEmpty() && pressure_.InFlight(kind) < groups.registers[kind];
}

uint32_t SCListScheduler::SelectFromGroups(const SCLoadGroupLimits& groups) {
  for (int kind = 0; kind < SCLOAD_KINDS; ++kind) {
    if (!IsUsable(kind, groups) || groupLeft_[kind] == 0) continue;
    --groupLeft_[kind];
    return ready_[kind].Take();
  }
  for (ListType stores : {LIST_EXPORT_STORE, LIST_DS_STORE})
    if (!ready_[stores].IsEmpty()) return ready_[stores].Take();

  constexpr int kReserve = 8;
  const SCLiveRegisters& live = pressure_.live();
  const bool fewLeft = live.sgprs >= limits_.sgprs - kReserve || live.vgprs >= limits_.vgprs - kReserve;
  const bool keepsOrder = fewLeft && !groups.always;
  for (int kind = 0; kind < SCLOAD_KINDS && !keepsOrder; ++kind) {
    if (!MayStartGroup(kind, groups)) continue;
    CloseGroups();
    const uint32_t first = ready_[kind].Take();
    groupLeft_[kind] = std::min(ready_[kind].size(), groups.sizes[kind] - 1);
    return first;
  }
  CloseGroups();
  return keepsOrder || ready_[LIST_OTHER].IsEmpty() ? SelectInOrder() : ready_[LIST_OTHER].Take();
}

// While there is other work, a group waits until it's complete, but not for too long.
bool SCListScheduler::MayStartGroup(int kind, const SCLoadGroupLimits& groups) const {
  constexpr uint32_t kMostBehind = 99;
  constexpr uint32_t kVmemGap = 4;
  if (!IsUsable(kind, groups)) return false;
  const SCReadyList& others = ready_[LIST_OTHER];
  bool hasOtherWork = !others.IsEmpty();
  for (int later = kind + 1; later < SCLOAD_KINDS; ++later) hasOtherWork |= IsUsable(later, groups);
  if (!hasOtherWork) return true;
  const bool fallsBehind = !others.IsEmpty() && others.First() > ready_[kind].First() + kMostBehind;
  if (ready_[kind].size() < groups.sizes[kind] && !fallsBehind) return false;
  return kind != SCLOAD_VMEM || sinceVmemLoad_ >= kVmemGap;
}

uint32_t SCListScheduler::SelectInOrder() {
  SCReadyList* first = nullptr;
  for (int type = 0; type <= LIST_OTHER; ++type)
    if (!ready_[type].IsEmpty() && (!first || ready_[type].First() < first->First())) first = &ready_[type];
  return first->Take();
}
