// Vector operations: chooses between their short and long forms, and operations that say the same with
// sources that the short form can hold.
#include "sc/lower/legalize.h"

namespace sc {

namespace {

constexpr uint32_t kSignBit = 0x80000000;

bool HasModifiers(const SCInstVectorAlu* inst) {
  return inst->absMask || inst->negateMask || inst->clamp || inst->outputModifier != SCOMOD_NONE;
}

// The short form has no field for a lane mask and means VCC, so a mask elsewhere needs the long
// form.
bool NeedsLongForm(const SCInstVectorAlu* inst) {
  return inst->ModifiersForceVop3() || inst->NonVccBoolsForceVop3();
}

// ---- sources that change places ----

struct Exchange {
  SCOpcode opcode;
  SCOpcode exchanged;  // gives the same result then
};
// Shifts are listed in one direction only, so Reverse can't turn one into an operation that the
// chip lacks. For v_lshlrev_b32 it fails, and a scalar value to be shifted takes the long form.
constexpr Exchange kExchanges[] = {
    {op::v_add_f16, op::v_add_f16},
    {op::v_add_f32, op::v_add_f32},
    {op::v_add_i32, op::v_add_i32},
    {op::v_add_u16, op::v_add_u16},
    {op::v_and_b32, op::v_and_b32},
    {op::v_max_f32, op::v_max_f32},
    {op::v_max_i16, op::v_max_i16},
    {op::v_max_i32, op::v_max_i32},
    {op::v_max_u16, op::v_max_u16},
    {op::v_max_u32, op::v_max_u32},
    {op::v_min_f32, op::v_min_f32},
    {op::v_min_i16, op::v_min_i16},
    {op::v_min_i32, op::v_min_i32},
    {op::v_min_u16, op::v_min_u16},
    {op::v_min_u32, op::v_min_u32},
    {op::v_mul_f16, op::v_mul_f16},
    {op::v_mul_f32, op::v_mul_f32},
    {op::v_mul_legacy_f32, op::v_mul_legacy_f32},
    {op::v_mul_lo_u16, op::v_mul_lo_u16},
    {op::v_or_b32, op::v_or_b32},
    {op::v_xor_b32, op::v_xor_b32},
    {op::v_sub_f16, op::v_subrev_f16},
    {op::v_sub_f32, op::v_subrev_f32},
    {op::v_sub_i32, op::v_subrev_i32},
    {op::v_sub_u16, op::v_subrev_u16},
    {op::v_subrev_f16, op::v_sub_f16},
    {op::v_subrev_f32, op::v_sub_f32},
    {op::v_subrev_i32, op::v_sub_i32},
    {op::v_subrev_u16, op::v_sub_u16},
    // Some chips have only the second of these.
    {op::v_ashr_i16, op::v_ashrrev_i16},
    {op::v_ashr_i32, op::v_ashrrev_i32},
    {op::v_ashr_i64, op::v_ashrrev_i64},
    {op::v_lshl_b16, op::v_lshlrev_b16},
    {op::v_lshl_b32, op::v_lshlrev_b32},
    {op::v_lshl_b64, op::v_lshlrev_b64},
    {op::v_lshr_b16, op::v_lshrrev_b16},
    {op::v_lshr_b32, op::v_lshrrev_b32},
    {op::v_lshr_b64, op::v_lshrrev_b64},
};

void ExchangeSources(SCInstVectorAlu* inst) {
  // Both are copied before either is written, as the first write would lose source 0.
  const SCInst::src_desc first = inst->Srcs()[0], second = inst->Srcs()[1];
  inst->SetSrcOperandSublocSize(0, second.operand, second.subLoc, second.size);
  inst->SetSrcOperandSublocSize(1, first.operand, first.subLoc, first.size);
  // The modifiers go with their values. Bits 0 and 1 change places and the others stay: 0b101
  // becomes 0b110.
  for (uint8_t* mask : {&inst->negateMask, &inst->absMask, &inst->signExtendMask})
    *mask = static_cast<uint8_t>((*mask & ~3) | (*mask & 1) << 1 | (*mask >> 1 & 1));
}

// False when no operation gives the same.
bool Reverse(SCInstVectorAlu* inst) {
  for (const Exchange& exchange : kExchanges) {
    if (!inst->Is(exchange.opcode)) continue;
    inst->SetOpcode(exchange.exchanged);
    ExchangeSources(inst);
    // Has to stop at the first match. v_sub_f32 has become v_subrev_f32, and going on would meet
    // that entry and pick v_sub_f32 again.
    return true;
  }
  return false;
}

// ---- sums of negated values ----

struct Negation {
  SCOpcode opcode;
  SCOpcode withNegated[2];  // the same with source 0, or source 1, negated
};
// v_subrev takes source 0 from source 1. So (-a) + b is v_subrev(a, b), a + (-b) is v_sub(a, b),
// and a - (-b) is a sum. There is no entry for -a - b, which keeps its modifier.
constexpr Negation kNegations[] = {
    {op::v_add_f16, {op::v_subrev_f16, op::v_sub_f16}}, {op::v_add_f32, {op::v_subrev_f32, op::v_sub_f32}},
    {op::v_sub_f16, {op::none, op::v_add_f16}},         {op::v_sub_f32, {op::none, op::v_add_f32}},
    {op::v_subrev_f16, {op::v_add_f16, op::none}},      {op::v_subrev_f32, {op::v_add_f32, op::none}},
};

// A difference needs no modifier.
void FoldNegation(SCInstVectorAlu* inst) {
  const bool first = inst->GetSrcNegate(0), second = inst->GetSrcNegate(1);
  // Exactly one source has to be negated. With any of the other modifiers the long form is needed
  // anyway, and nothing would be won.
  if (first == second || inst->absMask || inst->clamp || inst->outputModifier != SCOMOD_NONE) return;
  for (const Negation& negation : kNegations) {
    // With one negation, second is also the index of the negated source.
    const SCOpcode opcode = negation.withNegated[second];
    if (!inst->Is(negation.opcode) || opcode == op::none) continue;
    inst->SetOpcode(opcode);
    // The opcode stands for the sign now; a bit left here would negate the value twice.
    inst->negateMask = 0;
    return;
  }
}

// The new instruction has to be a vector operation. Without this it wouldn't round and treat
// denormals as the one it replaces.
void CopyModes(const SCInstVectorAlu* from, SCInst* to) {
  SCInstVectorAlu* alu = to->AsSCInstVectorAlu();
  alu->denormMode = from->denormMode;
  alu->roundMode = from->roundMode;
  alu->ieeeMode = from->ieeeMode;
}

}  // namespace

// ---- parts of registers ----

bool Legalizer::CanSelectParts(const SCInstVectorAlu* inst) const {
  // A move with modifiers is turned into another operation by LegalizeVectorMov, so its parts are
  // extracted first.
  const bool isMove = inst->Is(op::v_mov_b32) || inst->Class() == SCInstClass::VectorMove;
  return target_.HasSubDWordAddressing() && !NeedsLongForm(inst) && inst->outputModifier == SCOMOD_NONE &&
         !inst->Is(op::v_readfirstlane_b32) && !(isMove && HasModifiers(inst));
}

bool Legalizer::LegalizeParts(SCInstVectorAlu* inst) {
  // A result narrower than a dword counts as a part, too, even when the sources are whole.
  bool usesParts = inst->dstWidth < 4;
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) {
    // A constant is extended on the spot, so it is no reason to select parts.
    const SCExtendType extend = inst->GetSrcExtend(i);
    if (extend != SCEXTEND_NONE && inst->SrcIsImmed(i))
      ReplaceOpndWithExtract(inst, i, extend);
    else
      usesParts |= extend != SCEXTEND_NONE;
  }
  if (!usesParts) return false;
  // Each part becomes a value of its own, and the caller goes on as with whole registers.
  if (!CanSelectParts(inst)) return ReplaceAllSDWAOperands(inst), false;
  // ReplaceOpndWithVreg keeps a part's place in its dword, so the selection still holds. A third
  // source, such as a carry, isn't touched.
  for (uint32_t i = 0; i < 2 && i < inst->NumFunctionalInputs(); ++i)
    if (!IsVReg(inst, i)) ReplaceOpndWithVreg(inst, i);
  return true;
}

