#pragma once
#include <vector>

#include "ilc/ir/cfg.h"

namespace ilc {

// Pixels run in quads, whose hidden ones only help their neighbours. Most fetches can do without them. Finds
// the instructions, by their ids, that they have to run, too: on which depend what neighbours look at, and
// the way that the program takes. Empty: it isn't known, or nobody asked.
std::vector<bool> FindWholeQuads(const CFG* cfg);

// Whether the program can pass over the blocks, up to the last one, where only hidden pixels would take them:
// nothing that they do there is seen behind.
bool CanSkipHidden(const std::vector<bool>& wholeQuads, const Block* first, const Block* last);

}  // namespace ilc
