#pragma once
#include <string>

class SCBlock;
class SCCFG;
class SCInst;
class SCOperand;

// The IR as text, for people, tests and the debugger (whose way in is SCInst::Dump, SCBlock::Dump,
// SCCFG::Dump).
//
//   main:                                   function, then its blocks in layout order
//   B3 (B1, B2) -> B4, B5  loop 1           block, predecessors, successors, loop depth
//     vt7 = v_add_i32 vt3, #16              destinations, operation, sources
//     vt9:8 = merge vt7, vt3                8 bytes wide; 4 isn't said
//     b2 = v_cmp_u32.ge vt9[4:4], |-vt7|    4 bytes from byte 4 on; modifiers
//     vt10 = buffer_load_dword vt7, st4:16, #0, uav0 {offset 16, glc}
//     if_th_bit1 b2
//
// Equal IR gives equal text.
std::string ToText(const SCOperand& operand);
std::string ToText(const SCInst& inst);
std::string ToText(const SCBlock& block);
std::string ToText(const SCCFG& cfg);

// Built in: print.cpp
