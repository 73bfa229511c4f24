// Chains of masks become one, and values that share a dword between them an insert.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

uint32_t EitherMask(const MatchState& s) { return s['m'] | s['k']; }
bool MasksAreApart(const MatchState& s) { return (s['m'] & s['k']) == 0; }

constexpr std::string_view kTwoMasked = "v_and_b32 a, #m -> x;  v_and_b32 b, #k -> y;  v_or_b32 x, y -> d";

// clang-format off
constexpr Rule kRules[] = {
  rule(2390, "AndAndToAnd", "v_and_b32 a, #m -> x;  v_and_b32 x, #k -> d", "v_and_b32 a, #n -> d")
      .let('n', [](auto& s) { return s['m'] & s['k']; }),
  rule(2400, "AndAndOrToAnd",
       "v_and_b32 a, #m -> x;  v_and_b32 a, #k -> y;  v_or_b32 x, y -> d", "v_and_b32 a, #n -> d")
      .let('n', EitherMask),
  rule(2410, "AndAndAddToAnd",
       "v_and_b32 a, #m -> x;  v_and_b32 a, #k -> y;  v_add_i32 x, y -> d", "v_and_b32 a, #n -> d")
      .when(MasksAreApart).let('n', EitherMask),
  rule(2430, "AndLshlAndToLshlAnd",
       "v_and_b32 a, #m -> x;  v_lshl_b32 x, #j -> y;  v_and_b32 y, #k -> d",
       "v_lshl_b32 a, #j -> t;  v_and_b32 t, #n -> d")
      .let('n', [](auto& s) { return s['m'] << s.Amount('j') & s['k']; }),
  rule(2440, "AndAndOrToOrAnd",
       "v_and_b32 a, m -> x;  v_and_b32 b, m -> y;  v_or_b32 x, y -> d",
       "v_or_b32 a, b -> t;  v_and_b32 t, m -> d"),
  rule(2540, "MaskBitLogicalMaskToBitLogicalMask",
       "v_and_b32 a, #m -> x;  Logic x, b -> y;  v_and_b32 y, #k -> d",
       "Logic a, b -> t;  v_and_b32 t, #k -> d")
      .when([](auto& s) { return HasAllBits(s['m'], s['k']); }),
  rule(2550, "BfeBitLogicalMaskToBitLogicalMask",
       "v_bfe_i32 a, #0, #w -> x;  Logic x, b -> y;  v_and_b32 y, #k -> d",
       "Logic a, b -> t;  v_and_b32 t, #k -> d")
      .when([](auto& s) { return HasAllBits(LowBits(s.Amount('w')), s['k']); }),

  rule(2450, "AndAndOrToBfi", kTwoMasked, "v_bfi_b32 #m, a, b -> d")
      .when([](auto& s) { return s['m'] == ~s['k']; }),
  rule(2500, "AndAndOrToAndBfi", kTwoMasked, "v_bfi_b32 #k, b, x -> d").when(MasksAreApart),
  rule(2510, "NotAndAndOrToBfi",
       "v_not_b32 m -> x;  v_and_b32 a, m -> y;  v_and_b32 b, x -> z;  v_or_b32 y, z -> d",
       "v_bfi_b32 m, a, b -> d"),
  rule(2520, "AndBfiToBfiL", "v_and_b32 a, #m -> x;  v_bfi_b32 #k, x, b -> d", "v_bfi_b32 #k, a, b -> d")
      .when([](auto& s) { return HasAllBits(s['m'], s['k']); }),
  rule(2530, "AndBfiToBfiR", "v_and_b32 a, #m -> x;  v_bfi_b32 #k, b, x -> d", "v_bfi_b32 #k, b, a -> d")
      .when([](auto& s) { return HasAllBits(s['m'], ~s['k']); }),
  rule(2532, "BfeBfiToBfiL",
       "v_bfe_i32|v_bfe_u32 a, #0, #w -> x;  v_bfi_b32 #k, x, b -> d", "v_bfi_b32 #k, a, b -> d")
      .when([](auto& s) { return HasAllBits(LowBits(s.Amount('w')), s['k']); }),
  rule(2534, "BfeBfiToBfiR",
       "v_bfe_i32|v_bfe_u32 a, #0, #w -> x;  v_bfi_b32 #k, b, x -> d", "v_bfi_b32 #k, b, a -> d")
      .when([](auto& s) { return HasAllBits(LowBits(s.Amount('w')), ~s['k']); }),
  rule(2630, "BfiInvertMask", "v_bfi_b32 #k, a, b -> d", "v_bfi_b32 #n, b, a -> d")
      .when([](auto& s) {
        return !s.Target().CanEncodeImmediate32(s['k']) && s.Target().CanEncodeImmediate32(~s['k']);
      })
      .let('n', [](auto& s) { return ~s['k']; }),
};
// clang-format on

}  // namespace

constexpr RuleFamily kMaskRules = kRules;

}  // namespace sc
