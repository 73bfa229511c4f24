// Scalar operations, branches, and what else steers the program.
#include <optional>

#include "sc/emit/assembler.h"

namespace sc {

namespace {

// ---- constants in the instruction itself ----

std::optional<int32_t> ShortConstant(const SCInst* inst, uint32_t i) {
  // Only the low 32 bits of the constant count, taken as signed, because the machine sign-extends
  // the 16-bit field of a SOPK word.
  if (!inst->SrcIsImmed(i)) return {};
  const auto value = static_cast<int32_t>(inst->GetSrcImmed(i));
  // By its bits, 0xffff8000 is -32768 and fits, while 0x00008000 is 32768 and doesn't.
  if (value < INT16_MIN || value > INT16_MAX) return {};
  return value;
}

// SOPK words have one register field, so an operation with an old value fits there only if that
// value already lies in the destination. The sublocation counts bytes: a source that starts at
// register 4 with sublocation 4 means register 5.
bool OverwritesSource(const SCInst* inst, uint32_t i) {
  const SCOperand* src = inst->GetSrcOperand(i);
  const SCOperand* dst = inst->Dst();
  return src && dst && src->kind == dst->kind && src->num + inst->GetSrcSubLoc(i) / 4 == dst->num;
}

// ---- arithmetic ----

// Whether source i is a register that the instruction before it has written.
bool ReadsResultOfPrevious(const SCInst* inst, uint32_t i) {
  const SCOperand* src = inst->GetSrcOperand(i);
  const SCInst* previous = inst->PrevInstInLayout();
  // Looks back over a single instruction, and at general scalar registers alone. VCC and other
  // special registers give false.
  if (!src || src->kind != SCREG_S_FIX || !previous || !previous->IsScalar() || !previous->IsAlu())
    return false;
  // Both ranges are half open. A source in s4 and s5 gives first 4 and end 6: a result in s5
  // overlaps, one in s6 doesn't, since 6 < 6 fails.
  const int32_t first = src->num + inst->GetSrcSubLoc(i) / 4;
  const int32_t end = first + static_cast<int32_t>(inst->GetSrcDwordSize(i));
  for (const SCOperand* dst : previous->Dsts())
    if (dst && dst->kind == SCREG_S_FIX && dst->num < end &&
        first < dst->num + static_cast<int32_t>(dst->DwordSize()))
      return true;
  return false;
}

// Two 32-bit adds, linked by the carry in SCC. Nothing that changes SCC may come between them.
void AddU64(Assembler& a, const SCInst* inst) {
  const uint32_t low = a.EncodeSDst7(inst, 0);
  // Gives the code of the low (0) or high (1) half of source i. A constant is shifted down by 0 or
  // 32 bits, a register pair has its high half in the next register.
  const auto half = [&](uint32_t i, uint32_t which) {
    if (inst->SrcIsImmed(i)) return a.EncodeImm32(static_cast<uint32_t>(inst->GetSrcImmed(i) >> 32 * which));
    const uint32_t code = a.EncodeSSrc8(inst, i) + which;
    // The first add has written the low result before the second reads the high halves. With the
    // sum in s4 and s5 and a source in s3 and s4, that source's high half would be gone.
    a.Assert(which == 0 || code != low, "the sum's low half overwrites a source");
    return code;
  };
  a.emitter.EmitSOp2(a.HwOpcode(op::s_add_u32), low, half(0, 0), half(1, 0));
  a.emitter.EmitSOp2(a.HwOpcode(op::s_addc_u32), low + 1, half(0, 1), half(1, 1));
}

// ---- branches ----

bool LeadsFar(const SCInst* inst) { return inst->Dst() && inst->Dst()->IsScalar(); }

// The branch that is taken when the other one isn't.
SCOpcode Opposite(SCOpcode branch) {
  switch (branch) {
    case op::s_cbranch_execnz:
      return op::s_cbranch_execz;
    case op::s_cbranch_execz:
      return op::s_cbranch_execnz;
    case op::s_cbranch_scc0:
      return op::s_cbranch_scc1;
    case op::s_cbranch_scc1:
      return op::s_cbranch_scc0;
    case op::s_cbranch_vccnz:
      return op::s_cbranch_vccz;
    case op::s_cbranch_vccz:
      return op::s_cbranch_vccnz;
    // A branch that has no counterpart gives none, which AssembleScalarOpp reports as a bad
    // instruction.
    default:
      return op::none;
  }
}

// ---- messages ----

// What s_sendmsg sends: the message, in bits 4 and 5 what it asks for, and in bits 8 and 9 the stream.
int32_t MessageOf(Assembler& a, const SCInstScalarOppMisc* inst) {
  constexpr int32_t kInterrupt = 1, kGeometry = 2, kGeometryDone = 3;
  constexpr int32_t kCut = 1 << 4, kEmit = 2 << 4;
  // Emitting on stream 1, for example, gives 2 | 0x20 | 0x100 = 0x122. The messages for done and
  // interrupt carry no stream.
  const int32_t stream = static_cast<int32_t>(inst->messageOp) << 8;
  switch (inst->message) {
    case 1:
      return kGeometryDone;
    case 2:
      return kGeometry | kEmit | stream;
    case 3:
      return kGeometry | kCut | stream;
    case 4:
      return kGeometry | kEmit | kCut | stream;
    case 5:
      return kInterrupt;
    default:
      a.FatalError("Bad specifier for S_SENDMSG");
  }
}

}  // namespace

// ---- arithmetic ----

void Assembler::AssembleScalarOp1(SCInst* inst) {
  // A constant such as 1000 then fits into the instruction's one word instead of needing a literal
  // behind it. The test of value asks whether there is one, so 0 takes this way, too.
  if (const auto value = ShortConstant(inst, 0); value && inst->Is(op::s_mov_b32))
    return emitter.EmitSOpK(emitter.MapSOp1OpcodeToSopK(HwOpcode(op::s_mov_b32)), EncodeSDst7(inst, 0),
                            *value);
  // One of these operations has no destination and the other no source. The unused field is 0, and
  // the missing operand is never encoded.
  const uint32_t sdst = inst->Is(op::s_set_gpr_idx_idx) ? 0 : EncodeSDst7(inst, 0);
  const uint32_t ssrc0 = inst->Is(op::s_getpc_b64) ? 0 : EncodeSSrc8(inst, 0);
  emitter.EmitSOp1(HwOpcode(inst), sdst, ssrc0);
}

void Assembler::AssembleScalarOp1CF(SCInst* inst) {
  const uint32_t opcode = HwOpcode(inst);
  // Of the operations that leave here, s_swappc_b64 alone has a destination: the register pair
  // that receives the return address.
  if (!inst->Is(op::s_cbranch_fork))
    return emitter.EmitSOp1(opcode, inst->Is(op::s_swappc_b64) ? EncodeSDst7(inst, 0) : 0,
                            EncodeSSrc8(inst, 0));
  // Without a second destination the fork stays a single word. Its register field holds the mask,
  // and its distance starts as 0.
  if (inst->NumDsts() < 2) return emitter.EmitSOpK(opcode, EncodeSSrc8(inst, 0), 0);
  // The distance takes the registers in which the mask lies.
  if (inst->Dst()->num == inst->GetSrcOperand(0)->num)
    emitter.EmitSOp1(HwOpcode(op::s_mov_b64), TargetInfo::GetVccSGPRId(), EncodeSSrc8(inst, 0));
  // Must come after the copy to VCC, because the sequence uses the registers of the mask for its
  // own address.
  EmitFarBranch(inst);
}

void Assembler::AssembleScalarOp2(SCInst* inst) {
  // The machine has these among the operations with one source.
  if (inst->Is(op::s_movreld_b32, op::s_movreld_b64, op::s_movrels_b32, op::s_movrels_b64))
    return AssembleScalarOp1(inst);

  // The short forms compute destination = destination op constant, so the register has to be
  // source 0 and the constant source 1. Adding 100 to s4 in place takes one word; with the sources
  // the other way round it goes on to the general form below.
  if (inst->Is(op::s_add_i32, op::s_mul_i32) && OverwritesSource(inst, 0))
    if (const auto value = ShortConstant(inst, 1))
      return emitter.EmitSOpK(emitter.MapSOp2OpcodeToSopK(HwOpcode(inst)), EncodeSDst7(inst, 0), *value);

  // Has to go out before the instruction that reads the register. Standing ahead of the 64-bit
  // add, it covers that one as well.
  if (compiler->OptFlagIsOn(SCFLAG_SGPR_FORWARDING) && ReadsResultOfPrevious(inst, 1)) EmitSNop(1);
  if (inst->Is(op::s_add_u64)) return AddU64(*this, inst);
  emitter.EmitSOp2(HwOpcode(inst), EncodeSDst7(inst, 0), EncodeSSrc8(inst, 0), EncodeSSrc8(inst, 1));
}

void Assembler::AssembleScalarOpc(SCInst* inst) {
  // A negative number means that the opcode has no variants by condition, and its own hardware
  // opcode is used.
  const int compare = target.ComparisonOpcode(inst->Opcode(), inst->cond);
  const uint32_t opcode = compare >= 0 ? static_cast<uint32_t>(compare) : HwOpcode(inst);
  if (inst->Is(op::s_set_gpr_idx_on))  // its mode is a number of its own, not a source's code
    return emitter.EmitSOpC(opcode, EncodeSSrc8(inst, 0), static_cast<uint32_t>(inst->GetSrcImmed(1)));
  emitter.EmitSOpC(opcode, EncodeSSrc8(inst, 0), EncodeSSrc8(inst, 1));
  // The compare-and-select operations go on from here with the result in SCC, which must stay
  // untouched until the select. Where source 3 already lies in the destination, a conditional move
  // of source 2 is enough, as it leaves the register alone when SCC is clear.
  if (!inst->Is(op::s_cmpsel_i32, op::s_cmpsel_u32)) return;

  // Then source 2 when the comparison holds, source 3 when it doesn't.
  if (const auto value = ShortConstant(inst, 2); value && OverwritesSource(inst, 3))
    return emitter.EmitSOpK(emitter.MapSOp1OpcodeToSopK(HwOpcode(op::s_cmov_b32)), EncodeSDst7(inst, 0),
                            *value);
  emitter.EmitSOp2(HwOpcode(op::s_cselect_b32), EncodeSDst7(inst, 0), EncodeSSrc8(inst, 2),
                   EncodeSSrc8(inst, 3));
}

// Source 0 names a hardware register, and which of its bits.
void Assembler::AssembleScalarOpk(SCInst* inst) {
  const uint32_t opcode = HwOpcode(inst);
  const auto place = static_cast<int32_t>(inst->GetSrcImmed(0));
  // The register field, which elsewhere names the destination, holds the source here.
  if (inst->Is(op::s_setreg_b32)) return emitter.EmitSOpK(opcode, EncodeSSrc8(inst, 1), place);
  if (inst->Is(op::s_setreg_imm32_b32)) {
    // Must be set before the word is emitted, which it follows. This form has no source field, so
    // even a small constant takes a literal.
    emitter.SetLiteral(static_cast<uint32_t>(inst->GetSrcImmed(1)));
    return emitter.EmitSOpK(opcode, 0, place);
  }
  emitter.EmitSOpK(opcode, EncodeSDst7(inst, 0), place);
}

// ---- branches; how far they lead is filled in when all blocks have their places ----

void Assembler::AssembleScalarOpp(SCInst* inst) {
  if (!LeadsFar(inst)) return emitter.EmitSOpP(HwOpcode(inst));
  if (!inst->Is(op::s_branch)) {
    // A far branch with a condition becomes the opposite short branch over the far sequence:
    // s_cbranch_scc1 turns into s_cbranch_scc0 that skips kFarBranchWords. That constant has to
    // match the length of what EmitFarBranch emits, or the skip lands inside or behind it.
    const SCOpcode opposite = Opposite(inst->Opcode());
    if (opposite == op::none) BadInstruction("cannot handle opcode for SCAssembleScalarOpp", inst);
    emitter.EmitSOpP(HwOpcode(opposite), kFarBranchWords);
  }
  EmitFarBranch(inst);
}

void Assembler::AssembleScalarOppCBranch(SCInst* inst) { AssembleScalarOpp(inst); }

void Assembler::EmitFarBranch(const SCInst* inst) {
  // Taken before the sequence is emitted, so that it marks the first word of it, behind an
  // opposite branch or a copied mask.
  BlockData().branch = emitter.Position();
  EmitGetPCAddAndSwap(inst);
}

// ---- messages, waits ----

void Assembler::AssembleScalarOppMisc(SCInstScalarOppMisc* inst) {
  const uint32_t opcode = HwOpcode(inst);
  // This and the next case leave before the check below, since neither takes its operand from
  // source 0.
  if (inst->Is(op::s_sendmsg)) return emitter.EmitSOpP(opcode, MessageOf(*this, inst));
  if (inst->Is(op::s_set_gpr_idx_off)) return emitter.EmitSOpP(opcode);
  if (!inst->SrcIsImmed(0)) BadOperand("Expecting Immediate Operand, found \"%s\"", inst->GetSrcOperand(0));
  emitter.EmitSOpP(opcode, static_cast<int32_t>(inst->GetSrcImmed(0)));
  // Source 1 is optional. If it stands for a subroutine, that one is handed on for the register
  // counts.
  const SCOperand* handler = inst->GetSrcOperand(1);
  if (handler && handler->Subr()) SetMaxRegsSubrDescriptor(*handler->Subr());
}

}  // namespace sc
