// Orders are tried slot by slot, t first. A slot whose sources need no port has one order, so that it
// doesn't multiply the search.
#include "ilc/groups/read_ports.h"

#include <algorithm>

namespace ilc {
namespace {

// The cycle of each source, by the order's number.
constexpr int8_t kVectorOrders[6][3] = {{0, 1, 2}, {0, 2, 1}, {1, 2, 0}, {1, 0, 2}, {2, 0, 1}, {2, 1, 0}};
constexpr int8_t kTransOrders[4][3] = {{2, 1, 0}, {1, 2, 2}, {2, 1, 2}, {2, 2, 1}};

// Which register each channel reads in each cycle.
struct Ports {
  int8_t taken[4][3];

  Ports() { std::fill(&taken[0][0], &taken[0][0] + 12, kNoPort); }
  bool Take(int8_t port, int cycle) {
    int8_t& place = taken[port / 3][cycle];
    if (place != kNoPort && place != port) return false;
    place = port;
    return true;
  }
};

bool TakeVector(const int8_t (&sources)[3], const int8_t (&order)[3], Ports& ports) {
  for (int i = 0; i < 3; ++i) {
    const int8_t port = sources[i];
    const int cycle = order[i];
    if (port == kNoPort) continue;
    if (port == kQueueFirst || port == kQueueNext ? cycle != port - kQueueFirst : !ports.Take(port, cycle))
      return false;
  }
  return true;
}

bool TakeTrans(const SrcOperandState& state, const int8_t (&order)[3], Ports& ports) {
  for (int i = 0; i < 3; ++i) {
    const int8_t port = state.transPorts[i];
    if (port == kNoPort && !state.transForwarded[i]) continue;
    if (order[i] < state.transConstCount) return false;
    if (port != kNoPort && !ports.Take(port, order[i])) return false;
  }
  return true;
}

bool NeedsNoPort(const int8_t (&sources)[3]) {
  return sources[0] == kNoPort && sources[1] == kNoPort && sources[2] == kNoPort;
}

bool PlaceVectors(const SrcOperandState& state, int slot, const Ports& ports, int8_t* orders) {
  if (slot == 4) return true;
  const int count = NeedsNoPort(state.vectorPorts[slot]) ? 1 : 6;
  for (int8_t order = 0; order < count; ++order) {
    Ports next = ports;
    if (!TakeVector(state.vectorPorts[slot], kVectorOrders[order], next)) continue;
    orders[slot] = order;
    if (PlaceVectors(state, slot + 1, next, orders)) return true;
  }
  return false;
}

}  // namespace

bool FindReadPortMapping(const SrcOperandState& state, int8_t* orders) {
  int8_t found[5];
  const bool* forwarded = state.transForwarded;
  const bool transIsFree = NeedsNoPort(state.transPorts) && !forwarded[0] && !forwarded[1] && !forwarded[2];
  for (int8_t order = 0; order < (transIsFree ? 1 : 4); ++order) {
    Ports ports;
    if (!TakeTrans(state, kTransOrders[order], ports) || !PlaceVectors(state, 0, ports, found)) continue;
    found[4] = order;
    if (orders) std::copy(found, found + 5, orders);
    return true;
  }
  return false;
}

}  // namespace ilc
