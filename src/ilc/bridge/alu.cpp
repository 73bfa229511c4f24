// Arithmetic: operations that compute channel by channel, and those on 64-bit values, which lie in pairs of
// channels.
#include "ilc/bridge/handlers.h"

namespace ilc {

using namespace sc;

namespace {

// The size of the arrays of sources. Whoever fills them limits the count of inputs to it first.
constexpr uint32_t kMostSources = 4;

// Emit puts the answer on whatever it builds, so what compares nothing gets SCCMP_F. The
// conditional moves are here, too: their condition holds between the first input and zero.
SCCmpCond ConditionOf(Op op) {
  switch (op) {
    case IrSetE_Dx10:
    case IrSetEInt:
    case IrSetE64:
    case IrI64EqInt:
    case IrSetE_F16:
    case IrSetE_I16:
    case IrSetEFloat:
    case IrCndEFloat:
    case IrCndEInt:
      return SCCMP_EQ;
    case IrSetNE_Dx10:
    case IrSetNEInt:
    case IrSetNE64:
    case IrI64NeInt:
    case IrSetNE_F16:
    case IrSetNE_I16:
    case IrSetNEFloat:
      return SCCMP_NE;
    case IrSetGTDx10:
    case IrSetGTInt:
    case IrSetGTUint:
    case IrSetGT64:
    case IrSetGT_F16:
    case IrSetGT_I16:
    case IrSetGT_U16:
    case IrSetGTFloat:
    case IrCndGTFloat:
    case IrCndGTInt:
      return SCCMP_GT;
    case IrSetGE_Dx10:
    case IrSetGEInt:
    case IrSetGEUint:
    case IrSetGE64:
    case IrI64GeInt:
    case IrU64GeInt:
    case IrSetGE_F16:
    case IrSetGE_I16:
    case IrSetGE_U16:
    case IrSetGEFloat:
    case IrCndGEFloat:
    case IrCndGEInt:
      return SCCMP_GE;
    case IrI64LtInt:
    case IrU64LtInt:
      return SCCMP_LT;
    default:
      return SCCMP_F;
  }
}

// Some operations have a form with the rules of older interfaces, where the chip has it.
SCOpcode ChooseForm(const IRTranslator& t, const IRInst* inst, SCOpcode opcode) {
  // Falls back to the given opcode if the chip lacks the older form. Minimum and maximum take that
  // form wherever they can, exponents and logarithms only if the client asks for it.
  const auto legacy = [&](SCOpcode form) { return t.target.OpcodeIsSupported(form) ? form : opcode; };
  switch (inst->op()) {
    case IrMaxFloat:
      return legacy(op::v_max_legacy_f32);
    case IrMinFloat:
      return legacy(op::v_min_legacy_f32);
    case IrExp:
      return t.compiler->OptFlagIsOn(sc::SCFLAG_LEGACY_LOGARITHMS) ? legacy(op::v_exp_legacy_f32) : opcode;
    case IrLogIEEE:
      return t.compiler->OptFlagIsOn(sc::SCFLAG_LEGACY_LOGARITHMS) ? legacy(op::v_log_legacy_f32) : opcode;
    default:
      return opcode;
  }
}

// How a minimum or maximum treats NaNs.
SCIeeeMode IeeeModeOf(SCOpcode opcode) {
  // The legacy forms that ChooseForm may have picked don't appear here, so they run in either
  // mode, like everything else that isn't listed.
  switch (opcode) {
    case op::v_max_f32:
    case op::v_min_f32:
      return SCIEEE_OFF;
    case op::v_max_f64:
    case op::v_min_f64:
    case op::v_max_f16:
    case op::v_min_f16:
      return SCIEEE_ON;
    default:
      return SCIEEE_ANY;
  }
}

// Zero means that the instruction asks for nothing, and then what was set before stays. So this
// has to come after the defaults.
void SetModes(const IRInst* inst, SCInstVectorAlu* alu) {
  if (inst->rounding != 0) alu->roundMode = static_cast<RoundMode>(inst->rounding);
  if (inst->denormals != 0) alu->denormMode = static_cast<DenormModeEnum>(inst->denormals);
}

// Builds one machine instruction from sources that are already read. A comparison's result is a
// mask with a bit for each lane, so it goes to another kind of register than numbers do. Shift and
// clamp aren't applied here.
SCInst* Emit(IRTranslator& t, const IRInst* inst, SCOpcode opcode, const SCSource* sources, uint32_t count) {
  const bool isMask = SCOpcodeInfoTable::Get(opcode).outputType == SCTYPE_MASK;
  SCInst* result = t.b.emit(opcode, isMask ? SCREG_BOOL : SCREG_VTEMP, sources, count);
  result->cond = ConditionOf(inst->op());
  if (SCInstVectorAlu* alu = result->AsSCInstVectorAlu()) {
    alu->ieeeMode = IeeeModeOf(opcode);
    if (opcode == op::v_cvt_f32_f16) alu->denormMode = DENORM_ANY_KEEP;
    SetModes(inst, alu);
  }
  return result;
}

// Also promises that AsSCInstVectorAlu gives something, on which CanScale, Finish and ByPairs rely
// when they set modifiers.
bool IsFloat(const SCInst* inst) {
  return inst->AsSCInstVectorAlu() && inst->Info().outputType == SCTYPE_FLOAT;
}

// The chip scales results of its own operations by the way, but not where it keeps denormals.
bool CanScale(const IRTranslator& t, const IRInst* inst, const SCInst* result) {
  // Only a single 32-bit float from an operation that the chip really has can carry the scale, and
  // only from a half to four times. Anything else is left to the multiplication in Finish.
  return IsFloat(result) && result->Info().inputType == SCTYPE_FLOAT && result->NumDsts() == 1 &&
         result->Dst()->size == 4 && t.target.HasHwOpcode(result->Opcode()) && inst->denormals == 0 &&
         inst->shift >= SCOMOD_DIV2 && inst->shift <= SCOMOD_MUL4 && !t.info->ieeeMode &&
         !t.compiler->OptFlagIsOn(SCFLAG_KEEP_DENORMALS_F32);
}

// What the instruction does with its result: first the shift, then the clamp. Who computed what a move gives
// may take over its clamp.
SCInst* Finish(IRTranslator& t, const IRInst* inst, SCInst* result) {
  // The scale must come first, because the clamp applies to the scaled value. If a multiplication
  // is added, it becomes the result, and the clamp lands on it.
  if (CanScale(t, inst, result)) {
    result->AsSCInstVectorAlu()->outputModifier = static_cast<OutputModifier>(inst->shift);
  } else if (inst->shift != 0) {
    // A shift of 3 gives the factor 8, one of -2 gives 0.25. Negative shifts are turned around
    // first, as shifting by a negative count is undefined in C++.
    const float factor =
        inst->shift > 0 ? static_cast<float>(1 << inst->shift) : 1.0f / static_cast<float>(1 << -inst->shift);
    result = t.b.vop(op::v_mul_f32, result, factor);
  }
  if (!inst->clamp) return result;
  // Only a float operation can clamp. The maximum of a value and itself gives the value back and
  // can carry the clamp. Moves are left alone, since they can carry it themselves.
  if (!IsFloat(result) && !result->Is(op::v_mov_b32)) result = t.b.vop(op::v_max_f32, result, result);
  result->AsSCInstVectorAlu()->clamp = true;
  return result;
}

// ---- channel by channel ----

template <class Compute>
void ForEachChannel(IRTranslator& t, const IRInst* inst, Compute&& compute) {
  // Calls compute for the written channels and finishes what it returns. A scalar operation is
  // computed once, for the first written channel, and the others share its result, so that compute
  // must not depend on which channel that is.
  SCInst* same = nullptr;
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    SCInst* result = same ? same : Finish(t, inst, compute(c));
    if (t.il->ops().IsScalarOp(inst->op())) same = result;
    t.SetResult(inst, c, result);
  }
}

// The usual way for 32-bit operations: one machine instruction for each written channel.
// PositionFor says which channel of an input belongs to the result's channel. Inputs are counted
// from 1, the machine's sources from 0.
void Channelwise(IRTranslator& t, const IRInst* inst, SCOpcode opcode) {
  const int count = std::min<int>(inst->OperationInputs(), kMostSources);
  ForEachChannel(t, inst, [&](int c) {
    SCSource sources[kMostSources] = {0, 0, 0, 0};
    for (int i = 1; i <= count; ++i)
      sources[i - 1] = t.ReadFor(opcode, static_cast<uint32_t>(i - 1), inst, i, PositionFor(inst, i, c));
    return Emit(t, inst, opcode, sources, static_cast<uint32_t>(count));
  });
}

// ---- 64-bit values ----

struct Widths {
  int sources[kMostSources];  // in dwords
};
// The listed operations mix widths and have them written out. A 64-bit multiply-add takes two
// factors of one dword each and an addend of two.
Widths WidthsOf(SCOpcode opcode) {
  switch (opcode) {
    case op::v_mad_u64_u32:
    case op::v_mad_i64_i32:
      return {{1, 1, 2, 0}};
    case op::v_qsad_pk_u16_u8:
    case op::v_mqsad_pk_u16_u8:
      return {{2, 1, 2, 0}};
    case op::v_mqsad_u32_u8:
      return {{2, 1, 4, 0}};
    default:
      break;
  }
  // The table counts bytes. Eight of them make 2 dwords and sixteen make 4, while a source of two
  // bytes still takes a whole dword, hence the minimum of 1.
  Widths widths = {};
  for (uint32_t j = 0; j < kMostSources; ++j)
    widths.sources[j] = std::max(1, SCOpcodeInfoTable::Get(opcode).inputWidths[j] / 4);
  return widths;
}

// Decides between ByPairs and Channelwise. A mask is left out on both sides, since its width
// counts lanes and says nothing about the values. A 64-bit comparison is still wide, by its
// inputs.
bool IsWide(SCOpcode opcode) {
  const SCOpcodeInfo& info = SCOpcodeInfoTable::Get(opcode);
  if (info.outputType != SCTYPE_MASK && info.outputWidth >= 8) return true;
  const uint32_t first = info.inputType == SCTYPE_MASK ? 1 : 0;
  for (uint32_t j = first; j < info.inputs && j < kMostSources; ++j)
    if (info.inputWidths[j] >= 8) return true;
  return false;
}

// One operation for x and y, and one for z and w, as far as they are written.
void ByPairs(IRTranslator& t, const IRInst* inst, SCOpcode opcode) {
  // Goes in steps of two channels, or of four if the result has four dwords, and then there is one
  // round. An operation that gives a single dword still steps by two, as its sources lie in pairs.
  const Widths widths = WidthsOf(opcode);
  const int count = std::min<int>(inst->OperationInputs(), kMostSources);
  const int resultDwords = std::max(1, SCOpcodeInfoTable::Get(opcode).outputWidth / 4);
  for (int first = 0; first < 4; first += std::max(2, resultDwords)) {
    const int end = first + std::max(2, resultDwords);
    bool isWritten = false;
    for (int c = first; c < end; ++c) isWritten |= inst->mask[c] == kWritten;
    if (!isWritten) continue;
    SCSource sources[kMostSources] = {0, 0, 0, 0};
    // A pair is read from its first channel on, x or z, even if only its second one is written.
    for (int i = 1; i <= count; ++i) sources[i - 1] = t.ReadWide(inst, i, first, widths.sources[i - 1]);
    SCInst* result = Emit(t, inst, opcode, sources, static_cast<uint32_t>(count));
    // Finish isn't used for pairs: its multiplication and maximum are 32-bit operations and would
    // take half of a value for a number.
    if (inst->clamp && IsFloat(result)) result->AsSCInstVectorAlu()->clamp = true;
    // A single dword or a mask goes to each written channel of the pair. Of a wider result each
    // channel gets its own dword: w, in the pair that starts at z, gets dword 1.
    const bool isNarrow = result->Dst()->size == 4 || result->OutputBool();
    for (int c = first; c < end; ++c)
      if (inst->mask[c] == kWritten) t.SetResult(inst, c, result, isNarrow ? 0 : c - first);
  }
}

// ---- operations with more than one instruction ----

bool IsPlainMove(const IRInst* inst, int c) {
  // The channel must come from the input, not be a constant, and nothing may change it on the way.
  // Then the move needs no instruction.
  const Operand& input = inst->In(1);
  return SrcChannelHasData(input.swizzle[c]) && !input.negate && !input.absolute && !inst->clamp &&
         inst->shift == 0;
}

// A plain channel just becomes another name for the input's value. The others get a real move, on
// which the input's modifiers, the shift and the clamp can act.
void Move(IRTranslator& t, const IRInst* inst) {
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    if (IsPlainMove(inst, c))
      t.values.SetSame(inst, c, 1, c);
    else
      t.SetResult(inst, c, Finish(t, inst, t.b.vop(op::v_mov_b32, t.Read(inst, 1, c))));
  }
}

