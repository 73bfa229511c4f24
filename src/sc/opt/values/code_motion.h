#pragma once
#include "sc/analysis/dominators.h"

namespace sc {

// Click's global code motion. An instruction can stand anywhere on the dominators' path from its early block,
// where its sources are first there, to its late one, above all its readers. Ordinary arithmetic moves only
// when merging has left it below a reader; loads leave loops, and what is cheap to have again sinks to its
// readers.
class CodeMotion {
 public:
  CodeMotion(SCCFG* cfg, const BlockDominators& dominators);

  // After the same for its sources.
  void ComputeEarlyPosition(const SCInst* inst);
  // The instruction's own block until another is computed.
  SCBlock* GetEarly(const SCInst* inst) const;

  // Takes the blocks in the order in which they were numbered; some may be removed by now. Unrolling has put
  // loads where they are wanted: after any, they move only if they must.
  void PlaceInstructions(const Vector<SCBlock*>& numbered, int unrolledLoops);

 private:
  struct Position {
    SCBlock* early;
    SCBlock* late;  // null: nobody reads it so far
    bool moved;
  };

  Position& PropOf(const SCInst* inst) { return props_[inst->id]; }
  void NoteUse(const SCInst* def, SCBlock* block);
  void NotePhiUses(const SCBlock* block);
  SCBlock* ChooseBlock(const SCInst* inst, bool loadsLeaveLoops);
  SCBlock* ChooseKillBlock(const SCInst* kill) const;
  SCBlock* ChooseConstantBlock(const SCInst* load, const SCBlock* early);
  SCBlock* LeastNested(SCBlock* late, const SCBlock* early) const;
  void Move(SCInst* inst, SCBlock* target);

  SCCFG* const cfg_;
  const BlockDominators& dominators_;
  Vector<Position> props_;        // by the instructions' numbers
  Vector<SCInst*> firstHoisted_;  // by the blocks' numbers
  int32_t constantsLeft_ = 32;    // dwords that may leave loops
  Vector<SCBlock*> guards_;  // the same: which of its dominators is the last where two integers are equal
};

}  // namespace sc
