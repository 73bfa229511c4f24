// Compares get simpler operands, and take in the negations and tests around them.
#include <cmath>

#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

uint32_t HighHalf(const MatchState& s) { return static_cast<uint32_t>(s.Wide('k') >> 32); }

template <bool result>
bool AlwaysGives(const MatchState& s) {
  return s.Root()->GetInputWidth(0) >= 4 &&
         EvalCmpInstOnConstants(s.Root(), s.Wide('j'), s.Wide('k')) == result;
}

// The compare x asks which value is greater, and so is false for a NaN.
bool IsOrdered(const MatchState& s) { return s.Def('x')->cond >= SCCMP_GT && s.Def('x')->cond <= SCCMP_LE; }
void HoldForNan(const MatchState& s) {
  constexpr SCCmpCond kOrUnordered[] = {SCCMP_NLE, SCCMP_NLT, SCCMP_NGE, SCCMP_NGT};  // GT, GE, LT, LE
  s.Made()->cond = kOrUnordered[s.Def('x')->cond - SCCMP_GT];
}
bool IsFalseForNan(const MatchState& s) {
  const SCCmpCond cond = s.Def('x')->cond;
  return IsOrdered(s) || cond == SCCMP_EQ || cond == SCCMP_LG;
}
bool ComparesWithNan(const MatchState& s) {
  const uint64_t bits = s.Wide('k');
  return s.Def('x')->Is(op::v_cmp_f32) ? std::isnan(s.Float('k')) : std::isnan(kcl::loadAs<double>(&bits));
}

bool TestsEquality(const MatchState& s) { return s.Root()->cond == SCCMP_EQ || s.Root()->cond == SCCMP_NE; }

