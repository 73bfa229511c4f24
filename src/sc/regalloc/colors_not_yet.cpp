#include "sc/core/compiler.h"
#include "sc/regalloc/regalloc.h"

// Steps of the allocation that aren't written yet end the compile. A definition elsewhere takes the place of
// the one here. When the last is written this file goes, and the tests that wait for it run.
#define NOT_YET __attribute__((weak))

extern const bool kColorsAreMissing;
const bool kColorsAreMissing = true;

NOT_YET bool SCRegAlloc::Color(bool) { compiler->Error(SCERR_INTERNAL); }
NOT_YET void SCRegAlloc::AssignRegister(SCRegGroups) { compiler->Error(SCERR_INTERNAL); }
NOT_YET void SCRegAlloc::AssignRegisterFromSpill(SCRegGroups) { compiler->Error(SCERR_INTERNAL); }
NOT_YET void SCRegAlloc::ReallocateSpills() {}
NOT_YET void SCRegAlloc::Coalesce() {}
NOT_YET void SCRegAlloc::TransformPhi(SCInst*, bool) { compiler->Error(SCERR_INTERNAL); }
NOT_YET SCInst* SCRegAlloc::InsertBranchPhi(SCBlock*) { return nullptr; }
NOT_YET void SCRegAlloc::Postprocess() { compiler->Error(SCERR_INTERNAL); }
