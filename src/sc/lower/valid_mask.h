#pragma once
#include "sc/ir/cfg.h"

// What the lanes of a pixel program stand for: a pixel that is left, a killed one, or none. Lanes without a
// pixel are helper lanes: they only complete quads of 2 x 2 pixels, as derivatives need them.
namespace sc {

struct PixelLanes {
  bool mayBeKilled = false;
  // There are helper lanes, and stores or atomic operations, which they leave out.
  bool missStores = false;
  bool missAtomics = false;
  // All lanes but the helper lanes. Null where the mask of living pixels has no helper lanes.
  SCOperand* covered = nullptr;
};

// Makes instructions run for those lanes alone that they are meant for, also in other programs.
PixelLanes RestrictLanes(SCCFG* cfg);
// The pixels that are left behind an instruction of the block, or at its start; null if none was killed.
SCOperand* FindPixelsLeft(const PixelLanes& lanes, const SCBlock* block, const SCInst* last);
// The pixels that are left at the end of the block, without helper lanes, also if none was killed.
SCOperand* FindCoveredPixelsLeft(const PixelLanes& lanes, SCBlock* block);
// Leaves only `pixels` active, where all that are left come by together. In ifs and loops killed pixels run
// on: a wave without lanes wouldn't come to where others wait, and descriptors are read from a lane that is
// active. Whole quads run on anyway.
void StopKilledPixels(SCInst* after, SCOperand* pixels, SCOperand* execInput);

}  // namespace sc
