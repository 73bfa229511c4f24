// How a program's statements hang together: which one closes which, and where its functions are.
#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "ilc/kivil/constants.h"
#include "ilc/kivil/statement.h"

namespace ilc::kivil {

// A program that can't be translated. The numbers are the compiler's.
struct ProgramFault {
  enum Code { BadProgram = 13, UndefinedLabel = 26, RepeatedLabel = 27, MacroCall = 28 };

  Code code;
  const char* reason;
  int32_t value = -1;  // the label or macro
};

struct Outline {
  struct Node {
    uint32_t position;  // in the stream
    Opcode opcode;
    // Of an if: its else, or else its endif. Of a switch or a label in it: the next label, or else the
    // endswitch.
    uint32_t next = 0;
    uint32_t end = 0;  // the statement that closes this one's construct
  };

  std::vector<Node> nodes;  // without comments and definitions of macros; "end" or "endmain" is the last
  uint32_t mainEnd = 0;
  std::vector<uint32_t> functions;                    // the "func" nodes
  std::unordered_map<uint32_t, uint32_t> functionOf;  // node by label
  struct Call {
    uint32_t node;
    uint32_t label;
  };
  std::vector<Call> calls;       // in their order
  bool callsInterfaces = false;  // some function is called through a table
  int32_t freeTemp = 0;          // above all temporaries that the program names
  Constants constants;
};

// Throws a ProgramFault when the statements from `position` on are no program.
Outline outline(TokenReader& tokens, size_t position);

// How many statements the program has when those of the functions stand in the place of all calls. Nothing:
// there is no end to them, or calls are nested deeper than `maxDepth`.
std::optional<uint64_t> sizeWithoutCalls(const Outline& outline, uint32_t maxDepth);

}  // namespace ilc::kivil
