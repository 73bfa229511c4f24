#pragma once
#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

// Small passes over the whole graph. Each tells whether it changed something.
namespace sc {

// Makes small indexed stores compare their address with the buffer's size, lane by lane, since the chip's own
// check fails for them. Adds the lane mask as the store's last source.
bool HwBug452151StoreBoundsCheck(SCCFG* cfg);
bool AffectedByHwBug452151(const SCInst* inst);

// Turns pairs of data-share accesses into one with two addresses.
bool DsCombine(SCCFG* cfg);
// The unit in which an access counts its offsets, as a power of two; whether two byte offsets fit such an
// access.
uint32_t Ds2OffsetUnit(const SCInst* inst);
bool Ds2ValidOffsets(uint32_t a, uint32_t b, uint32_t shift);
// Whether the offsets of an access with an address are wide enough to take some bytes more, and that.
bool DsOffsetFits(const SCInst* inst, uint32_t added);
void AddToDsOffset(SCInst* inst, uint32_t added);

// Tells of accesses to private arrays whether they may lead out of them. Knows more before operations are
// expanded.
void MarkAccessesInBounds(SCCFG* cfg);
// Moves the loads of a kernel's arguments to its start.
bool LoadArgumentsFirst(SCCFG* cfg);
// Takes what images and samplers do to coordinates out of loops.
void ComputeSampleScalesFirst(SCCFG* cfg);
// Lets neighbouring arguments of one dword share their load.
bool JoinArgumentLoads(SCCFG* cfg);
// Lets descriptors hold what all lanes add to their addresses in global memory.
bool MoveBasesToDescriptors(SCCFG* cfg);
// Lets the scalar unit compute the addresses of its own loads.
bool ComputeScalarAddresses(SCCFG* cfg);

// Removes what nobody needs, copies that are only passed on, and phis of one value.
bool EliminateDeadCode(SCCFG* cfg);
// Makes a source read past copies. True when it changed.
bool SimpleCopyPropagation(SCInst* inst, uint32_t src);
// Applies the modifiers of an immediate source to its value.
void FoldImmediateModifier(SCInst* inst, uint32_t src);
// Which source holds the one value that a phi merges; -1 when there are several.
int IsUselessPhi(const SCInst* phi);
// Whether sources may read past the instruction, given that what it reads allows that.
bool IsCopy(const SCInst* inst);

// Puts the lane masks that gain most from it into VCC.
bool AllocateVCC(SCCFG* cfg);

// Replaces ifs whose parts are empty by selects.
bool FlattenIfs(SCCFG* cfg);

// What value numbering leaves in SCBlock::phaseData for the pass below.
struct BlockExecuteFlag : SCBlockPhaseData {
  bool executed = false;
};
// Removes the blocks that value numbering found to be never run, and the branches that it decided. Blocks of
// an if without a branch join the region around it, and a function goes with its last call. The dominator
// trees have to be computed anew.
bool RemoveUnreachableBlocks(SCCFG* cfg);

}  // namespace sc
