// Vector operations. Most have a short form of one word, whose second source is a vector register and whose
// lane masks are VCC, and a long form of two, which takes modifiers but no literal. On some chips a word
// behind the short form chooses parts of registers.
#include "sc/emit/assembler.h"

namespace sc {

namespace {

using namespace sc_source;

// The short form has six bits for the opcode. EmitLaneAccess takes a number from 64 on as one of
// the long form.
constexpr uint32_t kShortOpcodes = 64;  // with two sources

bool IsVReg(const SCOperand* operand) { return operand && operand->IsVector(); }
bool IsVcc(const SCOperand* operand) { return operand && operand->kind == SCREG_VCC; }

bool IsModified(const SCInstVectorAlu* inst) {
  return inst->absMask || inst->negateMask || inst->clamp || inst->outputModifier != SCOMOD_NONE;
}

// ---- parts of registers ----

bool ReadsPart(const SCInstVectorAlu* inst, uint32_t i) {
  // Sign extension counts even for a constant, zero extension only for a source that isn't one. A
  // missing operand reads nothing.
  if (!inst->GetSrcOperand(i)) return false;
  const SCExtendType extend = inst->GetSrcExtend(i);
  return extend == SCEXTEND_SIGN || (extend == SCEXTEND_ZERO && !inst->SrcIsImmed(i));
}

bool UsesParts(const SCInstVectorAlu* inst) {
  // A result narrower than four bytes is enough. The source that supplies the kept part lies
  // behind the functional inputs and is not looked at.
  bool parts = inst->dstWidth < 4;
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) parts |= ReadsPart(inst, i);
  return parts;
}

// Compares register numbers only, so reg must be a vector register. A source of two dwords at v6
// covers v6 and v7: v7 gives true, v8 false.
bool ReadsRegister(const SCInst* inst, uint32_t i, const SCOperand* reg) {
  const SCOperand* src = inst->GetSrcOperand(i);
  const int32_t first = src ? src->num + inst->GetSrcSubLoc(i) / 4 : 0;
  return IsVReg(src) && first <= reg->num &&
         reg->num < first + static_cast<int32_t>(inst->GetSrcDwordSize(i));
}

// A result that fills a part of its register leaves the rest as the source behind the operation's own has it.
// The allocator mostly gives both the same register.
void FetchKeptPart(Assembler& a, const SCInstVectorAlu* inst) {
  // The first source behind the functional inputs holds the old content. There is nothing to do
  // when the result fills its register, when no such source is given, or when it already lies in
  // the destination.
  const uint32_t kept = inst->NumFunctionalInputs();
  if (inst->dstWidth == 4 || kept >= inst->NumSrcs() || ReadsRegister(inst, kept, inst->Dst())) return;
  // The move runs before the operation. If the result goes to v3 and an input is read from v3 too,
  // the operation would find the kept value there instead of its input.
  for (uint32_t i = 0; i < kept; ++i)
    a.Assert(!ReadsRegister(inst, i, inst->Dst()), "the kept part would overwrite a source");
  // Copies the whole register; the operation then writes its own part over that.
  a.emitter.EmitVOp1(a.HwOpcode(op::v_mov_b32), a.EncodeVDst8(inst, 0), a.EncodeSrc9(inst, kept));
}

// ---- the forms ----

void EmitParts1(Assembler& a, const SCInstVectorAlu* inst, SCOpcode opcode) {
  // The kept part has to be in place before the operation. The opcode is a parameter because
  // AssembleVectorMove comes with a move of its own and wants v_mov_b32.
  FetchKeptPart(a, inst);
  a.emitter.EmitVOp1(a.HwOpcode(opcode), a.EncodeVDst8(inst, 0), a.EncodeSDWA(inst));
}

void EmitParts2(Assembler& a, const SCInstVectorAlu* inst) {
  // The form with parts has no field for a mask, and the long form, which has one, can't choose
  // parts.
  a.Assert(!inst->NonVccBoolsForceVop3(), "parts of registers go with VCC only");
  FetchKeptPart(a, inst);
  // What EncodeSDWA gives fills the field of source 0; the word behind the instruction then
  // describes that source. Source 1 keeps its field and must be a vector register.
  a.emitter.EmitVOp2(a.HwOpcode(inst), a.EncodeVDst8(inst, 0), a.EncodeSDWA(inst), a.EncodeVSrc8(inst, 1));
}

// The caller encodes vdst, since a compare puts a scalar lane mask into that field.
void EmitLong(Assembler& a, const SCInstVectorAlu* inst, uint32_t opcode, uint32_t vdst) {
  a.Assert(!UsesParts(inst), "the long form can't choose parts of registers");
  const uint32_t inputs = inst->NumFunctionalInputs();
  // Fields of sources that the operation doesn't have are 0. A source after the third is not
  // encoded here, so callers must deal with it.
  a.emitter.EmitVOp3(opcode, vdst, a.EncodeSrc9(inst, 0), inputs > 1 ? a.EncodeSrc9(inst, 1) : 0,
                     inputs > 2 ? a.EncodeSrc9(inst, 2) : 0, a.EncodeModifiers(inst));
}

// With a lane mask as a second result.
void EmitLongWithMask(Assembler& a, const SCInstVectorAlu* inst, uint32_t opcode) {
  a.Assert(!UsesParts(inst), "the long form can't choose parts of registers");
  // Destination 1 is the mask, and a carry that is read goes into the third source field.
  a.emitter.EmitVOp3S(opcode, a.EncodeVDst8(inst, 0), a.EncodeSDstBool(inst, 1), a.EncodeSrc9(inst, 0),
                      a.EncodeSrc9(inst, 1), inst->NumFunctionalInputs() > 2 ? a.EncodeSrc9(inst, 2) : 0,
                      a.EncodeModifiers(inst));
}

// One shift, or two moves of constants that no shift makes.
void EmitMove64(Assembler& a, const SCInstVectorAlu* inst) {
  const uint32_t vdst = a.EncodeVDst8(inst, 0);
  uint32_t value = 0, shift = 0;
  if (inst->SrcIsImmed(0)) {
    const uint64_t bits = inst->GetSrcImmed(0);
    // A constant that fits as it is keeps shift 0. Otherwise its trailing zeros are shifted out:
    // 0x500000000 becomes 5 shifted by 32. The count is undefined for 0, so this relies on 0 being
    // encodable.
    if (!a.target.CanEncodeImmediate64(bits)) shift = static_cast<uint32_t>(__builtin_ctzll(bits));
    if (!a.target.CanEncodeImmediate64(bits >> shift)) {
      const uint32_t move = a.HwOpcode(op::v_mov_b32);
      // Reached by constants such as 0x100000003, which has no trailing zeros to remove. Each half
      // gets a move, and with it room for a literal of its own: 3 goes to the first register, 1 to
      // the next.
      a.emitter.EmitVOp1(move, vdst, a.EncodeImm32(static_cast<uint32_t>(bits)));
      return a.emitter.EmitVOp1(move, vdst + 1, a.EncodeImm32(static_cast<uint32_t>(bits >> 32)));
    }
    value = static_cast<uint32_t>(a.target.EncodeImmediate64(bits >> shift));
  } else {
    value = a.EncodeSrc9(inst, 0);
  }
  // The two opcodes do the same with their sources in opposite order, so opcode and operands have
  // to be chosen together. The shift is at most 63 and thus fits an inline constant.
  if (a.target.HasHwOpcode(op::v_lshl_b64))
    a.emitter.EmitVOp3(a.HwOpcode(op::v_lshl_b64), vdst, value, Constant(shift));
  else
    a.emitter.EmitVOp3(a.HwOpcode(op::v_lshlrev_b64), vdst, Constant(shift), value);
}

// Some chips have lane accesses in the short form only, others in the long form only. Source 1 names the
// lane.
void EmitLaneAccess(Assembler& a, const SCInstVectorAlu* inst, uint32_t vdst) {
  const uint32_t opcode = a.HwOpcode(inst);
  // The lane is encoded as a scalar source, although the field that it takes in the short form
  // otherwise names a vector register.
  const uint32_t value = a.EncodeSrc9(inst, 0), lane = a.EncodeSSrc8(inst, 1);
  a.Assert(value != kLiteral && lane != kLiteral, "a lane access has no literal");
  // The number itself tells which form this chip has.
  if (opcode < kShortOpcodes)
    a.emitter.EmitVOp2(opcode, vdst, value, lane);
  else
    a.emitter.EmitVOp3(opcode, vdst, value, lane);
}

}  // namespace