// ---- one source ----

void Legalizer::LegalizeVectorOp1(SCInstVectorAlu* inst) {
  if (inst->Is(op::v_readfirstlane_b32)) return LegalizeReadFirstLane(inst);
  LegalizeParts(inst);
  // Comes after the parts, since the replacement works on the value as the move reads it.
  if (inst->Is(op::v_mov_b32) && inst->ModifiersForceVop3()) return LegalizeVectorMov(inst);
  CheckForMaxInputs(inst, inst->ModifiersForceVop3());
}

// v_readfirstlane_b32 writes scalar registers only.
void Legalizer::LegalizeReadFirstLane(SCInstVectorAlu* inst) {
  if (SCOperand* result = inst->Dst(); !result->IsScalar()) {
    SCInst* move = SCBuilder(compiler_).After(inst).run(result->IsVector() ? op::v_mov_b32 : op::s_mov_b32);
    // The move takes the old result before the instruction gets a scalar one, and reads that one
    // only after it has been set. Readers of the old result don't notice.
    move->SetDstOperand(0, result);
    inst->SetDstReg(0, SCREG_STEMP, compiler_->NewTemp(SCREG_STEMP));
    move->SetSrcOperand(0, inst->Dst());
  }
  // CanSelectParts refuses this operation, so parts are extracted here and RequireVreg finds whole
  // values.
  LegalizeParts(inst);
  RequireVreg(inst, 0);
}

