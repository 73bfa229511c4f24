#pragma once
#include "sc/core/pass_state.h"
#include "sc/core/vector.h"

namespace sc {

class BrigTranslator;
class SCBlock;
class SCCFG;
class SCOperand;

// From BRIG to a graph in SSA form whose structure is known.
void TranslateBrig(CompilerBase& compiler, PassState& state);

// The steps of TranslateBrig, in order. The translator leaves three blocks for each kernel and function:
// entry, body and exit. The body holds everything, with labels in it.

// Where the client wants it, puts the callees' bodies in place of the calls.
void InlineAllCalls(BrigTranslator& translator);
// Makes blocks and edges from labels and branches. Drops what can't be reached, functions included, and puts
// blocks on critical edges.
void BuildCFG(SCCFG* cfg);

// The ways of lanes before a graph was brought into another shape. No lane has others now, even where edges
// lead that look so. Lies in the pass arena.
struct EarlierFlow {
  uint32_t numBlocks = 0;                          // which had smaller ids; 0 when nothing is told
  const Vector<SCBlock*>* const* preds = nullptr;  // by their ids
  // By the id of a block of now: the one of then that its lanes come to next, itself if it is one. Null where
  // it isn't known.
  const SCBlock* const* next = nullptr;
};

// Finds the regions of loops and ifs and brings the graph into a shape that has them. Where it can't, the
// graph stays sound without regions, and the answer is false.
bool AnalyzeStructure(SCCFG* cfg, EarlierFlow* earlier = nullptr);
// Gives every value one definition.
void BuildSSA(SCCFG* cfg, const EarlierFlow& earlier = {});
// The part of it that fills what phis were left without: their inputs that are `gap`.
void JoinPhis(SCCFG* cfg, const SCOperand* gap);
// Lets accesses to group and private memory add the constants of their addresses, where that gives the same.
void FoldAddressOffsets(SCCFG* cfg);
// Ends the compile when the program needs an instruction that the translator had no code for.
void RefuseUnsupported(SCCFG* cfg);

}  // namespace sc
