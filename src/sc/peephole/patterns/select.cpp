// Selects that are combined with each other, or with the compare that they come from.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// The compare x chooses between its own operands.
bool AsksGreater(const MatchState& s) { return s.Def('x')->cond == SCCMP_GT || s.Def('x')->cond == SCCMP_GE; }
// LT and LE can be treated alike because these tests serve integers only: where a equals b, both
// choices are the same bits. The same goes for GT and GE. EQ, NE and the rest pass neither test,
// as they say nothing about which operand is larger.
bool AsksLess(const MatchState& s) { return s.Def('x')->cond == SCCMP_LT || s.Def('x')->cond == SCCMP_LE; }

// v_cndmask_b32 gives its last operand where the mask bit is set, so a true compare chooses b.
// With a = 7 and b = 3, GT holds and 3 is chosen, the minimum; with LT it would be false and 7 is
// chosen, the maximum. The signed compare goes with the signed result and the unsigned with the
// unsigned one, for 0xffffffff is the smaller of it and 1 in one case and the larger in the other.
constexpr std::string_view kSecondIfTrue =
    "v_cmp_i32|v_cmp_u32 [any cond] a, b -> x;  v_cndmask_b32 x, a, b -> d";
// Here a true compare chooses a, so each condition leads to the opposite of what it gives above:
// GT with 7 and 3 chooses 7, the maximum.
constexpr std::string_view kFirstIfTrue =
    "v_cmp_i32|v_cmp_u32 [any cond] a, b -> x;  v_cndmask_b32 x, b, a -> d";

// The same of floats. Where both compare equal they may be zeros of either sign, so it matters which one is
// chosen, unless one is a constant that tells.
constexpr std::string_view kSecondFloatIfTrue = "v_cmp_f32 [any cond] a, b -> x;  v_cndmask_b32 x, a, b -> d";
// The order of the operands in the new instruction settles what a NaN does, since a compare with
// it is false and the second one is then chosen. NGT chooses a unless a > b, which is b < a ? b :
// a, so that rule has to write v_min_legacy_f32 b, a: if either is a NaN, both forms give a.
constexpr std::string_view kFirstFloatIfTrue = "v_cmp_f32 [any cond] a, b -> x;  v_cndmask_b32 x, b, a -> d";

// Tells whether a and b must have the same bits whenever they compare equal. Then it doesn't
// matter which of them the old and the new form choose in that case.
bool EqualMeansSame(const MatchState& s) {
  const auto isNumberButZero = [&](char value) {
    // The mask covers the exponent. 1.0 is 0x3f800000 and passes; both zeros fail, and so do
    // denormals, which compare equal to zero when they are flushed. A NaN passes too, but it
    // equals nothing, so the case in question doesn't arise. IsImmed is asked first, as only a
    // constant has bits that can be tested here.
    return s.Operand(value)->IsImmed() && (s[value] & 0x7f800000) != 0;
  };
  // One such constant is enough: whatever compares equal to 1.0 is 1.0 itself.
  return isNumberButZero('a') || isNumberButZero('b');
}
// With a bound of 0, what becomes of the extreme loses the sign of another zero.
template <SCCmpCond exact, SCCmpCond otherIfEqual>
bool Asks(const MatchState& s) {
  // The sign bit is left out, so -0.0, which is 0x80000000, counts as zero too.
  const auto isZero = [&](char value) { return s.Operand(value)->IsImmed() && (s[value] & 0x7fffffff) == 0; };
  // This comes before the condition is looked at, so a zero bound is refused even where the
  // condition is the exact one.
  if (isZero('a') || isZero('b')) return false;
  const SCCmpCond cond = s.Def('x')->cond;
  // The exact condition needs no more. The other one differs from it only where a equals b: a <= b
  // ? a : b matches a < b ? a : b except that it then gives a and not b. Each pair in the table
  // must also agree on a NaN, as LT and LE do, both being false, or NGT and NGE, both being true.
  // LT can't be paired with NGE, though they differ in nothing else.
  return cond == exact || (cond == otherIfEqual && EqualMeansSame(s));
}

