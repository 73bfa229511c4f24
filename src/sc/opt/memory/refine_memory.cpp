// The course of memory refinement. Writes keep their chain of tokens; only loads come to read older states.
#include "sc/opt/refine_memory.h"

#include "sc/ir/shader_info.h"
#include "sc/opt/memory/scalar_promotion.h"

namespace sc {
namespace {

bool IsAccessed(const SCCFG* cfg, SCRegType memory) {
  for (const SCBlock* block : cfg->blocks)
    for (const SCInst* inst : block->insts) {
      if (!inst->AccessMemory() && !inst->AccessDataShare()) continue;
      for (const SCInst::src_desc& source : inst->Srcs())
        if (source.operand->kind == memory) return true;
    }
  return false;
}

// Stores that only these loads kept alive are dead afterwards.
bool TieLoads(const ReachingStores& stores) {
  bool changed = false;
  for (const PreciseLoad& load : stores.loads) {
    changed |= load.inst->GetSrcOperand(load.tokenSrc) != load.def->token;
    load.inst->ReplaceSrcOperand(load.tokenSrc, load.def->token);
  }
  return changed;
}

bool RefineDataShare(SCCFG* cfg) { return TieLoads(ReachingStores(cfg, SCMEM_LDS)); }

bool RefineScratch(SCCFG* cfg) {
  ReachingStores stores(cfg, SCMEM_SCRATCH);
  const bool tied = TieLoads(stores);
  return PromoteScratchMemory(cfg, stores) || tied;
}

void UpdateScratchInfo(const SCCFG* cfg) {
  SCShaderInfo* info = cfg->compiler->shaderInfo;
  if (info && !info->scratchBuffers.empty() && !IsAccessed(cfg, SCMEM_SCRATCH)) info->scratchBuffers.clear();
}

}  // namespace

bool RefineMemory(SCCFG* cfg) {
  if (!cfg->structured) return false;
  bool changed = IsAccessed(cfg, SCMEM_LDS) && RefineDataShare(cfg);
  changed |= IsAccessed(cfg, SCMEM_SCRATCH) && RefineScratch(cfg);
  UpdateScratchInfo(cfg);
  return changed;
}

}  // namespace sc
