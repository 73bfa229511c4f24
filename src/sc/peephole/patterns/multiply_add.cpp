// Products and sums become multiply-adds, and those their shorter forms.
#include "sc/opt/cfg_passes.h"
#include "sc/peephole/patterns/families.h"
#include "sc/peephole/predicates.h"

namespace sc {
namespace {

// The product is x, the sum d. With another sign, a product that is rounded up or down would go the other
// way.
bool RoundAlike(const MatchState& s) {
  const RoundMode mode = s.Alu('x')->roundMode;
  const uint32_t product = s.Read('x').src;
  const bool changesSign = s.Alu('d')->GetSrcNegate(product) || s.Alu('d')->GetSrcAbsVal(product);
  return mode == s.Alu('d')->roundMode && !(changesSign && (mode == SCROUND_UP || mode == SCROUND_DOWN));
}
bool FitsMad(const MatchState& s) {
  return RoundAlike(s) &&
         DenormModifierTraits::MulAddToMadFMatch(s.Alu('x')->denormMode, s.Alu('d')->denormMode);
}
int32_t CommonDenormMode(const MatchState& s) {
  return DenormModifierTraits::compatibility[s.Alu('x')->denormMode][s.Alu('d')->denormMode];
}

// What the sum did to the product's sign is done to the factors.
void CombineSrcModifiers(const MatchState& s) {
  SCInstVectorAlu* mad = s.MadeAlu();
  const uint32_t product = s.Read('x').src;
  if (s.Alu('d')->GetSrcAbsVal(product))
    for (const uint32_t i : {0u, 1u}) {
      mad->SetSrcAbsVal(i, true);
      mad->SetSrcNegate(i, false);
    }
  mad->SetSrcNegate(0, mad->GetSrcNegate(0) != s.Alu('d')->GetSrcNegate(product));
  for (const uint32_t i : {0u, 1u}) FoldImmediateModifier(mad, i);
  mad->roundMode = s.Alu('x')->roundMode;
}
void FinishMad(const MatchState& s) {
  CombineSrcModifiers(s);
  s.MadeAlu()->denormMode =
      DenormModifierTraits::MulAddToMadFCombine(s.Alu('x')->denormMode, s.Alu('d')->denormMode);
}
void FinishFma(const MatchState& s) {
  CombineSrcModifiers(s);
  s.MadeAlu()->denormMode = static_cast<DenormModeEnum>(CommonDenormMode(s));
}

// A product with 1 changes nothing but denormals.
bool FlushesWhatProductDid(const MatchState& s) {
  const auto mode = s.Alu('d')->denormMode;
  return mode == DENORM_FLUSH_FLUSH || mode == s.Alu('x')->denormMode;
}
void KeepModesOfSum(const MatchState& s) {
  s.MadeAlu()->denormMode = s.Alu('d')->denormMode;
  s.MadeAlu()->roundMode = s.Alu('d')->roundMode;
}

// Adding +0 turns a product of -0 into +0.
bool AddsNothing(const MatchState& s) {
  const uint64_t negativeZero = uint64_t{1} << (8 * s.Root()->GetInputWidth(2) - 1);
  return s.Wide('k') == negativeZero || (s.Wide('k') == 0 && !RequiresIeee(s.Root()));
}
// Multiply-adds without a denormal mode flush.
void FlushLikeMad(const MatchState& s) {
  if (!s.Target().IsDenormModeSupported(s.Root()->Opcode())) s.MadeAlu()->denormMode = DENORM_FLUSH_FLUSH;
}

// Beside its literal an instruction reads only vector registers and inline constants.
bool FitsBesideLiteral(const MatchState& s) {
  if (!s.Operand('a')->IsImmed()) return s.Operand('a')->IsVector();
  return s.Root()->GetInputWidth(0) == 2 ? s.Target().CanEncodeImmediate16(static_cast<uint16_t>(s['a']))
                                         : s.Target().CanEncodeImmediate32(s['a']);
}
uint32_t Negated(const MatchState& s) { return s['k'] ^ kFloatSignBit; }

// What a factor leaves for a shift behind the sum.
uint32_t Unshifted(const MatchState& s) { return s['m'] >> s.Amount('k'); }
bool SavesConstant(const MatchState& s) {
  return s['m'] < 1 << 24 && Unshifted(s) << s.Amount('k') == s['m'] &&
         !s.Target().CanEncodeImmediate32(s['m']) && s.Target().CanEncodeImmediate32(Unshifted(s));
}

// clang-format off
constexpr Rule kRules[] = {
  rule(0, "MulAddToMad24",
       "v_mul_u32_u24|v_mul_i32_i24 a, b -> x;  v_add_i32 x, c:r -> d",
       "v_mad_u32_u24|v_mad_i32_i24 a, b, c -> d"),
  // An array's rows may have more bytes than an instruction can name, but fewer elements.
  rule(5, "LshlMad24ToMad24Lshl",
       "v_lshl_b32 b, #k -> x;  v_mad_u32_u24 a, #m, x -> d", "v_mad_u32_u24 a, #n, b -> t;  v_lshl_b32 t, #k -> d")
      .worth(0).when(SavesConstant).let('n', Unshifted),
  // The largest factor that needs no register is 64.
  rule(7, "LshlAddToMad24", "v_lshl_b32 a, #k -> x;  v_add_i32 x, b:r -> d", "v_mad_u32_u24 a, #n, b -> d")
      .when([](auto& s) { return s['k'] <= 6 && OperandIsZeroExtended(s.Read('a'), 24); })
      .let('n', [](auto& s) { return 1u << s['k']; }),
  rule(10, "MulNegImmToMulImm",
       "v_mul_legacy_f32|v_mul_f32 [any round] -a:v, #k -> d", "v_mul_legacy_f32|v_mul_f32 #n, a -> d")
      .let('n', Negated),
  rule(20, "MulAddToMadF",
       "v_mul_legacy_f32|v_mul_f32 [any round] ~a, ~b -> x;  v_add_f32 [any round] ~x, ~c -> d",
       "v_mad_legacy_f32|v_mad_f32 ~a, ~b, ~c -> d")
      .when(FitsMad).then(FinishMad),
  // A product with 2.
  rule(22, "TwiceAddToMadF",
       "v_add_f32 [any round] a, a -> x;  v_add_f32 [any round] ~x, ~c -> d", "v_mad_f32 a, #2.0, ~c -> d")
      .when(FitsMad).then(FinishMad),
  rule(25, "MulOneMadToMad",
       "v_mul_legacy_f32|v_mul_f32 [any round] a, #1.0 -> x;"
       "v_mad_legacy_f32|v_mad_f32 [any round] ~b, ~c, x -> d",
       "v_mad_legacy_f32|v_mad_f32 ~b, ~c, a -> d")
      .when(FlushesWhatProductDid).then(KeepModesOfSum),
  rule(30, "MulAddToMadF16",
       "v_mul_f16 [any round] ~a, ~b -> x;  v_add_f16 [any round] ~x, ~c -> d", "v_mad_f16 ~a, ~b, ~c -> d")
      .when(FitsMad).then(FinishMad),
  rule(40, "MulAddToFma64",
       "v_mul_f64 [any round] ~a, ~b -> x;  v_add_f64 [any round] ~x, ~c -> d", "v_fma_f64 ~a, ~b, ~c -> d")
      .unlessIeee().when([](auto& s) { return RoundAlike(s) && CommonDenormMode(s) >= 0; }).then(FinishFma),

  rule(50, "MadToMul32",
       "v_mad_legacy_f32|v_mad_f32|v_fma_f32 a, b, #k -> d", "v_mul_legacy_f32|v_mul_f32|v_mul_f32 a, b -> d")
      .when(AddsNothing).then(FlushLikeMad),
  rule(60, "MadToMul16", "v_mad_f16|v_fma_f16 a, b, #0 -> d", "v_mul_f16 a, b -> d")
      .unlessIeee().then(FlushLikeMad),
  rule(170, "MadToMul64", "v_fma_f64 a, b, #k -> d", "v_mul_f64 a, b -> d").when(AddsNothing),

  rule(70, "MadToMadak32_xya", "v_mad_f32 a, b:v, #k -> d", "v_madak_f32 a, b, #k -> d")
      .when(FitsBesideLiteral),
  rule(80, "MadToMadak16_xya", "v_mad_f16 a, b:v, #k -> d", "v_madak_f16 a, b, #k -> d")
      .when(FitsBesideLiteral),
  rule(90, "MadToMadak32_yxa", "v_mad_f32 b:v, a, #k -> d", "v_madak_f32 a, b, #k -> d")
      .when(FitsBesideLiteral),
  rule(100, "MadToMadak16_yxa", "v_mad_f16 b:v, a, #k -> d", "v_madak_f16 a, b, #k -> d")
      .when(FitsBesideLiteral),
  rule(110, "MadToMadmk32_yxa", "v_mad_f32 #k, a, c:v -> d", "v_madmk_f32 a, #k, c -> d")
      .when(FitsBesideLiteral),
  rule(130, "MadToMadmk16_yxa", "v_mad_f16 #k, a, c:v -> d", "v_madmk_f16 a, #k, c -> d")
      .when(FitsBesideLiteral),
  rule(140, "MadToMadmk32_xya", "v_mad_f32 a, #k, c:v -> d", "v_madmk_f32 a, #k, c -> d")
      .when(FitsBesideLiteral),
  rule(160, "MadToMadmk16_xya", "v_mad_f16 a, #k, c:v -> d", "v_madmk_f16 a, #k, c -> d")
      .when(FitsBesideLiteral),
  rule(120, "MadNeg1ToMadmk32_yxa", "v_mad_f32 #k, -a:v, c:v -> d", "v_madmk_f32 a, #n, c -> d")
      .let('n', Negated),
  rule(150, "MadNeg0ToMadmk32_xya", "v_mad_f32 -a:v, #k, c:v -> d", "v_madmk_f32 a, #n, c -> d")
      .let('n', Negated),
};
// clang-format on

}  // namespace

constexpr RuleFamily kMultiplyAddRules = kRules;

}  // namespace sc
