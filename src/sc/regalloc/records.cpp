// What all steps of the allocator ask about operands, how many registers they may use, and the records on
// instructions.
#include <algorithm>

#include "sc/ir/inst_classes.h"
#include "sc/regalloc/allocation.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- what is known about operands ----

uint32_t GetNumRegs(const CompilerBase* compiler, RegGroup group) {
  const TargetInfo* target = compiler->target;
  return static_cast<uint32_t>(group == SCREGS_SCALAR ? target->GetScalarRegisterLimit()
                                                      : target->GetVectorRegisterLimit());
}

// The kind alone isn't enough: a fixed operand numbered at or beyond the register limit doesn't
// count. A negative number becomes a huge one in the cast and fails, too.
bool IsPreAssignedReg(const CompilerBase* compiler, const SCOperand* operand) {
  if (operand->kind != SCREG_S_FIX && operand->kind != SCREG_V_FIX) return false;
  return static_cast<uint32_t>(operand->num) < GetNumRegs(compiler, GroupOf(operand->kind));
}

SCOpcode GetMovOpc(SCRegType kind, uint32_t dwords) {
  if (dwords != 1) return op::merge;
  return GroupOf(kind) == SCREGS_SCALAR ? op::s_mov_b32 : op::v_mov_b32;
}

int32_t GetNewTempId(CompilerBase* compiler, RegGroup group) {
  return group == SCREGS_NONE ? -1 : compiler->NewTemp(TempKind(group));
}

// True only for a constant that the target can't encode directly but that survives being cut to 16
// signed bits. 40000 fails, as it comes back as -25536, while 1000 passes the second test.
bool OperandIsEncodedImmed(const SCOperand* operand, const CompilerBase* compiler) {
  if (!operand || !operand->IsImmed()) return false;
  const auto value = static_cast<uint32_t>(operand->Immed());
  return !compiler->target->CanEncodeImmediate32(value) &&
         static_cast<int32_t>(value) == static_cast<int16_t>(value);
}

bool InstHasSrcModifiers(const SCInst* inst, uint32_t src) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return alu && (alu->GetSrcAbsVal(src) || alu->GetSrcNegate(src) || alu->GetSrcExtend(src) != SCEXTEND_NONE);
}

// Such a result leaves the rest of the register as it was, which is why GetOverwrittenSource ties
// it to the source that holds the old value.
bool WritesPartOfRegister(const SCInst* inst) {
  const SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  return alu && alu->dstWidth < 4;
}

SubrDescriptor* GetSubrDescriptor(const SCInst* inst) {
  if (!inst->Is(op::call, op::s_trap)) return nullptr;
  const SCOperand* callee = inst->GetSrcOperand(1);
  return callee ? callee->Subr() : nullptr;
}

// Tells which result of the defining instruction the source reads, as an index into the dsts of
// its record. Without a definition or a match it is 0, so callers have to check the definition
// themselves.
uint32_t GetDstIdOfSrcDef(const SCInst* inst, uint32_t src) {
  const SCInst* def = inst->GetSrcDef(src);
  const int place = def ? def->Dsts().Find(inst->GetSrcOperand(src)) : 0;
  return static_cast<uint32_t>(std::max(place, 0));
}

bool DefinesInput(const SCInst* inst) {
  return inst->Is(op::sys_input, op::init_opnd, op::init_args, op::init_ret_addr);
}

// ---- how many registers there are ----

RegistersAvailable::RegistersAvailable(const CompilerBase* compiler)
    : limits_{GetNumRegs(compiler, SCREGS_SCALAR), GetNumRegs(compiler, SCREGS_VECTOR)},
      capVectors_(compiler->OptFlagIsOn(SCFLAG_ALLOC_CAP_VECTOR)) {}

uint32_t RegistersAvailable::TotalRegs(RegGroup group) const {
  const bool isCapped = group == SCREGS_VECTOR && capVectors_;
  // The cap follows what the program already has in vector registers: a vectorBase of 2 gives 18
  // and one of 10 gives 24, but never more than the limit.
  const uint32_t limit = isCapped ? std::min(std::max(vectorBase + 14, 18u), limits_[group]) : limits_[group];
  // The minimum keeps the unsigned difference from wrapping when more is reserved than there is.
  return limit - std::min(reserved[group], limit);
}

uint32_t RegistersAvailable::SpillingRegAvail(RegGroup group) const {
  // These two are the last registers, which GetReservedRangeColor gives to spill code. Of 24
  // vectors, 22 remain, numbers 0 to 21.
  const uint32_t own = group == SCREGS_VECTOR ? 2 : 0;
  return TotalRegs(group) - std::min(own, TotalRegs(group));
}

uint32_t RegistersAvailable::ColoringRegAvail(RegGroup group, const RegContext& context) const {
  // Functions other than main first have to do without kHeldBack registers. Once the group has
  // spilled, they get these as well.
  const uint32_t heldBack = context.spilled[group] ? 0 : GetNumCalleeSavedRegs(context);
  return TotalRegs(group) - std::min(heldBack, TotalRegs(group));
}

