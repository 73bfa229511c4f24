#pragma once
#include "sc/core/interference.h"

namespace ilc {

// The second node would like the colour behind the first one's.
struct ColorPair {
  int32_t first;
  int32_t second;
};

// Gives each node that has none a colour below `colors`. `costs` tells what it costs to do without: the
// cheapest nodes yield first. `without` gets those that found none.
void ColorRanges(sc::InterferenceGraph* graph, int32_t colors, const sc::Vector<float>& costs,
                 const sc::Vector<ColorPair>& pairs, sc::Vector<int32_t>* without);

}  // namespace ilc
