#pragma once
#include "sc/ir/cfg.h"

// Wraps instructions in new control flow. Edges, layout, dominators and regions stay right, so these may be
// used at any time before wave control flow is generated. Post-dominators have to be computed anew. Where a
// block has many instructions to wrap, wrap the last one first: each time, what follows the instruction is
// moved.
namespace sc {

// Each splits the block before the instruction and puts empty blocks between: header, then, else and join;
// header, break and stay; header, body, footer and the block after the loop. Without an instruction they go
// to the end of the block. The headers still need their branch.
IfThenElse* InsertIfThenElseBefore(SCBlock* block, SCInst* inst);
IfWithBreak* InsertIfBreakBefore(WhileLoop* loop, SCBlock* block, SCInst* inst);
// Without an exit edge from its header the loop ends only by breaks, which are still to be added.
WhileLoop* InsertLoopBefore(SCBlock* block, SCInst* inst, bool headerExit);

// The if with a loop's only break, when every iteration comes by it. Its first successor leaves, and the
// second one is where lanes stay. Null when lanes leave in other ways, too, or go on to the next iteration
// early.
IfWithBreak* FindOnlyBreak(const WhileLoop* loop);
// Whether all headers of such loops lead out of them, too. The steps that count iterations want it, so the
// translators check what they made.
bool LoopsLeaveByHeader(const SCCFG& cfg);

// The block from which a loop is entered.
SCBlock* GetPreheader(const CFRegion* loop);

// Loops with one break don't need the header's exit edge. True when one was removed.
bool RemoveWhileLoopExtraEdge(SCCFG* cfg);

// For an operand that has to be the same in all lanes but lies in vector registers: repeats the instruction
// in a loop, each time for all lanes that share one value. False when the operand is uniform already.
bool ExpandNonUniformInst(SCInst* inst, uint32_t src, bool headerExit);
// Makes a source read the first active lane's value, in scalar registers. The new instructions stand in the
// block before `position`, or at its end; `created` lists them. Returns the last.
SCInst* ConvertVectorOperandToScalar(SCInst* inst, uint32_t src, SCBlock* block, SCInst* position,
                                     Vector<SCInst*>* created = nullptr);
// The lanes in which two values of several dwords are equal.
SCInst* InsertMultiDwordCompareEQ(SCOperand* scalar, uint16_t scalarSubLoc, SCOperand* vector,
                                  uint16_t vectorSubLoc, uint32_t dwords, SCBlock* block, SCInst* position);
// Gives an instruction its descriptor in scalar registers, loaded when the source holds only its address.
// True when the source changed.
bool ExpandDescriptorLoad(SCInst* inst, uint32_t src, uint16_t size);

}  // namespace sc
