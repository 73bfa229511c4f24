// Checks the bounds of small buffer stores in code, for chips whose own check fails.
#include "sc/core/compiler.h"
#include "sc/ir/builder.h"
#include "sc/opt/cfg_passes.h"

namespace sc {
namespace {

// True if the store reaches memory that the driver lays out, within its bounds.
bool WritesOwnMemory(const SCInst* store) {
  const SCOperand* state = store->Dst();
  return state && (state->kind == SCMEM_RING || state->kind == SCMEM_SCATTER ||
                   state->kind == SCMEM_SCRATCH || state->kind == SCMEM_TFBUF);
}

// The first dword of the address.
SCSource GetIndex(const SCInstMemBuf* store) {
  const SCInst* pair = store->GetSrcSubLoc(0) == 0 ? store->GetSrcDef(0) : nullptr;
  return store->offen && pair && pair->Is(op::merge) ? SCSource(pair, 0).Dword(0)
                                                     : SCSource(store, 0).Dword(0);
}

// The byte in the buffer that the store begins with.
SCInst* ComputeOffset(SCBuilder& b, const SCInstMemBuf* store) {
  constexpr uint32_t kScalarOffset = 3;
  SCInst* offset = b.vop(op::v_mov_b32, SCSource(store, 0));
  const SCOperand* scalar = store->GetSrcOperand(kScalarOffset);
  if (scalar && !scalar->IsImmed(0)) offset = b.vop(op::v_add_i32, SCSource(store, kScalarOffset), offset);
  if (store->offset != 0) offset = b.vop(op::v_add_i32, store->offset, offset);
  return offset;
}

// The lanes whose address is below the number of records, which the descriptor's third dword holds.
SCInst* CompareWithSize(const SCInstMemBuf* store, SCBuilder& b) {
  const SCSource records = SCSource(store, static_cast<uint32_t>(store->ResourceIndex())).Dword(2);
  const SCSource place = store->idxen ? GetIndex(store) : SCSource(ComputeOffset(b, store));
  return b.cmp(op::v_cmp_u32, SCCMP_GT, records, place);
}

}  // namespace

bool AffectedByHwBug452151(const SCInst* inst) {
  constexpr uint32_t kData = 1;
  const auto* store = inst->As<SCInstMemBuf>();
  return store && store->IsStore() && store->ResourceBuffer() && store->GetInputWidth(kData) <= 4 &&
         !WritesOwnMemory(store) && !store->addr64 && !store->scratch && (store->idxen || store->offen);
}

bool HwBug452151StoreBoundsCheck(SCCFG* cfg) {
  SCBuilder b(cfg->compiler);
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) {
      if (!AffectedByHwBug452151(inst)) continue;
      SCInst* inside = CompareWithSize(inst->As<SCInstMemBuf>(), b.Before(inst));
      inst->SetSrcOperand(inst->NumSrcs(), inside->Dst());
      changed = true;
    }
  return changed;
}

}  // namespace sc
