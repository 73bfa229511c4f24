// The keys by which value numbering finds equal operations.
#include "sc/opt/values/operations.h"

#include <algorithm>
#include <tuple>

#include "sc/ir/inst_fields.h"
#include "sc/opt/values/predicates.h"

namespace sc {

// ---- which instructions have a key ----

namespace {

// True if it looks at other lanes, at registers that it doesn't name, or at the state of the chip.
bool HasHiddenInput(const SCInst* inst) {
  switch (inst->Class()) {
    case SCInstClass::VectorOp1ReadOther:
    case SCInstClass::VectorOp2Readlane:
    case SCInstClass::VectorOp2Writelane:
    case SCInstClass::VectorOp3ReceiveLane:
    case SCInstClass::ScalarOp1CF:
    case SCInstClass::ScalarOpk:
      return true;
    default:
      return inst->Is(op::ds_swizzle_b32, op::s_getpc_b64, op::v_movrels_b32, op::v_movreld_b32,
                      op::v_movrelsd_b32, op::s_movrels_b32, op::s_movrels_b64, op::s_movreld_b32,
                      op::s_movreld_b64) ||
             inst->Has(SCINST_BALLOT) || inst->IsOptRestrictedByExecMask();
  }
}

// Ordered loads are there to see what others wrote meanwhile.
bool IsRepeatableLoad(const SCInst* inst) {
  const auto* access = inst->As<SCInstHsaMem>();
  return inst->IsLoad() && !inst->ResourceImage() && !inst->GetLDS() &&
         (!access || access->order == SCORDER_NONE);
}

bool IsNumberedSource(const SCInst::src_desc& src) {
  const SCOperand* operand = src.operand;
  if (operand->IsConstant()) return operand->IsImmed();
  if (!operand->Def() || operand->Def()->Is(op::call, op::init_args, op::sc_opnd_table)) return false;
  return operand->IsTemp() || operand->kind == SCREG_M_FIX || IsMemoryToken(operand->kind) ||
         IsSingleDefOperand(operand);
}

}  // namespace

bool IsFunctionOfSources(const SCInst* inst) {
  if (inst->NumDsts() != 1 || inst->NumSrcs() == 0 || !DefIsTempRegister(inst)) return false;
  if (!inst->IsAlu() && !inst->Is(op::merge, op::phi) && !IsRepeatableLoad(inst)) return false;
  return !inst->Has(SCINST_NO_MERGE) && !HasHiddenInput(inst) &&
         std::all_of(inst->Srcs().begin(), inst->Srcs().end(), IsNumberedSource);
}

// ---- fields ----

namespace {

template <class T>
bool SameFields(const SCInst* a, const SCInst* b) {
  const T* first = a->As<T>();
  const T* second = b->As<T>();
  bool same = true;
  if (first) WalkFields(*first, [&](const char*, auto field) { same &= first->*field == second->*field; });
  return same;
}

bool SameSourceModifiers(const SCInstVectorAlu* a, const SCInstVectorAlu* b) {
  return !a || (a->negateMask == b->negateMask && a->absMask == b->absMask &&
                a->signExtendMask == b->signExtendMask);
}

}  // namespace

bool HaveSameProperties(const SCInst* a, const SCInst* b) {
  return a->Is(b->Opcode()) && a->cond == b->cond && ((a->flags ^ b->flags) & ~SCINST_UNIFORM) == 0 &&
         SameSourceModifiers(a->AsSCInstVectorAlu(), b->AsSCInstVectorAlu()) &&
         SameFields<SCInstVectorAlu>(a, b) && SameFields<SCInstMemBuf>(a, b) &&
         SameFields<SCInstFlatAddress>(a, b) && SameFields<SCInstDataShare>(a, b);
}

// ---- keys ----

namespace {

bool ReadsToken(const SCInst* inst) {
  return std::any_of(inst->Srcs().begin(), inst->Srcs().end(),
                     [](const SCInst::src_desc& src) { return IsMemoryToken(src.operand->kind); });
}

// A phi means something else in each block, and so does a lane mask, which is made for the active lanes. A
// load in a loop may be waiting for another work-item's store: nothing here tells that it was volatile.
const SCBlock* ScopeOf(const SCInst* inst) {
  if (inst->IsPhi() || (inst->IsVector() && inst->Dst()->IsScalar())) return inst->block;
  const WhileLoop* loop = inst->IsLoad() && ReadsToken(inst) ? inst->block->region->GetLoopAround() : nullptr;
  return loop ? loop->header : nullptr;
}

// Of two NaNs, the chip takes the first.
bool MayChangePlaces(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return inst->Info().flags & SCOP_COMMUTES && inst->Info().outputType != SCTYPE_FLOAT &&
         (!alu || !(alu->negateMask || alu->absMask || alu->signExtendMask));
}

bool IsBefore(const ValueInput& a, const ValueInput& b) {
  const auto key = [](const ValueInput& input) {
    return std::make_tuple(reinterpret_cast<uintptr_t>(input.value.leader), input.value.bits, input.subLoc,
                           input.size);
  };
  return key(a) < key(b);
}

uint64_t Mix(uint64_t hash, uint64_t word) {
  constexpr uint64_t kGoldenRatio = 0x9e3779b97f4a7c15;
  hash = (hash ^ word) * kGoldenRatio;
  return hash ^ hash >> 32;
}

}  // namespace

ValueOperation::ValueOperation(Arena* arena, const SCInst* inst)
    : inst(inst),
      result(inst->Dst()),
      inputs(arena->NewArray<ValueInput>(inst->NumSrcs())),
      inputCount(inst->NumSrcs()),
      scope_(ScopeOf(inst)) {}

void ValueOperation::Describe(ValueTable& values) {
  uint64_t mixed = Mix(inst->Opcode(), reinterpret_cast<uintptr_t>(scope_));
  // Loads from one base differ in nothing else.
  if (const auto* buffer = inst->As<SCInstMemBuf>()) mixed = Mix(mixed, buffer->offset);
  if (const auto* share = inst->As<SCInstDataShare>()) mixed = Mix(mixed, share->offset0);
  for (uint32_t i = 0; i < inputCount; ++i) {
    const bool arrives = !inst->IsPhi() || IsExecuted(inst->block->preds[i]);
    inputs[i] = arrives ? values.InputOf(inst, i) : ValueInput{};
  }
  // Any order will do, as long as it is the same for both.
  if (MayChangePlaces(inst) && IsBefore(inputs[1], inputs[0])) std::swap(inputs[0], inputs[1]);
  for (const ValueInput* input = inputs; input != inputs + inputCount; ++input)
    mixed = Mix(mixed, reinterpret_cast<uintptr_t>(input->value.leader) + input->value.bits + input->subLoc);
  hash = static_cast<uint32_t>(mixed);
}

bool ValueOperation::operator==(const ValueOperation& other) const {
  return hash == other.hash && scope_ == other.scope_ && result->kind == other.result->kind &&
         result->size == other.result->size &&
         std::equal(inputs, inputs + inputCount, other.inputs, other.inputs + other.inputCount) &&
         HaveSameProperties(inst, other.inst);
}

}  // namespace sc
