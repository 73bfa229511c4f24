// Operations on a select of constants go into the constants, or into a carry.
#include <cmath>

#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// What the root makes of one of the select's constants.
using Fold = uint32_t (*)(uint32_t value, const MatchState& s);

// A fold is applied to f and to t alike: with f = 12, t = 10 and k = 6, And gives 4 and 2, so rule
// 970 ends in a select of 4 and 2.
uint32_t And(uint32_t value, const MatchState& s) { return value & s['k']; }
uint32_t Or(uint32_t value, const MatchState& s) { return value | s['k']; }
uint32_t Xor(uint32_t value, const MatchState& s) { return value ^ s['k']; }
uint32_t Not(uint32_t value, const MatchState&) { return ~value; }
// Unsigned arithmetic wraps at 32 bits and has no undefined overflow, so signed additions can be
// folded through it: 0xFFFFFFFF + 2 is 1, just as -1 + 2 is.
uint32_t Add(uint32_t value, const MatchState& s) { return value + s['k']; }
uint32_t Subtract(uint32_t value, const MatchState& s) { return value - s['k']; }
uint32_t SubtractFrom(uint32_t value, const MatchState& s) { return s['k'] - value; }
// C++ leaves a 32-bit shift by 32 or more undefined, so the count comes from Amount and not from
// the raw constant s['k'].
uint32_t ShiftLeft(uint32_t value, const MatchState& s) { return value << s.Amount('k'); }
uint32_t ShiftRight(uint32_t value, const MatchState& s) { return value >> s.Amount('k'); }
uint32_t ShiftSigned(uint32_t value, const MatchState& s) { return ShiftRightSigned(value, s.Amount('k')); }
uint32_t Extract(uint32_t value, const MatchState& s) {
  // k is the offset of the field and w its width. From 0xABCD, k = 4 and w = 8 first give 0xABC,
  // then 0xBC.
  return ShiftRight(value, s) & LowBits(s.Amount('w'));
}
uint32_t ExtractSigned(uint32_t value, const MatchState& s) {
  // The field is pushed against bit 31 and brought back, which spreads its top bit. With k = 4 and
  // w = 4, 0xF0 becomes 0xF, then 0xF0000000, then 0xFFFFFFFF, or -1.
  const uint32_t unused = 32 - s.Amount('w');
  // A width of zero would need a shift by 32, which is undefined, so an empty field is answered
  // with 0 beforehand.
  return unused == 32 ? 0 : ShiftRightSigned(ShiftSigned(value, s) << unused, unused);
}
uint32_t AddFloats(uint32_t value, const MatchState& s) {
  // Constants are kept as bit patterns and have to be reinterpreted, not converted: 0x3F800000
  // counts as 1.0, and adding 1.0 to it gives 0x40000000.
  return FloatBits(FloatOfBits(value) + s.Float('k'));
}
uint32_t MulFloats(uint32_t value, const MatchState& s) {
  return FloatBits(FloatOfBits(value) * s.Float('k'));
}
// Int decides how the same bits are read: 0xFFFFFFFF becomes -1.0 as int32_t and 4294967296.0 as
// uint32_t. An integer gives zero or a magnitude of at least one, so neither a denormal nor a NaN
// can arise and these folds go without StaysOrdinary.
template <class Int>
uint32_t ToFloat(uint32_t value, const MatchState&) {
  return FloatBits(static_cast<float>(static_cast<Int>(value)));
}

// The host computes what the chip does, whatever the modes, as long as no denormal and no NaN takes part.
template <Fold fold>
bool StaysOrdinary(const MatchState& s) {
  // Results are tested as well as inputs, since ordinary factors can leave the range: 2^-100 times
  // 2^-30 is 2^-130, below the least normal float, 2^-126. One bad value of the five rejects the
  // rule, because both constants are replaced together.
  for (const uint32_t bits : {s['f'], s['t'], s['k'], fold(s['f'], s), fold(s['t'], s)})
    if (IsDenormalFloat(bits) || std::isnan(FloatOfBits(bits))) return false;
  return true;
}

// The select of f and t becomes one of F and T.
template <Fold fold>
constexpr Rule Folding(int position, const char* name, std::string_view from,
                       std::string_view to = "v_cndmask_b32 m, #F, #T -> d") {
  // A pattern must bind f and t, and also k or w if its fold reads them; Not and ToFloat read
  // neither.
  return rule(position, name, from, to)
      .let('F', [](auto& s) { return fold(s['f'], s); })
      .let('T', [](auto& s) { return fold(s['t'], s); });
}
// The scalar select names its value for true first, v_cndmask_b32 its value for false, so F and T
// stand the other way round here.
constexpr std::string_view kScalarSelect = "s_cmpsel_i32|s_cmpsel_u32 [same cond] a, b, #T, #F -> d";

