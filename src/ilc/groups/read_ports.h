#pragma once
#include <cstdint>

namespace ilc {

// A group reads its registers in three cycles. Each cycle reads one register in each channel, for whatever
// slots want it, and each slot has a choice of orders in which it takes its sources.

// What one source wants of the ports: a channel and which of the up to three registers that the group reads
// through it, `PortOf(channel, 0..2)`, or one of these.
constexpr int8_t kNoPort = -1;      // no register: a constant, or a previous result
constexpr int8_t kQueueFirst = 12;  // the LDS queue's first value, which comes in cycle 0
constexpr int8_t kQueueNext = 13;   // its second, in cycle 1
constexpr int8_t PortOf(int channel, int entry) { return static_cast<int8_t>(channel * 3 + entry); }

struct SrcOperandState {
  int8_t vectorPorts[4][3];     // of the slots x to w, by source
  int8_t transPorts[3];         // of t
  int8_t transConstCount = 0;   // t's sources that are constants: they take its first cycles
  bool transForwarded[3] = {};  // t's sources that are previous results
};

// Finds an order of sources for each slot that the ports allow, and writes their numbers as instruction words
// have them: x, y, z, w, t. `orders` may be null.
bool FindReadPortMapping(const SrcOperandState& state, int8_t* orders);

}  // namespace ilc