// clang-format off
constexpr Rule kRules[] = {
  rule(920, "CndmaskToMov", "v_cndmask_b32 m, a, a -> d", "v_mov_b32 a -> d"),
  rule(930, "CndmaskFalseToMov", "v_cndmask_b32 #0, f, t -> d", "v_mov_b32 f -> d"),
  rule(940, "CndmaskTrueToMov", "v_cndmask_b32 #-1, f, t -> d", "v_mov_b32 t -> d"),

  // Several selects become one.
  rule(300, "CndmaskCndmaskToAndCndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, #0, x -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(430, "Cndmaskx0Cndmask0yOrToCndmask",
       "v_cndmask_b32 p, a, #0 -> x;  v_cndmask_b32 p, #0, b -> y;  v_or_b32 x, y -> d",
       "v_cndmask_b32 p, a, b -> d"),
  rule(440, "CndmaskCndmaskOr0xToOrCndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, #0, v -> y;  v_or_b32 x, y -> d",
       "s_or_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(450, "CndmaskCndmaskOr1xToAndCndmask",
       "v_cndmask_b32 p, #-1, v -> x;  v_cndmask_b32 q, #-1, v -> y;  v_or_b32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #-1, v -> d"),
  rule(460, "CndmaskCndmaskOrx0ToAndCndmask",
       "v_cndmask_b32 p, v, #0 -> x;  v_cndmask_b32 q, v, #0 -> y;  v_or_b32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, v, #0 -> d"),
  rule(470, "CndmaskCndmaskOrx1ToOrCndmask",
       "v_cndmask_b32 p, v, #-1 -> x;  v_cndmask_b32 q, v, #-1 -> y;  v_or_b32 x, y -> d",
       "s_or_b64 p, q -> m:b;  v_cndmask_b32 m, v, #-1 -> d"),
  rule(480, "CndmaskCndmaskXor0x0xToXorCndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, #0, v -> y;  v_xor_b32 x, y -> d",
       "s_xor_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(490, "CndmaskCndmaskXor0xx0ToXnorCndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, v, #0 -> y;  v_xor_b32 x, y -> d",
       "s_xnor_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(500, "CndmaskCndmaskAnd0xToAndCndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, #0, v -> y;  v_and_b32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(510, "CndmaskCndmaskAnd1xToOrCndmask",
       "v_cndmask_b32 p, #-1, v -> x;  v_cndmask_b32 q, #-1, v -> y;  v_and_b32 x, y -> d",
       "s_or_b64 p, q -> m:b;  v_cndmask_b32 m, #-1, v -> d"),
  rule(520, "CndmaskCndmaskAndx0ToOrCndmask",
       "v_cndmask_b32 p, v, #0 -> x;  v_cndmask_b32 q, v, #0 -> y;  v_and_b32 x, y -> d",
       "s_or_b64 p, q -> m:b;  v_cndmask_b32 m, v, #0 -> d"),
  rule(530, "CndmaskCndmaskAndx1ToAndCndmask",
       "v_cndmask_b32 p, v, #-1 -> x;  v_cndmask_b32 q, v, #-1 -> y;  v_and_b32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, v, #-1 -> d"),
  rule(540, "CndmaskCndmaskOr0xx0ToOrN2Cndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, v, #0 -> y;  v_or_b32 x, y -> d",
       "s_orn2_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(550, "CndmaskCndmaskAnd0xx0ToAndN2Cndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, v, #0 -> y;  v_and_b32 x, y -> d",
       "s_andn2_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(560, "CndmaskCndmaskAnd0x01ToAndCndmask",
       "v_cndmask_b32 p, #0, v -> x;  v_cndmask_b32 q, #0, #-1 -> y;  v_and_b32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0, v -> d"),
  rule(570, "CndmaskCndmaskAnd0a0xToAndCndmask",
       "v_cndmask_b32 p, #0, #j -> x;  v_cndmask_b32 q, #0, x -> y;  v_and_b32 y, #k -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0, #n -> d")
      .let('n', [](auto& s) { return s['j'] & s['k']; }),
  rule(580, "CndmaskCndmaskCndmaskToCndmask",
       "v_cndmask_b32 p, a, b -> x;  v_cndmask_b32 p, e, f -> y;  v_cndmask_b32 p, x, y -> d",
       "v_cndmask_b32 p, a, f -> d"),
  rule(590, "CndmaskSubbXorToCndmask",
       "v_cndmask_b32 p, #0, #-1 -> x;  v_subb_u32 a, #0, p -> y;  v_xor_b32 x, y -> d",
       "v_sub_i32 #0, a -> n;  v_cndmask_b32 p, a, n -> d"),
  rule(595, "CndmaskXorAddcToCndmask",
       "v_cndmask_b32 p, #0, #-1 -> x;  v_xor_b32 x, a -> y;  v_addc_u32 y, #0, p -> d",
       "v_sub_i32 #0, a -> n;  v_cndmask_b32 p, a, n -> d"),

  // Magnitudes, minima and maxima.
  rule(596, "SignToMed3",
       "v_cmp_i32 [GT] a, #0 -> x;  v_ashr_i32 a, #31 -> s;  v_addc_u32 s, #0, x -> d",
       "v_med3_i32 a, #-1, #1 -> d"),
  rule(597, "CndmaskCndmaskToMed3",
       "v_cmp_i32 [GT] a, #0 -> x;  v_cndmask_b32 x, #0, #1 -> y;  v_cmp_i32 [GT] a, #-1 -> p;"
       "v_cndmask_b32 p, #-1, y -> d",
       "v_med3_i32 a, #-1, #1 -> d"),
  rule(598, "CmpNECndmaskCndmaskToMed3",
       "v_cmp_i32|v_cmp_u32 [NE] a, #0 -> x;  v_cndmask_b32 x, #0, #1 -> y;  v_cmp_i32 [GT] a, #-1 -> p;"
       "v_cndmask_b32 p, #-1, y -> d",
       "v_med3_i32 a, #-1, #1 -> d"),
  rule(599, "CmpLTAshrCndmaskToMed3",
       "v_cmp_i32 [LT] a, #1 -> x;  v_ashr_i32 a, #31 -> s;  v_cndmask_b32 x, #1, s -> d",
       "v_med3_i32 a, #-1, #1 -> d"),
  rule(600, "CmpGESubCndmaskToSubMax",
       "v_cmp_i32 [GE] a, #0 -> x;  v_sub_i32 #0, a -> n;  v_cndmask_b32 x, n, a -> d",
       "v_max_i32 a, n -> d"),
  rule(610, "CmpLTSubCndmaskToSubMax",
       "v_cmp_i32 [LT] a, #0 -> x;  v_sub_i32 #0, a -> n;  v_cndmask_b32 x, a, n -> d",
       "v_max_i32 a, n -> d"),
  rule(620, "CmpGTCndmaskToMin",
       "v_cmp_i32|v_cmp_u32 [GT] a, #j -> x;  v_cndmask_b32 x, a, #k -> d", "v_min_i32|v_min_u32 a, #k -> d")
      .when([](auto& s) {
        // With j = 7 and k = 8, a > 7 ? 8 : a is the minimum of a and 8: 7 stays 7, while 8 and 20
        // give 8. The second test refuses a sum that wrapped, in the signedness of the compare
        // itself. For v_cmp_i32 and j = 0x7fffffff, k would be the smallest number, and k > j
        // fails; for v_cmp_u32 the same happens at 0xffffffff.
        return s['k'] == s['j'] + 1 && EvalCmpInstOnConstants(s.Def('x'), s['k'], s['j']);
      }),
  rule(630, "CmpGEGTCndmaskToMinL", kSecondIfTrue, "v_min_i32|v_min_u32 a, b -> d").when(AsksGreater),
  rule(640, "CmpLELTCndmaskToMaxL", kSecondIfTrue, "v_max_i32|v_max_u32 a, b -> d").when(AsksLess),
  rule(650, "CmpGEGTCndmaskToMaxR", kFirstIfTrue, "v_max_i32|v_max_u32 a, b -> d").when(AsksGreater),
  rule(660, "CmpLELTCndmaskToMinR", kFirstIfTrue, "v_min_i32|v_min_u32 a, b -> d").when(AsksLess),
  // min_legacy a, b: a < b ? a : b. max_legacy a, b: a >= b ? a : b.
  rule(661, "CmpCndmaskToMinLegacy1", kFirstFloatIfTrue, "v_min_legacy_f32 a, b -> d")
      .when(Asks<SCCMP_LT, SCCMP_LE>),
  rule(662, "CmpCndmaskToMinLegacy2", kFirstFloatIfTrue, "v_min_legacy_f32 b, a -> d")
      .when(Asks<SCCMP_NGT, SCCMP_NGE>),
  rule(663, "CmpCndmaskToMaxLegacy1", kFirstFloatIfTrue, "v_max_legacy_f32 a, b -> d")
      .when(Asks<SCCMP_GE, SCCMP_GT>),
  rule(664, "CmpCndmaskToMaxLegacy2", kFirstFloatIfTrue, "v_max_legacy_f32 b, a -> d")
      .when(Asks<SCCMP_NLE, SCCMP_NLT>),
  rule(665, "CmpCndmaskToMinLegacy3", kSecondFloatIfTrue, "v_min_legacy_f32 a, b -> d")
      .when(Asks<SCCMP_NLT, SCCMP_NLE>),
  rule(666, "CmpCndmaskToMinLegacy4", kSecondFloatIfTrue, "v_min_legacy_f32 b, a -> d")
      .when(Asks<SCCMP_GT, SCCMP_GE>),
  rule(667, "CmpCndmaskToMaxLegacy3", kSecondFloatIfTrue, "v_max_legacy_f32 a, b -> d")
      .when(Asks<SCCMP_NGE, SCCMP_NGT>),
  rule(668, "CmpCndmaskToMaxLegacy4", kSecondFloatIfTrue, "v_max_legacy_f32 b, a -> d")
      .when(Asks<SCCMP_LE, SCCMP_LT>),
  rule(670, "AshrAddXorToSubMax",
       "v_ashr_i32 a, #31 -> x;  v_add_i32 x, a -> y;  v_xor_b32 y, x -> d",
       "v_sub_i32 #0, a -> n;  v_max_i32 n, a -> d"),

  // Single bits.
  rule(680, "LshrCmpCndmaskToMov",
       "v_lshr_b32 a, #31 -> x;  v_cmp_i32|v_cmp_u32 [NE] x, #0 -> y;  v_cndmask_b32 y, #0, #1 -> d",
       "v_mov_b32 x -> d"),
  rule(690, "AndCmpCndmaskToMov",
       "v_and_b32 a, #1 -> x;  v_cmp_i32|v_cmp_u32 [NE] x, #0 -> y;  v_cndmask_b32 y, #0, #1 -> d",
       "v_mov_b32 x -> d"),
  rule(700, "BfeCmpCndmaskToMov",
       "v_bfe_u32 a, b, #1 -> x;  v_cmp_i32|v_cmp_u32 [NE] x, #0 -> y;  v_cndmask_b32 y, #0, #1 -> d",
       "v_mov_b32 x -> d"),
  rule(710, "LshrNotCndmaskAndToCmpAndCndmask",
       "v_lshr_b32 a, #31 -> x;  v_not_b32 x -> y;  v_cndmask_b32 p, #0, y -> z;  v_and_b32 z, #1 -> d",
       "v_cmp_i32 [GE] a, #0 -> q;  s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0, #1 -> d"),
};
// clang-format on

}  // namespace

// The rules for selects joined by an operation can be checked by trying the four states of p and
// q. For the xor of (p, 0, v) and (q, v, 0), equal masks leave v and unequal ones leave v ^ v or 0
// ^ 0, hence s_xnor_b64. The arithmetic ones can be checked with numbers: in AshrAddXorToSubMax, a
// = -5 gives x = -1, y = -6 and d = 5, as the maximum of 5 and -5 does, and 0x80000000 stays
// itself in both forms.
constexpr RuleFamily kSelectRules = kRules;

}  // namespace sc
