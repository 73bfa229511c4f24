// Moves values to places from which instructions can read them.
#include "sc/lower/legalize.h"

namespace sc {

// ---- constants ----

bool Legalizer::OperandNeedsLiteral(const SCInst* inst, uint32_t i) const {
  // A register needs no literal, so a true answer also tells callers that the source is a constant
  // and GetSrcImmed may be asked.
  if (!inst->SrcIsImmed(i)) return false;
  const uint64_t value = inst->GetSrcImmed(i);
  const uint32_t size = inst->GetSrcOperand(i)->size;
  if (size == 8) return !target_.CanEncodeImmediate64(value);
  // The codes of float constants stand for halfs only where halfs are read.
  if (size == 2 && inst->GetInputWidth(i) == 2)
    return !target_.CanEncodeImmediate16(static_cast<uint16_t>(value));
  // A half that a 32-bit input reads is judged as 32 bits: 0x3C00 is 1.0 to a 16-bit input, but
  // the number 15360 here, which takes a literal.
  return !target_.CanEncodeImmediate32(static_cast<uint32_t>(value));
}

bool Legalizer::IsTooWide(const SCInst* inst, uint32_t i) const {
  // EncodeImm64AsLiteral answers 0 when no literal gives the value. Constants with an inline code
  // are sorted out before it is asked.
  return inst->GetSrcSize(i) == 8 && OperandNeedsLiteral(inst, i) &&
         target_.EncodeImm64AsLiteral(inst->Info().inputType, inst->GetSrcImmed(i)) == 0;
}

// ---- sources in vector registers ----

namespace {

// The dword in which a source lies, or begins.
SCSource DwordAround(const SCInst* inst, uint32_t i) {
  // Only the low 32 bits of a constant are kept, so callers deal with 8-byte constants before they
  // come here.
  if (inst->SrcIsImmed(i)) return static_cast<uint32_t>(inst->GetSrcImmed(i));
  // Byte 6 lies in dword 1. Its place within that dword, 6 % 4 = 2, is left to the caller.
  return SCSource(inst->GetSrcOperand(i)).Dword(inst->GetSrcSubLoc(i) / 4);
}

// A move that is there for one source alone, so that it can go when another one serves that source, too.
SCInst* ForOneSource(SCInst* move) {
  // Whoever gives the move a second reader has to clear this mark again, as ReplaceOpndWithVreg
  // and ShareLiteral do.
  move->Set(SCINST_LEGALIZER_MOVE);
  return move;
}

// An instruction nearby may read the constant from a register already.
SCInst* FindWideConstant(const SCInst* inst, uint64_t value) {
  // The search ends at a phi or the block's start. What an earlier instruction of the block reads
  // is defined here, too, and reuse keeps its register alive for at most 15 instructions more.
  constexpr int kFarthest = 15;
  const SCInst* earlier = inst->Prev();
  for (int i = 0; i < kFarthest && earlier && !earlier->IsPhi(); ++i, earlier = earlier->Prev()) {
    for (const SCInst::src_desc& source : earlier->Srcs()) {
      // Looks at what the earlier instructions read, not for the moves themselves, so the move may
      // stand much farther away than the limit.
      SCInst* move =
          source.size == 8 && source.operand->kind == SCREG_VTEMP ? source.operand->Def() : nullptr;
      // A modifier on the move would leave something other than the constant in the register.
      if (move && move->Is(op::v_mov_b64) && source.operand->size == 8 && move->GetSrcSize(0) == 8 &&
          move->GetSrcOperand(0)->IsImmed(value) && !move->AsSCInstVectorAlu()->ModifiersForceVop3())
        return move;
    }
  }
  return nullptr;
}

}  // namespace

// A 64-bit constant gets one wide move, a part of a register a move of the dword around it, and a
// longer value one move per dword with a merge behind them.
void Legalizer::ReplaceOpndWithVreg(SCInst* inst, uint32_t i) {
  SCBuilder b = WriteBefore(inst);
  const uint16_t size = inst->GetSrcSize(i);
  // A move that is found serves a second reader now and loses its mark. Only a new one is marked
  // as being there for one source.
  if (inst->SrcIsImmed(i) && size == 8) {
    SCInst* known = FindWideConstant(inst, inst->GetSrcImmed(i));
    if (known)
      known->Set(SCINST_LEGALIZER_MOVE, false);
    else
      known = ForOneSource(b.vop(op::v_mov_b64, inst->GetSrcImmed(i)));
    return inst->SetSrcOperand(i, known->Dst());
  }
  // The whole dword is moved and the source keeps its place in it: for bytes 6 and 7, dword 1 is
  // moved and the source reads 2 bytes at offset 2. So the instruction can still select the part.
  if (size < 4 && !inst->SrcIsImmed(i)) {
    SCInst* move = b.vop(op::v_mov_b32, DwordAround(inst, i));
    return inst->SetSrcOperandSublocSize(i, move->Dst(), inst->GetSrcSubLoc(i) % 4, size);
  }
  if (size <= 4)
    return inst->SetSrcOperand(i, ForOneSource(b.vop(op::v_mov_b32, DwordAround(inst, i)))->Dst());

  SCInst* merge = b.run(op::merge);
  // The merge is in the block already. The moves have to go in front of it, since it reads them.
  b.Before(merge);
  for (uint32_t k = 0; k < inst->GetSrcDwordSize(i); ++k) {
    SCInst* move = ForOneSource(b.vop(op::v_mov_b32, PlainSource(inst, i).Dword(k)));
    merge->SetSrcOperand(k, move->Dst());
  }
  inst->SetSrcOperand(i, b.add(merge, SCREG_VTEMP, static_cast<uint16_t>(4 * merge->NumSrcs())));
}

void Legalizer::ReplaceOpndWithExtract(SCInst* inst, uint32_t i, SCExtendType extend) {
  const bool isSigned = extend == SCEXTEND_SIGN;
  // Counted in bits from the start of the dword: a source of 2 bytes at byte 6 has first = 16 and
  // width = 16.
  const uint32_t first = inst->GetSrcSubLoc(i) % 4 * 8u, width = inst->GetSrcSize(i) * 8u;
  if (inst->SrcIsImmed(i)) {
    // A constant is extended right here. Shifting it to the top and back fills the upper bits: the
    // byte 0xF0 becomes 0xF0000000, then 0xFFFFFFF0 with its sign or 0xF0 without.
    const uint32_t top = static_cast<uint32_t>(inst->GetSrcImmed(i)) << (32 - width);
    inst->SetSrcImmed(
        i, isSigned ? static_cast<uint32_t>(static_cast<int32_t>(top) >> (32 - width)) : top >> (32 - width));
  } else {
    const SCSource dword = DwordAround(inst, i);
    SCBuilder b = WriteBefore(inst);
    // A part that reaches the top of the dword needs only a shift, which has a short form; the bit
    // field extract has none. Bits 16 to 31 are shifted by 16, while bits 8 to 15 need the
    // extract.
    SCInst* part = first + width >= 32 ? b.vop(isSigned ? op::v_ashrrev_i32 : op::v_lshrrev_b32, first, dword)
                                       : b.vop(isSigned ? op::v_bfe_i32 : op::v_bfe_u32, dword, first, width);
    // The dword may lie in a scalar register, which the new instruction can't read in every place.
    LegalizeInst(part);
    inst->SetSrcOperand(i, part->Dst());
  }
  // The value is extended now. If the mark stayed, the instruction would still count as one that
  // selects parts.
  if (SCInstVectorAlu* alu = inst->AsSCInstVectorAlu()) alu->SetSrcExtend(i, SCEXTEND_NONE);
}

void Legalizer::ReplaceAllSDWAOperands(SCInstVectorAlu* inst) {
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i)
    if (const SCExtendType extend = inst->GetSrcExtend(i); extend != SCEXTEND_NONE)
      ReplaceOpndWithExtract(inst, i, extend);
}

