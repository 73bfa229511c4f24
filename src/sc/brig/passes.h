#pragma once
#include "sc/core/pass_state.h"

namespace sc {

class BrigTranslator;
class SCCFG;

// From BRIG to a graph in SSA form whose structure is known.
void TranslateBrig(CompilerBase& compiler, PassState& state);

// The steps of TranslateBrig, in order. The translator leaves three blocks for each kernel and function:
// entry, body and exit. The body holds everything, with labels in it.

// Where the client wants it, puts the callees' bodies in place of the calls.
void InlineAllCalls(BrigTranslator& translator);
// Makes blocks and edges from labels and branches. Drops what can't be reached, functions included, and puts
// blocks on critical edges.
void BuildCFG(SCCFG* cfg);
// Finds the regions of loops and ifs and brings the graph into a shape that has them. Where it can't, the
// graph stays sound without regions, and the answer is false.
bool AnalyzeStructure(SCCFG* cfg);
// Gives every value one definition.
void BuildSSA(SCCFG* cfg);
// Lets accesses to group and private memory add the constants of their addresses, where that gives the same.
void FoldAddressOffsets(SCCFG* cfg);
// Ends the compile when the program needs an instruction that the translator had no code for.
void RefuseUnsupported(SCCFG* cfg);

}  // namespace sc
