#pragma once

namespace ilc {

enum AsmFlag : int {
  ASMFLAG_PLACE_INTEGERS = 4,           // the program's integer constants get any free registers
  ASMFLAG_FUSE_PRODUCTS = 78,           // with sums
  ASMFLAG_VALID_PIXELS = 107,           // fetches leave out hidden pixels: see whole_quads.h
  ASMFLAG_MERGE_CLAUSES = 125,          // ALU clauses without anything between them
  ASMFLAG_CLAUSE_BEHIND_EXPORTS = 126,  // an empty one, when vertices have handed on their parameters
  ASMFLAG_CLEAR_INPUTS = 137,           // of vertices, before the client's code loads them
  // Neighbours are written at once.
  ASMFLAG_BURST_VERTICES = 142,  // for geometry programs
  ASMFLAG_BURST_COLOURS = 143,   // and parameters
  ASMFLAG_BURST_MEMORY = 145,
  // Two stores to scratch memory push others out of the chip.
  ASMFLAG_PUSH_UAV_STORES = 199,
  ASMFLAG_PUSH_ALL_STORES = 200,
  ASMFLAG_SPACED_FLOW = 203,       // each word of the control flow has an empty one beside it
  ASMFLAG_CALL_FETCH_SHADER = 232  // though the program has no inputs
};

}  // namespace ilc
