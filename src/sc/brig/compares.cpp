// `cmp` and `cmov`.
#include "sc/brig/compares.h"

#include "sc/brig/arithmetic.h"
#include "sc/brig/handlers.h"
#include "sc/brig/packed_elements.h"

namespace sc {

using namespace HSAIL_ASM;

namespace {

// The table and GetCmpOp fill this in, and GenBoolCmp picks its path by it. Where `signals` is
// false and `cond` isn't SCCMP_F, `cond` alone must give the right answer for NaNs. Otherwise
// GenNanAwareCmp settles the NaNs by `isOrdered`.
struct Comparison {
  SCCmpCond cond;  // SCCMP_F for `num` and `nan`, which ask for the class of the operands
  bool isOrdered;  // false when an operand is a NaN
  bool signals;    // NaNs mustn't reach the instruction that compares
};

// The BRIG value of the comparison is the index, so the rows must keep the order of that
// enumeration, which is irregular among the signaling ones. An unordered comparison is written as
// the negation of its opposite: `ltu` is NGE, because a >= b fails for a NaN and its negation then
// holds.
constexpr Comparison kComparisons[] = {
    {SCCMP_EQ, true, false},    // BRIG_COMPARE_EQ
    {SCCMP_NE, true, false},    // BRIG_COMPARE_NE
    {SCCMP_LT, true, false},    // BRIG_COMPARE_LT
    {SCCMP_LE, true, false},    // BRIG_COMPARE_LE
    {SCCMP_GT, true, false},    // BRIG_COMPARE_GT
    {SCCMP_GE, true, false},    // BRIG_COMPARE_GE
    {SCCMP_NLG, false, false},  // BRIG_COMPARE_EQU
    {SCCMP_NE, false, false},   // BRIG_COMPARE_NEU
    {SCCMP_NGE, false, false},  // BRIG_COMPARE_LTU
    {SCCMP_NGT, false, false},  // BRIG_COMPARE_LEU
    {SCCMP_NLE, false, false},  // BRIG_COMPARE_GTU
    {SCCMP_NLT, false, false},  // BRIG_COMPARE_GEU
    {SCCMP_F, false, false},    // BRIG_COMPARE_NUM
    {SCCMP_F, false, false},    // BRIG_COMPARE_NAN
    {SCCMP_EQ, true, true},     // BRIG_COMPARE_SEQ
    {SCCMP_NE, true, true},     // BRIG_COMPARE_SNE
    {SCCMP_LT, true, true},     // BRIG_COMPARE_SLT
    {SCCMP_LE, true, true},     // BRIG_COMPARE_SLE
    {SCCMP_GT, true, true},     // BRIG_COMPARE_SGT
    {SCCMP_GE, true, true},     // BRIG_COMPARE_SGE
    {SCCMP_NLT, false, true},   // BRIG_COMPARE_SGEU
    {SCCMP_NLG, false, true},   // BRIG_COMPARE_SEQU
    {SCCMP_NE, false, true},    // BRIG_COMPARE_SNEU
    {SCCMP_NGE, false, true},   // BRIG_COMPARE_SLTU
    {SCCMP_NGT, false, true},   // BRIG_COMPARE_SLEU
    {SCCMP_F, false, true},     // BRIG_COMPARE_SNUM
    {SCCMP_F, false, true},     // BRIG_COMPARE_SNAN
    {SCCMP_NLE, false, true},   // BRIG_COMPARE_SGTU
};
// This notices a missing or surplus row, but not two that have changed places.
static_assert(std::size(kComparisons) == BRIG_COMPARE_SGTU + 1);

// The type matters only for `ne`. A comparison beyond the table gets SCCMP_F, which for integers
// makes GenBoolCmp answer null.
Comparison GetCmpOp(uint32_t type, uint32_t compare) {
  if (compare >= std::size(kComparisons)) return {SCCMP_F, false, false};
  Comparison comparison = kComparisons[compare];
  // NE holds when an operand is a NaN, but the ordered `ne` must fail then. LG, less or greater,
  // fails for NaNs and otherwise says the same. Integers have no NaNs and keep NE, and so does
  // `neu`, which wants the NaNs.
  const bool isOrderedNotEqual = comparison.cond == SCCMP_NE && comparison.isOrdered;
  if (isOrderedNotEqual && isFloatType(type)) comparison.cond = SCCMP_LG;
  return comparison;
}

// Untyped bits compare as unsigned numbers. GenBoolCmp takes op::none as the sign that a type has
// no compare, and deals with B1 and F16 before it asks.
SCOpcode CompareOpcode(uint32_t type) {
  switch (type) {
    case BRIG_TYPE_U32:
    case BRIG_TYPE_B32:
      return op::v_cmp_u32;
    case BRIG_TYPE_U64:
    case BRIG_TYPE_B64:
      return op::v_cmp_u64;
    case BRIG_TYPE_S32:
      return op::v_cmp_i32;
    case BRIG_TYPE_S64:
      return op::v_cmp_i64;
    case BRIG_TYPE_F32:
      return op::v_cmp_f32;
    case BRIG_TYPE_F64:
      return op::v_cmp_f64;
    default:
      return op::none;
  }
}

// Compares that ask for NaNs, or must keep them away from the instruction that compares.
SCInst* GenNanAwareCmp(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                       uint32_t type, uint32_t compare, const Comparison& comparison) {
  // A value differs from itself when it is a NaN, and such a test can be joined with others.
  const bool isSame = a.IsReg() && a.operand() == b.operand() && a.subLoc() == b.subLoc();
  // One instruction does here instead of three. Only the quiet forms may take this way, since it
  // hands a possible NaN to the comparing instruction. The signaling forms go on to the class
  // tests.
  if (isSame && (compare == BRIG_COMPARE_NAN || compare == BRIG_COMPARE_NUM))
    return t.GenOp(dst, CompareOpcode(type), a, a, compare == BRIG_COMPARE_NAN ? SCCMP_NE : SCCMP_EQ);

  const bool isDouble = type == BRIG_TYPE_F64;
  const SCOpcode classify = isDouble ? op::v_cmp_class_f64 : op::v_cmp_class_f32;
  constexpr uint32_t kNans = 3;
  SCInst* aIsNan = t.GenOp(classify, a, kNans);
  SCInst* bIsNan = t.GenOp(classify, b, kNans);
  // The class tests have answered `nan` and `snan` already: one NaN among the operands is enough.
  if (compare == BRIG_COMPARE_NAN || compare == BRIG_COMPARE_SNAN)
    return t.GenOp(dst, op::s_or_b64, aIsNan, bIsNan);
  SCInst* anyNan = t.GenOp(BTemp(), op::s_or_b64, aIsNan, bIsNan);
  // `num` and `snum` ask for the opposite, that neither operand is a NaN.
  if (comparison.cond == SCCMP_F) return t.GenOp(dst, op::s_not_b64, anyNan);

  const AnyOperand zero = isDouble ? AnyOperand(0.0) : AnyOperand(0.0f);
  // GenCndMask takes the value for a false condition first, so a number stays as it is and a NaN
  // becomes 0. What the compare then says about such a lane is arbitrary and is overruled below.
  SCInst* harmlessB = t.GenCndMask(VTemp(b.size()), bIsNan, b, zero);
  SCInst* harmlessA = t.GenCndMask(VTemp(a.size()), aIsNan, a, zero);
  SCInst* result = t.GenOp(CompareOpcode(type), harmlessA, harmlessB, comparison.cond);
  // Lanes with a NaN become false for ordered comparisons and true for unordered ones. Take NaN
  // and 1.0: `slt` compares 0.0 < 1.0, which holds, and andn2 clears it. `sgeu` tests that 0.0
  // isn't less than 1.0, which fails, and the or sets it.
  return t.GenOp(dst, comparison.isOrdered ? op::s_andn2_b64 : op::s_or_b64, result, anyNan);
}

}  // namespace

// Lane masks are combined directly, halves are widened and come back here as floats, and the other
// types get a compare instruction. The type and comparison are checked before anything is emitted
// for them, so a caller that gets null has no half-made compare to remove.
SCInst* GenBoolCmp(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& a, const AnyOperand& b,
                   uint32_t type, uint32_t compare) {
  // A mask has one bit for each lane, so xnor tells for all lanes at once where two masks agree,
  // and xor where they differ. What isn't `eq` is taken as `ne`.
  if (type == BRIG_TYPE_B1)
    return t.GenOp(dst, compare == BRIG_COMPARE_EQ ? op::s_xnor_b64 : op::s_xor_b64, a, b);
  // A float holds every value of a half exactly, so widening changes no order and no equality, and
  // a NaN stays a NaN.
  if (type == BRIG_TYPE_F16) {
    SCInst* wideA = GenF16ToF32(t, VTemp(4), a);
    SCInst* wideB = GenF16ToF32(t, VTemp(4), b);
    return GenBoolCmp(t, dst, wideA, wideB, BRIG_TYPE_F32, compare);
  }
  const SCOpcode opcode = CompareOpcode(type);
  if (opcode == op::none) return nullptr;
  const Comparison comparison = GetCmpOp(type, compare);
  // Here the condition code by itself gives the right result for NaNs too. Integers with an
  // ordinary comparison also leave here. Those with a signaling one, or with `num` or `nan`, end
  // in null below.
  if (!comparison.signals && comparison.cond != SCCMP_F) return t.GenOp(dst, opcode, a, b, comparison.cond);
  return isFloatType(type) ? GenNanAwareCmp(t, dst, a, b, type, compare, comparison) : nullptr;
}

namespace {

// What a compare gives in a register that is no lane mask: all ones, or one as a float.
SCInst* GenCvtFromBool(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& cond, uint32_t type) {
  switch (type) {
    case BRIG_TYPE_U32:
    case BRIG_TYPE_S32:
      return t.GenCndMask(dst, cond, 0, ~0u);
    case BRIG_TYPE_U64:
    case BRIG_TYPE_S64:
      return t.GenCndMask(dst, cond, uint64_t{0}, ~uint64_t{0});
    case BRIG_TYPE_F16:
      // These are the bits of 1.0 as a half: the exponent field holds 15, which is the bias, and
      // the mantissa is 0.
      return t.GenCndMask(dst, cond, 0, 0x3c00);
    case BRIG_TYPE_F32:
      return t.GenCndMask(dst, cond, 0.0f, 1.0f);
    case BRIG_TYPE_F64:
      return t.GenCndMask(dst, cond, 0.0, 1.0);
    default:
      return nullptr;
  }
}

// A B1 result is the lane mask itself and goes straight to its destination. For other types the
// mask is a temporary that chooses between two constants in each lane.
SCInst* GenScalarCmp(BrigTranslator& t, InstCmp inst, const AnyOperand& a, const AnyOperand& b) {
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  if (inst.type() == BRIG_TYPE_B1) return GenBoolCmp(t, dst, a, b, inst.sourceType(), inst.compare());
  SCInst* result = GenBoolCmp(t, BTemp(), a, b, inst.sourceType(), inst.compare());
  return result ? GenCvtFromBool(t, dst, result, inst.type()) : nullptr;
}

// Each element of the result is all ones or zero.
SCInst* GenPackedCmp(BrigTranslator& t, InstCmp inst, const AnyOperand& a, const AnyOperand& b) {
  if (!isPackedType(inst.sourceType())) return nullptr;
  const PackedType type(inst.sourceType());
  PackedValue result(t, type);
  // Elements are compared one at a time in the type's computeType. All share that type and the
  // comparison, so an unsupported pair shows at the first element.
  for (uint32_t i = 0; i < type.count; ++i) {
    const AnyOperand x = GenPackedElement(t, a, type, i);
    const AnyOperand y = GenPackedElement(t, b, type, i);
    SCInst* holds = GenBoolCmp(t, BTemp(), x, y, type.computeType, inst.compare());
    if (!holds) return nullptr;
    // The constants fill a whole register of 4 or 8 bytes even where the element is narrower.
    // Merge then builds the packed result from them.
    result.Set(i, GenCvtFromBool(t, VTemp(type.bits == 64 ? 8 : 4), holds,
                                 type.bits == 64 ? BRIG_TYPE_U64 : BRIG_TYPE_U32));
  }
  return result.Merge(t.GenBrigOperand(inst, 0));
}

void Cmp(BrigTranslator& t, InstCmp inst) {
  const AnyOperand a = t.GenBrigOperand(inst, 1);
  const AnyOperand b = t.GenBrigOperand(inst, 2);
  const bool isPacked = inst.pack() == BRIG_PACK_PP;
  // Both ways return null for what they can't translate, and only here is that reported.
  if (!(isPacked ? GenPackedCmp : GenScalarCmp)(t, inst, a, b)) t.UnsupportedType(inst);
}

// ---- conditional moves ----

// Lane masks are chosen from bit by bit.
void GenCmovB1(BrigTranslator& t, const AnyOperand& dst, const AnyOperand& cond, const AnyOperand& ifTrue,
               const AnyOperand& ifFalse) {
  // With the condition 0110, ifTrue 1100 and ifFalse 1010, this keeps 1000 of ifFalse, the next
  // line keeps 0100 of ifTrue, and together they give 1100.
  SCInst* fromFalse = t.GenOp(BTemp(), op::s_andn2_b64, ifFalse, cond);
  SCInst* fromTrue = t.GenOp(BTemp(), op::s_and_b64, ifTrue, cond);
  t.GenOp(dst, op::s_or_b64, fromTrue, fromFalse);
}

void Cmov(BrigTranslator& t, InstBasic inst) {
  const AnyOperand dst = t.GenBrigOperand(inst, 0);
  const AnyOperand cond = t.GenBrigOperand(inst, 1);
  const AnyOperand ifTrue = t.GenBrigOperand(inst, 2);
  const AnyOperand ifFalse = t.GenBrigOperand(inst, 3);
  // A B1 value is one bit for each lane within a shared mask, so it can't be chosen like a value
  // that each lane has in its own register. GenCndMask expects the value for false first, the
  // reverse of the order of the operands in BRIG.
  if (inst.type() == BRIG_TYPE_B1)
    GenCmovB1(t, dst, cond, ifTrue, ifFalse);
  else if (inst.type() == BRIG_TYPE_B32 || inst.type() == BRIG_TYPE_B64)
    t.GenCndMask(dst, cond, ifFalse, ifTrue);
  else
    t.UnsupportedType(inst);
}

constexpr BrigHandler kRows[] = {
    BrigHandler::Of<Cmp>(BRIG_OPCODE_CMP),
    BrigHandler::Of<Cmov>(BRIG_OPCODE_CMOV),
};

}  // namespace

const BrigHandlers kCompareHandlers = kRows;

}  // namespace sc