// The pair is moved as a whole even if one half of it is written, and then only that half gets a
// result.
void Move64(IRTranslator& t, const IRInst* inst) {
  for (int first = 0; first < 4; first += 2) {
    if (inst->mask[first] != kWritten && inst->mask[first + 1] != kWritten) continue;
    SCInst* result = t.b.vop(op::v_mov_b64, t.ReadWide(inst, 1, first, 2));
    for (int k = 0; k < 2; ++k)
      if (inst->mask[first + k] == kWritten) t.SetResult(inst, first + k, result, k);
  }
}

// With two inputs it compares them and gives 1.0 or 0.0. With three it compares the first with
// zero and gives the second where that holds, else the third.
void CompareFloats(IRTranslator& t, const IRInst* inst) {
  const bool chooses = inst->OperationInputs() == 3;
  ForEachChannel(t, inst, [&](int c) {
    const SCSource a = t.ReadFor(op::v_cmp_f32, 0, inst, 1, c);
    const SCSource with = chooses ? SCSource(0.0f) : t.ReadFor(op::v_cmp_f32, 1, inst, 2, c);
    SCInst* holds = t.b.cmp(op::v_cmp_f32, ConditionOf(inst->op()), a, with);
    // v_cndmask_b32 takes its first value where the mask's bit is clear and its second where it is
    // set, so the value for "false" comes first.
    if (!chooses) return t.b.vop(op::v_cndmask_b32, holds, 0.0f, 1.0f);
    // Read in a statement of its own: C++ doesn't fix the order in which arguments are evaluated,
    // and so the third input is always read before the second.
    const SCSource otherwise = t.Read(inst, 3, c);
    return t.b.vop(op::v_cndmask_b32, holds, otherwise, t.Read(inst, 2, c));
  });
}