// A part that begins inside a dword is shifted down, with zeros above it. One that begins at a
// dword stays where it is if it is in a vector register.
void Legalizer::RequireVreg(SCInst* inst, uint32_t i) {
  if (inst->GetSrcSubLoc(i) % 4 != 0)
    ReplaceOpndWithExtract(inst, i, SCEXTEND_ZERO);
  else if (!IsVReg(inst, i))
    ReplaceOpndWithVreg(inst, i);
}

// ---- sources in scalar registers ----

void Legalizer::ReplaceOpndWithSreg(SCInst* inst, uint32_t i) {
  Assert(!IsVReg(inst, i), "lanes may have different values where one is wanted");
  const bool isWide = inst->GetSrcSize(i) == 8;
  // One s_mov_b64 can't hold every 64-bit constant, so these are put together from two halves.
  if (isWide && inst->SrcIsImmed(i)) return ReplaceImm64WithSregPair(inst, i);
  SCBuilder b = WriteBefore(inst);
  SCInst* move =
      isWide ? b.sop(op::s_mov_b64, PlainSource(inst, i)) : b.sop(op::s_mov_b32, DwordAround(inst, i));
  inst->SetSrcOperand(i, ForOneSource(move)->Dst());
}

void Legalizer::ReplaceOpndWithMreg(SCInst* inst, uint32_t i) {
  SCInst* move = WriteBefore(inst).run(op::s_mov_b32, DwordAround(inst, i));
  // The move gets its result here because it has to be a temporary for M0, not a common scalar
  // one.
  move->SetDstReg(0, SCREG_MTEMP, compiler_->NewTemp(SCREG_MTEMP));
  inst->SetSrcOperand(i, ForOneSource(move)->Dst());
}