// Moves take any source, but don't change it.
void Legalizer::LegalizeVectorMove(SCInstVectorAlu* inst) {
  LegalizeParts(inst);
  if (inst->ModifiersForceVop3()) LegalizeVectorMov(inst);
}

void Legalizer::LegalizeVectorMov(SCInstVectorAlu* move) {
  const bool onlySign = !move->clamp && move->outputModifier == SCOMOD_NONE;
  // A sign alone is changed by a bit operation. Clamping and output modifiers need an operation on
  // numbers, and the 16-bit move goes that way as well.
  if (onlySign && !move->Is(op::v_mov_b16))
    return ReplaceInst(move, ApplySign(move, 0, move->GetSrcAbsVal(0), move->GetSrcNegate(0)));

  // The larger of a number and itself.
  if (OperandNeedsLiteral(move, 0)) ReplaceOpndWithVreg(move, 0);
  // Unlike PlainSource this keeps the sign modifiers, so both sources of the maximum carry them.
  // For 1.5 with clamp, max(1.5, 1.5) is 1.5, and the clamp makes it 1.
  const SCSource number(move, 0);
  const SCOpcode opcode = move->Is(op::v_mov_b32)   ? op::v_max_f32
                          : move->Is(op::v_mov_b64) ? op::v_max_f64
                                                    : op::v_max_f16;
  SCInstVectorAlu* max = WriteBefore(move).run(opcode, number, number)->AsSCInstVectorAlu();
  max->clamp = move->clamp;
  max->outputModifier = move->outputModifier;
  max->ieeeMode = SCIEEE_OFF;
  ReplaceInst(move, max);
}

// By its bits, since numbers may lose their denormals.
SCInst* Legalizer::ApplySign(SCInstVectorAlu* inst, uint32_t i, bool absolute, bool negate) {
  // At least one of absolute and negate has to be set; with neither, the sign would be flipped.
  // The caller clears the modifiers, or they would act again.
  const SCSource value = PlainSource(inst, i);
  // The sign of a 64-bit number is in its upper dword; the lower one is passed on unchanged.
  const SCSource top = value.size() == 8 ? value.Hi() : value;
  const uint32_t sign = value.size() == 2 ? 0x8000 : kSignBit;
  SCBuilder b = WriteBefore(inst);
  // For -2.0, 0xC0000000: negating flips the bit and gives 0x40000000, negating the absolute value
  // sets it and keeps 0xC0000000, and the absolute value alone clears it.
  SCInst* changed = !absolute ? b.vop(op::v_xor_b32, top, sign)
                    : negate  ? b.vop(op::v_or_b32, top, sign)
                              : b.vop(op::v_and_b32, top, ~sign);
  SCInst* whole = value.size() == 8 ? b.merge(SCREG_VTEMP, {value.Lo(), changed}) : changed;
  // The sign mask is a literal in source 1, where the short form wants a vector register.
  // LegalizeVectorOp2 exchanges the two or moves one.
  LegalizeInst(changed);
  return whole;
}

