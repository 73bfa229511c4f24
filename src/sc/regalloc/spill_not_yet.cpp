#include "sc/core/compiler.h"
#include "sc/regalloc/spill.h"

// Until values can be spilled, a program that needs more registers than there are ends the compile. A
// definition elsewhere takes the place of the one here; when the last is written this file goes.
#define NOT_YET __attribute__((weak))

NOT_YET SCRegSpill::SCRegSpill(SCRegAlloc& alloc)
    : alloc_(alloc),
      group_(alloc.group),
      context_(*alloc.context),
      numRegsAvail_(0),
      numRanges_(0),
      numLiveRanges_(0),
      ranges_(alloc.arena),
      physToRange_(alloc.arena) {}
NOT_YET void SCRegSpill::Spill() { alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS); }
NOT_YET void SCRegSpill::Rematerialize() {}
