// Loads a kernel's arguments at its start, all at once, so that a wave waits for them one time and not in
// each block; and those that lie side by side with one instruction.
#include <algorithm>

#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/memory/fetches.h"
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

// Branches that read one image have each loaded its descriptor. Returns how many are left out.
uint32_t ShareDescriptors(SCBlock* entry) {
  constexpr uint16_t kSmallest = 16;
  Vector<SCInst*> loads(&entry->cfg->compiler->passArena);
  uint32_t shared = 0;
  for (SCInst* inst : entry->insts) {
    if (!LoadsInput(inst) || inst->Dst()->size < kSmallest) continue;
    auto* const* first = std::find_if(loads.begin(), loads.end(), [&](const SCInst* each) {
      return each->GetSrcOperand(0) == inst->GetSrcOperand(0) &&
             each->GetSrcImmed(1) == inst->GetSrcImmed(1) && each->Dst()->size == inst->Dst()->size;
    });
    if (first == loads.end()) {
      loads.push_back(inst);
      continue;
    }
    SCBuilder(entry->cfg->compiler).Before(inst).into(inst->Dst(), op::merge, *first);
    entry->Remove(inst);
    ++shared;
  }
  return shared;
}

}  // namespace

// Pointers stay alone: they go to descriptors, whose registers they are loaded into.
bool JoinArgumentLoads(SCCFG* cfg) {
  SCBlock* entry = cfg->blocks.First();
  Vector<MergeFetch*> groups(&cfg->compiler->passArena);
  int32_t position = 0;
  for (SCInst* inst : entry->insts) {
    ++position;
    if (!LoadsInput(inst) || inst->Dst()->size != 4) continue;
    auto* const* group = std::find_if(groups.begin(), groups.end(),
                                      [&](const MergeFetch* each) { return each->IsInGroup(inst); });
    if (group == groups.end()) {
      groups.push_back(cfg->compiler->passArena.New<MergeFetch>(inst));
      group = groups.end() - 1;
    }
    (*group)->AddToGroup(inst, position);
  }
  uint32_t saved = ShareDescriptors(entry);
  for (MergeFetch* group : groups) saved += group->MergeElements();
  if (saved == 0) return false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      for (uint32_t i = 0; !inst->IsPhi() && i < inst->NumSrcs(); ++i)
        if (const SCInst* def = inst->GetSrcDef(i); def && def->Is(op::merge) && def->block == entry)
          SimpleCopyPropagation(inst, i);
  return true;
}

bool LoadArgumentsFirst(SCCFG* cfg) {
  SCInst* last = FindLastInput(cfg->blocks.First());
  if (!last) return false;
  // All other arguments are loaded where they are needed: scalar registers are few.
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
