// Operations that have no machine instruction of their own: each becomes several, or none when it only told
// earlier steps something.
#include <algorithm>
#include <iterator>

#include "sc/emit/assembler.h"
#include "sc/ir/subr_descriptor.h"

namespace sc {

namespace {

using namespace sc_source;

// Machine instructions by the names of their operations.
struct Code {
  void sop1(SCOpcode op, uint32_t sdst, uint32_t src) { a.emitter.EmitSOp1(a.HwOpcode(op), sdst, src); }
  void sop2(SCOpcode op, uint32_t sdst, uint32_t src0, uint32_t src1) {
    a.emitter.EmitSOp2(a.HwOpcode(op), sdst, src0, src1);
  }
  void sopp(SCOpcode op, int32_t simm16 = 0) { a.emitter.EmitSOpP(a.HwOpcode(op), simm16); }
  void vop1(SCOpcode op, uint32_t vdst, uint32_t src) { a.emitter.EmitVOp1(a.HwOpcode(op), vdst, src); }
  void vop2(SCOpcode op, uint32_t vdst, uint32_t src0, uint32_t vsrc1) {
    a.emitter.EmitVOp2(a.HwOpcode(op), vdst, src0, vsrc1);
  }
  void vop3(SCOpcode op, uint32_t vdst, uint32_t src0, uint32_t src1) {
    a.emitter.EmitVOp3(a.HwOpcode(op), vdst, src0, src1);
  }
  // The result, a bit for each lane, goes to a pair of scalar registers.
  void compare(SCOpcode op, SCCmpCond cond, uint32_t mask, uint32_t src0, uint32_t src1) {
    a.emitter.EmitVOp3(a.emitter.MapVOpCOpcodeToVop3(CompareOpcode(op, cond)), mask, src0, src1);
  }
  // Or to VCC.
  void vopc(SCOpcode op, SCCmpCond cond, uint32_t src0, uint32_t vsrc1) {
    a.emitter.EmitVOpC(CompareOpcode(op, cond), src0, vsrc1);
  }
  uint32_t CompareOpcode(SCOpcode op, SCCmpCond cond) const {
    return static_cast<uint32_t>(a.target.ComparisonOpcode(op, cond));
  }

