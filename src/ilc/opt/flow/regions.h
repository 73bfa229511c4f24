#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// For steps that take control flow apart. Regions stay whole: their blocks stand between header and footer.

// Make a region's header and footers simple blocks. The edges are left to the caller.
void DissolveIf(IfRegion* region);
void DissolveLoop(LoopRegion* region);

// Removes these blocks, with all that stands in them and between them, and their edges.
void RemoveBlocks(Block* first, Block* last);

// Removes blocks that no path leads to, other than ends of regions that begin where the program gets to, and
// phis that are left with one value.
void RemoveUnreachable(CFG* cfg);

// Tells regions anew what lies around them and how they are left.
void UpdateRegions(CFG* cfg);

}  // namespace ilc
