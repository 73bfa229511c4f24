// Shifts of constants, by zero and in pairs, and the masks that shifts make needless.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

// The bits of its value that a shift by k keeps.
uint32_t KeptGoingLeft(const MatchState& s) { return ~0u >> s.Amount('k'); }
uint32_t KeptGoingRight(const MatchState& s) { return ~0u << s.Amount('k'); }

uint32_t BothAmounts(const MatchState& s) { return s.Amount('j') + s.Amount('k'); }
uint32_t ShiftedLeft(const MatchState& s) { return s['j'] << s.Amount('k'); }

bool HasLanes(const MatchState& s) { return !s.Root()->Has(SCINST_UNIFORM); }

constexpr std::string_view kMaskedFunnel =
    "v_lshr_b32 b, #j -> y;  v_lshl_b32 a, #k -> x;  v_or_b32 x, y -> z;  v_and_b32 z, #m -> d";

// The scalar unit has no such operation.
bool IsFunnelOfLanes(const MatchState& s) { return BothAmounts(s) == 32 && HasLanes(s); }

// Right by j and left by k is one shift, but for the low k bits, of which one shift to the left clears some,
// too.
bool MaskHidesLostBits(const MatchState& s) {
  const uint32_t right = s.Amount('j'), left = s.Amount('k');
  return (s['m'] & LowBits(left) & ~LowBits(left > right ? left - right : 0)) == 0;
}
uint32_t NetAmount(const MatchState& s) {
  return std::max(s.Amount('j'), s.Amount('k')) - std::min(s.Amount('j'), s.Amount('k'));
}
void ChooseDirection(const MatchState& s) {
  if (s.Amount('j') < s.Amount('k')) s.Made()->SetOpcode(op::v_lshl_b32);
}

// Of 64 bits, where half of the result is zero.
bool ShiftsBeyondHalf(const MatchState& s) { return s['k'] > 32 && s['k'] < 64; }
uint32_t PartBeyondHalf(const MatchState& s) { return s['k'] - 32; }

// Nothing is shifted out.
bool IsSmall(const MatchState& s) { return OperandIsZeroExtended(s.Read('a'), 32 - s['k']); }
// True if others read the value as well, which has to lie beside its upper half.
bool TakesCopy(const MatchState& s) {
  return NumUses(s.Operand('a')) > 1 && s.Root()->block->LoopDepth() == 0;
}

