// Instructions whose value is a constant or one of their sources, and kills that can use their if's
// condition.
#include "sc/opt/values/simplify.h"

#include "sc/opt/values/predicates.h"

namespace sc {
namespace {

bool FoldToConstant(SCInst* inst, uint64_t bits) {
  const uint16_t size = inst->Dst()->size;
  if (size != 4 && size != 8) return false;
  ReplaceByCopy(inst, SCSource(bits).Bytes(0, size));
  return true;
}

}  // namespace

bool Simplifier::TrySimplifyInst(SCInst* inst) {
  if (inst->AccessDataShare()) TryFoldDSOffset(inst);
  if (inst->IsKill() && late_) TryHoistKillOutCF(inst);
  if (inst->NumDsts() != 1 || !DefIsTempRegister(inst) || inst->block->cfg->IsInRootSet(inst)) return false;
  if (TrySimplifyCMov(inst) || TryRemoveUselessMerge(inst) || TryEvalInst(inst) ||
      TryMakeExplicitMemoryOffset(inst))
    return true;
  TryConvertToMul24(inst);
  return false;
}

// Phis that merge one register are left to the search for equal values.
bool Simplifier::TryRemoveUselessPhi(SCInst* phi) {
  const CurrentValue value = values_.PropOf(phi->Dst()).value;
  return value.IsConstant() && DefIsTempRegister(phi) && FoldToConstant(phi, value.bits);
}

bool Simplifier::TrySimplifyCMov(SCInst* inst) {
  if (!inst->Is(op::v_cndmask_b32) || ModifiesResult(inst)) return false;
  const auto mask = values_.ConstantOf(inst, 0);
  const uint32_t chosen = mask == 0u ? 1 : 2;
  if ((mask != 0u && mask != UINT64_MAX) || !ReadsPlainWord(inst, chosen)) return false;
  ReplaceByCopy(inst, SCSource(inst, chosen));
  return true;
}

// A merge is useless if it puts the first pieces of one register together as they were.
bool Simplifier::TryRemoveUselessMerge(SCInst* inst) {
  if (!inst->Is(op::merge) || inst->NumSrcs() < 2) return false;
  SCOperand* whole = inst->GetSrcOperand(0);
  uint32_t end = 0;
  for (const SCInst::src_desc& piece : inst->Srcs()) {
    if (piece.operand != whole || piece.subLoc != end) return false;
    end += piece.size;
  }
  if (whole->kind != inst->Dst()->kind || end != inst->Dst()->size) return false;
  ReplaceByCopy(inst, SCSource(whole).Bytes(0, end));
  return true;
}

// The chip's sine and cosine aren't known to the last bit.
bool Simplifier::TryEvalInst(SCInst* inst) {
  AluEvaluator::Sources sources = {};
  if (!inst->IsAlu() || inst->NumSrcs() > sources.size()) return false;
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) {
    const auto constant = values_.ConstantOf(inst, i);
    if (!constant) return false;
    sources[i] = *constant;
  }
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  if (IsStraightMov(inst) || inst->Has(SCINST_BALLOT) || (alu && alu->dstWidth < 4) ||
      inst->GetOutputWidth(0) != inst->Dst()->size || inst->Is(op::v_sin_f32, op::v_cos_f32))
    return false;
  if (!evaluator_.EvalInst(inst, sources)) return false;
  const AluOut& out = evaluator_.aluOut;
  if (!inst->IsCmp()) return FoldToConstant(inst, out.result);
  return inst->Dst()->size == 8 && FoldToConstant(inst, out.condBit ? UINT64_MAX : 0);
}

// A kill of all lanes on one side of an if kills those that the if's condition sends there.
void Simplifier::TryHoistKillOutCF(SCInst* kill) {
  const SCBlock* header = kill->block->region->header;
  const SCInst* branch = header->IsIfHeader() ? header->GetCFInst() : nullptr;
  if (!branch || !branch->Is(op::if_th_bit0, op::if_th_bit1) || branch->SrcIsImmed(0)) return;
  if (values_.ConstantOf(kill, 0) != (kill->Is(op::killz) ? 0 : UINT64_MAX)) return;
  for (int side = 0; side < 2; ++side) {
    const SCBlock* start = header->GetSuccessor(side);
    if (start->NumPreds() != 1 || !dominators_.Dominates(start, kill->block)) continue;
    kill->SetOpcode(branch->Is(op::if_th_bit1) == (side == 0) ? op::killnz : op::killz);
    kill->CopySrcOperand(0, 0, branch);
  }
}

}  // namespace sc