void Legalizer::ReplaceImm64WithSregPair(SCInst* inst, uint32_t i) {
  const uint64_t value = inst->GetSrcImmed(i);
  SCBuilder b = WriteBefore(inst);
  // Each half is at most a 32-bit literal of its own move: 0x0000000100000002 gives low = 2 and
  // high = 1.
  SCInst* low = b.sop(op::s_mov_b32, static_cast<uint32_t>(value));
  SCInst* high = b.sop(op::s_mov_b32, static_cast<uint32_t>(value >> 32));
  inst->SetSrcOperand(i, b.merge(SCREG_STEMP, {low, high})->Dst());
}

void Legalizer::ReplaceOpndWithBool(SCInst* inst, uint32_t i) {
  SCBuilder b = WriteBefore(inst);
  const SCSource value = PlainSource(inst, i);
  // A constant with an inline code, such as all ones, is written as a mask by one move. Other
  // values go in as two dwords, so no 64-bit literal is needed.
  const bool isInline = inst->SrcIsImmed(i) && target_.CanEncodeImmediate64(inst->GetSrcImmed(i));
  SCInst* mask = isInline ? b.mask(op::s_mov_b64, value) : b.merge(SCREG_BOOL, {value.Lo(), value.Hi()});
  inst->SetSrcOperand(i, mask->Dst());
}

// ---- results ----

void Legalizer::ReplaceDstWithSreg(SCInst* inst, uint32_t i) {
  SCOperand* result = inst->GetDstOperand(i);
  SCBuilder b(compiler_);
  SCInst* merge = b.After(inst).run(op::merge);
  // The merge takes over the old result operand, so its readers stay as they are. Only then does
  // the instruction get a new scalar result of the same size.
  merge->SetDstOperand(0, result);
  inst->SetDstRegWithSize(i, SCREG_STEMP, compiler_->NewTemp(SCREG_STEMP), result->size);
  const SCSource scalar(inst->GetDstOperand(i));
  // The order becomes instruction, moves, merge. A result of 16 bytes gets four moves.
  b.Before(merge);
  for (uint32_t k = 0; k < result->DwordSize(); ++k)
    merge->SetSrcOperand(k, b.vop(op::v_mov_b32, scalar.Dword(k))->Dst());
}

// ---- how much one instruction can read ----

namespace {

bool IsSpecialScalar(SCRegType kind) {
  return kind == SCREG_M_FIX || kind == SCREG_MTEMP || kind == SCREG_EXEC;
}
// These kinds use up the one scalar value of a vector instruction. VCC and EXEC count as much as a
// common register.
bool IsScalarValue(SCRegType kind) {
  return IsScalarReg(kind) || kind == SCREG_VCC || kind == SCREG_FLAT_SCRATCH || IsSpecialScalar(kind);
}

}  // namespace

void Legalizer::CheckForMaxInputs(SCInst* inst, bool vop3) {
  // Comes first, so that the limits below count only constants that can be inline or a literal.
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i)
    if (IsTooWide(inst, i))
      inst->IsScalar() ? ReplaceImm64WithSregPair(inst, i) : ReplaceOpndWithVreg(inst, i);
  if (inst->IsScalar())
    LimitScalarInputs(inst);
  else if (inst->IsVector())
    LimitVectorInputs(inst, vop3 || inst->IsExplicitVop3());
}

// One literal, and one of M0 and EXEC.
void Legalizer::LimitScalarInputs(SCInst* inst) {
  int special = 0, literals = 0;
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i) {
    const SCOperand* source = inst->GetSrcOperand(i);
    special += source && IsSpecialScalar(source->kind);
    literals += OperandNeedsLiteral(inst, i);
  }
  // Goes backwards, so the first literal stays in the instruction. Of M0 and EXEC it is EXEC that
  // is copied.
  for (uint32_t i = inst->NumFunctionalInputs(); i-- > 0;) {
    if (literals > 1 && OperandNeedsLiteral(inst, i))
      --literals;
    else if (special > 1 && inst->GetSrcOperand(i) && inst->GetSrcOperand(i)->kind == SCREG_EXEC)
      --special;
    else
      continue;
    ReplaceOpndWithSreg(inst, i);
  }
}

