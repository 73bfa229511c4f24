#pragma once
#include "sc/ir/builder.h"
#include "sc/ir/lanes.h"

// The steps of GenerateWaveCF that stand in files of their own, and what they share.
namespace sc {

// simple_loops.cpp. Loops that are left in one place, where all their lanes come by. Those that are done
// simply stop: nobody has to know which ones are left.
bool CheckForSimpleSingleExitLoop(const WhileLoop* loop);
// loop_ends.cpp. Whether a loop ends by what helper lanes leave out: by what an atomic operation found, as
// with locks, or by what the loop stored. `seenFor` has room for notes on each instruction, which all loops
// share.
bool EndsByPixelsOnly(const WhileLoop* loop, bool hasAtomics, Vector<const WhileLoop*>* seenFor);
// mask_repair.cpp. Lane masks are scalar: a wave that writes one writes the bits of all lanes. So a mask that
// lanes read on another path than the one on which it was made goes there in a vector register.
void KeepMasksByLane(SCCFG* cfg);
// unstructured_cf.cpp. For graphs without regions.
void LowerUnstructuredFlow(SCCFG* cfg);

// ---- shared ----

// The active lanes, for instructions that read them. Each function has an instruction that stands for what
// its caller hands over.
SCOperand* GetActiveExec(const FuncRegion* func);
// Makes the instruction write EXEC.
SCInst* SetActiveLanes(SCInst* inst);
// Keeps the active lanes in a new mask, and makes those of a mask the active ones again.
inline SCInst* CreateExecSave(SCBuilder& b, SCOperand* execInput) { return b.mask(op::s_mov_b64, execInput); }
inline SCInst* CreateExecRestore(SCBuilder& b, const SCSource& save) {
  return SetActiveLanes(b.run(op::s_mov_b64, save));
}

// Each lane takes its own path.
inline bool IsForLanes(const SCInst* branch) { return branch->Is(op::if_th_bit0, op::if_th_bit1); }
// Ends a block that has no branch yet.
SCInst* AppendBranch(SCBlock* from, SCOpcode opcode, SCBlock* to);
// Ends a block, which has one successor, by going there.
void InsertUnconditionalJump(SCBlock* from, SCBlock* to);
// Jumps wherever a block's only successor isn't the next block.
void JumpToSuccessor(SCBlock* block);

// ---- for code that speaks of a wave ----

// How many branches name each block, by block id.
Vector<uint32_t>* CountLabels(SCCFG* cfg);

// ---- for code on allocated registers ----

// False if no machine code comes of the instruction, so that all registers stay as they are.
bool MakesCode(const SCInst* inst);
// True if other code takes over here, or registers are reached by an index.
bool HidesRegisters(const SCInst* inst);
// The result's registers keep something of what they had.
bool ReadsItsResult(const SCInst* inst);

// The instruction that every wave runs right before this one; null when there are several.
SCInst* PrevOnOnlyPath(const SCInst* inst);

}  // namespace sc