uint32_t RegistersAvailable::GetNumCalleeSavedRegs(const RegContext& context) const {
  return context.func->isMain ? 0 : kHeldBack;
}

// Turns the two placeholders into real registers, 23 and 22 if the total is 24; other colours pass
// unchanged. The total must be the one that colouring worked with, or the placeholders land on
// registers that are in use.
RegColor RegistersAvailable::GetReservedRangeColor(RegColor color) const {
  const auto total = static_cast<int32_t>(TotalRegs(SCREGS_VECTOR));
  if (color.reg == RegColor::kSpillAddress) return RegColor(total - 1);
  return color.reg == RegColor::kSpillReload ? RegColor(total - 2) : color;
}

// ---- records ----

namespace {

bool IsAllocatable(SCRegType kind) { return IsVectorReg(kind) || IsScalarReg(kind); }

// Scalar values of two or four registers have to begin at an even one or at a multiple of four.
uint8_t AlignmentOf(const SCOperand* operand) {
  if (!IsScalarReg(operand->kind)) return 0;
  const uint32_t dwords = operand->DwordSize();
  if (dwords == 2) return 2;
  // Three registers need no alignment and eight need four. Zero is tested first, as it would pass
  // for a multiple of four.
  return dwords && dwords % 4 == 0 ? 4 : 0;
}

void Touch(InstRegAllocData* record, const SCOperand* operand) {
  const RegGroup group = operand ? GroupOf(operand->kind) : SCREGS_NONE;
  // Flags are only set here, so a group stays touched even if its operand is replaced later.
  if (group != SCREGS_NONE) record->touches[group] = true;
}

}  // namespace

InstRegAllocData* MakeRecord(CompilerBase* compiler, SCInst* inst) {
  // The record has to hang on the instruction first, because both calls below fetch it from there.
  inst->phaseData = compiler->passArena.New<InstRegAllocData>();
  AllocateDstInfo(compiler, inst);
  AllocateLastUse(compiler, inst);
  // A callee writes vector registers, whether it is handed any or not.
  if (inst->Is(op::call)) RegData(inst)->touches[SCREGS_VECTOR] = true;
  return RegData(inst);
}

// Starts again with fresh descriptions, so rules and preferences set on the results before are
// lost. Call it after results change kind and before constraints are added.
void AllocateDstInfo(CompilerBase* compiler, SCInst* inst) {
  InstRegAllocData* record = RegData(inst);
  record->dsts = compiler->passArena.NewArray<DstDesc>(inst->NumDsts());
  // An instruction without results isn't marked noRange; one whose results all lie outside the
  // register files is.
  bool allocatable = inst->NumDsts() == 0;
  for (uint32_t i = 0; i < inst->NumDsts(); ++i) {
    DstDesc& desc = *new (&record->dsts[i]) DstDesc;
    const SCOperand* dst = inst->GetDstOperand(i);
    if (!dst || !IsAllocatable(dst->kind)) continue;
    allocatable = true;
    desc.alignment = AlignmentOf(dst);
    // Temporaries start as local, and RenumberCurrentGroup decides about them later.
    desc.global = IsPreAssignedReg(compiler, dst);
    Touch(record, dst);
  }
  record->noRange = !allocatable;
  if (!allocatable) inst->Set(SCINST_ALLOC_COPY);
}

// The masks are sized by the number of sources, so this has to run again after sources are added,
// as CarryM0Input does.
void AllocateLastUse(CompilerBase* compiler, SCInst* inst) {
  InstRegAllocData* record = RegData(inst);
  record->lastUses = compiler->passArena.NewArray<DwordMask>(inst->NumSrcs());
  for (uint32_t i = 0; i < inst->NumSrcs(); ++i) Touch(record, inst->GetSrcOperand(i));
}

// Gives the range of the very dword where the read begins: a value numbered 40 that is read from
// byte 8 on gives 42. The result is -1 if the source isn't in the group or has no range to offer.
int32_t GetSrcRangeId(const CompilerBase* compiler, const SCInst* inst, uint32_t src, RegGroup of,
                      bool globalOnly) {
  const SCOperand* operand = inst->GetSrcOperand(src);
  if (!operand || operand->kind == SCMEM_VALIDMASK || GroupOf(operand->kind) != of) return -1;
  // Registers that the operand table hands out have no record. They are physical ones.
  if (const InstRegAllocData* def = operand->Def() ? RegData(operand->Def()) : nullptr) {
    // A physical register is its own range, so it counts even when its definition has none.
    if (def->noRange && !IsPreAssignedReg(compiler, operand)) return -1;
    if (globalOnly && !def->dsts[GetDstIdOfSrcDef(inst, src)].global) return -1;
  }
  return operand->num + inst->GetSrcSubLoc(src) / 4;
}

}  // namespace sc
