// Integer products with constants become moves, shifts and smaller products.
#include "sc/core/integers.h"
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

constexpr uint32_t k24Bits = LowBits(24);

// For 24-bit products: the operation sees all of the value.
bool Fits24Bits(const MatchState& s, char letter) {
  return s.Root()->Is(op::v_mul_i32_i24) ? OperandIsSignExtended(s.Read(letter), 24)
                                         : OperandIsZeroExtended(s.Read(letter), 24);
}
bool AreSmall(const MatchState& s) {
  return OperandIsSignExtended(s.Read('a'), 24) && OperandIsSignExtended(s.Read('b'), 24);
}
bool SumFits24Bits(const MatchState& s) { return Fits24Bits(s, 'a') && Fits24Bits(s, 'x'); }
uint32_t Product24(const MatchState& s) { return (s['j'] & k24Bits) * (s['k'] & k24Bits); }

bool ByPowerOf2(const MatchState& s) { return IsPowerOf2(s.Wide('k')); }
uint32_t Exponent(const MatchState& s) { return static_cast<uint32_t>(Log2(s.Wide('k'))); }

// clang-format off
constexpr Rule kRules[] = {
  // A constant that is added last can become an access's offset.
  rule(1350, "AddLshlToLshlAdd",
       "v_add_i32 a, #j -> x;  v_lshl_b32 x, #k -> d", "v_lshl_b32 a, #k -> t;  v_add_i32 t, #n -> d")
      .let('n', [](auto& s) { return s['j'] << s.Amount('k'); }),
  rule(1360, "AddMul32ToMul32Add",
       "v_add_i32 a, #j -> x;  v_mul_lo_i32|v_mul_lo_u32 x, #k -> d",
       "v_mul_lo_i32|v_mul_lo_u32 a, #k -> t;  v_add_i32 t, #n -> d")
      .let('n', [](auto& s) { return s['j'] * s['k']; }),
  rule(1370, "AddMulI24ToMulI24Add",
       "v_add_i32 a, #j -> x;  v_mul_i32_i24 x, #k -> d", "v_mul_i32_i24 a, #k -> t;  v_add_i32 t, #n -> d")
      .when(SumFits24Bits).let('n', [](auto& s) { return s['j'] * ShiftRightSigned(s['k'] << 8, 8); }),
  rule(1380, "AddMulU24ToMulU24Add",
       "v_add_i32 a, #j -> x;  v_mul_u32_u24 x, #k -> d", "v_mul_u32_u24 a, #k -> t;  v_add_i32 t, #n -> d")
      .when(SumFits24Bits).let('n', [](auto& s) { return s['j'] * (s['k'] & k24Bits); }),

  rule(3610, "Mul24ZeroToZero",
       "v_mul_hi_i32_i24|v_mul_i32_i24|v_mul_hi_u32_u24|v_mul_u32_u24 a, #0 -> d", "v_mov_b32 #0 -> d"),
  rule(3620, "MulLo24OneToMov", "v_mul_i32_i24|v_mul_u32_u24 a, #1 -> d", "v_mov_b32 a -> d")
      .when([](auto& s) { return Fits24Bits(s, 'a'); }),
  rule(3630, "MulHi24OneToMov", "v_mul_hi_u32_u24 a, #1 -> d", "v_mov_b32 #0 -> d"),
  // The shift pushes out the byte that the product leaves unread.
  rule(3640, "MulLo24ToShift", "v_mul_i32_i24|v_mul_u32_u24 a, #k -> d", "v_lshl_b32 a, #n -> d")
      .when([](auto& s) { return ByPowerOf2(s) && Exponent(s) >= 8 && Fits24Bits(s, 'k'); })
      .let('n', Exponent),
  rule(3650, "MulU24ToMov", "v_mul_u32_u24 #j, #k -> d", "v_mov_b32 #n -> d").let('n', Product24),
  rule(3780, "MadU24ToAdd", "v_mad_u32_u24 #j, #k, c -> d", "v_add_i32 #n, c -> d")
      .worth(1).when([](auto& s) { return s['k'] != 1; }).let('n', Product24),

  rule(3670, "Mul32ZeroToZero",
       "v_mul_hi_i32|v_mul_lo_i32|v_mul_hi_u32|v_mul_lo_u32 a, #0 -> d", "v_mov_b32 #0 -> d"),
  rule(3690, "MulLo32OneToMov", "v_mul_lo_i32|v_mul_lo_u32 a, #1 -> d", "v_mov_b32 a -> d"),
  rule(3700, "MulHi32OneToMov", "v_mul_hi_u32 a, #1 -> d", "v_mov_b32 #0 -> d"),
  rule(3730, "MulHi32OneToShift", "v_mul_hi_i32 a, #1 -> d", "v_ashr_i32 a, #31 -> d"),
  rule(3740, "MulLo32ToShift", "v_mul_lo_i32|v_mul_lo_u32 a, #k -> d", "v_lshl_b32 a, #n -> d")
      .when(ByPowerOf2).let('n', Exponent),
  // Later, as products with a sign are parts of wider ones.
  rule(3741, "MulLo32ToMulI24", "v_mul_lo_i32|v_mul_lo_u32 a, b -> d", "v_mul_i32_i24 a, b -> d")
      .worth(1).fromIteration(1).when(AreSmall),
  // The upper half of a signed product, which was put together of unsigned ones.
  rule(3742, "MulHiUSignsToMulHiI",
       "v_ashr_i32 a, #31 -> p;  v_ashr_i32 b, #31 -> q;  v_mul_hi_u32 a, b -> h;  v_mul_lo_u32 p, b -> m;"
       "v_add_i32 m, h -> s;  v_mul_lo_u32 a, q -> n;  v_add_i32 n, s -> d",
       "v_mul_hi_i32 a, b -> d"),
  rule(3744, "MulHiUSignToMulHiI",
       "v_ashr_i32 a, #31 -> p;  v_mul_hi_u32 a, #k -> h;  v_mul_lo_u32 p, #k -> m;  v_add_i32 m, h -> d",
       "v_mul_hi_i32 a, #k -> d")
      .when([](auto& s) { return s['k'] < kSmallestInt; }),
  rule(3746, "MulHiUSignsToMulHiNegative",
       "v_ashr_i32 a, #31 -> p;  v_mul_hi_u32 a, #k -> h;  v_mul_lo_u32 p, #k -> m;  v_add_i32 m, h -> s;"
       "v_mul_lo_u32 a, #-1 -> n;  v_add_i32 n, s -> d",
       "v_mul_hi_i32 a, #k -> d")
      .when([](auto& s) { return s['k'] >= kSmallestInt; }),
  rule(3750, "MulHi32ToShift", "v_mul_hi_i32|v_mul_hi_u32 a, #k -> d", "v_ashr_i32|v_lshr_b32 a, #n -> d")
      .when([](auto& s) {
        return ByPowerOf2(s) && s['k'] != 1 && (s['k'] != kSmallestInt || s.Root()->Is(op::v_mul_hi_u32));
      })
      .let('n', [](auto& s) { return 32 - Exponent(s); }),
  rule(3760, "SMulToShift", "s_mul_i32 a, #k -> d", "s_lshl_b32 a, #n -> d")
      .when(ByPowerOf2).let('n', Exponent),
  rule(3770, "MulLo32ShiftToMul",
       "v_mul_lo_i32|v_mul_lo_u32 a, #j -> x;  v_lshl_b32 x, #k -> d", "v_mul_lo_u32 a, #n -> d")
      .worth(0).let('n', [](auto& s) { return s['j'] << s.Amount('k'); }),

  rule(3660, "Mul64ZeroToZero", "v_mul_u64 a, #0 -> d", "v_mov_b64 #0 -> d"),
  rule(3680, "Mul64OneToMov", "v_mul_u64 a, #1 -> d", "v_mov_b64 a -> d"),
  rule(3710, "Mul64ToShift", "v_mul_u64 a, #k -> d", "v_lshl_b64 a, #n -> d")
      .when(ByPowerOf2).let('n', Exponent),
  rule(3720, "Mul64ToMul32",
       "v_mul_u64 a, #k -> d", "v_mov_b64 a -> t;  v_mul_lo_u32 t[0:4], #n -> h;  merge #0, h -> d")
      .worth(1).when([](auto& s) { return s['k'] == 0 && s.Wide('k') != 0 && !ByPowerOf2(s); })
      .let('n', [](auto& s) { return s.Wide('k') >> 32; }),
};
// clang-format on

}  // namespace

constexpr RuleFamily kMultiplyRules = kRules;

}  // namespace sc