// Other lanes' values are read as they are.
void Legalizer::LegalizeVectorOp1ReadOther(SCInstVectorAlu* inst) {
  LegalizeParts(inst);
  const bool absolute = inst->GetSrcAbsVal(0), negate = inst->GetSrcNegate(0);
  // The sign is changed in front, in each lane's own value, before another lane reads it.
  if (absolute || negate) inst->SetSrcOperand(0, ApplySign(inst, 0, absolute, negate)->Dst());
  inst->SetSrcAbsVal(0, false);
  inst->SetSrcNegate(0, false);
  RequireVreg(inst, 0);
}

// ---- two sources ----

void Legalizer::LegalizeVectorOp2(SCInstVectorAlu* inst) {
  // Done first, because the choices below depend on which sources are in vector registers.
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i)
    if (IsTooWide(inst, i)) ReplaceOpndWithVreg(inst, i);
  if (!LegalizeParts(inst)) FoldNegation(inst);
  // An operation that the chip lacks, such as v_lshl_b32 on some, becomes its reversed twin before
  // the places of its sources are judged.
  if (!target_.HasHwOpcode(inst->Opcode())) Reverse(inst);

  // Also where the long form is taken for a carry, which may come to lie in VCC.
  if (!IsVReg(inst, 1) && IsVReg(inst, 0)) Reverse(inst);
  // Source 1 is still not a vector register though source 0 is: no exchange was possible, so only
  // the long form can take it.
  bool vop3 = NeedsLongForm(inst) || (!IsVReg(inst, 1) && IsVReg(inst, 0));
  // Neither source is in a vector register. With a literal, source 1 is moved and the form stays
  // short. A scalar register and an inline constant fit the long form without a move, and of two
  // scalar registers CheckForMaxInputs moves one.
  if (!vop3 && !IsVReg(inst, 1)) {
    // Only the short form holds a literal.
    if (OperandNeedsLiteral(inst, 0) || OperandNeedsLiteral(inst, 1))
      ReplaceOpndWithVreg(inst, 1);
    else
      vop3 = true;
  }
  CheckForMaxInputs(inst, vop3);
}

void Legalizer::RequireLaneMask(SCInst* inst, uint32_t i) {
  const SCOperand* mask = inst->GetSrcOperand(i);
  // A constant mask, for example, is put into a register here; scalar registers, VCC and EXEC can
  // be read as they are.
  if (!mask->IsScalar() && mask->kind != SCREG_VCC && mask->kind != SCREG_EXEC) ReplaceOpndWithBool(inst, i);
}

void Legalizer::LegalizeVectorOp2CarryIn(SCInstVectorAlu* inst) {
  LegalizeParts(inst);
  // Comes before the check, since the mask's register counts as a scalar value there and has a say
  // in the form.
  RequireLaneMask(inst, 2);
  CheckForMaxInputs(inst, NeedsLongForm(inst) || inst->NonVRegsForceVop3(target_));
}

void Legalizer::LegalizeVectorOp2Cndmask(SCInstVectorAlu* inst) {
  // Parts aren't selected here but always extracted. The mask is source 0 in this operation, not
  // source 2 as with a carry.
  ReplaceAllSDWAOperands(inst);
  RequireLaneMask(inst, 0);
  CheckForMaxInputs(inst, NeedsLongForm(inst) || inst->NonVRegsForceVop3(target_));
}

// Which lane is meant, or what it gets, is one value for all lanes.
void Legalizer::LegalizeVectorOp2Readlane(SCInstVectorAlu* inst) {
  RequireVreg(inst, 0);
  // An inline constant or a scalar register can name the lane as it is; only a literal has to be
  // moved.
  if (OperandNeedsLiteral(inst, 1)) ReplaceOpndWithSreg(inst, 1);
}

void Legalizer::LegalizeVectorOp2Writelane(SCInstVectorAlu* inst) {
  for (uint32_t i : {0, 1})
    if (OperandNeedsLiteral(inst, i)) ReplaceOpndWithSreg(inst, i);
}

