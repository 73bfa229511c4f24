#pragma once
#include "sc/core/bitset.h"
#include "sc/core/vector.h"
#include "sc/ir/inst.h"

namespace sc {

// Registers that carry a value across a call.
struct SCRegisterRange {
  SCRegType kind;  // SCREG_S_FIX, SCREG_V_FIX, or anything else for a value outside registers
  int32_t first;
  int32_t size;  // in bytes
};

enum SCSubrKind : int32_t { SCSUBR_UNSET = 0, SCSUBR_SYSCALL = 1, SCSUBR_FUNCTION = 2 };

// What callers and callees agree on about a subroutine.
class SubrDescriptor {
 public:
  // In the arena where the descriptor lies.
  SubrDescriptor(CompilerBase* compiler, Arena* arena, int32_t id);

  // One past the highest physical register of a kind that the interface names, 0 when it names none.
  int32_t GetHighestPhyRegister(SCRegType kind) const;

  const int32_t id;
  SCSubrKind kind = SCSUBR_UNSET;
  Vector<SCRegisterRange> arguments;
  Vector<SCRegisterRange> results;
  SCRegisterRange returnAddress{SCREG_UNKNOWN, 0, 0};

  // As many bits as the chip has registers.
  BitSet clobberedScalars;  // what callers find changed
  BitSet clobberedVectors;
  BitSet usedScalars;
  BitSet usedVectors;

  // The spill slots of its own code: from here to one before the end.
  int32_t spillEnd = 0;
  int32_t spillBegin = 0;
};

}  // namespace sc