  Assembler& a;
};

}  // namespace

// ---- program inputs: they lie in their registers when the program starts ----

namespace {

constexpr uint32_t kRegisterInput = ~0u;

// What the client has to put into scalar registers, by the kind of input.
constexpr uint32_t kDataClasses[] = {
    kRegisterInput,
    IMM_RESOURCE,
    IMM_SAMPLER,
    IMM_CONST_BUFFER,
    IMM_VERTEX_BUFFER,
    IMM_UAV,
    IMM_ALU_FLOAT_CONST,
    IMM_ALU_BOOL32_CONST,
    IMM_GDS_COUNTER_RANGE,
    IMM_GDS_MEMORY_RANGE,
    IMM_GWS_BASE,
    SUB_PTR_FETCH_SHADER,
    PTR_RESOURCE_TABLE,
    PTR_INTERNAL_RESOURCE_TABLE,
    PTR_SAMPLER_TABLE,
    PTR_CONST_BUFFER_TABLE,
    PTR_VERTEX_BUFFER_TABLE,
    PTR_SO_BUFFER_TABLE,
    PTR_UAV_TABLE,
    PTR_INTERNAL_GLOBAL_TABLE,
    kRegisterInput,
    kRegisterInput,
    IMM_WORK_ITEM_RANGE,
    IMM_WORK_GROUP_RANGE,
    IMM_KERNEL_ARG,
    IMM_CONTEXT_BASE,
    IMM_DISPATCH_ID,
    IMM_SCRATCH_BUFFER,
    IMM_HEAP_BUFFER,
    PTR_EXTENDED_USER_DATA,
    PTR_INDIRECT_RESOURCE,
    PTR_INDIRECT_INTERNAL_RESOURCE,
    PTR_INDIRECT_UAV,
    IMM_LDS_ESGS_SIZE,
    IMM_GLOBAL_OFFSET,
    IMM_GENERIC_USER_DATA,
};
static_assert(std::size(kDataClasses) == 36);

void CountRegisterInput(Assembler& a, const SCOperand* input) {
  if (input->kind == SCREG_S_FIX) a.SetMaxSRegs(input);
  if (input->kind != SCREG_V_FIX) return;
  a.SetMaxVRegs(input);
  a.MarkPrimId(input);
  if (!a.shaderInfo->IsVertexShaderLike()) return;
  // The hardware fills these up to a number that the client tells it.
  const uint32_t last = static_cast<uint32_t>(input->num) + input->DwordSize() - 1;
  auto* info = static_cast<SCShaderInfoVS*>(a.shaderInfo);
  if (last <= 3) info->vgprCompCnt = std::max(info->vgprCompCnt, last);
}

void AddUserData(Assembler& a, const SCInstInternalOp0* inst, SCUserDataClass dataClass) {
  const SCOperand* reg = inst->Dst();
  if (a.shaderInfo->placedUserElements != 0 || reg->kind != SCREG_S_FIX) return;
  a.SetMaxSRegs(reg);
  const auto first = static_cast<uint32_t>(reg->num), count = reg->DwordSize();
  a.Assert(first + count <= 16, "Interface Sreg overflow, greater than HW limit of 16");
  // A constant's has its buffer's number above its place.
  const uint32_t value = dataClass == IMM_ALU_FLOAT_CONST ? inst->inputValue : inst->inputValue & 0xffffff;
  a.shaderInfo->AddUserDataElement({dataClass, value, first, count}, !inst->Has(SCINST_REMOVED));
}

}  // namespace

void Assembler::AssembleInternalOp0(SCInstInternalOp0* inst) {
  Assert(inst->inputKind < std::size(kDataClasses), "Bad input type for SCInstInternalOp0");
  const uint32_t dataClass = kDataClasses[inst->inputKind];
  if (dataClass != kRegisterInput && inst->Dst())
    return AddUserData(*this, inst, static_cast<SCUserDataClass>(dataClass));
  for (const SCOperand* input : inst->Dsts())
    if (input) CountRegisterInput(*this, input);
}

// ---- arithmetic ----

namespace {

// One bit of a division. Sources: quotient, rest, divisor. Results: quotient and rest, and two for the steps.
void DivideStep(Assembler& a, const SCInst* inst) {
  const uint32_t quotient = a.EncodeSDst7(inst, 0), rest = a.EncodeSDst7(inst, 1);
  const uint32_t difference = a.EncodeSDst7(inst, 2), fits = a.EncodeSDst7(inst, 3);
  Code c{a};
  c.sop2(op::s_sub_u32, difference, a.EncodeSSrc8(inst, 1), a.EncodeSSrc8(inst, 2));  // SCC: it doesn't fit
  c.sop2(op::s_cselect_b32, rest, a.EncodeSSrc8(inst, 1), difference);
  c.sop2(op::s_cselect_b32, fits, Constant(0), Constant(1));
  c.sop2(op::s_add_u32, quotient, a.EncodeSSrc8(inst, 0), fits);
}

// Whether the lane with the number in source 0 is active. Result 1 takes that lane's bit.
void IsLaneActive(Assembler& a, const SCInst* inst) {
  const uint32_t bit = a.EncodeVDst8(inst, 1), lane = V(a.EncodeVSrc8(inst, 0));
  Code c{a};
  if (a.target.HasHwOpcode(op::v_lshl_b64))
    c.vop3(op::v_lshl_b64, bit, Constant(1), lane);
  else
    c.vop3(op::v_lshlrev_b64, bit, lane, Constant(1));
  c.vop2(op::v_and_b32, bit, kExec, bit);
  c.vop2(op::v_and_b32, bit + 1, kExec + 1, bit + 1);
  const uint32_t mask = a.EncodeSDstBool(inst, 0);
  if (mask == kVcc)
    c.vopc(op::v_cmp_u64, SCCMP_NE, Constant(0), bit);
  else
    c.compare(op::v_cmp_u64, SCCMP_NE, mask, Constant(0), V(bit));
}

// Counts the lanes before this one.
void LaneId(Assembler& a, const SCInst* inst) {
  const uint32_t id = a.EncodeVDst8(inst, 0);
  Code c{a};
  c.vop3(op::v_mbcnt_lo_u32_b32, id, kMinusOne, Constant(0));
  c.vop3(op::v_mbcnt_hi_u32_b32, id, kMinusOne, V(id));
}

}  // namespace

void Assembler::AssembleInternalOpn(SCInst* inst) {
  if (inst->Is(op::div_step_u32)) return DivideStep(*this, inst);
  if (inst->Is(op::lane_active)) return IsLaneActive(*this, inst);
  if (inst->Is(op::lane_id)) return LaneId(*this, inst);
}

// ---- fences, timers, scratch memory, killed pixels ----

namespace {

// Flat scratch holds the bytes of a work-item, and where the wave's part begins, in units of 256 bytes.
void InitFlatScratch(Assembler& a, const SCInst* inst) {
  const uint32_t words = (a.shaderInfo->GetTotalScratchSize() + 3) & ~3u;
  const uint32_t bytes = words * 4;
  if (bytes <= INT16_MAX)
    a.emitter.EmitSOpK(a.emitter.MapSOp1OpcodeToSopK(a.HwOpcode(op::s_mov_b32)), a.emitter.GetFlatScratchLo(),
                       static_cast<int32_t>(bytes));
  else
    Code{a}.sop1(op::s_mov_b32, a.emitter.GetFlatScratchLo(), a.EncodeImm32(bytes));
  Code{a}.sop2(op::s_lshr_b32, a.emitter.GetFlatScratchHi(), a.EncodeSSrc8(inst, 0), Constant(8));
}

bool EndsMainProgram(const SCInst* inst) {
  return !inst->Next() && inst->block->GetSuccessor(0) == inst->block->cfg->GetMainExit();
}

// Sources: the pixels to kill and those that live. The result: those that live on. Without any the program
// ends.
void Kill(Assembler& a, const SCInst* inst) {
  const uint32_t alive = a.EncodeSDst7(inst, 0);
  Code c{a};
  c.sop2(op::s_andn2_b64, alive, a.EncodeSSrc8(inst, 1), a.EncodeSSrc8(inst, 0));
  if (EndsMainProgram(inst)) return;
  a.exitBranches.push_back(a.emitter.Position());
  c.sopp(op::s_cbranch_scc0);
}

}  // namespace

void Assembler::AssembleInternalMisc(SCInstInternalMisc* inst) {
  switch (inst->Opcode()) {
    case op::fence:  // the waits are there already
      if (inst->IsSyncBarrier()) emitter.EmitSOpP(HwOpcode(inst));
      return;
    case op::init_flat_scratch:
      return InitFlatScratch(*this, inst);
    case op::killnz:
      return Kill(*this, inst);
    case op::s_memtime:
    case op::s_memrealtime:
      return emitter.EmitSMEMX(HwOpcode(inst), EncodeSDst7(inst, 0), 0, 0);
    default:
      return;
  }
}

// ---- control flow ----

namespace {

// Takes the lanes in source 2 out of source 1, those that run this iteration of the loop. The branch is taken
// when none is left.
void LeaveLoop(Assembler& a, const SCInst* inst) {
  const uint32_t running = a.EncodeSSrc8(inst, 1);
  Code c{a};
  c.sop2(op::s_andn2_b64, running, running, a.EncodeSSrc8(inst, 2));
  if (inst->Dst()) {
    c.sopp(op::s_cbranch_scc1, Assembler::kFarBranchWords);
    return a.EmitFarBranch(inst);
  }
  a.BlockData().branch = a.emitter.Position();
  c.sopp(op::s_cbranch_scc0);
}

// An array lies in vector registers, and each lane has an index of its own. An iteration of the loop serves
// the lanes whose index is that of the first one left. A uniform index needs no loop. It may lie in a scalar
// register.
//
// Sources: the index, the array's first register or the value to store, the number of elements. Results: the
// value or the array's first register, and registers for the loop.
class ArrayAccess {
 public:
  ArrayAccess(Assembler& assembler, const SCInst* inst)
      : a_(assembler),
        c_{assembler},
        inst_(inst),
        reads_(inst->Is(op::read_array)),
        hasIndexMode_(assembler.target.HasHwOpcode(op::s_set_gpr_idx_on)),
        index_(assembler.EncodeSrc9(inst, 0)),
        to_(assembler.EncodeVDst8(inst, 0)),
        count_(static_cast<uint32_t>(inst->GetSrcImmed(2))),
        groupIndex_(assembler.EncodeSDst7(inst, 1)) {
    // The result begins as 0.
    const auto first = static_cast<uint32_t>(inst->GetSrcOperand(1)->num);
    a_.Assert(!reads_ || to_ < first || to_ >= first + count_, "the result lies in the array");
  }

