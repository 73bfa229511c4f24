#pragma once
#include <string>
#include <string_view>

#include "ilc/ir/cfg.h"

namespace ilc {

// Fills an empty graph from the text that print.h describes, so that tests can write down programs. An input
// may also be a literal, for which the graph makes an instruction: `1.5`, `-3i`, `0xFFi` or four of them,
// `(1.0, 0.0, 2i, 0i)`. Predecessors that aren't named come in the order of the blocks. Names of instructions
// serve only within the text. Empty result: done; else what is wrong, with its line.
std::string ParseIR(std::string_view text, CFG* cfg);

}  // namespace ilc
