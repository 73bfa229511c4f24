#pragma once
#include <string>

namespace sc {

class SCCFG;

// Checks that a program is sound. The functions say what is wrong, in one line for each fault, and nothing
// when all is well. Too slow for compiles, but debug builds and tests may call them between passes:
//
//   assert(VerifyCFG(*cfg).empty());

// What always holds: edges are known at both ends, instructions know their block, phis stand first and
// control flow last. In a structured graph regions nest in the layout, are entered by their header and left
// by their end, apart from breaks and continues.
std::string VerifyCFG(const SCCFG& cfg);

// What holds from the building of SSA form until registers are allocated: every value has one definition,
// which runs before all that read it.
std::string VerifyValues(const SCCFG& cfg);

// What holds after FindDominators or FindPostDominators has run and until a pass changes edges by itself: the
// blocks hold the right tree.
std::string VerifyDominators(const SCCFG& cfg, bool post);

}  // namespace sc
