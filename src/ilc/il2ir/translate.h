#pragma once
#include <vector>

#include "ilc/ir/cfg.h"
#include "ilc/kivil/program_reader.h"

namespace ilc {

// Fills an empty graph with a program, on registers. A program that can't be translated ends the compile. A
// fault that the reader finds on the way comes through as a ProgramFault.
void TranslateProgram(kivil::ProgramReader& program, CFG* cfg);

// Where a program's own resources begin, when it runs with another one.
struct ResourceStarts {
  uint32_t textures = 0, samplers = 0, constantBuffers = 0;
  uint32_t immediates = 0;  // elements of the buffer that lies in the program
};
// What the client says of two programs that run as one.
struct PairInfo {
  ResourceStarts first, second;
  // Which one of the vertices that a geometry program makes takes the place of the vertex that it is made of.
  enum : uint8_t {
    Only,
    First,  // the others are made of other vertices in the same way
    Corner  // a point becomes four, and the program runs for each
  } made = Only;
  // Which of its reads go to the vertex that they name, and not to the one at hand: a bit for each, by their
  // order.
  uint32_t foreignReads = 0;
  bool readsOthers = false;  // as the client allows only for such pairs
};
// The same for a vertex program and one that goes on with its outputs: another vertex program, or a geometry
// program. For foreign reads the first one comes again, for each vertex of a triangle.
void TranslatePair(kivil::ProgramReader& first, const std::vector<kivil::ProgramReader*>& forOthers,
                   kivil::ProgramReader& second, const PairInfo& info, CFG* cfg);

}  // namespace ilc
