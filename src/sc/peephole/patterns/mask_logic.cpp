// Compares of selects become logic on the selects' lane masks.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// The root compares a select of f and t, or two nested ones that have z as well, with k.
bool HoldsFor(const MatchState& s, char value) { return EvalCmpInstOnConstants(s.Root(), s[value], s['k']); }
template <bool whenClear, bool whenSet>
bool Gives(const MatchState& s) {
  return HoldsFor(s, 'f') == whenClear && HoldsFor(s, 't') == whenSet;
}
bool HoldsOnlyForInnerSet(const MatchState& s) { return Gives<false, true>(s) && !HoldsFor(s, 'z'); }

// The root compares a select by p of f and t with one by q of F and T. Bit 2p + q of the table is its result.
constexpr uint32_t kP = 0b1100, kQ = 0b1010, kAlways = 0b1111;
uint32_t EvalCmpTruthTable(const MatchState& s) {
  uint32_t table = 0;
  for (uint32_t row = 0; row < 4; ++row)
    table |= uint32_t{EvalCmpInstOnConstants(s.Root(), s[row & 2 ? 't' : 'f'], s[row & 1 ? 'T' : 'F'])}
             << row;
  return table;
}
template <uint32_t table>
bool Computes(const MatchState& s) {
  return EvalCmpTruthTable(s) == (table & kAlways);
}

// The operation that gives the compare's table from these two, or op::none.
template <uint32_t a, uint32_t b>
SCOpcode LogicOf(const MatchState& s) {
  constexpr struct {
    uint32_t table;
    SCOpcode opcode;
  } kLogic[] = {{a & b, op::s_and_b64}, {~(a & b), op::s_nand_b64}, {a & ~b, op::s_andn2_b64},
                {a | b, op::s_or_b64},  {~(a | b), op::s_nor_b64},  {a | ~b, op::s_orn2_b64},
                {a ^ b, op::s_xor_b64}, {~(a ^ b), op::s_xnor_b64}};
  const uint32_t table = EvalCmpTruthTable(s);
  for (const auto& logic : kLogic)
    if ((logic.table & kAlways) == table) return logic.opcode;
  return op::none;
}

constexpr std::string_view kOneSelect = "v_cndmask_b32 p, #f, #t -> x;  Compare32 [any cond] x, #k -> d";
constexpr std::string_view kTwoSelects =
    "v_cndmask_b32 p, #f, #t -> x;  v_cndmask_b32 q, #F, #T -> y;  Compare32 [any cond] x, y -> d";