  void Emit() {
    const bool savesM0 = inst_->NumDsts() > 6;
    // Without lanes, the first one's index is anything.
    const bool needsLanes = !inst_->GetSrcOperand(0)->IsScalar();
    const uint32_t start = a_.emitter.Position();
    if (needsLanes) c_.sopp(op::s_cbranch_execz);
    if (savesM0) c_.sop1(op::s_mov_b32, a_.EncodeSDst7(inst_, 6), kM0);
    if (inst_->Has(SCINST_UNIFORM))
      MoveForAll(needsLanes);
    else
      MoveGroupByGroup();
    if (savesM0) c_.sop1(op::s_mov_b32, kM0, a_.EncodeSDst7(inst_, 6));
    if (needsLanes) a_.emitter.PatchShortBranchTo(start, a_.emitter.Position());
  }

 private:
  // Places outside the array read as 0 and can't be written.
  bool StaysInside() const { return inst_->Has(SCINST_IN_BOUNDS); }

  void MoveForAll(bool needsLanes) {
    const uint32_t place = needsLanes ? groupIndex_ : index_;
    if (needsLanes) c_.vop1(op::v_readfirstlane_b32, groupIndex_, index_);
    if (!hasIndexMode_) c_.sop1(op::s_mov_b32, kM0, place);
    if (StaysInside()) return Move(place);
    if (reads_) c_.vop1(op::v_mov_b32, to_, Constant(0));
    a_.emitter.EmitSOpC(c_.CompareOpcode(op::s_cmp_u32, SCCMP_LT), place, a_.EncodeImm32(count_));
    const uint32_t outside = a_.emitter.Position();
    c_.sopp(op::s_cbranch_scc0);
    Move(place);
    a_.emitter.PatchShortBranchTo(outside, a_.emitter.Position());
  }

