#pragma once
#include <string>

#include "ilc/ir/cfg.h"

namespace ilc {

// The IR as text, for people, tests and the debugger. ParseIR in parse.h reads it back.
//
//   compute {groupSize (64, 1, 1), ldsBytes 1024}   the stage and what it declares
//   uav 0 {kind 1}
//   scratch 0 5                                      an array in scratch memory, and how many elements it has
//   B0 ENTRY -> B1                                   block, kind (none: a simple one), successors
//     %0:K[-1] = IrLoadConst {x 1.0, y 5i}           a literal: a float and an integer
//   B1 IF_HEADER (B0) -> B2, B3 {footer B4}          predecessors, in the order of the phis' inputs
//     R[3].xy__ = IrAddFloat R[1].xxxx, -|%0.xyxy|   on registers, before SSA form; writes x and y
//     %7.x___ = IrMulFloat %5, %0, keep %2 {clamp}   in SSA form; the other channels are those of %2
//     IrCmp1D %7.xxxx {relation ne}
//     %8:R[3] = IrMovFloat %7 {grouped, assigned}    issues with the next one, its register is decided:
//                                                    groups/group.h
//
// %7 is an instruction. Its result is a temporary of this name, unless another name follows the colon. A
// swizzle of .xyzw and a mask that writes everything aren't said. Braces hold what differs from a new record.
std::string ToText(const IRInst& inst);
std::string ToText(const Block& block);
std::string ToText(const CFG& cfg);

}  // namespace ilc
