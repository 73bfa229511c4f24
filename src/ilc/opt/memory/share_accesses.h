#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Fetches and loads that read the same are done once, in SSA form. What both paths of an if do first, a store
// too, is done before it, and so are their equal sums and products of floats.
void ShareAccesses(CFG* cfg);

// The same for fetches, queries and derivatives alone, while they still have all their channels.
void ShareFetches(CFG* cfg);

}  // namespace ilc