void Legalizer::LimitVectorInputs(SCInst* inst, bool vop3) {
  const uint32_t inputs = inst->NumFunctionalInputs();
  // Starts at -1 because one is free: a scalar register and a literal give 1, so one of them has
  // to go. Inline constants aren't counted.
  int excess = -1, literals = 0;  // beyond the one scalar value or literal
  for (uint32_t i = 0; i < inputs; ++i) {
    const SCOperand* source = inst->GetSrcOperand(i);
    const bool literal = OperandNeedsLiteral(inst, i);
    literals += literal;
    excess += literal || (source && IsScalarValue(source->kind));
  }
  // The long form has to lose its literals even when nothing is in excess: a single literal gives
  // excess 0, but toMove 1.
  int toMove = vop3 ? std::max(excess, literals) : excess;
  // Literals that repeat go to a shared vector register first, even from a short form that could
  // keep them. Each leaves both counts.
  for (uint32_t i = 0; i < inputs && literals > 0; ++i) {
    if (!OperandNeedsLiteral(inst, i) || !ShareLiteral(inst, i)) continue;
    --toMove;
    --excess;
  }

  const bool wantsVregs = inst->Is(op::v_mad_i32_i24, op::v_mad_u32_u24);
  for (uint32_t i = inputs; i-- > 0 && toMove > 0;) {
    if (!OperandNeedsLiteral(inst, i)) continue;
    --toMove;
    // Nothing else is scalar any more, so the literal may take that place, and excess stays. With
    // two literals in the long form, excess is 1 and toMove 2: the last goes to a vector register,
    // the first to a scalar one.
    if (excess < 1 && !wantsVregs && inst->GetSrcSize(i) != 8) {
      ReplaceOpndWithSreg(inst, i);  // the only scalar value
      continue;
    }
    ReplaceOpndWithVreg(inst, i);
    --excess;
  }

  // Inputs of the program first: they have many readers, which may share the move.
  for (bool onlyInputs : {true, false})
    for (uint32_t i = inputs; i-- > 0 && excess > 0;) {
      const SCOperand* source = inst->GetSrcOperand(i);
      // VCC, M0 and EXEC are left where they are; only common scalar registers are moved. A source
      // moved in the first round is a vector register in the second and is passed over.
      if (!source || (source->kind != SCREG_STEMP && source->kind != SCREG_S_FIX)) continue;
      if (onlyInputs && !(source->Def() && source->Def()->Is(op::init_opnd))) continue;
      ReplaceOpndWithVreg(inst, i);
      --excess;
    }
}

// ---- literals that come again and again ----

bool Legalizer::IsSharableLiteral(const SCInst* inst, uint32_t i, uint32_t dwords) const {
  switch (inst->Class()) {
    case SCInstClass::VectorOp2MadXk:
    case SCInstClass::VectorOp2Readlane:
    case SCInstClass::VectorOp2Writelane:
    case SCInstClass::VectorOp1ReadOther:
    case SCInstClass::VectorOp3ReceiveLane:
    case SCInstClass::VectorInterp:
      return false;  // their constants aren't values
    default:
      // Only constants of the same width are shared, since readers are given the register as a
      // whole. Lane masks can't come from a vector register.
      return inst->IsAlu() && inst->IsVector() && OperandNeedsLiteral(inst, i) && !inst->InputBool(i) &&
             inst->GetSrcDwordSize(i) == dwords;
  }
}

bool Legalizer::HasLiteral(const SCInst* inst, uint64_t value, uint32_t dwords) const {
  // The first sharable literal of this width decides.
  for (uint32_t i = 0; i < inst->NumFunctionalInputs(); ++i)
    if (IsSharableLiteral(inst, i, dwords)) return inst->GetSrcImmed(i) == value;
  return false;
}

bool Legalizer::ShareLiteral(SCInst* inst, uint32_t i) {
  // So many instructions in a row must follow with the same literal. The end of the block counts
  // as a miss.
  constexpr int kWorthIt = 3;
  const uint64_t value = inst->GetSrcImmed(i);
  const uint32_t dwords = inst->GetSrcDwordSize(i);
  const SCInst* next = inst->Next();
  for (int repeats = 0; repeats < kWorthIt; ++repeats, next = next->Next())
    if (!next || !HasLiteral(next, value, dwords)) return false;

  ReplaceOpndWithVreg(inst, i);
  // Several instructions will read this move, so it mustn't go along with one source.
  inst->GetSrcDef(i)->Set(SCINST_LEGALIZER_MOVE, false);
  // Instructions without sharable literals are passed over. The first that has some, but not this
  // one, ends the sharing, which keeps the register from living on for a few late readers.
  for (SCInst* reader = inst->Next(); reader; reader = reader->Next()) {
    bool hasLiterals = false, hasThis = false;
    for (uint32_t k = 0; k < reader->NumFunctionalInputs(); ++k) {
      if (!IsSharableLiteral(reader, k, dwords)) continue;
      hasLiterals = true;
      if (reader->GetSrcImmed(k) != value) continue;
      hasThis = true;
      reader->SetSrcOperand(k, inst->GetSrcOperand(i));
    }
    if (hasLiterals && !hasThis) break;
  }
  return true;
}

}  // namespace sc