// clang-format off
constexpr Rule kRules[] = {
  // The other rules look for a constant in the second place.
  rule(180, "CmpSwapOperands", "Compare [any cond] #k, a:r -> d", "Compare [mirrored] a, #k -> d"),

  rule(720, "NotCndmaskToCndmask",
       "s_not_b64 m -> x;  v_cndmask_b32 x, f, t -> d", "v_cndmask_b32 m, t, f -> d"),
  rule(730, "NotIfToIf", "s_not_b64 m -> x;  if_th_bit0|if_th_bit1 x", "if_th_bit1|if_th_bit0 m"),
  rule(740, "NotKillzToKillnz", "s_not_b64 m -> x;  killz x, ... -> d", "killnz m, ... -> d"),
  rule(750, "CmpNotToCmp", "Compare [any cond] a, b -> x;  s_not_b64 x -> d", "Compare [inverse] a, b -> d"),
  rule(760, "CmpIfToNotCmpIf",
       "Compare [any cond] a, b -> x;  if_th_bit0 x", "Compare [inverse] a, b -> x;  if_th_bit1 x")
      .when([](auto& s) {
        return !s.Root()->block->region->IsIfWithBreak() && NumUses(s.Operand('x')) == 1;
      }),
  // The short form of a select has room for a constant only where the bit is clear.
  rule(770, "CmpCndmaskInvertCondition",
       "Compare [any cond] a, b -> x;  v_cndmask_b32 x, f:v, #k -> d",
       "Compare [inverse] a, b -> m;  v_cndmask_b32 m, #k, f -> d")
      .when([](auto& s) { return s.Target().CanEncodeImmediate32(s['k']); }),
  rule(780, "NotCmpToCmpL",
       "v_not_b32 a -> x;  v_cmp_i32|v_cmp_u32 [any cond] x, #k -> d",
       "v_cmp_i32|v_cmp_u32 [mirrored] a, #n -> d")
      .let('n', [](auto& s) { return ~s['k']; }),
  rule(790, "AddCmpToCmpL",
       "v_add_i32 a, #j -> x;  v_cmp_i32|v_cmp_u32 [any cond] x, #k -> d",
       "v_cmp_i32|v_cmp_u32 [same cond] a, #n -> d")
      .worth(0).when(TestsEquality)
      .let('n', [](auto& s) { return s['k'] - s['j']; }),

  // Tests of the sign.
  rule(800, "AndCmpToCmpLT",
       "v_and_b32 a, #0x80000000 -> x;  v_cmp_i32|v_cmp_u32 [NE] x, #0 -> d", "v_cmp_i32 [LT] a, #0 -> d"),
  rule(810, "AndCmpToCmpGE",
       "v_and_b32 a, #0x80000000 -> x;  v_cmp_i32|v_cmp_u32 [EQ] x, #0 -> d", "v_cmp_i32 [GE] a, #0 -> d"),
  rule(820, "ShrCmpIToCmpLT",
       "v_ashr_i32|v_lshr_b32 a, #31 -> x;  v_cmp_i32 [NE] x, #0 -> d", "v_cmp_i32 [LT] a, #0 -> d"),
  rule(830, "ShrCmpUToCmpLT",
       "v_ashr_i32|v_lshr_b32 a, #31 -> x;  v_cmp_u32 [NE] x, #0 -> d", "v_cmp_i32 [LT] a, #0 -> d"),
  rule(840, "ShrCmpIToCmpGE",
       "v_ashr_i32|v_lshr_b32 a, #31 -> x;  v_cmp_i32 [EQ] x, #0 -> d", "v_cmp_i32 [GE] a, #0 -> d"),
  rule(850, "ShrCmpUToCmpGE",
       "v_ashr_i32|v_lshr_b32 a, #31 -> x;  v_cmp_u32 [EQ] x, #0 -> d", "v_cmp_i32 [GE] a, #0 -> d"),
  rule(860, "LshrXorCmpToCmpGE",
       "v_lshr_b32 a, #31 -> x;  v_xor_b32 x, #1 -> y;  v_cmp_i32|v_cmp_u32 [NE] y, #0 -> d",
       "v_cmp_i32 [GE] a, #0 -> d"),
  rule(870, "LshrXorCmpToCmpLT",
       "v_lshr_b32 a, #31 -> x;  v_xor_b32 x, #1 -> y;  v_cmp_i32|v_cmp_u32 [EQ] y, #0 -> d",
       "v_cmp_i32 [LT] a, #0 -> d"),

  // a % 2 == 1, with a sign: odd, and not below 0.
  rule(875, "OddRestCmpToAndCmp",
       "v_lshr_b32 a, #31 -> s;  v_add_i32 a, s -> x;  v_and_b32 x, #-2 -> y;  v_sub_i32 a, y -> z;"
       "v_cmp_i32|v_cmp_u32 [any cond] z, #1 -> d",
       "v_and_b32 a, #0x80000001 -> t;  v_cmp_i32|v_cmp_u32 [same cond] t, #1 -> d")
      .when(TestsEquality),

  // Where one half is equal the other decides, the low one as an unsigned number.
  rule(880, "Cmp64ToCmp32L",
       "merge a, #j -> x;  v_cmp_i64|v_cmp_u64 [any cond] x, #k -> d", "v_cmp_u32 [same cond] a, #n -> d")
      .when([](auto& s) { return s['j'] == HighHalf(s); }).let('n', [](auto& s) { return s['k']; }),
  rule(890, "Cmp64ToCmp32H",
       "merge #j, a -> x;  v_cmp_i64|v_cmp_u64 [any cond] x, #k -> d",
       "v_cmp_i32|v_cmp_u32 [same cond] a, #n -> d")
      .when([](auto& s) { return s['j'] == s['k']; }).let('n', HighHalf),
  rule(900, "CmpFalseToMov", "Compare [any cond] #j, #k -> d", "s_mov_b64 #0 -> d").when(AlwaysGives<false>),
  rule(910, "CmpTrueToMov", "Compare [any cond] #j, #k -> d", "s_mov_b64 #-1 -> d").when(AlwaysGives<true>),

  // A value differs from itself when it is a NaN.
  rule(1320, "CmpOrNanToCmp1",
       "v_cmp_f32|v_cmp_f64 [any cond] a, b -> x;  v_cmp_f32|v_cmp_f64 [NE] a, a -> y;"
       "v_cmp_f32|v_cmp_f64 [NE] b, b -> z;  s_or_b64 x, y -> w;  s_or_b64 z, w -> d",
       "v_cmp_f32|v_cmp_f64 a, b -> d")
      .when(IsOrdered).then(HoldForNan),
  rule(1330, "CmpOrNanToCmp2",
       "v_cmp_f32|v_cmp_f64 [any cond] a, b -> x;  v_cmp_f32|v_cmp_f64 [NE] b, b -> y;"
       "v_cmp_f32|v_cmp_f64 [NE] a, a -> z;  s_or_b64 x, y -> w;  s_or_b64 z, w -> d",
       "v_cmp_f32|v_cmp_f64 a, b -> d")
      .when(IsOrdered).then(HoldForNan),
  rule(1340, "CmpOrNanToCmp3",
       "v_cmp_f32|v_cmp_f64 [any cond] a, #k -> x;  v_cmp_f32|v_cmp_f64 [NE] a, a -> y;  s_or_b64 x, y -> d",
       "v_cmp_f32|v_cmp_f64 a, #k -> d")
      .when([](auto& s) { return IsOrdered(s) && !ComparesWithNan(s); }).then(HoldForNan),
  rule(1345, "CmpOrNanToCmp4",
       "v_cmp_f32|v_cmp_f64 [any cond] a, b -> x;  v_cmp_f32|v_cmp_f64 [NE] a, a -> y;"
       "v_cmp_f32|v_cmp_f64 [NE] b, b -> z;  s_or_b64 y, z -> w;  s_or_b64 w, x -> d",
       "v_cmp_f32|v_cmp_f64 a, b -> d")
      .when(IsOrdered).then(HoldForNan),
  rule(1346, "CmpAndNumberToCmp1",
       "v_cmp_f32|v_cmp_f64 [any cond] a, b -> x;  v_cmp_f32|v_cmp_f64 [EQ] a, a -> y;  s_and_b64 x, y -> d",
       "s_mov_b64 x -> d")
      .when(IsFalseForNan),
  rule(1347, "CmpAndNumberToCmp2",
       "v_cmp_f32|v_cmp_f64 [any cond] a, b -> x;  v_cmp_f32|v_cmp_f64 [EQ] b, b -> y;  s_and_b64 x, y -> d",
       "s_mov_b64 x -> d")
      .when(IsFalseForNan),
  // The two lowest bits of a class stand for NaNs.
  rule(1348, "ClassOrNanToClass",
       "v_cmp_class_f32|v_cmp_class_f64 a, #k -> x;  v_cmp_f32|v_cmp_f64 [NE] a, a -> y;  s_or_b64 x, y -> d",
       "v_cmp_class_f32|v_cmp_class_f64 a, #n -> d")
      .let('n', [](auto& s) { return s['k'] | 3; }),
};
// clang-format on

}  // namespace

constexpr RuleFamily kCompareRules = kRules;

}  // namespace sc