// ---- one source ----

void Assembler::AssembleVectorOp1(SCInstVectorAlu* inst) {
  // Has to be asked first, because the long form below can't express parts.
  if (UsesParts(inst)) return EmitParts1(*this, inst, inst->Opcode());
  const uint32_t opcode = HwOpcode(inst);
  // v_readfirstlane_b32 delivers a scalar register, whose code goes into the same field.
  const uint32_t vdst = inst->Is(op::v_readfirstlane_b32) ? EncodeSDst7(inst, 0) : EncodeVDst8(inst, 0);
  if (inst->ModifiersForceVop3())
    return emitter.EmitVOp3(emitter.MapVOp1OpcodeToVop3(opcode), vdst, EncodeSrc9(inst, 0), 0, 0,
                            EncodeModifiers(inst));
  emitter.EmitVOp1(opcode, vdst, EncodeSrc9(inst, 0));
}

void Assembler::AssembleVectorOp1ReadOther(SCInstVectorAlu* inst) {
  Assert(IsVReg(inst->GetSrcOperand(0)), "ReadOther operand 0 must be VReg");
  // The word that chooses the other lane goes with the short form, which has no clamp and no
  // output modifier. Negation and absolute value are not excluded, as that word has bits for them.
  Assert(!inst->clamp && inst->outputModifier == SCOMOD_NONE, "ReadOther cannot be coded as VOP3");
  emitter.EmitVOp1(HwOpcode(op::v_mov_b32), EncodeVDst8(inst, 0), EncodeDPP(inst));
}

