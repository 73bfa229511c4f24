// How handlers write instructions.
#include <algorithm>

#include "sc/brig/translator.h"
#include "sc/target/target_info.h"

namespace sc {

// ---- one instruction ----

DenormModeEnum BrigTranslator::DenormModeFor(SCOpcode opcode) const {
  // An override goes before everything else, even before code that doesn't care about denormals.
  if (denormOverride != DENORM_UNSET) return denormOverride;
  if (floatMode == FloatMode::None) return DENORM_ANY_ANY;
  const DenormModeEnum mode = floatMode == FloatMode::Flush ? DENORM_FLUSH_FLUSH : DENORM_KEEP_KEEP;
  // These two keep the mode for one side of the instruction and free the other, where the
  // conversions below can't meet a denormal that matters.
  const auto freeResult = [&] {
    return static_cast<DenormModeEnum>(DenormModifierTraits::dont_care_out[mode]);
  };
  const auto freeInputs = [&] {
    return static_cast<DenormModeEnum>(DenormModifierTraits::dont_care_in[mode]);
  };
  const bool halvesHaveModes = compiler->target->SupportsF16DenormModes();
  // A denormal of the narrow type is an ordinary number of the wide one.
  switch (opcode) {
    case op::v_cvt_f64_f32:
      return freeResult();
    case op::v_cvt_f32_f64:
      return freeInputs();
    case op::v_cvt_f32_f16:
      // Without modes for halves the setting would have no effect on them, so none is asked for.
      // The conversions flush by extra instructions instead.
      return halvesHaveModes ? freeResult() : DENORM_ANY_ANY;
    case op::v_cvt_f16_f32:
      return halvesHaveModes ? freeInputs() : DENORM_ANY_ANY;
    default:
      return mode;
  }
}

SCInst* BrigTranslator::MakeInst(SCOpcode opcode) {
  SCInst* inst = MakeSCInst(compiler, opcode);
  SCInstVectorAlu* alu = inst->AsSCInstVectorAlu();
  // The mode is fixed when the instruction is made, so an override has to be in place before that
  // and may end right after.
  if (alu && compiler->target->IsDenormModeSupported(opcode)) alu->denormMode = DenormModeFor(opcode);
  return inst;
}

SCInst* BrigTranslator::AppendToIRList(SCInst* inst) {
  // Ties the instruction to the BRIG instruction being translated.
  inst->location = static_cast<int32_t>(curInstOffset);
  curBlock->Append(inst);
  return inst;
}

void BrigTranslator::GenSrcOperand(const AnyOperand& source, SCInst* inst, uint32_t i) {
  switch (source.kind()) {
    case ANYOPND_SCOPERAND:
      if (source.operand()->IsLabel())
        inst->SetSrcLabel(i, source.operand()->num);
      else
        inst->SetSrcOperandSublocSize(i, source.operand(), source.subLoc(),
                                      static_cast<uint16_t>(source.size()));
      // Only vector instructions can negate a source, so a negated operand must not reach another
      // kind.
      if (source.negated()) inst->AsSCInstVectorAlu()->SetSrcNegate(i, true);
      break;
    case ANYOPND_IMMED32:
    case ANYOPND_IMMED64:
      inst->SetImmedBits(i, source.immed(), static_cast<uint16_t>(source.size()));
      break;
    // Conditions and IEEE modes go into fields of the instruction and not into a source. They have
    // to follow the real sources in the list, or the index they take up would stay empty.
    case ANYOPND_CMPCOND:
      inst->cond = static_cast<SCCmpCond>(source.immed());
      break;
    case ANYOPND_IEEEMODE:
      inst->AsSCInstVectorAlu()->ieeeMode = static_cast<SCIeeeMode>(source.immed());
      break;
    case ANYOPND_SUBRDESC:
      inst->SetSrcSubrDescriptor(i, source.subr());
      break;
    case ANYOPND_NONE:
    case ANYOPND_NEWDST:
    case ANYOPND_NULLDST:
      break;
  }
}

namespace {

// The instructions with a second result, a lane mask. CarryOut accepts no others.
bool HasCarryOut(const SCInst& inst) {
  return inst.Is(op::v_add_i32, op::v_addc_u32, op::v_sub_i32, op::v_subrev_i32, op::v_subb_u32,
                 op::v_subbrev_u32, op::v_div_scale_f32, op::v_div_scale_f64);
}

uint32_t SourcesSize(const SCInst& inst) {
  uint32_t size = 0;
  for (const SCInst::src_desc& src : inst.Srcs()) size += src.size;
  return size;
}

SCRegType ResultKind(const SCInst& inst, uint32_t i) {
  // Result 0 is a lane mask for comparisons, result 1 for the instructions with a carry.
  if (i == 0 ? inst.OutputBool() : HasCarryOut(inst)) return SCREG_BOOL;
  // Asked before the opcode, so that a result follows a vector in its first source.
  if (inst.GetSrcOperand(0) && inst.GetSrcOperand(0)->IsVector()) return SCREG_VTEMP;
  return inst.IsScalar() ? SCREG_STEMP : SCREG_VTEMP;
}

// Results narrower than a register fill one.
uint32_t ResultSize(const SCInst& inst, uint32_t i) {
  // A merge has no width of its own: its result is as long as all its sources together, so these
  // have to be set already.
  return inst.Is(op::merge) ? SourcesSize(inst) : std::max(4u, inst.GetOutputWidth(i));
}

}  // namespace

void BrigTranslator::GenDstOperand(const AnyOperand& dst, SCInst* inst, uint32_t i) {
  switch (dst.kind()) {
    case ANYOPND_SCOPERAND:
      assert(dst.subLoc() == 0 && dst.size() == dst.operand()->size && "results fill their register");
      inst->SetDstOperand(i, dst.operand());
      break;
    case ANYOPND_NULLDST:
      inst->SetDstRegWithSize(i, SCREG_UNKNOWN, 0, 4);
      break;
    case ANYOPND_NEWDST: {
      const SCRegType kind = dst.newKind() != SCREG_UNKNOWN ? dst.newKind() : ResultKind(*inst, i);
      // Lane masks have 8 bytes, one bit for each of 64 lanes, whatever size was asked for.
      // Otherwise a requested size goes before the one the instruction implies.
      const uint32_t size = kind == SCREG_BOOL ? 8 : dst.size() ? dst.size() : ResultSize(*inst, i);
      symbols.CreateScSSA(kind, static_cast<uint16_t>(size), inst, i);
      break;
    }
    default:
      break;
  }
}

SCInst* BrigTranslator::GenOpList(const AnyOperand& dst, SCOpcode opcode, const AnyOperand* sources,
                                  uint32_t count) {
  SCInst* inst = MakeInst(opcode);
  // Sources come before the result, because ResultKind and ResultSize look at them.
  for (uint32_t i = 0; i < count; ++i) GenSrcOperand(sources[i], inst, i);
  GenDstOperand(dst, inst, 0);
  return AppendToIRList(inst);
}

SCInst* BrigTranslator::GenBrigOp(SCOpcode opcode, HSAIL_ASM::Inst inst, uint32_t count) {
  AnyOperand sources[HSAIL_ASM::Inst::kOperands];
  // Operand 0 of a BRIG instruction is its destination, so the sources start at 1.
  for (uint32_t i = 0; i < count; ++i) sources[i] = GenBrigOperand(inst, i + 1);
  return GenOpList(GenBrigOperand(inst, 0), opcode, sources, count);
}

AnyOperand BrigTranslator::CarryOut(SCInst* inst) {
  assert(HasCarryOut(*inst));
  // Adds the second result to an instruction that is already in its block. Call it once per
  // instruction, since each call makes a new register.
  GenDstOperand(BTemp(), inst, 1);
  return inst->GetDstOperand(1);
}

// ---- values of several dwords ----

namespace {

constexpr uint32_t kMostPieces = 16;

// A narrow value in place of a wider one has zeros above.
AnyOperand HighDword(const AnyOperand& value) { return value.size() > 4 ? value.hi32() : AnyOperand(0); }

}  // namespace

SCInst* BrigTranslator::GenMov(const AnyOperand& dst, const AnyOperand& src) {
  const SCOpcode mov32 = dst.IsScalar() ? op::s_mov_b32 : op::v_mov_b32;
  const SCOpcode mov64 = dst.IsScalar() ? op::s_mov_b64 : op::v_mov_b64;
  if (src.size() == 4) return GenOp(dst, mov32, src);
  if (src.size() == 8) return GenOp(dst, mov64, src);
  // A destination of more than 8 bytes is put together from pieces, for which the array below has
  // room up to 128 bytes.
  if (src.size() == 0 || src.size() > 8 * kMostPieces)
    Fail(SCERR_INTERNAL, "A value of this size can't be moved");
  AnyOperand pieces[kMostPieces];
  uint32_t count = 0;
  const SCRegType kind = dst.IsScalar() ? SCREG_STEMP : SCREG_VTEMP;
  for (uint32_t from = 0; from < src.size(); from += 8) {
    // The last piece may be a single dword: 12 bytes are moved as 8 and 4.
    const uint32_t size = src.size() - from > 4 ? 8 : 4;
    pieces[count++] = GenOp(AnyOperand::NewDst(kind, size), size == 8 ? mov64 : mov32, src.Piece(from, size));
  }
  return GenOpList(dst, op::merge, pieces, count);
}

SCInst* BrigTranslator::GenMovTruncate(const AnyOperand& dst, const AnyOperand& src) {
  // A size of 0 belongs to a new destination that leaves its size open; it takes that of the
  // source.
  if (dst.size() == 0 || dst.size() == src.size()) return GenMov(dst, src);
  // Adds one zero dword on top, as needed from 4 to 8 bytes.
  if (dst.size() > src.size()) return GenOp(dst, op::merge, src, 0);
  return GenMov(dst, src.Piece(0, dst.size()));
}

SCInst* BrigTranslator::GenCndMask(const AnyOperand& dst, const AnyOperand& cond, const AnyOperand& ifFalse,
                                   const AnyOperand& ifTrue) {
  // The larger of the two values sets the size. Eight bytes take two choices by the same
  // condition, as the instruction handles one dword.
  const uint32_t size = std::max(ifFalse.size(), ifTrue.size());
  if (size == 4) return GenOp(dst, op::v_cndmask_b32, cond, ifFalse, ifTrue);
  if (size != 8) Fail(SCERR_INTERNAL, "Values of this size can't be chosen");
  SCInst* high = GenOp(VTemp(4), op::v_cndmask_b32, cond, ifFalse.hi32(), ifTrue.hi32());
  SCInst* low = GenOp(VTemp(4), op::v_cndmask_b32, cond, ifFalse.lo32(), ifTrue.lo32());
  return GenOp(dst, op::merge, low, high);
}

SCInst* BrigTranslator::GenOpWithCarry(const AnyOperand& dst, SCOpcode opcode, SCOpcode opcodeWithCarry,
                                       const AnyOperand& a, const AnyOperand& b) {
  // A new destination without a size counts as 0 here, so the operands decide whether one dword is
  // enough.
  if (std::max({dst.size(), a.size(), b.size()}) <= 4) return GenOp(dst, opcode, a, b);
  SCInst* low = GenOp(opcode, a.lo32(), b.lo32());
  const AnyOperand carry = CarryOut(low);
  // The low half has to come first, as its carry is a source of the high one: 0xffffffff + 1
  // leaves 0 below and adds 1 above.
  SCInst* high = GenOp(opcodeWithCarry, HighDword(a), HighDword(b), carry);
  return GenOp(dst, op::merge, low, high);
}

AnyOperand BrigTranslator::GenAddrValue(const Addr& addr) {
  const uint32_t size = addr.wide ? 8 : 4;
  const AnyOperand offset =
      addr.wide ? AnyOperand(addr.offset) : AnyOperand(static_cast<uint32_t>(addr.offset));
  // An address without a base is just its offset, a constant that needs no instruction.
  if (!addr.base) return offset;
  // A narrow address uses only the low dword of its base, and the sum below then wraps at 32 bits.
  const AnyOperand base = AnyOperand(addr.base).Piece(0, size);
  if (offset.IsImmed(0)) return base;
  return GenOpWithCarry(VTemp(size), op::v_add_i32, op::v_addc_u32, base, offset);
}

}  // namespace sc
