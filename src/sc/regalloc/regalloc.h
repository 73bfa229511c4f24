#pragma once
#include "sc/core/bitset.h"
#include "sc/regalloc/records.h"

namespace sc {

// Gives every value a register of the chip, and tells the steps behind that what they need to know of it.
// Lies in the compile's long-lived memory.
class AllocatedRegisters {
 public:
  explicit AllocatedRegisters(SCCFG* cfg);

  void AllocateRegisters();

  bool UseScratch() const { return programUsesScratch || spilledToScratch; }
  // 0 when none is used, too.
  uint32_t GetHighestAssignedReg(RegGroup group) const;
  uint32_t GetHighestAssignedRegVector() const { return GetHighestAssignedReg(SCREGS_VECTOR); }
  // Makes `assigned` tell the registers that the whole program names now.
  void FindAssignedRegisters();

  // Takes out the code that sets up scratch memory: all of it, or only the copy that the allocator added.
  // With `now` unset, merges are only marked as removed.
  void RemoveUnusedScratchInit(bool onlyMerge, bool now);

  SCCFG* const cfg;
  BitSet assigned[2];
  SCInst* scratchSetup = nullptr;  // the merge that copies scratch base and wave offset, or null
  bool programUsesScratch = false;
  bool spilledToScratch = false;
  bool scratchInputShared = false;  // the scratch base's input is read by others
};

}  // namespace sc