// ---- multiply-adds with a literal ----

void Legalizer::LegalizeVectorOp2MadXk(SCInstVectorAlu* inst) {
  Assert(!inst->clamp && inst->outputModifier == SCOMOD_NONE,
         "No output modifiers allowed for MADAK and MADMK");
  ReplaceAllSDWAOperands(inst);
  // The literal is source 2 of v_madak and source 1 of v_madmk. This is the other source that
  // holds a value, next to source 0.
  const uint32_t other = inst->Is(op::v_madak_f16, op::v_madak_f32) ? 1 : 2;
  for (uint32_t i : {0u, other}) {
    const bool absolute = inst->GetSrcAbsVal(i), negate = inst->GetSrcNegate(i);
    if (absolute || negate) inst->SetSrcOperand(i, ApplySign(inst, i, absolute, negate)->Dst());
    // The literal takes up the one place for a scalar value, so scalar registers are moved as
    // well. Source 0 may keep an inline constant, and the other source has to be a vector
    // register.
    const bool isInline = i == 0 && inst->SrcIsImmed(0) && !OperandNeedsLiteral(inst, 0);
    if (!IsVReg(inst, i) && !isInline) ReplaceOpndWithVreg(inst, i);
  }
  // The signs are in the values by now.
  inst->absMask = inst->negateMask = 0;
}

bool Legalizer::ReplaceByLiteralMad(SCInstVectorAlu* mad) {
  // Two negated factors cancel each other, so only a single one changes the product's sign.
  const bool negated = mad->GetSrcNegate(0) != mad->GetSrcNegate(1);
  // Every refusal in this method comes before anything is built, so the mad is unchanged when
  // false is returned.
  if (mad->absMask || mad->GetSrcNegate(2) || mad->clamp || mad->outputModifier != SCOMOD_NONE) return false;
  const auto isLiteral = [&](uint32_t i) { return OperandNeedsLiteral(mad, i); };
  const auto bits = [&](uint32_t i) { return static_cast<uint32_t>(mad->GetSrcImmed(i)); };
  const auto source = [&](uint32_t i) { return PlainSource(mad, i); };

  SCInst* now = nullptr;
  SCBuilder b = WriteBefore(mad);
  if (isLiteral(2)) {
    // One factor has to be in a vector register, and the other may be inline. For v0 * 2.0 + 0.1
    // the factor is source 0, and the result is v_madak_f32(2.0, v0, 0.1).
    const uint32_t factor = IsVReg(mad, 1) ? 1 : 0, other = 1 - factor;
    const bool fits = IsVReg(mad, other) || (mad->SrcIsImmed(other) && !isLiteral(other));
    // The added literal can't take over the product's sign, so a negated product isn't possible
    // here.
    if (negated || !IsVReg(mad, factor) || !fits) return false;
    now = b.run(op::v_madak_f32, source(other), source(factor), bits(2));
  } else {
    const uint32_t literal = isLiteral(0) ? 0 : 1, factor = 1 - literal;
    if (!isLiteral(literal) || !IsVReg(mad, factor) || !IsVReg(mad, 2)) return false;
    // A negated product is had by flipping the sign of the literal factor: -(v0) * 0.1 + v1 is v0
    // * -0.1 + v1.
    now = b.run(op::v_madmk_f32, source(factor), bits(literal) ^ (negated ? kSignBit : 0), source(2));
  }
  CopyModes(mad, now);
  ReplaceInst(mad, now);
  return true;
}

