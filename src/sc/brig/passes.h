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

// The edges as they were before the structure analysis brought the graph into its shape. Some paths are new
// since then, but no lane takes them: each still comes to the same older blocks. Lies in the pass arena.
struct EarlierFlow {
  uint32_t numBlocks = 0;                          // older blocks have ids below this; 0 if nothing is known
  const Vector<SCBlock*>* const* preds = nullptr;  // of an older block, by its id
  // By the id of any block: the older one that its lanes come to next, or itself if it is one. Null where
  // that isn't known.
  const SCBlock* const* next = nullptr;
};

// Finds the regions of loops and ifs and brings the graph into a shape that has them. Where it can't, the
// graph stays sound without regions, and the answer is false.
bool AnalyzeStructure(SCCFG* cfg, EarlierFlow* earlier = nullptr);
// Gives every value one definition.
void BuildSSA(SCCFG* cfg, const EarlierFlow& earlier = {});
// The last part of BuildSSA. A phi has `gap` for an input that no lane needs. Those that fill each other's
// gaps become one phi, and what is left of the gaps becomes undefined values.
void JoinPhis(SCCFG* cfg, const SCOperand* gap);
// Lets accesses to group and private memory add the constants of their addresses, where that gives the same.
void FoldAddressOffsets(SCCFG* cfg);
// Ends the compile when the program needs an instruction that the translator had no code for.
void RefuseUnsupported(SCCFG* cfg);

}  // namespace sc
