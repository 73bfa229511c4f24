#pragma once
#include "ilc/sched/node.h"

namespace ilc {

// What the operations of a block take of the groups' slots.
struct SlotUse {
  int vectors = 0;       // that stand in the slots of all their channels
  int scalars = 0;       // that stand in t
  int flexible = 0;      // channels of those that have a choice
  bool hasTrans = true;  // the chip has the slot t

  void Add(const IRInst* inst);
  // The groups that they fill at least.
  int ComputeResourceHeight() const;
};

// From which the scheduler guesses whether registers are scarcer than slots.
struct BlockFigures {
  int widest = 0;  // the most fetches that could be in flight together
  int longestPath = 0;
  int resourceHeight = 0;
  int inputs = 0;  // that the chip supplies in registers
  int fetches = 0;
  bool hasTrans = true;
};
bool LikelyHighRegisterPressure(const BlockFigures& block, ShaderType type, int registers);
// Whether a program so far has little to do but to export. Then its exports had better go out together.
bool LikelyExportBound(int height, int fetches, int exports);
// The same as above for pixel shaders with few registers, from the odds that measured programs gave.
bool ClassifyPS(const BlockFigures& block);

}  // namespace ilc