// The second input where the first is 0, or above it, and the third elsewhere.
void ChooseByInteger(IRTranslator& t, const IRInst* inst) {
  ForEachChannel(t, inst, [&](int c) {
    const SCSource holding = t.Read(inst, 2, c);
    const SCSource otherwise = t.Read(inst, 3, c);
    // If the first input is known as a mask, no comparison is needed. The integer is 0 where the
    // mask's bit is clear, so the values are in the opposite order from the one below: a clear bit
    // picks the second input.
    if (inst->op() == IrCndEInt)
      if (SCOperand* mask = t.values.ReadMask(inst, 1, c))
        return t.b.vop(op::v_cndmask_b32, mask, holding, otherwise);
    // The comparison is signed, so that -1 counts as below zero.
    SCInst* holds = t.b.cmp(op::v_cmp_i32, ConditionOf(inst->op()), t.Read(inst, 1, c), 0);
    return t.b.vop(op::v_cndmask_b32, holds, otherwise, holding);
  });
}

// Truths are combined as masks.
void Logic(IRTranslator& t, const IRInst* inst) {
  // Stays with masks if all inputs are masks and the result isn't modified, which saves turning
  // them into numbers and back. Otherwise it works on the 32-bit values.
  const SCOpcode opcode = t.OpcodeOf(inst);
  const SCOpcode maskOpcode = inst->op() == IrAndInt   ? op::s_and_b64
                              : inst->op() == IrOrInt  ? op::s_or_b64
                              : inst->op() == IrXorInt ? op::s_xor_b64
                                                       : op::s_not_b64;
  const int count = inst->OperationInputs();
  ForEachChannel(t, inst, [&](int c) {
    SCSource sources[2] = {0, 0};
    // Shift and clamp act on numbers, so with either of them the masks can't be used.
    bool areMasks = !inst->clamp && inst->shift == 0;
    for (int i = 1; i <= count; ++i) {
      bool isCarry = false;
      SCOperand* mask = t.values.ReadMask(inst, i, c, &isCarry);
      // One unfit input settles it for the whole channel. A carry doesn't count as a truth here,
      // and neither does a mask whose number would be negated or made absolute.
      areMasks &= mask && !isCarry && !inst->In(i).negate && !inst->In(i).absolute;
      if (areMasks) sources[i - 1] = mask;
    }
    if (areMasks) return t.b.emit(maskOpcode, SCREG_BOOL, sources, static_cast<uint32_t>(count));
    // Starts over for all inputs, since some sources may already hold masks, which a 32-bit
    // operation can't take as numbers.
    for (int i = 1; i <= count; ++i) sources[i - 1] = t.Read(inst, i, c);
    return t.b.emit(opcode, SCREG_VTEMP, sources, static_cast<uint32_t>(count));
  });
}