// With a literal to add, and a factor that is one, too, or a scalar value, a product and a sum are shorter
// than the moves that the long form would need.
bool Legalizer::SplitMad(SCInstVectorAlu* mad) {
  const auto isScalar = [&](uint32_t i) {
    return OperandNeedsLiteral(mad, i) || mad->GetSrcOperand(i)->IsScalar();
  };
  // One factor has to be scalar and the other not, so the product fits the short form. An inline
  // constant doesn't count as scalar here.
  if (HasModifiers(mad) || !OperandNeedsLiteral(mad, 2) || isScalar(0) == isScalar(1)) return false;
  // The scalar factor goes to source 0, the place where the short form takes one: s0 * v1 + 0.1
  // becomes v_mul(s0, v1) and v_add(0.1, product).
  const uint32_t first = isScalar(0) ? 0 : 1;
  SCBuilder b = WriteBefore(mad);
  SCInst* product = b.vop(mad->Is(op::v_mad_f32) ? op::v_mul_f32 : op::v_mul_legacy_f32, SCSource(mad, first),
                          SCSource(mad, 1 - first));
  SCInst* sum = b.run(op::v_add_f32, SCSource(mad, 2), product);
  ReplaceInst(mad, sum);
  // v_mad rounds its product before adding, so two steps give the same result as long as both have
  // the modes of the mad.
  for (SCInst* step : {product, sum}) {
    CopyModes(mad, step);
    LegalizeInst(step);
  }
  return true;
}

// ---- the long form only ----

void Legalizer::LegalizeVectorOp3(SCInstVectorAlu* inst) {
  LegalizeParts(inst);
  // The form with a literal is tried first, as it is one instruction where a split takes two. Both
  // come before CheckForMaxInputs, which would move the literals away.
  if (inst->Is(op::v_mad_f32) && ReplaceByLiteralMad(inst)) return;
  if (inst->Is(op::v_mad_f32, op::v_mad_legacy_f32) && SplitMad(inst)) return;
  CheckForMaxInputs(inst, true);
}

// The instruction writes VCC on its way when the mask lies elsewhere.
void Legalizer::LegalizeVectorOp3ReadsVcc(SCInstVectorAlu* inst) {
  LegalizeVectorOp3(inst);
  // The added result shows that VCC is overwritten, so no other value is kept there across the
  // instruction. With a second result present, nothing is added.
  if (inst->GetSrcOperand(3)->kind != SCREG_VCC && inst->NumDsts() == 1)
    inst->SetDstRegWithSize(1, SCREG_VCC, 0, 8);
}

// A second result takes the place of the modifiers for absolute values.
void Legalizer::LegalizeVectorOp3WritesBool(SCInstVectorAlu* inst) {
  for (uint32_t i = 0; i < 3; ++i) {
    if (!inst->GetSrcAbsVal(i)) continue;
    // Negation stays a modifier and acts on the new value: for -|x| with x = -2 the source becomes
    // 2 and is read as -2.
    inst->SetSrcOperand(i, ApplySign(inst, i, true, false)->Dst());
    inst->SetSrcAbsVal(i, false);
  }
  LegalizeVectorOp3(inst);
}

void Legalizer::LegalizeVectorOp3WithTwoOperands(SCInstVectorAlu* inst) {
  LegalizeParts(inst);
  CheckForMaxInputs(inst, true);
  // May come last, since the long form takes its scalar value in either place and the exchange
  // breaks no limit that was just checked.
  if (!target_.HasHwOpcode(inst->Opcode())) Reverse(inst);
}

// ---- compares ----

void Legalizer::LegalizeVectorOpc(SCInstVectorAlu* compare) {
  const bool usesParts = LegalizeParts(compare);
  // When parts are selected, both sources are in vector registers already, and the long form
  // couldn't select them.
  const bool vop3 = !usesParts && (NeedsLongForm(compare) || compare->NonVRegsForceVop3(target_));
  if (!vop3 && !IsVReg(compare, 1)) {
    ExchangeSources(compare);
    // The condition has to turn with the sources: a < 5 becomes 5 > a.
    compare->cond = Mirrored(compare->cond);
  }
  CheckForMaxInputs(compare, vop3);
}

// ---- interpolation ----

void Legalizer::LegalizeVectorInterp(SCInstVectorAlu* inst) {
  // Source 1 is a selector from 0 to 2 here, not a value, so it has to stay a constant and can't
  // be moved to a register.
  if (inst->Is(op::v_interp_mov_f32))
    return Assert(inst->SrcIsImmed(1) && inst->GetSrcImmed(1) <= 2,
                  "Operand 1 of v_interp_move_f32 is not immediate");
  // These two read one more value, in source 2, that has to lie in a vector register.
  if (inst->Is(op::v_interp_p1lv_f16, op::v_interp_p2_f16)) RequireVreg(inst, 2);
  RequireVreg(inst, 1);
}

}  // namespace sc
