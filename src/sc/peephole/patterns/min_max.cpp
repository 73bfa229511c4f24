// Minima and maxima that are known, of three values, and between bounds.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

bool MayKeepDenormals(const MatchState& s) { return AllowDenorm(s.Alu('d')); }
bool HaveSameModes(const MatchState& s) { return s.Alu('x')->denormMode == s.Alu('d')->denormMode; }

// A maximum sets the lower bound l, a minimum the upper bound u. Bounds that are NaNs are neither.
template <class T>
T Bound(const MatchState& s, char letter) {
  const uint32_t bits = s[letter];
  return kcl::loadAs<T>(&bits);
}
// A median reads at most one literal, from a scalar register; the other would take a move more.
template <class T>
bool LeaveRoom(const MatchState& s) {
  return Bound<T>(s, 'l') < Bound<T>(s, 'u') &&
         (s.Target().CanEncodeImmediate32(s['l']) || s.Target().CanEncodeImmediate32(s['u']));
}
template <class T>
bool LeaveNone(const MatchState& s) {
  return Bound<T>(s, 'l') >= Bound<T>(s, 'u');
}

// clang-format off
constexpr Rule kRules[] = {
  rule(3030, "MaxToMovAbs32", "v_max_f32|v_max_legacy_f32 a, -a -> d", "v_mov_b32 |a| -> d")
      .when(MayKeepDenormals),
  rule(3040, "MinToMovNeg32", "v_min_f32|v_min_legacy_f32 a, -a -> d", "v_mov_b32 -|a| -> d")
      .when(MayKeepDenormals),
  rule(3050, "MaxToMovAbs64", "v_max_f64 a, -a -> d", "v_mov_b64 |a| -> d").when(MayKeepDenormals),
  rule(3060, "MinToMovNeg64", "v_min_f64 a, -a -> d", "v_mov_b64 -|a| -> d").when(MayKeepDenormals),
  rule(3070, "MaxMinToMovAbs32",
       "v_max_f32|v_min_f32|v_max_legacy_f32|v_min_legacy_f32 |a|, |a| -> d", "v_mov_b32 |a| -> d")
      .when(MayKeepDenormals),
  rule(3080, "MaxMinToMovAbs64", "v_max_f64|v_min_f64 |a|, |a| -> d", "v_mov_b64 |a| -> d")
      .when(MayKeepDenormals),
  rule(3090, "MaxMinToMovNeg32",
       "v_max_f32|v_min_f32|v_max_legacy_f32|v_min_legacy_f32 -a, -a -> d", "v_mov_b32 -a -> d")
      .when(MayKeepDenormals),
  rule(3100, "MaxMinToMovNeg64", "v_max_f64|v_min_f64 -a, -a -> d", "v_mov_b64 -a -> d")
      .when(MayKeepDenormals),

  // What an extreme would hand through is flushed in front of it.
  rule(3245, "FlushedMulOneToMov", "v_mul_f32 [any round] ~a, #1.0 -> d", "v_mov_b32 ~a -> d")
      .when([](auto& s) { return HasNoDenormals(s.Read('a')); }),

  rule(3250, "MaxWithSelfToMov", "MaxMin a, a -> d", "v_mov_b32 a -> d"),
  rule(3260, "MaxUWithMaxToMov", "v_max_u32 a, #0xffffffff -> d", "v_mov_b32 #0xffffffff -> d"),
  rule(3270, "MinUWithMaxToMov", "v_min_u32 a, #0xffffffff -> d", "v_mov_b32 a -> d"),
  rule(3280, "MaxUWithMinToMov", "v_max_u32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(3290, "MinUWithMinToMov", "v_min_u32 a, #0 -> d", "v_mov_b32 #0 -> d"),
  rule(3300, "MaxIWithMaxToMov", "v_max_i32 a, #0x7fffffff -> d", "v_mov_b32 #0x7fffffff -> d"),
  rule(3310, "MinIWithMaxToMov", "v_min_i32 a, #0x7fffffff -> d", "v_mov_b32 a -> d"),
  rule(3320, "MaxIWithMinToMov", "v_max_i32 a, #0x80000000 -> d", "v_mov_b32 a -> d"),
  rule(3330, "MinIWithMinToMov", "v_min_i32 a, #0x80000000 -> d", "v_mov_b32 #0x80000000 -> d"),

  rule(3340, "MaxMaxToMax3I", "MaxMin a, b -> x;  MaxMin x, c -> d", "MaxMin3 a, b, c -> d"),
  rule(3350, "MaxMaxToMax3F",
       "v_max_f32|v_min_f32 a, b -> x;  v_max_f32|v_min_f32 x, c -> d", "v_max3_f32|v_min3_f32 a, b, c -> d")
      .when(HaveSameModes),
  rule(3355, "MaxMaxToMax3FR",
       "v_max_f32|v_min_f32 a, b -> x;  v_max_f32|v_min_f32 c, x -> d", "v_max3_f32|v_min3_f32 a, b, c -> d")
      .when(HaveSameModes),
  rule(3360, "Max3ToMax1", "MaxMin3 a, a, b -> d", "MaxMin a, b -> d"),
  rule(3370, "Max3ToMax2", "MaxMin3 a, b, a -> d", "MaxMin a, b -> d"),
  rule(3380, "Max3ToMax3", "MaxMin3 b, a, a -> d", "MaxMin a, b -> d"),

  // A value between two bounds is their median.
  rule(3390, "MaxMinToMed3I", "v_max_i32 a, #l -> x;  v_min_i32 x, #u -> d", "v_med3_i32 a, #l, #u -> d")
      .when(LeaveRoom<int32_t>),
  rule(3430, "MinMaxToMed3I", "v_min_i32 a, #u -> x;  v_max_i32 x, #l -> d", "v_med3_i32 a, #u, #l -> d")
      .when(LeaveRoom<int32_t>),
  rule(3400, "MaxMinToMed3U", "v_max_u32 a, #l -> x;  v_min_u32 x, #u -> d", "v_med3_u32 a, #l, #u -> d")
      .when(LeaveRoom<uint32_t>),
  rule(3440, "MinMaxToMed3U", "v_min_u32 a, #u -> x;  v_max_u32 x, #l -> d", "v_med3_u32 a, #u, #l -> d")
      .when(LeaveRoom<uint32_t>),
  rule(3410, "MaxMinToMed3F", "v_max_f32 a, #l -> x;  v_min_f32 x, #u -> d", "v_med3_f32 a, #l, #u -> d")
      .unlessIeee().when(LeaveRoom<float>),
  rule(3450, "MinMaxToMed3F", "v_min_f32 a, #u -> x;  v_max_f32 x, #l -> d", "v_med3_f32 a, #u, #l -> d")
      .unlessIeee().when(LeaveRoom<float>),
  rule(3460, "MinLegacyMaxLegacyToMed3F",
       "v_min_legacy_f32 a, #u -> x;  v_max_legacy_f32 x, #l -> d", "v_med3_f32 a, #u, #l -> d")
      .fromIteration(1).unlessIeee().when(LeaveRoom<float>),
  rule(3470, "MaxLegacyMinLegacyToMed3F",
       "v_max_legacy_f32 a, #l -> x;  v_min_legacy_f32 x, #u -> d", "v_med3_f32 a, #l, #u -> d")
      .fromIteration(1)
      .when([](auto& s) {
        return LeaveRoom<float>(s) && HaveSameModes(s) && !IsDenormalFloat(s['l']) && !IsDenormalFloat(s['u']);
      }),

  // The median of any three, as filters and sorting networks have it.
  rule(3475, "MinMaxMinMaxToMed3",
       "v_min_i32|v_min_u32 a, b -> x;  v_max_i32|v_max_u32 a, b -> y;  v_min_i32|v_min_u32 y, c -> z;"
       "v_max_i32|v_max_u32 x, z -> d",
       "v_med3_i32|v_med3_u32 a, b, c -> d"),
  rule(3476, "MaxMinMaxMinToMed3",
       "v_max_i32|v_max_u32 a, b -> x;  v_min_i32|v_min_u32 a, b -> y;  v_max_i32|v_max_u32 y, c -> z;"
       "v_min_i32|v_min_u32 x, z -> d",
       "v_med3_i32|v_med3_u32 a, b, c -> d"),

  // Where they cross, the later one wins.
  rule(3510, "MaxMinToMovI", "v_max_i32 a, #l -> x;  v_min_i32 x, #u -> d", "v_mov_b32 #u -> d")
      .when(LeaveNone<int32_t>),
  rule(3540, "MinMaxToMovI", "v_min_i32 a, #u -> x;  v_max_i32 x, #l -> d", "v_mov_b32 #l -> d")
      .when(LeaveNone<int32_t>),
  rule(3520, "MaxMinToMovU", "v_max_u32 a, #l -> x;  v_min_u32 x, #u -> d", "v_mov_b32 #u -> d")
      .when(LeaveNone<uint32_t>),
  rule(3550, "MinMaxToMovU", "v_min_u32 a, #u -> x;  v_max_u32 x, #l -> d", "v_mov_b32 #l -> d")
      .when(LeaveNone<uint32_t>),
  rule(3530, "MaxMinToMovF", "v_max_f32 a, #l -> x;  v_min_f32 x, #u -> d", "v_mov_b32 #u -> d")
      .unlessIeee().when(LeaveNone<float>),
  rule(3560, "MinMaxToMovF", "v_min_f32 a, #u -> x;  v_max_f32 x, #l -> d", "v_mov_b32 #l -> d")
      .unlessIeee().when(LeaveNone<float>),
};
// clang-format on

}  // namespace

constexpr RuleFamily kMinMaxRules = kRules;

}  // namespace sc