// The sum or difference is only computed for its second result, a mask of the lanes that carry or
// borrow. It is stored with a mark as a carry, by which Logic tells it from the result of a
// comparison.
void Carry(IRTranslator& t, const IRInst* inst) {
  const SCOpcode opcode = t.OpcodeOf(inst);
  for (int c = 0; c < 4; ++c) {
    if (inst->mask[c] != kWritten) continue;
    const SCSource a = t.Read(inst, 1, c);
    SCInst* sum = t.b.vop(opcode, a, t.Read(inst, 2, c));
    t.values.Set(inst, c, t.b.add(sum, SCREG_BOOL, 8), 0, true);
  }
}

// v_bcnt_u32_b32 adds its second source to the count, so 0 gives the count alone.
void CountBits(IRTranslator& t, const IRInst* inst) {
  t.ForEachChannel(inst, [&](int c) { return t.b.vop(op::v_bcnt_u32_b32, t.Read(inst, 1, c), 0); });
}

// Counts the high half first and hands the result to the low half's count as its addend. With 3
// bits set above and 5 below, the first gives 3 and the second 8. The form for lanes only counts
// the bits below the lane's own.
void CountBits64(IRTranslator& t, const IRInst* inst) {
  const bool ofLanes = inst->op() == IrMbcnt64;
  for (int first = 0; first < 4; first += 2) {
    if (inst->mask[first] != kWritten && inst->mask[first + 1] != kWritten) continue;
    const SCSource bits = t.ReadWide(inst, 1, first, 2);
    SCInst* high = t.b.vop(ofLanes ? op::v_mbcnt_hi_u32_b32 : op::v_bcnt_u32_b32, bits.Hi(), 0);
    SCInst* all = t.b.vop(ofLanes ? op::v_mbcnt_lo_u32_b32 : op::v_bcnt_u32_b32, bits.Lo(), high);
    // The count fits into one dword, so both channels of the pair get the same one.
    for (int k = 0; k < 2; ++k)
      if (inst->mask[first + k] == kWritten) t.SetResult(inst, first + k, all);
  }
}

