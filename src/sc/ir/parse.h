#pragma once
#include <string_view>

#include "sc/ir/cfg.h"

namespace sc {

// Builds a graph from the text that print.h describes, so that tests can write down what a pass shall do.
// Nothing has to be said that follows from the rest:
//
//   ParseIR(compiler, R"(
//     B0 -> B1, B2
//       b1 = v_cmp_u32.eq vt1, #0
//       if_th_bit1 b1
//     B1 -> B2
//       vt2 = v_add_i32 vt1, #1
//     B2
//       vt3 = phi vt1, vt2
//   )");
//
// Blocks without a function belong to the main program. Predecessors come in the order of the blocks. A name
// that several instructions define stands for the definition that reaches the place; one that none defines
// belongs to an operand table. `//` begins a remark.
//
// The graph becomes the compiler's. New temporaries get higher numbers than the text has. Throws
// std::runtime_error, which names the line, for text that can't be read.
SCCFG* ParseIR(CompilerBase& compiler, std::string_view text);

}  // namespace sc