// clang-format off
constexpr Rule kRules[] = {
  rule(2040, "Shift32ToMov", "Shift32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(2050, "Shift64ToMov", "Shift64 a, #0 -> d", "v_mov_b64 a -> d"),
  rule(2080, "Lshl32ToMov", "v_lshl_b32 #j, #k -> d", "v_mov_b32 #n -> d").let('n', ShiftedLeft),
  rule(2090, "SLshl32ToMov", "s_lshl_b32 #j, #k -> d", "s_mov_b32 #n -> d").let('n', ShiftedLeft),
  rule(2100, "Lshr32ToMov", "v_lshr_b32 #j, #k -> d", "v_mov_b32 #n -> d")
      .let('n', [](auto& s) { return s['j'] >> s.Amount('k'); }),
  // Such as the upper half of an address that was a small index.
  rule(2105, "LshrOfFewBitsToMov", "v_lshr_b32 a:r, #k -> d", "v_mov_b32 #0 -> d")
      .when([](auto& s) { return OperandIsZeroExtended(s.Read('a'), s.Amount('k')); }),
  rule(2110, "Ashr32ToMov", "v_ashr_i32 #j, #k -> d", "v_mov_b32 #n -> d")
      .let('n', [](auto& s) { return ShiftRightSigned(s['j'], s.Amount('k')); }),
  rule(2120, "Lshl64ToMov", "v_lshl_b64 #j, #k -> d", "v_mov_b64 #n -> d")
      .let('n', [](auto& s) { return s.Wide('j') << s['k'] % 64; }),
  // Addresses of group memory are computed in 64 bits, of which the chip takes 32.
  rule(2125, "Lshl64AddToLshl32Add",
       "v_lshl_b64 a, #k -> x;  v_add_i32 x, b:r -> d, ...", "v_lshl_b32 a[0:4], #k -> t;  v_add_i32 t, b -> d, ...")
      .when([](auto& s) { return s['k'] < 32; }),
  rule(2126, "Lshl64By32ToMerge", "v_lshl_b64 a:r, #32 -> d", "merge #0, a[0:4] -> d"),
  rule(2127, "Lshr64By32ToMerge", "v_lshr_b64 a:r, #32 -> d", "merge a[4:4], #0 -> d"),
  rule(2132, "Lshl64FarToLshl32", "v_lshl_b64 a:v, #k -> d", "v_lshl_b32 a[0:4], #n -> t;  merge #0, t -> d")
      .worth(1).when(ShiftsBeyondHalf).let('n', PartBeyondHalf),
  rule(2133, "Lshr64FarToLshr32", "v_lshr_b64 a:v, #k -> d", "v_lshr_b32 a[4:4], #n -> t;  merge t, #0 -> d")
      .worth(1).when(ShiftsBeyondHalf).let('n', PartBeyondHalf),
  // An index that was shifted in 32 bits and is extended to an address. A shift of 64 bits takes what all lanes
  // share from scalar registers, which would have to be copied here.
  rule(2128, "LshlExtendLshl64ToLshl32",
       "v_lshl_b32 a, #j -> l;  v_bfe_i32 a, #i, #1 -> h;  merge l, h -> x;  v_lshl_b64 x, #k -> d",
       "v_lshl_b32 a, #m -> t;  v_bfe_i32 a, #n, #k -> u;  merge t, u -> d")
      .when([](auto& s) {
        return s['i'] + s.Amount('j') == 31 && s['k'] > 0 && s['k'] < 32 - s.Amount('j') && HasLanes(s);
      })
      .let('m', BothAmounts).let('n', [](auto& s) { return 32 - BothAmounts(s); }),
  // Of use where nothing else reads the extension.
  rule(2129, "ExtendLshl64ToLshl32",
       "v_ashr_i32 a, #31 -> h;  merge a, h -> x;  v_lshl_b64 x, #k -> d",
       "v_lshl_b32 a, #k -> t;  v_ashr_i32 a, #n -> u;  merge t, u -> d")
      .when([](auto& s) { return s['k'] > 0 && s['k'] < 32 && HasLanes(s); })
      .let('n', [](auto& s) { return 32 - s['k']; }).worth(0),
  // Without a sign the upper half is a zero, which can wait in its register before a loop.
  rule(2131, "ZeroExtendLshl64ToLshl32",
       "merge a:v, #0 -> x;  v_lshl_b64 x, #k -> d", "v_lshl_b32 a, #k -> t;  v_lshr_b32 a, #n -> u;  merge t, u -> d")
      .when([](auto& s) { return s['k'] > 0 && s['k'] < 32 && (IsSmall(s) || TakesCopy(s)); })
      .let('n', [](auto& s) { return 32 - s['k']; }).worth(0),
  rule(2130, "Lshr64ToMov", "v_lshr_b64 #j, #k -> d", "v_mov_b64 #n -> d")
      .let('n', [](auto& s) { return s.Wide('j') >> s['k'] % 64; }),
  rule(2140, "Ashr64ToMov", "v_ashr_i64 #j, #k -> d", "v_mov_b64 #n -> d")
      .let('n', [](auto& s) {
        return static_cast<uint64_t>(static_cast<int64_t>(s.Wide('j')) >> s['k'] % 64);
      }),
  rule(2640, "ShiftPair", "Shift32 a, #j -> x;  Shift32 x, #k -> d", "Shift32 a, #n -> d")
      .when([](auto& s) { return BothAmounts(s) < 32; }).let('n', BothAmounts),

  // There and back.
  rule(1940, "LshlLshrToAnd", "v_lshl_b32 a, #k -> x;  v_lshr_b32 x, #k -> d", "v_and_b32 a, #n -> d")
      .let('n', KeptGoingLeft),
  rule(1950, "ShrLshlToAnd",
       "v_lshr_b32|v_ashr_i32 a, #k -> x;  v_lshl_b32 x, #k -> d", "v_and_b32 a, #n -> d")
      .let('n', KeptGoingRight),
  rule(1960, "LshlAshrAndToAnd",
       "v_lshl_b32 a, #k -> x;  v_ashr_i32 x, #k -> y;  v_and_b32 y, #m -> d", "v_and_b32 a, #m -> d")
      .when([](auto& s) { return HasAllBits(KeptGoingLeft(s), s['m']); }),
  rule(1970, "ShrAndLshlToAnd",
       "v_lshr_b32|v_ashr_i32 a, #k -> x;  v_and_b32 x, #j -> y;  v_lshl_b32 y, #k -> d",
       "v_and_b32 a, #n -> d")
      .let('n', ShiftedLeft),
  rule(2560, "LshrLshlAndToLshrAnd",
       "v_lshr_b32|v_ashr_i32 a, #j -> x;  v_lshl_b32 x, #k -> y;  v_and_b32 y, #m -> d",
       "v_lshr_b32|v_ashr_i32 a, #n -> t;  v_and_b32 t, #m -> d")
      .when(MaskHidesLostBits).let('n', NetAmount).then(ChooseDirection),
  rule(2570, "LshrLshlBfiToLshrBfi",
       "v_lshr_b32|v_ashr_i32 a, #j -> x;  v_lshl_b32 x, #k -> y;  v_bfi_b32 #m, y, b -> d",
       "v_lshr_b32|v_ashr_i32 a, #n -> t;  v_bfi_b32 #m, t, b -> d")
      .when(MaskHidesLostBits).let('n', NetAmount).then(ChooseDirection),

  // What is done to bits that are shifted out, or that an amount doesn't have.
  rule(1980, "AndLshlToLshl", "v_and_b32 a, #m -> x;  v_lshl_b32 x, #k -> d", "v_lshl_b32 a, #k -> d")
      .when([](auto& s) { return HasAllBits(s['m'], KeptGoingLeft(s)); }),
  rule(1985, "BfeLshlToLshl",
       "v_bfe_i32|v_bfe_u32 a, #0, #w -> x;  v_lshl_b32 x, #k -> d", "v_lshl_b32 a, #k -> d")
      .when([](auto& s) { return s.Amount('w') + s.Amount('k') >= 32; }),
  rule(1990, "AndShrToShr",
       "v_and_b32 a, #m -> x;  v_lshr_b32|v_ashr_i32 x, #k -> d", "v_lshr_b32|v_ashr_i32 a, #k -> d")
      .when([](auto& s) { return HasAllBits(s['m'], KeptGoingRight(s)); }),
  rule(2000, "OrLshlToLshl", "v_or_b32 a, #m -> x;  v_lshl_b32 x, #k -> d", "v_lshl_b32 a, #k -> d")
      .when([](auto& s) { return (s['m'] & KeptGoingLeft(s)) == 0; }),
  rule(2010, "OrShrToShr",
       "v_or_b32 a, #m -> x;  v_lshr_b32|v_ashr_i32 x, #k -> d", "v_lshr_b32|v_ashr_i32 a, #k -> d")
      .when([](auto& s) { return (s['m'] & KeptGoingRight(s)) == 0; }),
  rule(2020, "AndShiftToShift32", "v_and_b32 b, #31 -> x;  Shift32 a, x -> d", "Shift32 a, b -> d"),
  rule(2030, "AndShiftToShift64", "v_and_b32 b, #63 -> x;  Shift64 a, x -> d", "Shift64 a, b -> d"),

  // Two values shifted towards each other.
  rule(2060, "LshrLshlOrAndToLshrAnd", kMaskedFunnel, "v_and_b32 y, #m -> d")
      .when([](auto& s) { return BothAmounts(s) == 32 && (s['m'] & KeptGoingRight(s)) == 0; }),
  rule(2070, "LshrLshlOrAndToLshlAnd", kMaskedFunnel, "v_and_b32 x, #m -> d")
      .when([](auto& s) {
        return BothAmounts(s) == 32 && s['j'] < 32 && HasAllBits(KeptGoingRight(s), s['m']);
      }),
  rule(2620, "LshrLshlBfiToLshr64",
       "v_lshr_b32 a, #j -> x;  v_lshl_b32 b, #k -> y;  v_bfi_b32 #m, y, x -> d",
       "merge a, b -> p;  v_lshr_b64 p, #j -> q;  v_mov_b32 q[0:4] -> d")
      .when([](auto& s) { return BothAmounts(s) == 32 && s['j'] < 32 && s['m'] == KeptGoingRight(s); }),
  // Such as rotations. A mask or a permutation of bytes may have taken in the shifts before.
  rule(2625, "LshlLshrOrToAlignbit",
       "v_lshl_b32 a, #k -> x;  v_lshr_b32 b, #j -> y;  v_or_b32 x, y -> d", "v_alignbit_b32 a, b, #j -> d")
      .fromIteration(1).when(IsFunnelOfLanes),
  rule(2626, "LshlLshrSumToAlignbit",
       "v_lshl_b32 a, #k -> x;  v_lshr_b32 b, #j -> y;  v_xor_b32|v_add_i32 x, y -> d",
       "v_alignbit_b32 a, b, #j -> d")
      .when(IsFunnelOfLanes),
};
// clang-format on

}  // namespace

constexpr RuleFamily kShiftRules = kRules;

}  // namespace sc