// clang-format off
constexpr Rule kRules[] = {
  // Flags of 0.0 and 1.0. A NaN makes the first compare false, and so its opposite true.
  rule(190, "CmpCndmaskCmpToCmp1",
       "v_cmp_f32 [GE] -a, #0.0 -> x;  v_cndmask_b32 x, #0.0, #1.0 -> y;  v_cmp_f32 [NE] y, -y -> d",
       "v_cmp_f32 [LE] a, #0.0 -> d"),
  rule(200, "CmpCndmaskCmpToCmp2",
       "v_cmp_f32 [GE] -a, #0.0 -> x;  v_cndmask_b32 x, #1.0, #0.0 -> y;  v_cmp_f32 [NE] y, -y -> d",
       "v_cmp_f32 [NLE] a, #0.0 -> d"),
  rule(210, "CmpCndmaskAddCmpToCmpOr",
       "v_cmp_f32 [GE] b, #0.0 -> u;  v_cndmask_b32 u, #0.0, #1.0 -> v;"
       "v_cmp_f32 [GE] a, #0.0 -> x;  v_cndmask_b32 x, #0.0, #1.0 -> y;"
       "v_add_f32 v, -y -> w;  v_add_f32 w, #-0.5 -> z;  v_cmp_f32 [LT] z, #0.0 -> d",
       "v_cmp_f32 [NGE] b, #0.0 -> m;  s_or_b64 m, x -> d"),

  rule(220, "CndmaskCmpToMovL", kOneSelect, "s_mov_b64 p -> d").when(Gives<false, true>),
  rule(230, "CndmaskCmpToNotL", kOneSelect, "s_not_b64 p -> d").when(Gives<true, false>),
  rule(240, "CndmaskCmpToTrueL", kOneSelect, "s_mov_b64 #-1 -> d").when(Gives<true, true>),
  rule(250, "CndmaskCmpToFalseL", kOneSelect, "s_mov_b64 #0 -> d").when(Gives<false, false>),

  rule(260, "CndmaskCndmaskCmpToAndIU",
       "v_cndmask_b32 p, #0, #t -> x;  v_cndmask_b32 q, #0, x -> y;  v_cmp_i32|v_cmp_u32 [NE] y, #0 -> d",
       "s_and_b64 p, q -> d")
      .when([](auto& s) { return s['t'] != 0; }),
  rule(270, "CndmaskCndmaskCmpToAndF",
       "v_cndmask_b32 p, #f, #t -> x;  v_cndmask_b32 q, #z, x -> y;  v_cmp_f32 [NE] y, #k -> d",
       "s_and_b64 p, q -> d")
      .when(HoldsOnlyForInnerSet),
  rule(280, "CndmaskCndmaskCmpToAndN2IU",
       "v_cndmask_b32 p, #0, #t -> x;  v_cndmask_b32 q, x, #0 -> y;  v_cmp_i32|v_cmp_u32 [NE] y, #0 -> d",
       "s_andn2_b64 p, q -> d")
      .when([](auto& s) { return s['t'] != 0; }),
  rule(290, "CndmaskCndmaskCmpToAndN2F",
       "v_cndmask_b32 p, #f, #t -> x;  v_cndmask_b32 q, x, #z -> y;  v_cmp_f32 [NE] y, #k -> d",
       "s_andn2_b64 p, q -> d")
      .when(HoldsOnlyForInnerSet),

  rule(310, "Cndmask0xCmpEQToCmpOrN2",
       "v_cndmask_b32 p, #0, a -> x;  Compare32 [EQ] x, #0 -> d",
       "Compare32 [EQ] a, #0 -> m;  s_orn2_b64 m, p -> d"),
  rule(320, "Cndmaskx0CmpEQToCmpOr",
       "v_cndmask_b32 p, a, #0 -> x;  Compare32 [EQ] x, #0 -> d",
       "Compare32 [EQ] a, #0 -> m;  s_or_b64 m, p -> d"),
  rule(330, "Cndmask0xCmpNEToCmpAnd",
       "v_cndmask_b32 p, #0, a -> x;  Compare32 [NE] x, #0 -> d",
       "Compare32 [NE] a, #0 -> m;  s_and_b64 m, p -> d"),
  rule(340, "Cndmaskx0CmpNEToCmpAndN2",
       "v_cndmask_b32 p, a, #0 -> x;  Compare32 [NE] x, #0 -> d",
       "Compare32 [NE] a, #0 -> m;  s_andn2_b64 m, p -> d"),

  rule(350, "CndmaskCndmaskCmpToLogical", kTwoSelects, "s_and_b64 p, q -> d")
      .when([](auto& s) { return LogicOf<kP, kQ>(s) != op::none; })
      .then([](auto& s) { s.Made()->SetOpcode(LogicOf<kP, kQ>(s)); }),
  rule(360, "CndmaskCndmaskCmpToLogicalSwapped", kTwoSelects, "s_andn2_b64 q, p -> d")
      .when([](auto& s) { return Computes<kQ & ~kP>(s) || Computes<kQ | ~kP>(s); })
      .then([](auto& s) { s.Made()->SetOpcode(LogicOf<kQ, kP>(s)); }),
  rule(370, "CndmaskCndmaskCmpToFalse", kTwoSelects, "s_mov_b64 #0 -> d").when(Computes<0>),
  rule(380, "CndmaskCndmaskCmpToTrue", kTwoSelects, "s_mov_b64 #-1 -> d").when(Computes<kAlways>),
  rule(390, "CndmaskCndmaskCmpToMov1", kTwoSelects, "s_mov_b64 p -> d").when(Computes<kP>),
  rule(400, "CndmaskCndmaskCmpToMov2", kTwoSelects, "s_mov_b64 q -> d").when(Computes<kQ>),
  rule(410, "CndmaskCndmaskCmpToNot1", kTwoSelects, "s_not_b64 p -> d").when(Computes<~kP>),
  rule(420, "CndmaskCndmaskCmpToNot2", kTwoSelects, "s_not_b64 q -> d").when(Computes<~kQ>),
};
// clang-format on

}  // namespace

constexpr RuleFamily kMaskLogicRules = kRules;

}  // namespace sc
