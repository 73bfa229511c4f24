#pragma once
#include <string>

namespace sc {

class SCBlock;
class SCCFG;
class SCInst;
class SCOperand;

// The IR as text, for people, tests and the debugger (whose way in is SCInst::Dump, SCBlock::Dump,
// SCCFG::Dump). ParseIR in parse.h reads it back.
//
//   main:                                   function, then its blocks in layout order
//   B3 (B1, B2) -> B4, B5  if exit B6       block, predecessors, successors, the region that it heads
//     vt7 = v_add_i32 vt3, #16              destinations, operation, sources
//     vt9:8 = merge vt7, vt3                8 bytes wide; 4 isn't said, nor the 8 of lane masks
//     b2 = v_cmp_f32.ge vt9[4:4], -|vt7|    4 bytes from byte 4 on; modifiers
//     vt10 = buffer_load_dword vt7, st4:16, #0, uav0 {offset 16, glc}
//     if_th_bit1 b2
//
// Braces hold what differs from a new instruction: fields, flags, and "root" or "no root" when that isn't
// what one expects of the operation. Other regions are "loop footer B5 exit B6", "break_if stay B4" and
// "table exit B9". Sequencing edges stand behind "~>".
//
// A name with several definitions means the one that reaches the place. Where a source reads another, as
// passes on memory may have it, "uav0'2" is the name's second definition in the text.
//
// Equal IR gives equal text.
std::string ToText(const SCOperand& operand);
std::string ToText(const SCInst& inst);
std::string ToText(const SCBlock& block);
std::string ToText(const SCCFG& cfg);

}  // namespace sc
