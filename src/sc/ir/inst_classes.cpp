// Vector operations: their denormal modes, and what forces their long encoding.
#include "sc/ir/inst_classes.h"

#include "sc/target/target_info.h"

namespace sc {

// Rows are the mode wanted, columns the mode offered, both in enum order. An offered "any" half
// fits every demand, but a wanted "any" half takes only "any": row DENORM_FLUSH_ANY accepts
// DENORM_FLUSH_ANY and DENORM_ANY_ANY, not DENORM_FLUSH_KEEP.
const uint8_t DenormModifierTraits::replaceability[DENORM_COUNT][DENORM_COUNT] = {
    {1, 0, 0, 0, 0, 0, 0, 0, 0, 0},  // DENORM_UNSET
    {0, 1, 0, 0, 0, 1, 1, 0, 1, 0},  // DENORM_FLUSH_FLUSH
    {0, 0, 1, 0, 0, 1, 1, 0, 0, 1},  // DENORM_FLUSH_KEEP
    {0, 0, 0, 1, 0, 1, 0, 1, 1, 0},  // DENORM_KEEP_FLUSH
    {0, 0, 0, 0, 1, 1, 0, 1, 0, 1},  // DENORM_KEEP_KEEP
    {0, 0, 0, 0, 0, 1, 0, 0, 0, 0},  // DENORM_ANY_ANY
    {0, 0, 0, 0, 0, 1, 1, 0, 0, 0},  // DENORM_FLUSH_ANY
    {0, 0, 0, 0, 0, 1, 0, 1, 0, 0},  // DENORM_KEEP_ANY
    {0, 0, 0, 0, 0, 1, 0, 0, 1, 0},  // DENORM_ANY_FLUSH
    {0, 0, 0, 0, 0, 1, 0, 0, 0, 1},  // DENORM_ANY_KEEP
};
// Symmetric, unlike replaceability. An "any" half yields to the other mode's half:
// DENORM_FLUSH_ANY (6) with DENORM_ANY_KEEP (9) gives 2, DENORM_FLUSH_KEEP. DENORM_UNSET goes only
// with itself.
const int32_t DenormModifierTraits::compatibility[DENORM_COUNT][DENORM_COUNT] = {
    {0, -1, -1, -1, -1, -1, -1, -1, -1, -1},  // DENORM_UNSET
    {-1, 1, -1, -1, -1, 1, 1, -1, 1, -1},     // DENORM_FLUSH_FLUSH
    {-1, -1, 2, -1, -1, 2, 2, -1, -1, 2},     // DENORM_FLUSH_KEEP
    {-1, -1, -1, 3, -1, 3, -1, 3, 3, -1},     // DENORM_KEEP_FLUSH
    {-1, -1, -1, -1, 4, 4, -1, 4, -1, 4},     // DENORM_KEEP_KEEP
    {-1, 1, 2, 3, 4, 5, 6, 7, 8, 9},          // DENORM_ANY_ANY
    {-1, 1, 2, -1, -1, 6, 6, -1, 1, 2},       // DENORM_FLUSH_ANY
    {-1, -1, -1, 3, 4, 7, -1, 7, 3, 4},       // DENORM_KEEP_ANY
    {-1, 1, -1, 3, -1, 8, 1, 3, 8, -1},       // DENORM_ANY_FLUSH
    {-1, -1, 2, -1, 4, 9, 2, 4, -1, 9},       // DENORM_ANY_KEEP
};
const int32_t DenormModifierTraits::dont_care_out[DENORM_COUNT] = {0, 8, 9, 8, 9, 5, 5, 5, 8, 9};
const int32_t DenormModifierTraits::dont_care_in[DENORM_COUNT] = {0, 6, 6, 7, 7, 5, 6, 7, 5, 5};
// Turns each "any" half into flush and leaves the others, so 7 (DENORM_KEEP_ANY) becomes 3
// (DENORM_KEEP_FLUSH). DENORM_UNSET becomes DENORM_FLUSH_FLUSH.
const int32_t DenormModifierTraits::dont_care_to_flush[DENORM_COUNT] = {1, 1, 2, 3, 4, 1, 1, 3, 1, 2};

// The product's denormals vanish in the sum, so only the multiply's inputs matter.
bool DenormModifierTraits::MulAddToMadFMatch(DenormModeEnum mul, DenormModeEnum add) {
  // The two rows differ only in the result, so together they let the multiply treat its result in
  // any way. Modes that keep inputs, such as DENORM_ANY_KEEP, fail both.
  const bool mulFits = mul == DENORM_UNSET || replaceability[DENORM_FLUSH_FLUSH][mul] ||
                       replaceability[DENORM_KEEP_FLUSH][mul];
  return mulFits && (add == DENORM_UNSET || replaceability[DENORM_FLUSH_FLUSH][add]);
}

DenormModeEnum DenormModifierTraits::MulAddToMadFCombine(DenormModeEnum mul, DenormModeEnum add) {
  // Must come before the lookup: compatibility pairs DENORM_UNSET with no other mode, and a
  // returned DENORM_UNSET means that the two can't be combined.
  if (mul == DENORM_UNSET) mul = DENORM_ANY_ANY;
  if (add == DENORM_UNSET) add = DENORM_ANY_ANY;
  if (!MulAddToMadFMatch(mul, add)) return DENORM_UNSET;
  // A multiply of DENORM_KEEP_FLUSH (3) first loses its demand on the result and becomes 8; with
  // an add of DENORM_FLUSH_FLUSH (1), row 8 then gives 1.
  const int32_t both = compatibility[dont_care_out[mul]][add];
  return both < 0 ? DENORM_UNSET : static_cast<DenormModeEnum>(both);
}

namespace {

// How one side of a float operation, its inputs or its result, treats denormal values.
enum class Denormals { Keep, Flush, Any };

Denormals DenormalsOfWidth(const CompilerBase& compiler, int width) {
  const auto kept = [&](int flag) { return compiler.OptFlagIsOn(flag) ? Denormals::Keep : Denormals::Flush; };
  switch (width) {
    case 2:
      // On such a chip the F16 option is not consulted, and the mode stays open to either
      // treatment.
      if (!compiler.target->SupportsF16DenormModes()) return Denormals::Any;
      return kept(SCFLAG_KEEP_DENORMALS_F16);
    case 4:
      return kept(SCFLAG_KEEP_DENORMALS_F32);
    case 8:
      return kept(SCFLAG_KEEP_DENORMALS_F64);
    default:
      return Denormals::Flush;
  }
}

DenormModeEnum DefaultDenormMode(const CompilerBase& compiler, SCOpcode opcode) {
  // Indexed by the values of Denormals, so its order must follow that enum. With F16 denormals
  // kept and F32 flushed, an operation from 2-byte inputs to a 4-byte result reads [1][0],
  // DENORM_FLUSH_KEEP.
  static constexpr DenormModeEnum denorm_table[3][3] = {
      // [result][inputs]
      {DENORM_KEEP_KEEP, DENORM_KEEP_FLUSH, DENORM_KEEP_ANY},
      {DENORM_FLUSH_KEEP, DENORM_FLUSH_FLUSH, DENORM_FLUSH_ANY},
      {DENORM_ANY_KEEP, DENORM_ANY_FLUSH, DENORM_ANY_ANY},
  };
  const Denormals inputs = DenormalsOfWidth(compiler, compiler.target->GetWidthOfFloatingInput(opcode));
  const Denormals result = DenormalsOfWidth(compiler, compiler.target->GetWidthOfFloatingOutput(opcode));
  return denorm_table[static_cast<int>(result)][static_cast<int>(inputs)];
}

}  // namespace

SCInstVectorAlu::SCInstVectorAlu(CompilerBase* compiler, Arena* arena, SCOpcode opcode, int32_t id)
    : SCInst(arena, opcode, id), denormMode(DefaultDenormMode(*compiler, opcode)) {
  // The instruction reads the first active lane, so its result changes with the exec mask.
  Set(SCINST_EXEC_DEPENDENT, opcode == op::v_readfirstlane_b32);
}

// A stored sign bit wins without another look at the sizes. Otherwise a source counts as a piece
// when it is narrower than the input or starts off a 4-byte boundary: 2 bytes at byte 2 are
// zero-extended even for a 2-byte input.
SCExtendType SCInstVectorAlu::GetSrcExtend(uint32_t i) const {
  if (i > 7) return SCEXTEND_NONE;
  if (Bit(signExtendMask, i)) return SCEXTEND_SIGN;
  const uint32_t width = GetInputWidth(i);
  const bool isPiece = GetSrcSize(i) < width || GetSrcSubLoc(i) % 4 != 0;
  return width <= 4 && isPiece ? SCEXTEND_ZERO : SCEXTEND_NONE;
}

void SCInstVectorAlu::SetSrcExtend(uint32_t i, SCExtendType extend) {
  // Set the source and its size first, since the width is compared only here. Any request but
  // SCEXTEND_SIGN clears the bit, as does a source that already fills the input.
  SetBit(signExtendMask, i, extend == SCEXTEND_SIGN && GetSrcSize(i) < GetInputWidth(i));
}

namespace {

// The sources that the operation computes with; others choose between them or name a place.
struct Range {
  uint32_t first;
  uint32_t last;
};
// Both ends are inclusive. For a conditional move, source 0 is the lane mask, so the values are
// sources 1 and 2.
Range ValueSources(const SCInst& inst) {
  switch (inst.Class()) {
    case SCInstClass::VectorOp1:
    case SCInstClass::VectorOp1ReadOther:
    case SCInstClass::VectorMove:
      return {0, 0};
    case SCInstClass::VectorOp2Cndmask:
      return {1, 2};
    default:
      return {0, 1};
  }
}

bool InterpForcesVop3(const SCInstVectorAlu& inst) {
  const bool scaled = inst.clamp || inst.outputModifier != SCOMOD_NONE;
  if (inst.Is(op::v_interp_mov_f32)) return scaled;
  if (inst.Is(op::v_interp_p1_f32, op::v_interp_p2_f32))
    return scaled || inst.GetSrcAbsVal(1) || inst.GetSrcNegate(1);
  return true;
}

// A missing operand counts as not VCC, and below as not a vector register, so the callers then ask
// for the long encoding.
bool IsVcc(const SCOperand* operand) { return operand && operand->kind == SCREG_VCC; }
bool IsVReg(const SCOperand* operand) { return operand && operand->IsVector(); }

}  // namespace

bool SCInstVectorAlu::ModifiersForceVop3() const {
  // A move is let through to be judged by its modifiers, even when its opcode is explicitly VOP3.
  if (IsExplicitVop3() && Class() != SCInstClass::VectorMove) return true;
  if (IsInterp()) return InterpForcesVop3(*this);
  const Range values = ValueSources(*this);
  bool modified = false;
  for (uint32_t i = values.first; i <= values.last; ++i) {
    // One extended source settles the answer, even when an earlier source has already set
    // `modified`.
    if (GetSrcExtend(i) != SCEXTEND_NONE) return false;
    modified |= GetSrcNegate(i) || GetSrcAbsVal(i);
  }
  // A compare leaves here, so clamp, output modifier and dstWidth have no say in its encoding.
  if (IsCmp()) return modified;
  return dstWidth == 4 && (modified || clamp || outputModifier != SCOMOD_NONE);
}

// The short encodings name no register for a lane mask but imply VCC. Which operand is the mask
// depends on the class: the result of a compare, source 0 of a conditional move, source 2 for a
// carry-in, and the carry-out wherever there is one.
bool SCInstVectorAlu::NonVccBoolsForceVop3() const {
  const int carry = GetCarryOutIndex();
  const bool carryElsewhere = carry >= 0 && !IsVcc(GetDstOperand(static_cast<uint32_t>(carry)));
  switch (Class()) {
    case SCInstClass::VectorOpc:
      return !IsVcc(Dst());
    case SCInstClass::VectorOp2:
      return carryElsewhere;
    case SCInstClass::VectorOp2Cndmask:
      return !IsVcc(GetSrcOperand(0));
    case SCInstClass::VectorOp2CarryIn:
      return carryElsewhere || !IsVcc(GetSrcOperand(2));
    default:
      return IsExplicitVop3();
  }
}

bool SCInstVectorAlu::NonVRegsForceVop3(const TargetInfo& target) const {
  switch (Class()) {
    case SCInstClass::VectorOp2:
    case SCInstClass::VectorOp2Readlane:
    case SCInstClass::VectorOp2Writelane:
    case SCInstClass::VectorOp2MadXk:
    case SCInstClass::VectorOp2CarryIn:
      return !IsVReg(GetSrcOperand(1));
    case SCInstClass::VectorOp2Cndmask:
      return !IsVReg(GetSrcOperand(2));
    // A compare with its only vector register in source 0 can still be short if its sources trade
    // places: v1 < s2 is the same as s2 > v1. False here therefore counts on that swap being made
    // before encoding.
    case SCInstClass::VectorOpc: {
      if (IsVReg(GetSrcOperand(1))) return false;
      if (!IsVReg(GetSrcOperand(0))) return true;
      // A negative value means that there is no such compare, or none that gives the same answer
      // with its sources swapped.
      const int compare = target.ComparisonOpcode(Opcode(), cond);
      return compare < 0 || target.GetCompareOp(compare).swapped < 0;
    }
    default:
      return false;
  }
}

}  // namespace sc
