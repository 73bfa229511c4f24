// Numbers the values of one block.
#include "sc/opt/values/numbering.h"

#include "sc/opt/values/predicates.h"

namespace sc {

ValueNumbering::ValueNumbering(CompilerBase* compiler, ValueTable& values, Simplifier& simplifier,
                               ValueMerger* merger)
    : own_(compiler),
      values_(values),
      simplifier_(simplifier),
      merger_(merger),
      valid_(arena_, static_cast<uint32_t>(compiler->nextInstId) / 4),
      phiValues_(arena_) {}

// A table that has grown with a long loop would take long to empty for each short one.
void ValueNumbering::BeginLoop() { optimistic_ = arena_->New<OperationTable>(arena_); }

bool ValueNumbering::NumberInHope(SCBlock* block) {
  current_ = optimistic_;
  return NumberInstructions(block);
}

void ValueNumbering::NumberValid(SCBlock* block) {
  current_ = &valid_;
  NumberInstructions(block);
}

void ValueNumbering::Forget(SCBlock* block) {
  for (const SCInst* inst : block->insts)
    if (inst->Dst()) MakeResultValue(inst->Dst(), OwnValue(inst->Dst()));
}

// What takes the place of an instruction stands behind it, and so comes next.
bool ValueNumbering::NumberInstructions(SCBlock* block) {
  bool changed = NumberPhis(block);
  for (SCInst* inst = block->GetFirstAfterPhis(); inst; inst = inst->Next()) {
    ReadPastFolded(inst);
    if (IsValidPass() && simplifier_.TrySimplifyInst(inst)) continue;
    if (!inst->Dst()) continue;
    changed |= MakeResultValue(inst->Dst(), MakeOperationValue(inst));
    if (!IsValidPass()) continue;
    values_.TryEvalBoundary(inst);
    if (merger_) merger_->MergeInst(inst);
  }
  return changed;
}

// The phis of a block happen at once: none sees what another has just become.
bool ValueNumbering::NumberPhis(SCBlock* block) {
  phiValues_.clear();
  for (SCInst* phi = block->insts.First(); phi && phi->IsPhi(); phi = phi->Next())
    phiValues_.push_back(MakePhiValue(phi));

  bool changed = false;
  SCInst* phi = block->insts.First();
  for (const CurrentValue value : phiValues_) {
    changed |= MakeResultValue(phi->Dst(), value);
    if (IsValidPass() && !simplifier_.TryRemoveUselessPhi(phi) && merger_) merger_->MergeInst(phi);
    phi = phi->Next();
  }
  return changed;
}

CurrentValue ValueNumbering::MakePhiValue(SCInst* phi) {
  SCOperand* result = phi->Dst();
  if (phi->block->IsFuncEntry() || !(DefIsTempRegister(phi) || IsMemoryToken(result->kind)))
    return OwnValue(result);
  ReadPastFolded(phi);
  if (phi->block->IsLoopHeader())
    for (const SCInst::src_desc& src : phi->Srcs())
      if (!src.operand->IsConstant()) values_.PropOf(src.operand).crossesBackEdge = true;
  if (const auto value = AllInputsSameValue(phi)) return *value;
  return FindOrCreateOperation(phi);
}

namespace {

// Whether a source hands on a value as it is to a result.
bool IsWhole(const SCInst* inst, uint32_t src, const ValueInput& input) {
  const uint16_t size = inst->Dst()->size;
  return input.size == size && (input.value.IsConstant() || inst->GetSrcOperand(src)->size == size);
}

}  // namespace

std::optional<CurrentValue> ValueNumbering::AllInputsSameValue(const SCInst* phi) {
  std::optional<CurrentValue> same;
  for (uint32_t i = 0; i < phi->NumSrcs(); ++i) {
    if (!IsExecuted(phi->block->preds[i])) continue;
    const ValueInput input = values_.InputOf(phi, i);
    if (!IsWhole(phi, i, input) || (same && !(*same == input.value))) return std::nullopt;
    same = input.value;
  }
  return same;
}

CurrentValue ValueNumbering::MakeOperationValue(SCInst* inst) {
  if (IsStraightMov(inst) && DefIsTempRegister(inst) && IsSingleDefOperand(inst->GetSrcOperand(0))) {
    const ValueInput input = values_.InputOf(inst, 0);
    if (IsWhole(inst, 0, input)) return input.value;
  }
  if (const auto constant = MergedConstant(inst)) return *constant;
  return FindOrCreateOperation(inst);
}

// The merge stays: its readers have no room for 64 bits, but may be computed here.
std::optional<CurrentValue> ValueNumbering::MergedConstant(const SCInst* merge) {
  if (!merge->Is(op::merge) || merge->NumSrcs() != 2 || !DefIsTempRegister(merge) ||
      merge->Dst()->size != 8 || merge->GetSrcSize(0) != 4 || merge->GetSrcSize(1) != 4)
    return std::nullopt;
  const auto low = values_.ConstantOf(merge, 0), high = values_.ConstantOf(merge, 1);
  if (!low || !high) return std::nullopt;
  return CurrentValue::Constant(*high << 32 | *low);
}

CurrentValue ValueNumbering::FindOrCreateOperation(SCInst* inst) {
  if (!IsFunctionOfSources(inst)) return OwnValue(inst->Dst());
  ValueOperation*& operation = values_.PropOf(inst->Dst()).operation;
  if (!operation || operation->inst != inst) operation = arena_->New<ValueOperation>(arena_, inst);
  operation->Describe(values_);

  const ValueOperation* earlier = valid_.Lookup(operation);
  if (!earlier && !IsValidPass()) earlier = optimistic_->Lookup(operation);
  if (!earlier) current_->Insert(operation);
  return OwnValue((earlier ? earlier : operation)->result);
}

bool ValueNumbering::MakeResultValue(SCOperand* result, CurrentValue value) {
  ValueNote& prop = values_.PropOf(result);
  const bool changed = prop.crossesBackEdge && !(prop.value == value);
  prop.value = value;
  return changed;
}

}  // namespace sc
