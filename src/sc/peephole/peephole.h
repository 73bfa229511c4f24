#pragma once

namespace sc {

class SCCFG;

// Replaces small graphs of instructions by cheaper ones, as the rules in patterns/ say, and moves work that
// all lanes share to the scalar unit. Tells whether a rule was applied.
bool RewritePeepholePatterns(SCCFG* cfg);

}  // namespace sc
