#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Pixels run in quads, in which helper lanes only serve their neighbours. Most fetches can do without them.
// Marks the instructions that they have to run, too (InstWholeQuads): on which depend what neighbours look
// at, and the way that the program takes. Each result still has to name all that it keeps.
void MarkWholeQuads(CFG* cfg);

// Whether these marks tell anything. Else somebody may need all instructions, or nobody asked.
bool KnowsWholeQuads(const CFG* cfg);

// Whether the program can pass over the blocks, up to the last one, where only helper lanes would take them:
// nothing that they do there is seen behind.
bool CanSkipHelperLanes(const Block* first, const Block* last);

}  // namespace ilc
