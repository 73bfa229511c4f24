/*
 * Builds an order for one block, by the longest path still ahead or with loads gathered into
 * groups, or copies the order of the graph. The first two share one loop: nodes that wait for
 * nothing lie in the ready lists, a select function takes one out, and placing it releases its
 * successors. Register counts start afresh with each order and follow every placed node, and the
 * grouping consults them before it takes or starts more loads.
 */
#include "sc/sched/list_schedule.h"

#include <algorithm>

namespace sc {

// ---- orders ----

void ListScheduler::KeepOrder(InstOrder* schedule) {
  pressure_.Restart();
  for (uint32_t i = 0; i < dag_.instCount; ++i) {
    schedule->push_back(dag_.nodes[i]);
    pressure_.Count(dag_.nodes[i]);
  }
}

void ListScheduler::OrderByLatency(InstOrder* schedule) {
  dag_.ComputeWeights();
  const auto select = [this] { return SelectByLatency(); };
  Schedule(ReadyLists::SORT_BY_WEIGHT, select, schedule);
}

void ListScheduler::OrderInGroups(const LoadGroupLimits& groups, InstOrder* schedule) {
  machine_.limits = groups;
  machine_.CloseGroups();
  const auto select = [this] {
    InstDAGNode* node = SelectInGroups();
    machine_.sinceVmemLoad = node->load == SCLOAD_VMEM ? 0 : machine_.sinceVmemLoad + 1;
    return node;
  };
  Schedule(ReadyLists::SORT_BY_ORDER, select, schedule);
}

template <class Select>
void ListScheduler::Schedule(ReadyLists::SortType sort, Select select, InstOrder* schedule) {
  pressure_.Restart();
  dag_.Reset();
  for (uint32_t i = 0; i < dag_.instCount; ++i) Offer(dag_.nodes[i], sort);
  for (uint32_t i = 0; i < dag_.instCount; ++i) {
    // Nodes outside the body never enter the lists; they keep the place that equals their number.
    // The body is one unbroken range, so select() runs once for each node in it.
    InstDAGNode* node = dag_.IsInBody(dag_.nodes[i]) ? select() : dag_.nodes[i];
    schedule->push_back(node);
    pressure_.Count(node);
    OfferReady(node, sort);
  }
}

// Weights are compared across all sorts of instructions.
void ListScheduler::Offer(const InstDAGNode* node, ReadyLists::SortType sort) {
  if (!node->IsReady() || !dag_.IsInBody(node)) return;
  const bool byWeight = sort == ReadyLists::SORT_BY_WEIGHT;
  readyLists_.Add(node, sort, byWeight ? ReadyLists::LIST_OTHER : ReadyLists::LIST_AUTO);
}

void ListScheduler::OfferReady(const InstDAGNode* lastScheduled, ReadyLists::SortType sort) {
  for (const DAGEdgeInfo* edge : lastScheduled->succEdges) {
    // Two nodes may be joined by edges of several types. Each is counted off, and only the last
    // one makes the node ready, so it's offered once.
    --edge->to->waitsFor;
    Offer(edge->to, sort);
  }
}

// ---- the next instruction ----

InstDAGNode* ListScheduler::SelectByLatency() { return readyLists_.TakeFirst(ReadyLists::LIST_OTHER); }

InstDAGNode* ListScheduler::SelectInGroups() {
  // `left` has to be tested first: until a group has started, `open` is SCLOAD_NONE, which is no
  // valid index.
  if (machine_.left > 0 && IsUsable(machine_.open)) {
    --machine_.left;
    return readyLists_.TakeFirst(ReadyLists::OfLoads(machine_.open));
  }
  // Stores leave the group open, so it can go on if they make room or release more loads.
  for (ReadyLists::ListType stores : {ReadyLists::LIST_EXPORT_STORE, ReadyLists::LIST_DS_STORE})
    if (!readyLists_.IsEmpty(stores)) return readyLists_.TakeFirst(stores);

  machine_.CloseGroups();
  if (RegistersAreScarce() && !machine_.limits.clientLimits) return SelectInOrder();
  for (int kind = 0; kind < SCLOAD_KINDS; ++kind)
    if (MayStartGroup(kind)) return StartGroup(kind);
  // Only loads are ready here, and limits hold them back. One must be taken regardless, or the
  // order would never be completed.
  if (readyLists_.IsEmpty(ReadyLists::LIST_OTHER)) return SelectInOrder();
  return readyLists_.TakeFirst(ReadyLists::LIST_OTHER);
}

// Ignores group limits. Store lists are missing because the caller has just found them empty.
InstDAGNode* ListScheduler::SelectInOrder() {
  ReadyLists::ListType first = ReadyLists::LIST_AUTO;
  uint32_t lowest = UINT32_MAX;
  for (ReadyLists::ListType type : {ReadyLists::LIST_VMEM_LOAD, ReadyLists::LIST_DS_LOAD,
                                    ReadyLists::LIST_SMEM_LOAD, ReadyLists::LIST_OTHER}) {
    if (readyLists_.IsEmpty(type) || readyLists_.First(type)->order >= lowest) continue;
    first = type;
    lowest = readyLists_.First(type)->order;
  }
  return readyLists_.TakeFirst(first);
}

// ---- groups of loads ----

bool ListScheduler::IsUsable(int kind) const {
  return !readyLists_.IsEmpty(ReadyLists::OfLoads(kind)) &&
         pressure_.InFlight(kind) < machine_.limits.maxRegs[kind];
}

bool ListScheduler::RegistersAreScarce() const {
  constexpr int kReserve = 8;
  const LiveRegisters& live = pressure_.live();
  // One scarce class is enough: with an sgprLimit of 100, this holds from 92 live ones.
  return live.liveSgprs >= limits_.sgprLimit - kReserve || live.liveVgprs >= limits_.vgprLimit - kReserve;
}

// While there is other work, a group waits until it's complete, but not for too long.
bool ListScheduler::MayStartGroup(int kind) const {
  if (!IsUsable(kind)) return false;
  bool hasOtherWork = !readyLists_.IsEmpty(ReadyLists::LIST_OTHER);
  for (int later = kind + 1; later < SCLOAD_KINDS; ++later) hasOtherWork |= IsUsable(later);
  if (!hasOtherWork) return true;
  const ReadyLists::ListType loads = ReadyLists::OfLoads(kind);
  if (readyLists_.size(loads) < machine_.limits.groupSize[kind] && !IsFallingBehind(loads)) return false;
  // Even a late group keeps this distance.
  return kind != SCLOAD_VMEM || machine_.sinceVmemLoad >= MachineState::kMinVmemGap;
}

bool ListScheduler::IsFallingBehind(ReadyLists::ListType type) const {
  constexpr uint32_t kMostBehind = 99;
  // With the first load at 10, this turns true once the other list starts at 110, not at 109.
  return !readyLists_.IsEmpty(ReadyLists::LIST_OTHER) &&
         readyLists_.First(ReadyLists::LIST_OTHER)->order > readyLists_.First(type)->order + kMostBehind;
}

InstDAGNode* ListScheduler::StartGroup(int kind) {
  const ReadyLists::ListType loads = ReadyLists::OfLoads(kind);
  InstDAGNode* first = readyLists_.TakeFirst(loads);
  machine_.open = kind;
  // The first load is already out of the list. With six ready and a group size of 4, five remain
  // and `left` becomes 3. A size of 0 would wrap around.
  machine_.left = std::min(readyLists_.size(loads), machine_.limits.groupSize[kind] - 1);
  return first;
}

}  // namespace sc
