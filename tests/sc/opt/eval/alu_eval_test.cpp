// What no chip can be asked about: how sources are read, operations that are expanded later, and refusals.
#include <gtest/gtest.h>

#include "sc/lower/arithmetic.h"
#include "sc/opt/eval/evaluator.h"

namespace {

TEST(Evaluator, InstructionsOnImmediates) {
  const struct {
    // In {denorm a_b} the first word is for results and the second for sources. 0x00400000 is a
    // denormal, and doubled it is 0x00800000 under flush_keep, but 0 under keep_flush, where the
    // source is flushed.
    const char* text;
    // Without a value the evaluator has to refuse, for example because a register isn't known, a
    // mask has both set and clear bits, or the result depends on the lane.
    std::optional<uint64_t> result;
  } kCases[] = {
      {"vt0 = v_div_i32 #7, #-2", 0xfffffffd},
      {"vt0 = v_mod_i32 #-7, #2", 0xffffffff},
      {"vt0 = v_div_u32 #7, #0", 0xffffffff},
      {"vt0 = v_mod_u32 #7, #4", 3},
      {"st0 = s_div_i32 #0x80000000, #-1", 0x7fffffff},
      {"st0 = s_mod_i32 #0x80000000, #-1", 0},
      {"st0 = s_div_i32 #-5, #0", 0x80000000},
      {"vt0 = v_ffbh_i64 #0xffffffff:8", 32},
      {"vt0 = v_ffbh_u64 #1:8", 63},
      {"vt0 = v_ffbl_b64 #0:8", 0xffffffff},
      {"vt0 = v_ashr_i16 #0x8000, #17", 0xc000},
      {"st0 = v_readfirstlane_b32 #5", 5},
      {"vt0 = v_div_f32 #0x40400000, #0x40000000", 0x3fc00000},
      {"vt0 = v_div_ff_f32 #0x40400000, #0x80000000", 0x80000000},
      {"vt0 = v_div_clamp_f32 #0x3f800000, #0", 0x7f7fffff},
      {"vt0:8 = v_trig_preop_f64 #0x3ff0000000000000:8, #0", 0x3fe45f306dc9c882},
      // The first NaN is passed on, and quieted only in IEEE mode.
      {"vt0 = v_fma_f32 #0, #0x7f800001, #0x7fc00002", 0x7f800001},
      {"vt0 = v_fma_f32 #0, #0x7f800001, #0x7fc00002 {ieee on}", 0x7fc00001},
      {"vt0 = v_cvt_f16_f32 #0x7f800001", 0x7e00},
      // Sources and results have a mode each.
      {"vt0 = v_mul_f32 #0x00400000, #0x40000000 {denorm flush_keep}", 0x00800000},
      {"vt0 = v_mul_f32 #0x00400000, #0x40000000 {denorm keep_flush}", 0},
      {"vt0 = v_mul_f32 #0x00800000, #0x3f000000 {denorm keep_flush}", 0x00400000},
      {"vt0 = v_mul_f32 #0x00800000, #0x3f000000 {denorm flush_keep}", 0},

      {"vt0 = v_add_i32 vt1, #1", std::nullopt},
      {"vt0 = v_cndmask_b32 #0xffffffff:8, #1, #2", std::nullopt},
      {"vt0 = v_addc_u32 #1, #2, #4:8", std::nullopt},
      {"st0 = s_addc_u32 #1, #2", std::nullopt},
      {"vt0 = v_mbcnt_lo_u32_b32 #-1, #0", std::nullopt},
      {"vt0 = v_add_i32 #1, #2 {dst_width 2}", std::nullopt},
      {"b0 = v_cmpx_u32.eq #1, #1", std::nullopt},
      {"b0 = v_cmp_u32.nlt #1, #1", std::nullopt},
      {"st0 = s_bitset1_b32 #1", std::nullopt},
      {"vt0:8 = merge #1, #2", std::nullopt},
  };
  for (const auto& [text, result] : kCases) {
    OneInstruction one(text);
    // EvalInst gets no sources here, unlike in OneInstruction::Evaluate, so it has to read the
    // immediates from the instruction itself.
    AluEvaluator math(one.compiler);
    EXPECT_EQ(math.EvalInst(one.inst) ? std::optional(math.aluOut.result) : std::nullopt, result) << text;
  }
}

TEST(Evaluator, WidensPiecesOfSources) {
  // The pieces are byte 1 of vt1 and the upper half of vt2. Evaluate is handed the pieces, not
  // whole registers, so 0x80 is the byte as it stands and the result is 0x8000 - 0x80 = 0x7f80.
  OneInstruction one("vt0 = v_subrev_i32 vt1[1:1], vt2[2:2]");
  EXPECT_EQ(one.Evaluate({0x80, 0x8000})->result, 0x8000u - 0x80);
  // As a signed byte 0x80 is -128, and subtracting it adds 0x80: the result is 0x8080.
  one.inst->AsSCInstVectorAlu()->SetSrcExtend(0, SCEXTEND_SIGN);
  EXPECT_EQ(one.Evaluate({0x80, 0x8000})->result, 0x8000u + 0x80);
}

// Any NaN will do where one is expected. Other results are compared as bits, which tells -0 from 0
// as == on floats would not.
template <class T>
void ExpectBits(OneInstruction& one, T a, T b, T expected) {
  const auto got = static_cast<BitsOf<T>>(one.Evaluate({ToBits(a), ToBits(b)})->result);
  if (std::isnan(expected))
    EXPECT_TRUE(std::isnan(FromBits<T>(got))) << a << ", " << b;
  else
    EXPECT_EQ(got, ToBits(expected)) << a << ", " << b;
}

// The host's division and square root are rounded once, as IEEE 754 demands, so they serve as the
// truth. The instructions keep denormals because the host does; flushing would change the smallest
// operands and results.
TEST(Evaluator, ExactQuotientsAndRootsAreRoundedOnce) {
  OneInstruction quotient("vt0:8 = v_div_f64 vt1:8, vt2:8 {denorm keep_keep}");
  OneInstruction root("vt0:8 = v_sqrt_ieee_f64 vt1:8 {denorm keep_keep}");
  OneInstruction singleRoot("vt0 = v_sqrt_ieee_f32 vt1 {denorm keep_keep}");
  for (const auto& [a, b] : FloatPairs<double>()) {
    ExpectBits(quotient, a, b, a / b);
    ExpectBits(root, a, b, std::sqrt(a));
  }
  // The second value of a pair isn't used by a root and just appears in the message.
  for (const auto& [a, b] : FloatPairs<float>()) ExpectBits(singleRoot, a, b, std::sqrt(a));
}

}  // namespace
