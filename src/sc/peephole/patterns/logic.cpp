// Identities of bitwise logic, in the scalar unit and in the vector unit.
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

// A number in a new lane mask would be kept only for the lanes that run.
bool MakesMask(const MatchState& s) { return s.Root()->Dst()->kind == SCREG_BOOL; }

// A branch of the lanes whose bit is 0 takes in the negation itself, and is cheaper afterwards.
bool KeepsNegation(const MatchState& s) {
  const SCOperand* result = s.Root()->Dst();
  return NumUses(result) != 1 ||
         AllUses(result, [](const SourceRead& use) { return !use.inst->Is(op::if_th_bit0); });
}

// clang-format off
constexpr Rule kRules[] = {
  rule(2650, "AndAndOrToOrAnd64",
       "s_and_b64 a, b -> x;  s_and_b64 a, c -> y;  s_or_b64 x, y -> d",
       "s_or_b64 b, c -> t:b;  s_and_b64 t, a -> d")
      .when(MakesMask),
  rule(2660, "OrOrAndToAndOr64",
       "s_or_b64 a, b -> x;  s_or_b64 a, c -> y;  s_and_b64 x, y -> d",
       "s_and_b64 b, c -> t:b;  s_or_b64 t, a -> d")
      .when(MakesMask),

  // Negations of a source and of the result.
  rule(2670, "NotLogicalToLogicalL1",
       "s_not_b32|s_not_b64 a -> x;  ScalarAndOr x, b -> d",
       "s_andn2_b32|s_andn2_b64|s_nor_b32|s_nor_b64|s_orn2_b32|s_orn2_b64|s_nand_b32|s_nand_b64 b, a -> d"),
  rule(2680, "NotLogicalToLogicalL2",
       "s_not_b32|s_not_b64 a -> x;  s_nand_b32|s_nand_b64|s_nor_b32|s_nor_b64 x, b -> d",
       "s_orn2_b32|s_orn2_b64|s_andn2_b32|s_andn2_b64 a, b -> d"),
  rule(2690, "NotLogicalToLogicalR1",
       "s_not_b32|s_not_b64 a -> x;  ScalarAndOr b, x -> d",
       "s_andn2_b32|s_andn2_b64|s_and_b32|s_and_b64|s_orn2_b32|s_orn2_b64|s_or_b32|s_or_b64 b, a -> d"),
  rule(2700, "NotLogicalToLogicalR2",
       "s_not_b32|s_not_b64 a -> x;  s_nand_b32|s_nand_b64|s_nor_b32|s_nor_b64 b, x -> d",
       "s_orn2_b32|s_orn2_b64|s_andn2_b32|s_andn2_b64 a, b -> d"),
  rule(2710, "AndNotToNand",
       "s_and_b32|s_and_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_nand_b32|s_nand_b64 a, b -> d")
      .when(KeepsNegation),
  rule(2720, "NandNotToAnd",
       "s_nand_b32|s_nand_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_and_b32|s_and_b64 a, b -> d"),
  rule(2780, "OrNotToNor",
       "s_or_b32|s_or_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_nor_b32|s_nor_b64 a, b -> d")
      .when(KeepsNegation),
  rule(2790, "NorNotToOr",
       "s_nor_b32|s_nor_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_or_b32|s_or_b64 a, b -> d"),
  rule(2850, "XorNotToXnor",
       "s_xor_b32|s_xor_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_xnor_b32|s_xnor_b64 a, b -> d")
      .when(KeepsNegation),
  rule(2860, "XnorNotToXor",
       "s_xnor_b32|s_xnor_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_xor_b32|s_xor_b64 a, b -> d"),

  rule(2730, "SAndToMov", "s_and_b32|s_and_b64 a, a -> d", "s_mov_b32|s_mov_b64 a -> d"),
  rule(2740, "SAnd32ZeroToMov", "s_and_b32 a, #0 -> d", "s_mov_b32 #0 -> d"),
  rule(2750, "SAnd64ZeroToMov", "s_and_b64 a, #0 -> d", "s_mov_b64 #0 -> d"),
  rule(2760, "SAnd32OneToMov", "s_and_b32 a, #-1 -> d", "s_mov_b32 a -> d"),
  rule(2770, "SAnd64OneToMov", "s_and_b64 a, #-1 -> d", "s_mov_b64 a -> d"),
  rule(2800, "SOrToMov", "s_or_b32|s_or_b64 a, a -> d", "s_mov_b32|s_mov_b64 a -> d"),
  rule(2810, "SOr32ZeroToMov", "s_or_b32 a, #0 -> d", "s_mov_b32 a -> d"),
  rule(2820, "SOr64ZeroToMov", "s_or_b64 a, #0 -> d", "s_mov_b64 a -> d"),
  rule(2830, "SOr32OneToMov", "s_or_b32 a, #-1 -> d", "s_mov_b32 #-1 -> d"),
  rule(2840, "SOr64OneToMov", "s_or_b64 a, #-1 -> d", "s_mov_b64 #-1 -> d"),
  rule(2870, "SXorToMov", "s_xor_b32|s_xor_b64 a, a -> d", "s_mov_b32|s_mov_b64 #0 -> d"),

  rule(2880, "AndOneToMov", "v_and_b32 a, #-1 -> d", "v_mov_b32 a -> d"),
  rule(2890, "AndZeroToMov", "v_and_b32 a, #0 -> d", "v_mov_b32 #0 -> d"),
  rule(2900, "AndToMov", "v_and_b32 a, a -> d", "v_mov_b32 a -> d"),
  rule(2910, "OrOneToMov", "v_or_b32 a, #-1 -> d", "v_mov_b32 #-1 -> d"),
  rule(2920, "OrZeroToMov", "v_or_b32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(2930, "OrToMov", "v_or_b32 a, a -> d", "v_mov_b32 a -> d"),
  rule(2940, "XorOneToNot", "v_xor_b32 a, #-1 -> d", "v_not_b32 a -> d"),
  rule(2950, "XorZeroToMov", "v_xor_b32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(2960, "XorToMov", "v_xor_b32 a, a -> d", "v_mov_b32 #0 -> d"),

  // Some of these are a part of what selects bits.
  rule(2963, "NotAndToBfi", "v_not_b32 a -> x;  v_and_b32 x, b -> d", "v_bfi_b32 a, #0, b -> d")
      .fromIteration(1),
  rule(2966, "NotOrToBfi", "v_not_b32 a -> x;  v_or_b32 x, b -> d", "v_bfi_b32 a, b, #-1 -> d")
      .fromIteration(1),
};
// clang-format on

}  // namespace

constexpr RuleFamily kLogicRules = kRules;

}  // namespace sc
