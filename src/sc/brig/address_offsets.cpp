// Moves constants that are added to addresses of group and private memory into the accesses, which add them
// for nothing. Their sum doesn't wrap around, so the rest of the address must not be negative.
#include "sc/analysis/signs.h"
#include "sc/brig/passes.h"
#include "sc/core/compiler.h"
#include "sc/ir/access_limits.h"
#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

namespace sc {

namespace {

// The sum of a register and a constant that gives an access its address, when the constant fits into it.
const SCInst* GetFoldableSum(const SCInst* inst) {
  const auto* share = inst->As<SCInstDataShare>();
  const auto* buffer = inst->As<SCInstMemBuf>();
  if ((!share && !(buffer && buffer->scratch)) || inst->SrcIsImmed(0)) return nullptr;
  const SCInst* sum = inst->GetSrcDef(0);
  if (!sum || !sum->Is(op::v_add_i32) || sum->SrcIsImmed(0) || !sum->SrcIsImmed(1)) return nullptr;
  const uint64_t offset = sum->GetSrcImmed(1) + (share ? share->offset0 : buffer->offset);
  return offset < (share ? kDataShareOffsets : kBufferOffsets) ? sum : nullptr;
}

void Fold(SCInst* access, const SCInst* sum) {
  const auto offset = static_cast<uint32_t>(sum->GetSrcImmed(1));
  if (auto* share = access->As<SCInstDataShare>())
    share->offset0 += offset;
  else
    access->As<SCInstMemBuf>()->offset += offset;
  access->SetSrcOperandSublocSize(0, sum->GetSrcOperand(0), sum->GetSrcSubLoc(0), 4);
}

}  // namespace

void FoldAddressOffsets(SCCFG* cfg) {
  Vector<SCInst*> accesses(&cfg->compiler->passArena);
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts)
      if (GetFoldableSum(inst)) accesses.push_back(inst);
  Signs signs(cfg);
  for (SCInst* access : accesses)
    if (const SCInst* sum = GetFoldableSum(access); !signs.MayBeNegative(sum)) Fold(access, sum);
}

}  // namespace sc
