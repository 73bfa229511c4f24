// Lets the scalar unit find the addresses of its loads by itself, where the first lane told them.
#include "sc/core/compiler.h"
#include "sc/opt/cfg_passes.h"
#include "sc/opt/memory/scalar_values.h"

namespace sc {
namespace {

bool IsScalarSum(const ScalarValues& values, const Wide& value, const SCBlock* reader, uint32_t depth = 0) {
  constexpr uint32_t kDeepest = 4;
  const SCInst* sum = GetSum(value);
  if (!sum) return value.IsConstant() || values.Find(value, reader).isShared;
  return depth < kDeepest && !Subtracts(sum) && IsScalarSum(values, GetTerm(sum, 0), reader, depth + 1) &&
         IsScalarSum(values, GetTerm(sum, 1), reader, depth + 1);
}
ScalarValues::Source FindSource(const ScalarValues& values, const Wide& value, const SCBlock* reader) {
  const SCInst* sum = GetSum(value);
  if (!sum) return values.Find(value, reader);
  return values.Later(FindSource(values, GetTerm(sum, 0), reader),
                      FindSource(values, GetTerm(sum, 1), reader));
}
// What a loop doesn't change is computed in front of it.
SCSource ComputeSum(const ScalarValues& values, const Wide& value, SCInst* load) {
  if (value.IsConstant()) return SCSource(value.Constant());
  SCInst* const last = FindSource(values, value, load->block).last;
  SCBuilder b(load->block->cfg->compiler);
  last && last->block->LoopDepth() < load->block->LoopDepth() ? b.Behind(last) : b.Before(load);
  const SCInst* sum = GetSum(value);
  if (!sum) return ComputeScalar(b, value);
  const SCSource first = ComputeSum(values, GetTerm(sum, 0), load);
  return b.sop(op::s_add_u64, first, ComputeSum(values, GetTerm(sum, 1), load));
}

bool ComputeAddress(const ScalarValues& values, SCInst* load) {
  const SCInst* pair = load->GetSrcDef(0);
  if (!pair || !pair->Is(op::merge) || pair->NumSrcs() != 2) return false;
  const SCInst *low = pair->GetSrcDef(0), *high = pair->GetSrcDef(1);
  if (!low || !high || !low->Is(op::v_readfirstlane_b32) || !high->Is(op::v_readfirstlane_b32)) return false;
  const Wide address{ReadPart(low, 0, 0), ReadPart(high, 0, 0)};
  if (!IsScalarSum(values, address, load->block)) return false;
  SCBuilder b(load->block->cfg->compiler);
  b.Before(load);
  SCInst* whole = b.sop(op::s_mov_b64, ComputeSum(values, address, load));
  load->SetSrcOperand(0, whole->Dst());
  return true;
}

}  // namespace

bool ComputeScalarAddresses(SCCFG* cfg) {
  const ScalarValues values(cfg);
  bool changed = false;
  for (SCBlock* block : cfg->blocks)
    for (SCInst* inst : block->insts) changed |= inst->Is(op::s_load_dword) && ComputeAddress(values, inst);
  return changed;
}

}  // namespace sc