// The quotient may have been computed already.
void Divide(IRTranslator& t, const IRInst* inst) {
  // With a third input there is nothing to compute: the written channels become other names for
  // its channels.
  if (inst->OperationInputs() == 3 && inst->GetParm(3)) {
    for (int c = 0; c < 4; ++c)
      if (inst->mask[c] == kWritten) t.values.SetSame(inst, c, 3, c);
    return;
  }
  // The machine has no such division. These opcodes stand for the whole computation, and anything
  // but IrUDivPreVn here asks for the remainder.
  const SCOpcode opcode = inst->op() == IrUDivPreVn ? op::v_div_u32 : op::v_mod_u32;
  ForEachChannel(t, inst, [&](int c) {
    const SCSource a = t.Read(inst, 1, c);
    return t.b.vop(opcode, a, t.Read(inst, 2, c));
  });
}

// Builds its instructions without Emit, and so sets the modes itself. The plain conversion takes a
// second source, for which zero is given, and keeps the usual rounding. The others have one source
// and a direction of rounding.
void ToHalf(IRTranslator& t, const IRInst* inst) {
  const SCOpcode opcode = t.OpcodeOf(inst);
  ForEachChannel(t, inst, [&](int c) {
    const SCSource value = t.ReadFor(opcode, 0, inst, 1, c);
    const bool rounds = inst->op() != IrFlt32ToFlt16;
    SCInst* half = rounds ? t.b.vop(opcode, value) : t.b.vop(opcode, value, 0.0f);
    half->AsSCInstVectorAlu()->denormMode = DENORM_KEEP_ANY;
    if (!rounds) return half;
    half->AsSCInstVectorAlu()->roundMode = inst->op() == IrFlt32ToFlt16Near     ? SCROUND_NEAREST
                                           : inst->op() == IrFlt32ToFlt16NegInf ? SCROUND_DOWN
                                                                                : SCROUND_UP;
    return half;
  });
}

