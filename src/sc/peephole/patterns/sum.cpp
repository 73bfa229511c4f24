// Sums with zero, with constants and with negated values; sums that a carry can take in.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// The sum wraps at 32 bits, as the chip's does: 5 and 0xFFFFFFFB give 0, which is how rule 3140
// finds two additions that cancel.
uint32_t Sum(const MatchState& s) { return s['j'] + s['k']; }

// A vector instruction can't read both a scalar register and a literal.
bool SumNeedsNoMove(const MatchState& s) {
  // The joined sum is refused only if a is scalar, the sum needs a literal and j did not. With j =
  // 60 and k = 10, say, 60 may fit in the instruction and 70 may not, so a would first have to be
  // moved to a vector register. If j needed a literal already, the join makes nothing worse; k
  // doesn't count, as it is added to x, not to a.
  return !s.Operand('a')->IsScalar() || s.Target().CanEncodeImmediate32(Sum(s)) ||
         !s.Target().CanEncodeImmediate32(s['j']);
}

// clang-format off
constexpr Rule kRules[] = {
  rule(3180, "AddZeroToMov", "v_add_i32|v_sub_i32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(3190, "SAddZeroToMov", "s_add_i32|s_sub_i32 a, #0 -> d", "s_mov_b32 a -> d"),
  rule(1930, "AndN2AddZeroToMov", "s_andn2_b32 a, b -> x;  s_add_i32 x, #0 -> d", "s_andn2_b32 a, b -> d"),
  rule(3200, "AddToMov", "v_add_i32 #j, #k -> d", "v_mov_b32 #n -> d").let('n', Sum),
  rule(3230, "SAddToMov", "s_add_i32 #j, #k -> d", "s_mov_b32 #n -> d").let('n', Sum),
  rule(3140, "AddAddToMov", "v_add_i32 a, #j -> x;  v_add_i32 x, #k -> d", "v_mov_b32 a -> d")
      .when([](auto& s) { return Sum(s) == 0; }),
  rule(3150, "AddAddToAdd", "v_add_i32 a, #j -> x;  v_add_i32 x, #k -> d", "v_add_i32 a, #n -> d")
      .when(SumNeedsNoMove).let('n', Sum),
  rule(3160, "SAddSAddToAdd",
       "s_add_i32 a, #j -> x;  s_add_i32 x, #k -> d", "s_add_i32 a, #n -> d").let('n', Sum),
  rule(3170, "AddImmedAddToAddAddImmed",
       "v_add_i32 a, #k -> x;  v_add_i32 x, b:r -> d", "v_add_i32 a, b -> t;  v_add_i32 t, #k -> d"),

  rule(3120, "SubAddToSub", "v_sub_i32 #0, a -> x;  v_add_i32 x, b -> d", "v_sub_i32 b, a -> d"),
  rule(3130, "Sub16Add16ToSub16", "v_sub_u16 #0, a -> x;  v_add_u16 x, b -> d", "v_sub_u16 b, a -> d"),
  rule(3240, "NotAddToSub", "v_not_b32 a -> x;  v_add_i32 x, #k -> d", "v_sub_i32 #n, a -> d")
      .let('n', [](auto& s) { return s['k'] - 1; }),

  // These add a third value for nothing.
  rule(3242, "BcntAddToBcnt", "v_bcnt_u32_b32 a, #0 -> x;  v_add_i32 x, b -> d", "v_bcnt_u32_b32 a, b -> d"),
  rule(3244, "SadAddToSad", "v_sad_u32 a, b, #0 -> x;  v_add_i32 x, c -> d", "v_sad_u32 a, b, c -> d"),

  // Distances of numbers without a sign.
  rule(3246, "SubMaxToSad",
       "v_sub_i32 a, b -> x;  v_sub_i32 #0, x -> y;  v_max_i32 x, y -> d", "v_sad_u32 a, b, #0 -> d")
      .when([](auto& s) {
        // With both values below 2^31 the signed difference has its true sign, so the larger of it
        // and its negative is the distance. Without the limit, a = 0xC0000000 and b = 0 would give
        // 0x40000000 by v_max_i32 but 0xC0000000 by v_sad_u32. Rules 3247 and 3248 compare without
        // sign and need no limit.
        return OperandIsZeroExtended(s.Read('a'), 31) && OperandIsZeroExtended(s.Read('b'), 31);
      }),
  rule(3247, "SubIfGreaterToSad",
       "v_sub_i32 a, b -> x;  v_sub_i32 b, a -> y;  v_cmp_u32 [any cond] a, b -> c;  v_cndmask_b32 c, y, x -> d",
       "v_sad_u32 a, b, #0 -> d")
      .when([](auto& s) { return s.Def('c')->cond == SCCMP_GT || s.Def('c')->cond == SCCMP_GE; }),
  rule(3248, "SubIfLessToSad",
       "v_sub_i32 a, b -> x;  v_sub_i32 b, a -> y;  v_cmp_u32 [any cond] a, b -> c;  v_cndmask_b32 c, x, y -> d",
       "v_sad_u32 a, b, #0 -> d")
      .when([](auto& s) { return s.Def('c')->cond == SCCMP_LT || s.Def('c')->cond == SCCMP_LE; }),

  rule(3570, "AddcAddToAddc", "v_addc_u32 a, #0, c -> x;  v_add_i32 x, b -> d", "v_addc_u32 a, b, c -> d"),
  rule(3580, "AddAddcToAddc", "v_add_i32 a, b -> x;  v_addc_u32 x, #0, c -> d", "v_addc_u32 a, b, c -> d"),
  rule(3590, "SubbSubToSubb", "v_subb_u32 a, #0, c -> x;  v_sub_i32 x, b -> d", "v_subb_u32 a, b, c -> d"),
  rule(3600, "SubSubbToSubb", "v_sub_i32 a, b -> x;  v_subb_u32 x, #0, c -> d", "v_subb_u32 a, b, c -> d"),

  // Floats: the sign of a zero may change.
  rule(3110, "SubToMovNeg32", "v_sub_f32 #0.0, a -> d", "v_mov_b32 -a -> d").unlessIeee(),
  rule(3210, "AddFltZeroToMove", "v_add_f32 ~a, #0.0 -> d", "v_mov_b32 ~a -> d").unlessIeee(),
  rule(3220, "AddDblZeroToMove", "v_add_f64 ~a, #0.0 -> d", "v_mov_b64 ~a -> d").unlessIeee(),
};
// clang-format on

}  // namespace

// Rule 3240 rests on ~a being -a - 1: for a = 2 and k = 5, -3 + 5 is 2, and so is 4 - 2. Rule 3170
// moves the constant to the outer addition, where rule 3150 can join it with a constant added
// next.
constexpr RuleFamily kSumRules = kRules;

}  // namespace sc
