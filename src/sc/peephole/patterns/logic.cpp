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
  rule(265, "AndAndOrToOrAnd64",
       "s_and_b64 a, b -> x;  s_and_b64 a, c -> y;  s_or_b64 x, y -> d",
       "s_or_b64 b, c -> t:b;  s_and_b64 t, a -> d")
      .when(MakesMask),
  rule(266, "OrOrAndToAndOr64",
       "s_or_b64 a, b -> x;  s_or_b64 a, c -> y;  s_and_b64 x, y -> d",
       "s_and_b64 b, c -> t:b;  s_or_b64 t, a -> d")
      .when(MakesMask),

  // Negations of a source and of the result.
  rule(267, "NotLogicalToLogicalL1",
       "s_not_b32|s_not_b64 a -> x;  ScalarAndOr x, b -> d",
       "s_andn2_b32|s_andn2_b64|s_nor_b32|s_nor_b64|s_orn2_b32|s_orn2_b64|s_nand_b32|s_nand_b64 b, a -> d"),
  rule(268, "NotLogicalToLogicalL2",
       "s_not_b32|s_not_b64 a -> x;  s_nand_b32|s_nand_b64|s_nor_b32|s_nor_b64 x, b -> d",
       "s_orn2_b32|s_orn2_b64|s_andn2_b32|s_andn2_b64 a, b -> d"),
  rule(269, "NotLogicalToLogicalR1",
       "s_not_b32|s_not_b64 a -> x;  ScalarAndOr b, x -> d",
       "s_andn2_b32|s_andn2_b64|s_and_b32|s_and_b64|s_orn2_b32|s_orn2_b64|s_or_b32|s_or_b64 b, a -> d"),
  rule(270, "NotLogicalToLogicalR2",
       "s_not_b32|s_not_b64 a -> x;  s_nand_b32|s_nand_b64|s_nor_b32|s_nor_b64 b, x -> d",
       "s_orn2_b32|s_orn2_b64|s_andn2_b32|s_andn2_b64 a, b -> d"),
  rule(271, "AndNotToNand",
       "s_and_b32|s_and_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_nand_b32|s_nand_b64 a, b -> d")
      .when(KeepsNegation),
  rule(272, "NandNotToAnd",
       "s_nand_b32|s_nand_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_and_b32|s_and_b64 a, b -> d"),
  rule(278, "OrNotToNor",
       "s_or_b32|s_or_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_nor_b32|s_nor_b64 a, b -> d")
      .when(KeepsNegation),
  rule(279, "NorNotToOr",
       "s_nor_b32|s_nor_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_or_b32|s_or_b64 a, b -> d"),
  rule(285, "XorNotToXnor",
       "s_xor_b32|s_xor_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_xnor_b32|s_xnor_b64 a, b -> d")
      .when(KeepsNegation),
  rule(286, "XnorNotToXor",
       "s_xnor_b32|s_xnor_b64 a, b -> x;  s_not_b32|s_not_b64 x -> d", "s_xor_b32|s_xor_b64 a, b -> d"),

  rule(273, "SAndToMov", "s_and_b32|s_and_b64 a, a -> d", "s_mov_b32|s_mov_b64 a -> d"),
  rule(274, "SAnd32ZeroToMov", "s_and_b32 a, #0 -> d", "s_mov_b32 #0 -> d"),
  rule(275, "SAnd64ZeroToMov", "s_and_b64 a, #0 -> d", "s_mov_b64 #0 -> d"),
  rule(276, "SAnd32OneToMov", "s_and_b32 a, #-1 -> d", "s_mov_b32 a -> d"),
  rule(277, "SAnd64OneToMov", "s_and_b64 a, #-1 -> d", "s_mov_b64 a -> d"),
  rule(280, "SOrToMov", "s_or_b32|s_or_b64 a, a -> d", "s_mov_b32|s_mov_b64 a -> d"),
  rule(281, "SOr32ZeroToMov", "s_or_b32 a, #0 -> d", "s_mov_b32 a -> d"),
  rule(282, "SOr64ZeroToMov", "s_or_b64 a, #0 -> d", "s_mov_b64 a -> d"),
  rule(283, "SOr32OneToMov", "s_or_b32 a, #-1 -> d", "s_mov_b32 #-1 -> d"),
  rule(284, "SOr64OneToMov", "s_or_b64 a, #-1 -> d", "s_mov_b64 #-1 -> d"),
  rule(287, "SXorToMov", "s_xor_b32|s_xor_b64 a, a -> d", "s_mov_b32|s_mov_b64 #0 -> d"),

  rule(288, "AndOneToMov", "v_and_b32 a, #-1 -> d", "v_mov_b32 a -> d"),
  rule(289, "AndZeroToMov", "v_and_b32 a, #0 -> d", "v_mov_b32 #0 -> d"),
  rule(290, "AndToMov", "v_and_b32 a, a -> d", "v_mov_b32 a -> d"),
  rule(291, "OrOneToMov", "v_or_b32 a, #-1 -> d", "v_mov_b32 #-1 -> d"),
  rule(292, "OrZeroToMov", "v_or_b32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(293, "OrToMov", "v_or_b32 a, a -> d", "v_mov_b32 a -> d"),
  rule(294, "XorOneToNot", "v_xor_b32 a, #-1 -> d", "v_not_b32 a -> d"),
  rule(295, "XorZeroToMov", "v_xor_b32 a, #0 -> d", "v_mov_b32 a -> d"),
  rule(296, "XorToMov", "v_xor_b32 a, a -> d", "v_mov_b32 #0 -> d"),
};
// clang-format on

}  // namespace

constexpr RuleFamily kLogicRules = kRules;

}  // namespace sc