// On some chips a tiny negative number has the fraction 1.
void Fraction(IRTranslator& t, const IRInst* inst) {
  // A tiny negative number minus its floor, -1, is so close to 1 that it rounds to 1. A fraction
  // has to stay below that, so it becomes 0x3F7FFFFF, the largest float under 1.
  ForEachChannel(t, inst, [&](int c) {
    SCInst* fraction = t.b.vop(op::v_fract_f32, t.ReadFor(op::v_fract_f32, 0, inst, 1, c));
    SetModes(inst, fraction->AsSCInstVectorAlu());
    if (!t.target.FractHasBug301460()) return fraction;
    // Compares the bits as an integer, 0x3F800000 for 1.0, so no mode for floats has a say in it.
    SCInst* isOne = t.b.cmp(op::v_cmp_u32, SCCMP_EQ, fraction, 1.0f);
    return t.b.vop(op::v_cndmask_b32, isOne, fraction, 0x3F7FFFFF);
  });
}

// Does for pairs what Fraction does for single channels. The choice is made for each half, as
// v_cndmask_b32 handles 32 bits, and the halves are joined again afterwards.
void Fraction64(IRTranslator& t, const IRInst* inst) {
  for (int first = 0; first < 4; first += 2) {
    if (inst->mask[first] != kWritten && inst->mask[first + 1] != kWritten) continue;
    SCInst* fraction = t.b.vop(op::v_fract_f64, t.ReadWide(inst, 1, first, 2));
    SetModes(inst, fraction->AsSCInstVectorAlu());
    SCSource parts[2] = {SCSource(fraction).Lo(), SCSource(fraction).Hi()};
    if (t.target.FractHasBug301460()) {
      // The high half is enough to know 1.0, whose low half is zero, as no fraction is greater.
      // The replacement, 0x3FEFFFFF above and all ones below, is the largest double under 1. The
      // mask must be made before the high half is replaced.
      SCInst* isOne = t.b.cmp(op::v_cmp_u32, SCCMP_EQ, parts[1], 0x3FF00000);
      parts[0] = t.b.vop(op::v_cndmask_b32, isOne, parts[0], ~0u);
      parts[1] = t.b.vop(op::v_cndmask_b32, isOne, parts[1], 0x3FEFFFFF);
    }
    SCInst* result = t.b.merge(SCREG_VTEMP, {parts[0], parts[1]});
    for (int k = 0; k < 2; ++k)
      if (inst->mask[first + k] == kWritten) t.SetResult(inst, first + k, result, k);
  }
}