  void MoveGroupByGroup() {
    const uint32_t left = a_.EncodeSDst7(inst_, 2), group = a_.EncodeSDst7(inst_, 3),
                   active = a_.EncodeSDst7(inst_, 5);
    c_.sop1(op::s_mov_b64, active, kExec);
    const uint32_t loop = a_.emitter.Position();
    c_.vop1(op::v_readfirstlane_b32, groupIndex_, index_);
    if (!hasIndexMode_) c_.sop1(op::s_mov_b32, kM0, groupIndex_);
    c_.sop1(op::s_mov_b64, left, kExec);
    c_.compare(op::v_cmpx_i32, SCCMP_EQ, group, groupIndex_, index_);
    c_.sop2(op::s_andn2_b64, left, left, group);
    if (!StaysInside()) LeaveOutOthers(group);
    Move(groupIndex_);
    c_.sop1(op::s_mov_b64, kExec, left);
    const uint32_t again = a_.emitter.Position();
    c_.sopp(op::s_cbranch_execnz);
    a_.emitter.PatchShortBranchTo(again, loop);
    c_.sop1(op::s_mov_b64, kExec, active);
  }

  // The lanes whose index is beyond the array.
  void LeaveOutOthers(uint32_t group) {
    constexpr uint32_t kLargestInline = 64;
    if (reads_) c_.vop1(op::v_mov_b32, to_, Constant(0));
    uint32_t end = Constant(count_);
    if (count_ > kLargestInline) {
      const uint32_t large = a_.EncodeVDst8(inst_, 4);
      c_.vop1(op::v_mov_b32, large, a_.EncodeImm32(count_));
      end = V(large);
    }
    c_.compare(op::v_cmpx_u32, SCCMP_LT, group, groupIndex_, end);
  }

  void Move(uint32_t place) {
    // Encoded only when it is read: it may be a literal.
    const auto from = [this] { return a_.EncodeSrc9(inst_, 1); };
    if (!hasIndexMode_) return c_.vop1(reads_ ? op::v_movrels_b32 : op::v_movreld_b32, to_, from());
    constexpr uint32_t kSource = 1, kDestination = 8;  // what is indexed
    a_.emitter.EmitSOpC(a_.HwOpcode(op::s_set_gpr_idx_on), place, reads_ ? kSource : kDestination);
    c_.vop1(op::v_mov_b32, to_, from());
    c_.sopp(op::s_set_gpr_idx_off);
  }

  Assembler& a_;
  Code c_;
  const SCInst* const inst_;
  const bool reads_;
  const bool hasIndexMode_;
  const uint32_t index_;
  const uint32_t to_;
  const uint32_t count_;
  const uint32_t groupIndex_;  // the index of the lanes that are served together
};

}  // namespace

void Assembler::AssembleInternalCF(SCInst* inst) {
  switch (inst->Opcode()) {
    case op::break_:
    case op::continue_:
      return LeaveLoop(*this, inst);
    case op::call:
      EmitGetPCAddAndSwap(inst);
      if (const SCOperand* callee = inst->GetSrcOperand(1); callee && callee->Subr())
        SetMaxRegsSubrDescriptor(*callee->Subr());
      return;
    case op::ret:
      return emitter.EmitSOp1(HwOpcode(op::s_setpc_b64), 0, EncodeSSrc8(inst, 0));
    case op::read_array:
    case op::write_array:
      return ArrayAccess(*this, inst).Emit();
    default:
      return;
  }
}

// ---- nothing to encode ----

void Assembler::AssembleInternalOp1(SCInst*) {}
void Assembler::AssembleOperandTable(SCInstOperandTable*) {}
void Assembler::AssembleNone(SCInst* inst) { BadInstruction("no operation", inst); }

}  // namespace sc
