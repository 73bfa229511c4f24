#include <gtest/gtest.h>

#include <cfenv>

#include "kernels/compile.h"

// Lanes that go different ways round in different ways, and share one mode register.

namespace {

constexpr char kText[] = R"(version 0:95:$full:$large;

function &add_up(arg_f32 %sum)(arg_f32 %a, arg_f32 %b) {
  ld_arg_f32 $s0, [%a];
  ld_arg_f32 $s1, [%b];
  add_up_f32 $s0, $s0, $s1;
  st_arg_f32 $s0, [%sum];
};

kernel &round(kernarg_u64 %numbers, kernarg_f32 %small) {
  workitemabsid_u32 $s0, 0;
  shl_u32 $s1, $s0, 2;
  cvt_u64_u32 $d0, $s1;
  ld_kernarg_u64 $d1, [%numbers];
  add_u64 $d0, $d1, $d0;
  ld_global_f32 $s1, [$d0];
  ld_kernarg_f32 $s2, [%small];
  mov_b32 $s3, 0;

@again:
  add_f32 $s1, $s1, $s2;
  and_b32 $s4, $s0, 1;
  cmp_eq_b1_u32 $c0, $s4, 0;
  cbr $c0, @even;
  {
    arg_f32 %a;
    arg_f32 %b;
    arg_f32 %sum;
    st_arg_f32 $s1, [%a];
    st_arg_f32 $s2, [%b];
    call &add_up (%sum) (%a, %b);
    ld_arg_f32 $s1, [%sum];
  }
  brn @both;
@even:
  add_f32 $s1, $s1, $s2;
@both:
  add_f32 $s1, $s1, $s2;
  cmp_gt_b1_u32 $c0, $s3, $s0;
  cbr $c0, @done;
  add_down_f32 $s1, $s1, $s2;
  cvt_f64_f32 $d2, $s1;
  cvt_f64_f32 $d3, $s2;
  add_zero_f64 $d2, $d2, $d3;
  cvt_f32_f64 $s1, $d2;
  add_u32 $s3, $s3, 1;
  cmp_lt_b1_u32 $c0, $s3, 5;
  cbr $c0, @again;

@done:
  add_f32 $s1, $s1, $s2;
  st_global_f32 $s1, [$d0];
  ret;
};
)";

float Add(volatile float a, volatile float b, int round) {
  std::fesetround(round);
  const volatile float sum = a + b;
  std::fesetround(FE_TONEAREST);
  return sum;
}

float Compute(float x, uint32_t item, float small) {
  for (uint32_t i = 0;;) {
    x = Add(x, small, FE_TONEAREST);
    x = Add(x, small, item % 2 ? FE_UPWARD : FE_TONEAREST);
    x = Add(x, small, FE_TONEAREST);
    if (i > item) break;
    x = Add(x, small, FE_DOWNWARD);
    x = static_cast<float>(static_cast<double>(x) + static_cast<double>(small));  // exact
    if (++i == 5) break;
  }
  return Add(x, small, FE_TONEAREST);
}

TEST(FloatModes, LanesRoundAsTheirInstructionsSay) {
  constexpr float kSmall = 0x1.8p-25f;  // a fraction of the last bit
  std::vector<float> before, after;
  for (uint32_t item = 0; item < 64; ++item) {
    before.push_back((item % 3 ? 1.0f : -1.0f) * (1 + static_cast<float>(item) / 64));
    after.push_back(Compute(before.back(), item, kSmall));
  }
  const KernelLaunch launch = KernelLaunch().Buffer(before, after).Value(kSmall);
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL})
    for (const bool inlined : {false, true}) {
      SCOPED_TRACE(testing::Message() << "chip " << chip << (inlined ? ", inlined" : ""));
      CompileSettings settings;
      if (inlined) settings.options = {SCOption_HSA_INLINE_ALL};
      const CompiledKernel compiled = CompileKernel(kText, chip, settings);
      ASSERT_EQ(compiled.code, E_SC_OK);
      EXPECT_EQ(RunKernel(compiled.object, chip, launch), "");
    }
}

TEST(FloatModes, BytesAreRoundedToNearestBehindAnotherMode) {
  constexpr char kPack[] = R"(version 0:95:$full:$large;
kernel &pack(kernarg_u64 %bytes, kernarg_f32 %x) {
  ld_kernarg_u64 $d0, [%bytes];
  ld_kernarg_f32 $s0, [%x];
  add_down_f32 $s0, $s0, 1.0f;
  packcvt_u8x4_f32 $s1, $s0, $s0, $s0, $s0;
  st_global_u32 $s1, [$d0];
};)";
  const KernelLaunch launch =
      KernelLaunch().Buffer(std::vector<uint32_t>{0}, std::vector<uint32_t>{0x03030303}).Value(1.75f);
  EXPECT_EQ(RunKernel(CompileKernel(kPack, SCCHIP_SABREL).object, SCCHIP_SABREL, launch), "");
}

}  // namespace
