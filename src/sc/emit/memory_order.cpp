// Accesses and fences by which work-items order their memory accesses.
//
// The waves of a work-group share a first-level cache, which runs their accesses in order; the data share
// takes its own path. Beyond the group, stores have to leave the cache before others may know of them, and
// what the cache holds is stale as soon as the others have told something.
#include "sc/emit/assembler.h"
#include "sc/target/target_info.h"

namespace sc {

namespace {

bool Acquires(MemoryOrderEnum order) {
  return order == SCORDER_ACQUIRE || order == SCORDER_ACQUIRE_RELEASE || order == SCORDER_SEQUENTIAL;
}
bool Releases(MemoryOrderEnum order) {
  return order == SCORDER_RELEASE || order == SCORDER_ACQUIRE_RELEASE || order == SCORDER_SEQUENTIAL;
}

using Waits = InstAssemblerPhaseData;

void WaitBehind(SCInst* inst, SCOpcode opcode) {
  SCInst* waiting = MakeSCInst(inst->block->cfg->compiler, opcode);
  inst->block->InsertAfter(inst, waiting);
  Waits::Of(waiting).waitAllBefore = true;
}

void InvalidateBehind(SCInst* inst) {
  const TargetInfo& target = *inst->block->cfg->compiler->target;
  const bool hasVolatile = target.HasHwOpcode(op::buffer_wbinvl1_vol);
  WaitBehind(inst, hasVolatile ? op::buffer_wbinvl1_vol : op::buffer_wbinvl1);
}

void SetGlc(SCInst* access, bool glc) {
  if (auto* buffer = access->As<SCInstMemBuf>()) buffer->glc = glc;
  if (auto* flat = access->As<SCInstFlatAddress>()) flat->glc = glc;
}

void OrderAccess(SCInstHsaMem* access) {
  const bool acquires = Acquires(access->order) && !access->IsStore();
  const bool releases = Releases(access->order) && !access->IsLoad();
  if (access->scope == SCSCOPE_WORKGROUP) {
    if (releases) Waits::Of(access).waitLdsBefore = true;
    if (acquires) WaitBehind(access, op::fence);
    return;
  }
  if (!access->IsAtomic()) SetGlc(access, access->IsLoad());
  if (releases) Waits::Of(access).waitAllBefore = true;
  if (releases && access->IsStore()) WaitBehind(access, op::fence);
  if (acquires) InvalidateBehind(access);
}

void OrderFence(SCInstHsaMem* fence) {
  if (fence->scope == SCSCOPE_WORKGROUP) {
    Waits::Of(fence).waitLdsBefore = true;
  } else if (fence->order != SCORDER_RELAXED) {
    Waits::Of(fence).waitAllBefore = true;
    if (Acquires(fence->order)) InvalidateBehind(fence);
  }
}

}  // namespace

void ExpandAtomicOpsForHSA(CompilerBase* compiler) {
  for (SCBlock* block : compiler->cfg->blocks) {
    for (SCInst* inst : block->insts) {
      auto* ordered = inst->As<SCInstHsaMem>();
      if (!ordered || ordered->scope == SCSCOPE_NONE || ordered->order < SCORDER_RELAXED) continue;
      if (inst->Is(op::fence))
        OrderFence(ordered);
      else if (inst->IsLoad() || inst->IsStore() || inst->IsAtomic())
        OrderAccess(ordered);
    }
  }
}

}  // namespace sc