void Assembler::AssembleVectorMove(SCInstVectorAlu* inst) {
  Assert(!IsModified(inst), "wide and narrow moves can't change what they move");
  // Goes first, since the ways below write a single register.
  if (inst->Is(op::v_mov_b64)) return EmitMove64(*this, inst);
  if (UsesParts(inst)) return EmitParts1(*this, inst, op::v_mov_b32);
  const uint32_t vdst = EncodeVDst8(inst, 0);
  // The constant is cut to its low half, so -1 arrives as 0x0000ffff and the upper half of the
  // register is cleared.
  if (inst->SrcIsImmed(0))
    return emitter.EmitVOp1(HwOpcode(op::v_mov_b32), vdst,
                            EncodeImm32(static_cast<uint16_t>(inst->GetSrcImmed(0))));
  // A shift by nothing clears the upper half.
  const uint32_t shift = HwOpcode(op::v_lshlrev_b16);
  // The reversed shift has its value as source 1, which must be a vector register in the short
  // form. A scalar value therefore takes the long form.
  if (IsVReg(inst->GetSrcOperand(0))) return emitter.EmitVOp2(shift, vdst, Constant(0), EncodeVSrc8(inst, 0));
  emitter.EmitVOp3(emitter.MapVOp2OpcodeToVop3(shift), vdst, Constant(0), EncodeSrc9(inst, 0));
}

// ---- two sources ----

void Assembler::AssembleVectorOp2(SCInstVectorAlu* inst) {
  if (UsesParts(inst)) return EmitParts2(*this, inst);
  const uint32_t opcode = HwOpcode(inst);
  // The short form needs all three: no modifiers, a vector register where one is required, and VCC
  // for any lane mask.
  if (!inst->ModifiersForceVop3() && !inst->NonVRegsForceVop3(target) && !inst->NonVccBoolsForceVop3())
    return emitter.EmitVOp2(opcode, EncodeVDst8(inst, 0), EncodeSrc9(inst, 0), EncodeVSrc8(inst, 1));
  const uint32_t longOpcode = emitter.MapVOp2OpcodeToVop3(opcode);
  // These also write a carry mask. The short form sends it to VCC without naming it, the long one
  // has a field that must be filled.
  if (inst->Is(op::v_add_i32, op::v_sub_i32, op::v_subrev_i32))
    return EmitLongWithMask(*this, inst, longOpcode);
  EmitLong(*this, inst, longOpcode, EncodeVDst8(inst, 0));
}

// Source 2 is the carry.
void Assembler::AssembleVectorOp2CarryIn(SCInstVectorAlu* inst) {
  if (UsesParts(inst)) return EmitParts2(*this, inst);
  const uint32_t opcode = HwOpcode(inst);
  // In the short form both the carry read and the carry written are VCC by definition. If either
  // lies elsewhere, the long form names them.
  if (inst->ModifiersForceVop3() || inst->NonVRegsForceVop3(target) || inst->NonVccBoolsForceVop3())
    return EmitLongWithMask(*this, inst, emitter.MapVOp2OpcodeToVop3(opcode));
  emitter.EmitVOp2(opcode, EncodeVDst8(inst, 0), EncodeSrc9(inst, 0), EncodeVSrc8(inst, 1));
}

