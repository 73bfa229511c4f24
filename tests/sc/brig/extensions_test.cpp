/*
 * Checks, as text, which chip instruction the translator makes of each `qrn_` operation. BodyOf
 * wraps one operation in a kernel that declares the extension, then prints the instructions of the
 * translated body. No graph is built and nothing is run, so the expected strings show the
 * translator's direct output, register numbers included.
 */
#include <gtest/gtest.h>

#include "sc/brig/hsail.h"
#include "sc/ir/print.h"

using namespace sc;

namespace {

std::string BodyOf(const std::string& text) {
  HsailProgram program("extension \"kiv:qrn\"; kernel &k() {" + text + "};");
  std::string body;
  // Texts are joined without a separator, which suits cases of one instruction: a second one would
  // run into the first and fail the comparison.
  for (const SCInst* inst : program.translator().kernel->body->insts) body += ToText(*inst);
  return body;
}

// Registers are numbered in the order in which they are looked up.
TEST(BrigExtensions, BecomeInstructionsOfTheChip) {
  const struct {
    const char* text;
    // The numbers depend on whether sources or destination are looked up first: qrn_max3_u32 has
    // its sources in vt0 and vt1 and writes vt2, whereas qrn_frexp_mant_f32 writes vt0. A change
    // in that order alone breaks these strings. The suffix :8 appears on $d operands, except for
    // the third operand of qrn_qsad_b64, which prints as plain vt2.
    const char* expected;
  } kCases[] = {
      {"qrn_max3_u32 $s0, $s1, $s2, 3;", "vt2 = v_max3_u32 vt0, vt1, #3"},
      {"qrn_max3_s32 $s0, $s1, $s2, $s3;", "vt3 = v_max3_i32 vt0, vt1, vt2"},
      {"qrn_max3_f32 $s0, $s1, $s2, $s3;", "vt3 = v_max3_f32 vt0, vt1, vt2 {denorm any_any}"},
      {"qrn_min3_u32 $s0, $s1, $s2, $s3;", "vt3 = v_min3_u32 vt0, vt1, vt2"},
      {"qrn_min3_s32 $s0, $s1, $s2, $s3;", "vt3 = v_min3_i32 vt0, vt1, vt2"},
      {"qrn_min3_f32 $s0, $s1, $s2, $s3;", "vt3 = v_min3_f32 vt0, vt1, vt2 {denorm any_any}"},
      {"qrn_med3_u32 $s0, $s1, $s2, $s3;", "vt3 = v_med3_u32 vt0, vt1, vt2"},
      {"qrn_med3_s32 $s0, $s1, $s2, $s3;", "vt3 = v_med3_i32 vt0, vt1, vt2"},
      {"qrn_med3_f32 $s0, $s1, $s2, $s3;", "vt3 = v_med3_f32 vt0, vt1, vt2 {denorm any_any}"},
      {"qrn_fldexp_f32 $s0, $s1, $s2;", "vt2 = v_ldexp_f32 vt0, vt1 {denorm any_any}"},
      {"qrn_fldexp_f64 $d0, $d1, $s2;", "vt2:8 = v_ldexp_f64 vt0:8, vt1"},
      {"qrn_frexp_exp_f32 $s0, $s1;", "vt1 = v_frexp_exp_i32_f32 vt0 {denorm any_any}"},
      {"qrn_frexp_exp_f64 $s0, $d1;", "vt1 = v_frexp_exp_i32_f64 vt0:8 {denorm keep_keep}"},
      {"qrn_frexp_mant_f32 $s0, $s1;", "vt0 = v_frexp_mant_f32 vt1 {denorm any_any}"},
      {"qrn_frexp_mant_f64 $d0, $d1;", "vt0:8 = v_frexp_mant_f64 vt1:8 {denorm any_any}"},
      {"qrn_trig_preop_f64 $d0, $d1, 0;", "vt1:8 = v_trig_preop_f64 vt0:8, #0"},
      {"qrn_bfm_b32 $s0, $s1, $s2;", "vt2 = v_bfm_b32 vt0, vt1"},
      {"qrn_msad_b32 $s0, $s1, $s2, $s3;", "vt3 = v_msad_u8 vt0, vt1, vt2"},
      {"qrn_sadw_b32 $s0, $s1, $s2, $s3;", "vt3 = v_sad_u16 vt0, vt1, vt2"},
      {"qrn_sadd_b32 $s0, $s1, $s2, $s3;", "vt3 = v_sad_u32 vt0, vt1, vt2"},
      {"qrn_qsad_b64 $d0, $d1, $d2, $d3;", "vt0:8 = v_qsad_pk_u16_u8 vt1:8, vt2, vt3:8"},
      {"qrn_mqsad_b64 $d0, $d1, $s2, $d3;", "vt0:8 = v_mqsad_pk_u16_u8 vt1:8, vt2, vt3:8"},
      {"qrn_max_u32 $s0, $s1, $s2;", "vt2 = v_max_u32 vt0, vt1"},
      {"qrn_max_s32 $s0, $s1, $s2;", "vt2 = v_max_i32 vt0, vt1"},
      {"qrn_max_f32 $s0, $s1, $s2;", "vt2 = v_max_f32 vt0, vt1 {denorm any_any, ieee off}"},
      {"qrn_max_f64 $d0, $d1, $d2;", "vt2:8 = v_max_f64 vt0:8, vt1:8 {ieee off}"},
      {"qrn_min_u32 $s0, $s1, $s2;", "vt2 = v_min_u32 vt0, vt1"},
      {"qrn_min_s32 $s0, $s1, $s2;", "vt2 = v_min_i32 vt0, vt1"},
      {"qrn_min_f32 $s0, $s1, $s2;", "vt2 = v_min_f32 vt0, vt1 {denorm any_any, ieee off}"},
      {"qrn_min_f64 $d0, $d1, $d2;", "vt2:8 = v_min_f64 vt0:8, vt1:8 {ieee off}"},
      {"qrn_priority_u32 2;", "s_setprio #2"},
      {"qrn_priority_u32 $s0;", ""},
      {"qrn_sleep_u32 10;", ""},
  };
  // Cases are independent: each builds its own program, and a mismatch doesn't stop the ones after
  // it.
  for (const auto& test : kCases) EXPECT_EQ(BodyOf(test.text), test.expected);
}

}  // namespace
