#pragma once
#include "sc/core/interference.h"

namespace ilc {

// Gives each node that has none a colour below `colors`. `costs` tells what it costs to do without: the
// cheapest nodes yield first. `without` gets those that found none.
void ColorRanges(sc::InterferenceGraph* graph, int32_t colors, const sc::Vector<float>& costs,
                 sc::Vector<int32_t>* without);

}  // namespace ilc