// Source 0 has a bit for each lane: set, and it gets source 2, clear, and it gets source 1.
void Assembler::AssembleVectorOp2Cndmask(SCInstVectorAlu* inst) {
  Assert(!UsesParts(inst), "a choice between parts of registers");
  const uint32_t opcode = HwOpcode(inst);
  const uint32_t vdst = EncodeVDst8(inst, 0);
  // The machine wants the value for a clear bit first, the one for a set bit second and the mask
  // last, so sources 1 and 2 move to the front. The short form takes VCC as its mask.
  if (!inst->ModifiersForceVop3() && !inst->NonVRegsForceVop3(target) && !inst->NonVccBoolsForceVop3())
    return emitter.EmitVOp2(opcode, vdst, EncodeSrc9(inst, 1), EncodeVSrc8(inst, 2));
  // The modifiers are encoded from source 1 on, to match the shifted order of the sources.
  emitter.EmitVOp3(emitter.MapVOp2OpcodeToVop3(opcode), vdst, EncodeSrc9(inst, 1), EncodeSrc9(inst, 2),
                   EncodeSrc9(inst, 0), EncodeModifiers(inst, 1));
}

void Assembler::AssembleVectorOp2Readlane(SCInstVectorAlu* inst) {
  Assert(IsVReg(inst->GetSrcOperand(0)), "Readlane operand 0 must be VReg");
  Assert(!IsModified(inst) && !UsesParts(inst), "Readlane cannot be coded as VOP3");
  // The result is one lane's value, hence a scalar destination.
  EmitLaneAccess(*this, inst, EncodeSDst7(inst, 0));
}

void Assembler::AssembleVectorOp2Writelane(SCInstVectorAlu* inst) {
  Assert(!IsVReg(inst->GetSrcOperand(0)), "Writelane operand 0 must be SReg or literal 0");
  Assert(!IsModified(inst) && !UsesParts(inst), "Writelane cannot be coded as VOP3");
  // Only the chosen lane of the destination changes; the others keep what they had.
  EmitLaneAccess(*this, inst, EncodeVDst8(inst, 0));
}

// A literal stands between the factors and the addend, or behind them.
void Assembler::AssembleVectorOp2MadXk(SCInstVectorAlu* inst) {
  Assert(!IsModified(inst) && !UsesParts(inst), "MADAK and MADMK cannot be coded as VOP3");
  const bool addsConstant = inst->Is(op::v_madak_f16, op::v_madak_f32);
  // MADAK computes source 0 * source 1 + constant, MADMK source 0 * constant + source 2. The
  // source that isn't the constant goes into the vector register field in both cases.
  const uint32_t constant = addsConstant ? 2 : 1, other = addsConstant ? 1 : 2;
  Assert(IsVReg(inst->GetSrcOperand(other)),
         addsConstant ? "MADAK operand 1 must be VReg" : "MADMK operand 2 must be VReg");
  const auto bits = static_cast<uint32_t>(inst->GetSrcImmed(constant));
  const bool isHalf = inst->Is(op::v_madak_f16, op::v_madmk_f16);
  // Has to be set before the instruction is emitted. A half-precision constant loses its upper
  // bits, so 0xffffc000 becomes 0xc000.
  emitter.SetLiteral(isHalf ? bits & 0xffff : bits);
  emitter.EmitVOp2(HwOpcode(inst), EncodeVDst8(inst, 0), EncodeSrc9(inst, 0), EncodeVSrc8(inst, other));
}

// ---- long form ----

void Assembler::AssembleVectorOp3(SCInstVectorAlu* inst) {
  const uint32_t opcode = HwOpcode(inst);
  // These two deliver a carry mask beside their 64-bit result.
  if (inst->Is(op::v_mad_i64_i32, op::v_mad_u64_u32)) return EmitLongWithMask(*this, inst, opcode);
  EmitLong(*this, inst, opcode, EncodeVDst8(inst, 0));
}

void Assembler::AssembleVectorOp3ReceiveLane(SCInstVectorAlu* inst) { AssembleVectorOp3(inst); }

void Assembler::AssembleVectorOp3ReadsVcc(SCInstVectorAlu* inst) {
  // The machine reads the mask from VCC without a field for it, and EmitLong encodes sources 0 to
  // 2 only. The copy goes ahead of the operation and overwrites VCC, which must hold nothing that
  // is still needed.
  if (!IsVcc(inst->GetSrcOperand(3))) emitter.EmitSOp1(HwOpcode(op::s_mov_b64), kVcc, EncodeSSrc8(inst, 3));
  AssembleVectorOp3(inst);
}

void Assembler::AssembleVectorOp3WritesBool(SCInstVectorAlu* inst) {
  EmitLongWithMask(*this, inst, HwOpcode(inst));
}

