/*
 * Lets the allocator link while some steps have only weak fallbacks, which the linker drops in
 * favour of a strong definition of the same function. Some fallbacks end in a compiler error;
 * others do nothing or return null or -1, so the compile goes on without that step. The SCRegSpill
 * constructor only binds references and starts with zero counts.
 */
#include "sc/regalloc/interference.h"
#include "sc/regalloc/regalloc.h"
#include "sc/regalloc/spill.h"

// Steps of the allocation that aren't written yet end the compile. Each definition elsewhere takes the place of
// the one here.
#define KCL_NOT_YET __attribute__((weak))

KCL_NOT_YET int32_t FirstUnset(const BitSet&, uint32_t, uint32_t, uint32_t) { return -1; }

// The function has a result but no return statement, so control must not come back from Error.
KCL_NOT_YET bool SCRegAlloc::Color(bool) { compiler->Error(SCERR_OUT_OF_REGISTERS); }
KCL_NOT_YET void SCRegAlloc::AssignRegister(SCRegGroups) { compiler->Error(SCERR_INTERNAL); }
KCL_NOT_YET void SCRegAlloc::AssignRegisterFromSpill(SCRegGroups) { compiler->Error(SCERR_INTERNAL); }
KCL_NOT_YET void SCRegAlloc::ReallocateSpills() {}
KCL_NOT_YET void SCRegAlloc::Coalesce() {}
KCL_NOT_YET void SCRegAlloc::TransformPhi(SCInst*, bool) { compiler->Error(SCERR_INTERNAL); }
KCL_NOT_YET SCInst* SCRegAlloc::InsertBranchPhi(SCBlock*) { return nullptr; }
KCL_NOT_YET void SCRegAlloc::Postprocess() { compiler->Error(SCERR_INTERNAL); }

KCL_NOT_YET SCRegSpill::SCRegSpill(SCRegAlloc& alloc)
    : alloc_(alloc),
      group_(alloc.group),
      context_(*alloc.context),
      numRegsAvail_(0),
      numRanges_(0),
      numLiveRanges_(0),
      ranges_(alloc.arena),
      physToRange_(alloc.arena) {}
KCL_NOT_YET void SCRegSpill::Spill() { alloc_.compiler->Error(SCERR_OUT_OF_REGISTERS); }
KCL_NOT_YET void SCRegSpill::Rematerialize() {}
