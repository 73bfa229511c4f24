// Compares of both units, and the tests for a float's class.
#include "sc/opt/eval/alu_in.h"

namespace sc::eval {

namespace {

constexpr uint32_t Bit(Relation relation) { return 1u << static_cast<uint32_t>(relation); }
constexpr uint32_t kLess = Bit(Relation::Less);
constexpr uint32_t kEqual = Bit(Relation::Equal);
constexpr uint32_t kGreater = Bit(Relation::Greater);

// The relations for which a condition holds, in the order of SCCmpCond.
constexpr uint32_t kHolds[] = {
    0,                     // F
    kEqual,                // EQ
    ~kEqual,               // NE
    kGreater,              // GT
    kGreater | kEqual,     // GE
    kLess,                 // LT
    kLess | kEqual,        // LE
    kLess | kGreater,      // LG
    ~kGreater,             // NGT
    ~(kGreater | kEqual),  // NGE
    ~kLess,                // NLT
    ~(kLess | kEqual),     // NLE
    ~(kLess | kGreater),   // NLG
};
static_assert(std::size(kHolds) == SCCMP_NLG + 1);

// `last` is the last condition that the operation has.
Outcome Decide(const AluIn& in, Relation relation, SCCmpCond last) {
  if (in.cond == SCCMP_F || in.cond > last) return {};
  return AluOut{0, (kHolds[in.cond] & Bit(relation)) != 0};
}

Relation RelateIntegers(const AluIn& in) {
  const uint32_t width = 8 * in.Info().inputWidths[0];
  if (in.Info().inputType == SCTYPE_INT)
    return Relate(SignExtend(in.src[0], width), SignExtend(in.src[1], width));
  return Relate(in.src[0] & LowBits(width), in.src[1] & LowBits(width));
}

AluOut IsOfClass(const FloatUnit& unit, FloatBits x, uint32_t classes) {
  return {0, (classes >> static_cast<uint32_t>(unit.GetNumberState(x)) & 1) != 0};
}

}  // namespace

Outcome EvalCompare(const AluIn& in) {
  const FloatUnit unit = in.InputUnit();
  switch (in.opcode) {
    case op::s_cmp_i32:
    case op::s_cmp_u32:
      return Decide(in, RelateIntegers(in), SCCMP_LG);
    case op::v_cmp_i16:
    case op::v_cmp_u16:
    case op::v_cmp_i32:
    case op::v_cmp_u32:
    case op::v_cmp_i64:
    case op::v_cmp_u64:
      return Decide(in, RelateIntegers(in), SCCMP_LE);
    case op::v_cmp_f16:
    case op::v_cmp_f32:
    case op::v_cmp_f64:
      return Decide(in, unit.Compare(in.src[0], in.src[1]), SCCMP_NLG);
    case op::v_cmp_class_f16:
      return IsOfClass(unit, in.src[0], in.U32(1));
    // Nothing is flushed: a test that tells denormals from zeros will get the mode that keeps them.
    case op::v_cmp_class_f32:
    case op::v_cmp_class_f64:
      return IsOfClass(unit, unit.QuietNan(in.src[0]), in.U32(1));
    default:
      return {};
  }
}

}  // namespace sc::eval