// Some chips have a short form of some of these.
void Assembler::AssembleVectorOp3WithTwoOperands(SCInstVectorAlu* inst) {
  const uint32_t opcode = HwOpcode(inst);
  const uint32_t vdst = EncodeVDst8(inst, 0);
  // Source 0 may be of any kind in the short form, but source 1 has to be a vector register.
  const bool fitsShortForm = !IsModified(inst) && !UsesParts(inst) && IsVReg(inst->GetSrcOperand(1));
  // Saves a word where the chip has a short counterpart; otherwise the long form follows.
  if (fitsShortForm && emitter.CanMapVOp3OpcodeToVOp2(opcode))
    return emitter.EmitVOp2(emitter.MapVOp3OpcodeToVop2(opcode), vdst, EncodeSrc9(inst, 0),
                            EncodeVSrc8(inst, 1));
  EmitLong(*this, inst, opcode, vdst);
}

// ---- compares ----

void Assembler::AssembleVectorOpc(SCInstVectorAlu* inst) {
  const int number = target.ComparisonOpcode(inst->Opcode(), inst->cond);
  // No number means that the chip lacks this comparison with this condition.
  if (number < 0) compiler->Error(SCERR_UNSUPPORTED_INSTRUCTION);
  const auto opcode = static_cast<uint32_t>(number);
  if (UsesParts(inst)) {
    // A short compare has no destination field and writes its mask to VCC, so another mask can't
    // be combined with parts.
    Assert(!inst->NonVccBoolsForceVop3(), "parts of registers go with VCC only");
    return emitter.EmitVOpC(opcode, EncodeSDWA(inst), EncodeVSrc8(inst, 1));
  }
  if (inst->ModifiersForceVop3() || inst->NonVRegsForceVop3(target) || inst->NonVccBoolsForceVop3())
    return EmitLong(*this, inst, emitter.MapVOpCOpcodeToVop3(opcode), EncodeSDstBool(inst, 0));
  if (IsVReg(inst->GetSrcOperand(1)))
    return emitter.EmitVOpC(opcode, EncodeSrc9(inst, 0), EncodeVSrc8(inst, 1));
  // Here source 1 is no vector register, which the short form requires in second place. The
  // sources change places and the comparison is mirrored: v1 < s2 becomes s2 > v1.
  const auto swapped = static_cast<uint32_t>(target.GetCompareOp(number).swapped);
  emitter.EmitVOpC(swapped, EncodeSrc9(inst, 1), EncodeVSrc8(inst, 0));
}

// ---- interpolation ----

// Source 0 names the attribute's channel. The short form has fields for it, the long one a source.
void Assembler::AssembleVectorInterp(SCInstVectorAlu* inst) {
  const auto place = static_cast<uint32_t>(inst->GetSrcOperand(0)->num);
  // Four channels for each attribute: place 9 is channel 1 of attribute 2.
  const uint32_t attribute = place / 4, channel = place % 4;
  const uint32_t opcode = HwOpcode(inst);
  const uint32_t vdst = EncodeVDst8(inst, 0);
  // The same place packed for the long form: six bits of attribute, two of channel, then the mode.
  // Place 9 with mode 0 gives 2 | 1 << 6 = 66.
  const uint32_t source = attribute | channel << 6 | uint32_t{inst->interpMode} << 8;

  if (inst->Is(op::v_interp_p1ll_f16, op::v_interp_p1lv_f16, op::v_interp_p2_f16)) {
    // v_interp_p1ll_f16 has no third source, so V(0) merely fills the field.
    const uint32_t third = inst->Is(op::v_interp_p1ll_f16) ? V(0) : EncodeSrc9(inst, 2);
    return emitter.EmitVOp3(opcode, vdst, source, EncodeSrc9(inst, 1), third, EncodeModifiers(inst));
  }
  // The second step adds to what the first has left in the destination. No field names that value,
  // so source 3 must already lie there.
  if (inst->Is(op::v_interp_p2_f32))
    Assert(ReadsRegister(inst, 3, inst->Dst()),
           "Dst register of V_INTERP_P2_F32 must be the same as 3rd src");
  // A place within the triangle, or which of the attribute's three parameters is meant.
  const bool moves = inst->Is(op::v_interp_mov_f32);
  // The move takes a plain number that selects the parameter, the other operations the number of a
  // vector register.
  const uint32_t where = moves ? static_cast<uint32_t>(inst->GetSrcImmed(1)) : EncodeVSrc8(inst, 1);
  if (!inst->ModifiersForceVop3()) return emitter.EmitVINTRP(opcode, vdst, where, attribute, channel);
  // The long form has a nine-bit source here, so V turns a register number into a source code. The
  // move's selector is not a register and goes in unchanged.
  emitter.EmitVOp3(emitter.MapVInterpOpcodeToVop3(opcode), vdst, source, moves ? where : V(where), 0,
                   EncodeModifiers(inst));
}

}  // namespace sc
