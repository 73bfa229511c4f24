// Loads a kernel's arguments at its start, all at once, so that a wave waits for them one time and not in
// each block.
#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/opt/cfg_passes.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

// From an address that the wave starts with, from memory that never changes.
bool LoadsInput(const SCInst* inst) {
  const SCInst* address = inst->Is(op::s_load_dword) && inst->NumSrcs() == 2 ? inst->GetSrcDef(0) : nullptr;
  return address && address->Is(op::init_opnd, op::sys_input) && address->block &&
         address->block->IsMainEntry() && inst->SrcIsImmed(1);
}

SCInst* FindLastInput(const SCBlock* entry) {
  SCInst* last = nullptr;
  for (SCInst* inst : entry->insts)
    if (inst->Is(op::init_opnd, op::sys_input)) last = inst;
  return last;
}

}  // namespace

bool LoadArgumentsFirst(SCCFG* cfg) {
  SCInst* last = FindLastInput(cfg->blocks.First());
  if (!last) return false;
  // The others load theirs where they need them: scalar registers are few.
  constexpr int kOtherRegisters = 32;
  const int free = cfg->compiler->target->GetScalarRegisterLimit() - kOtherRegisters;
  const auto most = static_cast<uint32_t>(std::max(free / 3, 0));
  uint32_t dwords = 0;
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!LoadsInput(inst)) continue;
      dwords += inst->Dst()->DwordSize();
      if (dwords > most) return changed;
      block->Remove(inst);
      last->block->InsertAfter(last, inst);
      last = inst;
      changed = true;
    }
  return changed;
}

}  // namespace sc