// The face of a cube that a vector meets, and where.
void Cube(IRTranslator& t, const IRInst* inst) {
  // The results in the order of the channels: the two coordinates on the face, t before s, then
  // the major axis and the face's number.
  constexpr SCOpcode kParts[] = {op::v_cubetc_f32, op::v_cubesc_f32, op::v_cubema_f32, op::v_cubeid_f32};
  // The input comes with its channels already arranged for this operation: the vector's x lies in
  // z, its y in w and its z in x.
  const SCSource x = t.ReadFor(op::v_cubeid_f32, 0, inst, 1, 2);
  const SCSource y = t.ReadFor(op::v_cubeid_f32, 1, inst, 1, 3);
  const SCSource z = t.ReadFor(op::v_cubeid_f32, 2, inst, 1, 0);
  t.ForEachChannel(inst, [&](int c) { return t.b.vop(kParts[c], x, y, z); });
}

// The value, and a mask of the lanes in which the quotient needs scaling, which a projection reads.
void DivideScale(IRTranslator& t, const IRInst* inst) {
  // Takes the opcode as it is and, unlike Alu, doesn't ask whether the table marks it as
  // arithmetic.
  const SCOpcode opcode = t.OpcodeOf(inst);
  IsWide(opcode) ? ByPairs(t, inst, opcode) : Channelwise(t, inst, opcode);
}

// Emits nothing and sets no result for the channels.
void Undefined(IRTranslator&, const IRInst*) {}

// Operations that need more than one opcode chosen by Alu. Those that share a handler are told
// apart inside it by inst->op(), so a new row may need a case there as well: a comparison that
// ConditionOf doesn't know would get SCCMP_F.
constexpr Handler kRows[] = {
    {IrMovFloat, Move},
    {IrMov, Move},
    {IrVPoison, Move},
    {IrMov64, Move64},
    {IrSetEFloat, CompareFloats},
    {IrSetNEFloat, CompareFloats},
    {IrSetGTFloat, CompareFloats},
    {IrSetGEFloat, CompareFloats},
    {IrCndEFloat, CompareFloats},
    {IrCndGTFloat, CompareFloats},
    {IrCndGEFloat, CompareFloats},
    {IrCndEInt, ChooseByInteger},
    {IrCndGTInt, ChooseByInteger},
    {IrCndGEInt, ChooseByInteger},
    {IrAndInt, Logic},
    {IrOrInt, Logic},
    {IrXorInt, Logic},
    {IrNotInt, Logic},
    {IrCarryInt, Carry},
    {IrBorrowInt, Carry},
    {IrCountbitsInt, CountBits},
    {IrBcnt64, CountBits64},
    {IrMbcnt64, CountBits64},
    {IrUDivPreVn, Divide},
    {IrUModPreVn, Divide},
    {IrFlt32ToFlt16, ToHalf},
    {IrFlt32ToFlt16Near, ToHalf},
    {IrFlt32ToFlt16NegInf, ToHalf},
    {IrFlt32ToFlt16PlusInf, ToHalf},
    {IrFractFloat, Fraction},
    {IrFract, Fraction},
    {IrFractFlt64, Fraction64},
    {IrCube, Cube},
    {IrDivScaleF32, DivideScale},
    {IrDivScaleF64, DivideScale},
    {IrUndefined, Undefined},
};

}  // namespace

// The general way for operations that match one machine instruction. The form is chosen first,
// because the checks after it, for arithmetic and for width, are about the opcode that will really
// be emitted.
void Alu(IRTranslator& t, const IRInst* inst) {
  const SCOpcode opcode = ChooseForm(t, inst, t.OpcodeOf(inst));
  if (!(SCOpcodeInfoTable::Get(opcode).flags & SCOP_ALU)) t.Unsupported(inst);
  IsWide(opcode) ? ByPairs(t, inst, opcode) : Channelwise(t, inst, opcode);
}

const Handlers kAluHandlers = kRows;

}  // namespace ilc