// A multiplication by 1.0 or -1.0 may flush a denormal, while a select hands it on. Dropping the
// multiplication is therefore allowed only where the result may keep denormals.
bool MayKeepDenormals(const MatchState& s) { return AllowDenorm(s.Alu('d')); }
// In IEEE arithmetic a product with zero may be a NaN, or have a sign.
bool ZeroAnnihilates(const MatchState& s) {
  // Infinity times 0.0 is a NaN and -2.0 times 0.0 is -0.0, but the select yields plain 0.0. The
  // legacy multiplication gives 0.0 for any factor beside a zero, so it qualifies even under IEEE
  // rules.
  return MayKeepDenormals(s) && (s.Root()->Is(op::v_mul_legacy_f32) || !RequiresIeee(s.Root()));
}

// clang-format off
constexpr Rule kRules[] = {
  rule(950, "Cndmask01AndToCndmask",
       "v_cndmask_b32 m, #0, #-1 -> x;  v_and_b32 x, a -> d", "v_cndmask_b32 m, #0, a -> d"),
  rule(960, "Cndmask10AndToCndmask",
       "v_cndmask_b32 m, #-1, #0 -> x;  v_and_b32 x, a -> d", "v_cndmask_b32 m, a, #0 -> d"),

  Folding<And>(970, "CndmaskAndToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_and_b32 x, #k -> d"),
  Folding<Or>(980, "CndmaskOrToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_or_b32 x, #k -> d"),
  Folding<Xor>(990, "CndmaskXorToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_xor_b32 x, #k -> d"),
  Folding<Not>(1000, "CndmaskNotToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_not_b32 x -> d"),
  Folding<Add>(1010, "CndmaskAddToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_add_i32 x, #k -> d"),
  Folding<Subtract>(1020, "CndmaskSubToCndmaskL", "v_cndmask_b32 m, #f, #t -> x;  v_sub_i32 x, #k -> d"),
  Folding<SubtractFrom>(1030, "CndmaskSubToCndmaskR", "v_cndmask_b32 m, #f, #t -> x;  v_sub_i32 #k, x -> d"),
  Folding<AddFloats>(1040, "CndmaskAddFToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_add_f32 x, #k -> d")
      .when(StaysOrdinary<AddFloats>),
  Folding<MulFloats>(1050, "CndmaskMulFToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_mul_f32 x, #k -> d")
      .when(StaysOrdinary<MulFloats>),
  Folding<ToFloat<int32_t>>(1060, "CndmaskCvtFIToCndmask",
      "v_cndmask_b32 m, #f, #t -> x;  v_cvt_f32_i32 x -> d"),
  Folding<ToFloat<uint32_t>>(1070, "CndmaskCvtFUToCndmask",
      "v_cndmask_b32 m, #f, #t -> x;  v_cvt_f32_u32 x -> d"),
  Folding<ShiftLeft>(1170, "CndmaskLshlToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_lshl_b32 x, #k -> d"),
  Folding<ShiftRight>(1180, "CndmaskLshrToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_lshr_b32 x, #k -> d"),
  Folding<ShiftSigned>(1190, "CndmaskAshrToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_ashr_i32 x, #k -> d"),
  Folding<ExtractSigned>(1200, "CndmaskBfeIToCndmask",
      "v_cndmask_b32 m, #f, #t -> x;  v_bfe_i32 x, #k, #w -> d"),
  Folding<Extract>(1210, "CndmaskBfeUToCndmask", "v_cndmask_b32 m, #f, #t -> x;  v_bfe_u32 x, #k, #w -> d"),

  Folding<And>(4020, "CmpselAndToCmpsel",
               "s_cmpsel_i32|s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_and_b32 x, #k -> d",
               kScalarSelect),
  Folding<Or>(4030, "CmpselOrToCmpsel",
              "s_cmpsel_i32|s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_or_b32 x, #k -> d", kScalarSelect),
  Folding<Add>(4040, "CmpselAddToCmpsel",
               "s_cmpsel_i32|s_cmpsel_u32 [any cond] a, b, #t, #f -> x;  s_add_i32 x, #k -> d",
               kScalarSelect),

  // One more or one less, as a mask says.
  rule(1080, "Cndmask01AddToAddc",
       "v_cndmask_b32 m, #0, #1 -> x;  v_add_i32|v_sub_i32 a, x -> d", "v_addc_u32|v_subb_u32 a, #0, m -> d"),
  rule(1090, "Cndmask10AddToSubb",
       "v_cndmask_b32 m, #1, #0 -> x;  v_add_i32|v_sub_i32 a, x -> d",
       "v_subb_u32|v_addc_u32 a, #-1, m -> d"),
  rule(1100, "Cndmask01AddToSubb",
       "v_cndmask_b32 m, #0, #-1 -> x;  v_add_i32|v_sub_i32 a, x -> d",
       "v_subb_u32|v_addc_u32 a, #0, m -> d"),
  rule(1110, "Cndmask10AddToAddc",
       "v_cndmask_b32 m, #-1, #0 -> x;  v_add_i32|v_sub_i32 a, x -> d",
       "v_addc_u32|v_subb_u32 a, #-1, m -> d"),
  rule(1120, "AddCndmaskToSubbL",
       "v_add_i32|v_sub_i32 a, #1 -> x;  v_cndmask_b32 m, x, a -> d", "v_subb_u32|v_addc_u32 a, #-1, m -> d"),
  rule(1130, "AddCndmaskToAddcR",
       "v_add_i32|v_sub_i32 a, #1 -> x;  v_cndmask_b32 m, a, x -> d", "v_addc_u32|v_subb_u32 a, #0, m -> d"),
  rule(1140, "AddCndmaskToAddcL",
       "v_add_i32|v_sub_i32 a, #-1 -> x;  v_cndmask_b32 m, x, a -> d",
       "v_addc_u32|v_subb_u32 a, #-1, m -> d"),
  rule(1150, "AddCndmaskToSubbR",
       "v_add_i32|v_sub_i32 a, #-1 -> x;  v_cndmask_b32 m, a, x -> d", "v_subb_u32|v_addc_u32 a, #0, m -> d"),
  rule(1160, "AndAddcAddCndmaskToAddc",
       "s_and_b64 m, n -> e;  v_addc_u32 a, #0, e -> y;  v_add_i32 a, #-1 -> z;  v_cndmask_b32 m, z, y -> d",
       "v_addc_u32 y, #-1, m -> d"),

  // Where one factor is zero, the other doesn't matter.
  rule(1220, "CmpCndmaskMulIToMulI",
       "v_cmp_i32|v_cmp_u32 [NE] a, #0 -> x;  v_cndmask_b32 x, b, v -> y;  v_mul_lo_i32 a, y -> d",
       "v_mul_lo_i32 a, v -> d"),
  rule(1230, "CmpCndmaskMulUToMulU",
       "v_cmp_i32|v_cmp_u32 [NE] a, #0 -> x;  v_cndmask_b32 x, b, v -> y;  v_mul_lo_u32 a, y -> d",
       "v_mul_lo_u32 a, v -> d"),
  rule(1240, "CmpCndmaskMulI24ToMulI24",
       "v_cmp_i32|v_cmp_u32 [NE] a, #0 -> x;  v_cndmask_b32 x, b, v -> y;  v_mul_i32_i24 a, y -> d",
       "v_mul_i32_i24 a, v -> d"),
  rule(1250, "CmpCndmaskMulU24ToMulU24",
       "v_cmp_i32|v_cmp_u32 [NE] a, #0 -> x;  v_cndmask_b32 x, b, v -> y;  v_mul_u32_u24 a, y -> d",
       "v_mul_u32_u24 a, v -> d"),

  // Factors of 0.0, 1.0 and -1.0.
  rule(1260, "Cndmask01Cndmask01MulToAndCndmask",
       "v_cndmask_b32 p, #0.0, #1.0 -> x;  v_cndmask_b32 q, #0.0, #1.0 -> y;"
       "v_mul_f32|v_mul_legacy_f32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0.0, #1.0 -> d"),
  rule(1270, "CndmaskCndmaskMulToAndCndmask",
       "v_cndmask_b32 p, #0.0, #1.0 -> x;  v_cndmask_b32 q, #0.0, a -> y;"
       "v_mul_f32|v_mul_legacy_f32 x, y -> d",
       "s_and_b64 p, q -> m:b;  v_cndmask_b32 m, #0.0, a -> d")
      .when(ZeroAnnihilates),
  rule(1280, "Cndmask01MulToCndmask",
       "v_cndmask_b32 m, #0.0, #1.0 -> x;  v_mul_f32|v_mul_legacy_f32 x, a -> d",
       "v_cndmask_b32 m, #0.0, a -> d")
      .when(ZeroAnnihilates),
  rule(1290, "Cndmask10MulToCndmask",
       "v_cndmask_b32 m, #1.0, #0.0 -> x;  v_mul_f32|v_mul_legacy_f32 x, a -> d",
       "v_cndmask_b32 m, a, #0.0 -> d")
      .when(ZeroAnnihilates),
  rule(1300, "Cndmask1m1MulToCndmask",
       "v_cndmask_b32 m, #1.0, #-1.0 -> x;  v_mul_f32|v_mul_legacy_f32 x, a -> d",
       "v_cndmask_b32 m, a, -a -> d")
      .when(MayKeepDenormals),
  rule(1310, "Cndmaskm11MulToCndmask",
       "v_cndmask_b32 m, #-1.0, #1.0 -> x;  v_mul_f32|v_mul_legacy_f32 x, a -> d",
       "v_cndmask_b32 m, -a, a -> d")
      .when(MayKeepDenormals),
};
// clang-format on

}  // namespace

// The carry rules in the table count the mask as 0 or 1. In rule 1090, a - (-1) - m is a + 1 where
// m is clear and a where it is set, as the select of 1 and 0 asked. In rule 1160, y - 1 + m is y
// where m is set; where m is clear, e is clear too, so y equals a and the result is a - 1.
constexpr RuleFamily kSelectFoldingRules = kRules;

}  // namespace sc
