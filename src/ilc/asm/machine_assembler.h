#pragma once
#include "ilc/asm/code.h"
#include "ilc/ir/cfg.h"

namespace ilc {

// The machine code of a program for the chips that issue groups, with what its client has to know.
struct AssembledProgram {
  CodeImage code;

  int32_t registers = 0;
  int32_t clauseRegisters = 0;
  int32_t stackUnits = 0;
  int32_t scratchRegisters = 0;

  uint32_t flowWords = 0;
  uint32_t aluInsts = 0;  // groups
  uint32_t fetches = 0;
  uint32_t aluClauses = 0;
  uint32_t groupsBySize[5] = {};  // by the number of their operations, less one

  // A bit for each.
  uint32_t cachedBuffers = 0;   // constant buffers that are read through windows
  uint32_t fetchedBuffers = 0;  // ... and by fetches
  uint32_t meetingBuffers[16] =
      {};  // for each constant buffer those that mustn't share its memory: see NoteMeeting
  uint32_t uavs = 0;
  uint32_t atomicUavs = 0;
  uint32_t returningUavs = 0;    // whose exports leave what they find in a buffer
  int32_t returnPlaces[3] = {};  // of a lane in these buffers, by ReturnGroupOf
  uint32_t cachedUavs = 0;       // that are read through the client's cached resources
  bool samplesLevels = false;    // by their number
  bool readsGridSize = false;
  bool readsOwnConstants = false;  // those that lie in the program, by an index

  // Integer constants that the client has to set: what a loop counts.
  struct LoopConstant {
    int32_t number;
    int32_t count;
    int32_t first;
    int32_t step;
  };
  std::vector<LoopConstant> loopConstants;

  // Where the program's own integer constants lie, if the client leaves that to the compiler.
  struct PlacedInteger {
    int32_t number;  // the register
    int32_t name;    // as the program has it
  };
  std::vector<PlacedInteger> placedIntegers;
};

// The program is scheduled, and its results have registers: see groups/group.h. `freeConstants`: those of the
// first 32 integer constants that the client leaves to the compiler, as bits.
AssembledProgram Assemble(CFG* cfg, uint32_t freeConstants = ~0u);

// The copy shader of a geometry program.
AssembledProgram AssembleCopyShader(CFG* cfg);

// Gives the client the code, in memory of its own, and the record of the program's stage.
void OutputProgram(const AssembledProgram& program, CFG* cfg, _SC_HWSHADER* record);

}  // namespace ilc
