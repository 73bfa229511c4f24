// Recognises induction variables, and the shapes of loops that the passes over them need.
#include "sc/opt/induction_vars.h"

#include "sc/ir/structure.h"
#include "sc/opt/cfg_passes.h"

namespace sc {

// ---- values behind copies ----

namespace {

using Source = SCInst::src_desc;

bool HasModifier(const SCInst* inst, uint32_t src) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return alu && (alu->GetSrcNegate(src) || alu->GetSrcAbsVal(src) || alu->GetSrcExtend(src) != SCEXTEND_NONE);
}

SCInst* WholeDefOf(const Source& source) {
  SCInst* def = source.operand->Def();
  const bool isWhole = source.subLoc == 0 && source.size == source.operand->size;
  return def && def->block && def->Dst() == source.operand && isWhole ? def : nullptr;
}

// Which of its sources an instruction passes on as it is, or -1.
int CopiedSource(const SCInst* inst) {
  if (inst->IsPhi()) return inst->block->IsFuncEntry() ? -1 : IsUselessPhi(inst);
  const bool copies = inst->Is(op::v_mov_b32, op::s_mov_b32, op::s_mov_b64) && HasPlainResult(inst) &&
                      !HasModifier(inst, 0) && inst->GetSrcSize(0) == inst->Dst()->size;
  return copies ? 0 : -1;
}

// With a loop, stops at the first value from outside it.
Source FollowCopies(Source source, const WhileLoop* loop) {
  constexpr int kMostCopies = 32;  // so that many readers of one long chain cost no more than others
  for (int i = 0; i < kMostCopies; ++i) {
    const SCInst* def = WholeDefOf(source);
    const int copied = def && (!loop || IsInLoop(def->block, loop)) ? CopiedSource(def) : -1;
    if (copied < 0) break;
    source = def->Srcs()[copied];
  }
  return source;
}

}  // namespace

bool HasPlainResult(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return inst->NumDsts() == 1 &&
         (!alu || (!alu->clamp && alu->outputModifier == SCOMOD_NONE && alu->dstWidth == 4));
}

Source OriginOf(const SCInst* inst, uint32_t src) { return FollowCopies(inst->Srcs()[src], nullptr); }

SCInst* OriginDefOf(const SCInst* inst, uint32_t src) {
  return HasModifier(inst, src) ? nullptr : WholeDefOf(OriginOf(inst, src));
}

std::optional<uint32_t> ConstantOf(const SCInst* inst, uint32_t src) {
  const Source origin = OriginOf(inst, src);
  if (!origin.operand->IsImmed() || origin.size != 4) return std::nullopt;
  return static_cast<uint32_t>(BytesOfImmed(origin.operand->Immed(), origin.subLoc, 4));
}

std::optional<Source> InvariantOf(const SCInst* inst, uint32_t src, const WhileLoop* loop) {
  if (HasModifier(inst, src)) return std::nullopt;
  if (ConstantOf(inst, src)) return OriginOf(inst, src);
  const Source source = FollowCopies(inst->Srcs()[src], loop);
  const SCInst* def = source.operand->Def();
  if (!def || !def->block || IsInLoop(def->block, loop)) return std::nullopt;
  return source;
}

// ---- induction variables ----

namespace {

bool IsAdd(const SCInst* inst) {
  return inst->Is(op::v_add_i32, op::v_sub_i32, op::s_add_i32, op::s_sub_i32, op::v_add_f32, op::v_sub_f32) &&
         inst->NumSrcs() == 2 && HasPlainResult(inst);
}

std::optional<InductionVariable> VariableOfPhi(SCInst* phi) {
  if (!phi || !phi->IsPhi() || !phi->block->IsLoopHeader() || phi->NumSrcs() != 2) return std::nullopt;
  SCInst* update = OriginDefOf(phi, kBackEdge);
  if (!update || !IsAdd(update)) return std::nullopt;
  for (uint32_t step : {1u, 0u}) {
    const InductionVariable variable = {phi->block->region->AsWhileLoop(), phi, update, step};
    if (OriginDefOf(update, 1 - step) != phi || (step == 0 && variable.Subtracts())) continue;
    if (ConstantOf(update, step) || InvariantOf(update, step, variable.loop)) return variable;
  }
  return std::nullopt;
}

}  // namespace

std::optional<InductionVariable> FindInductionVariable(SCInst* inst) {
  if (!IsAdd(inst)) return VariableOfPhi(inst);
  for (uint32_t src : {0u, 1u}) {
    const std::optional<InductionVariable> variable = VariableOfPhi(OriginDefOf(inst, src));
    if (variable && variable->update == inst) return variable;
  }
  return std::nullopt;
}

// ---- loops ----

bool IsInLoop(const SCBlock* block, const WhileLoop* loop) {
  return block != loop->exit && block->region->EnclosedIn(loop);
}

bool IsHeaderPhi(const SCInst* inst, const WhileLoop* loop) {
  return inst && inst->IsPhi() && inst->block == loop->header;
}

SCBlock* MakePreheader(WhileLoop* loop) {
  SCBlock* before = loop->header->GetPredecessor(kEntryEdge);
  const bool suits = before->NumSuccs() == 1 && before->Next() == loop->header && !before->GetCFInst() &&
                     before->region == loop->parent && !before->IsFuncEntry();
  return suits ? before : CreateBlockOnEdge(before, loop->header, false);
}

IfWithBreak* FindExitTest(const WhileLoop* loop) {
  IfWithBreak* test = loop->header->GetCFInst() ? nullptr : FindOnlyBreak(loop);
  return test && !test->header->GetSuccessor(0)->HasInstructions() ? test : nullptr;
}

}  // namespace sc
