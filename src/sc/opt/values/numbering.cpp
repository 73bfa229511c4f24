// Numbers the values of one block.
#include "sc/opt/values/numbering.h"

#include "sc/opt/values/predicates.h"

namespace sc {

SC_SCCVN::SC_SCCVN(CompilerBase* compiler, SC_VNValues& values, SC_VNSimplifier& simplifier,
                   SC_SCCGVN* merger)
    : own_(compiler),
      values_(values),
      simplifier_(simplifier),
      merger_(merger),
      valid_(arena_, static_cast<uint32_t>(compiler->nextInstId) / 4),
      phiValues_(arena_) {}

// A table that has grown with a long loop would take long to empty for each short one.
void SC_SCCVN::BeginLoop() { optimistic_ = arena_->New<SC_VNOperationTable>(arena_); }

bool SC_SCCVN::NumberInHope(SCBlock* block) {
  current_ = optimistic_;
  return VNSCCItem(block);
}

void SC_SCCVN::NumberValid(SCBlock* block) {
  current_ = &valid_;
  VNSCCItem(block);
}

void SC_SCCVN::Forget(SCBlock* block) {
  for (const SCInst* inst : block->insts)
    if (inst->Dst()) MakeResultValue(inst->Dst(), OwnValue(inst->Dst()));
}

// What takes the place of an instruction stands behind it, and so comes next.
bool SC_SCCVN::VNSCCItem(SCBlock* block) {
  bool changed = NumberPhis(block);
  for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
    UpdateParmLink(inst);
    if (IsValidPass() && simplifier_.TrySimplifyInst(inst)) continue;
    if (!inst->Dst()) continue;
    changed |= MakeResultValue(inst->Dst(), MakeOperationValue(inst));
    if (!IsValidPass()) continue;
    values_.TryEvalBoundary(inst);
    if (merger_) merger_->GVNSCCInst(inst);
  }
  return changed;
}

// The phis of a block happen at once: none sees what another has just become.
bool SC_SCCVN::NumberPhis(SCBlock* block) {
  phiValues_.clear();
  for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    phiValues_.push_back(MakePhiValue(phi));

  bool changed = false;
  SCInst* phi = block->insts.First();
  for (const SC_CurrentValue value : phiValues_) {
    changed |= MakeResultValue(phi->Dst(), value);
    if (IsValidPass() && !simplifier_.TryRemoveUselessPhi(phi) && merger_) merger_->GVNSCCInst(phi);
    phi = phi->Next();
  }
  return changed;
}

SC_CurrentValue SC_SCCVN::MakePhiValue(SCInst* phi) {
  SCOperand* result = phi->Dst();
  if (phi->block->IsFuncEntry() || !(DefIsTempRegister(phi) || IsMemoryToken(result->kind)))
    return OwnValue(result);
  UpdateParmLink(phi);
  if (phi->block->IsLoopHeader())
    for (const SCInst::src_desc& src : phi->Srcs())
      if (!src.operand->IsConstant()) values_.PropOf(src.operand).crossesBackEdge = true;
  if (const auto value = AllInputsSameValue(phi)) return *value;
  return FindOrCreateOperationVN(phi);
}

namespace {

// Whether a source hands on a value as it is to a result.
bool IsWhole(const SCInst* inst, uint32_t src, const SC_VNInput& input) {
  const uint16_t size = inst->Dst()->size;
  return input.size == size && (input.value.IsConstant() || inst->GetSrcOperand(src)->size == size);
}

}  // namespace

std::optional<SC_CurrentValue> SC_SCCVN::AllInputsSameValue(const SCInst* phi) {
  std::optional<SC_CurrentValue> same;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    if (!IsExecuted(phi->block->preds[i])) continue;
    const SC_VNInput input = values_.InputOf(phi, i);
    if (!IsWhole(phi, i, input) || (same && !(*same == input.value))) return std::nullopt;
    same = input.value;
  }
  return same;
}

SC_CurrentValue SC_SCCVN::MakeOperationValue(SCInst* inst) {
  if (IsStraightMov(inst) && DefIsTempRegister(inst) && IsSingleDefOperand(inst->GetSrcOperand(0))) {
    const SC_VNInput input = values_.InputOf(inst, 0);
    if (IsWhole(inst, 0, input)) return input.value;
  }
  if (const auto constant = MergedConstant(inst)) return *constant;
  return FindOrCreateOperationVN(inst);
}

// The merge stays: its readers have no room for 64 bits, but may be computed here.
std::optional<SC_CurrentValue> SC_SCCVN::MergedConstant(const SCInst* merge) {
  if (!merge->Is(op::merge) || merge->NumSrcs() != 2 || !DefIsTempRegister(merge) ||
      merge->Dst()->size != 8 || merge->GetSrcSize(0) != 4 || merge->GetSrcSize(1) != 4)
    return std::nullopt;
  const auto low = values_.ConstantOf(merge, 0), high = values_.ConstantOf(merge, 1);
  if (!low || !high) return std::nullopt;
  return SC_CurrentValue::Constant(*high << 32 | *low);
}

SC_CurrentValue SC_SCCVN::FindOrCreateOperationVN(SCInst* inst) {
  if (!IsFunctionOfSources(inst)) return OwnValue(inst->Dst());
  SC_VNOperation*& operation = values_.PropOf(inst->Dst()).operation;
  if (!operation || operation->inst != inst) operation = arena_->New<SC_VNOperation>(arena_, inst);
  operation->Describe(values_);

  const SC_VNOperation* earlier = valid_.Lookup(operation);
  if (!earlier && !IsValidPass()) earlier = optimistic_->Lookup(operation);
  if (!earlier) current_->Insert(operation);
  return OwnValue((earlier ? earlier : operation)->result);
}

bool SC_SCCVN::MakeResultValue(SCOperand* result, SC_CurrentValue value) {
  SC_VNOperandProp& prop = values_.PropOf(result);
  const bool changed = prop.crossesBackEdge && !(prop.value == value);
  prop.value = value;
  return changed;
}

}  // namespace sc
