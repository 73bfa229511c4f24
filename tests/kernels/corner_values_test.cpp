#include <gtest/gtest.h>

#include <cstring>

#include "kernels/compile.h"

// What device code gives for single values at the edges of their types.

namespace {

struct CornerCase {
  const char* instructions;  // write $s0 or $d0
  uint64_t a, b;
  uint64_t result;
};

uint64_t BitsOf(double value) {
  uint64_t bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}

constexpr uint64_t kDenormal = 1;  // of any float type
constexpr uint64_t kLargestF32 = 0x7f7fffff, kFifthF32 = 0x3e4ccccd;

const CornerCase kCases[] = {
    // No fraction is 1.
    {"fract_f32 $s0, $s1;", 0x80000000 | kDenormal, 0, 0x3f7fffff},
    {"fract_f64 $d0, $d1;", BitsOf(-1e-300), 0, 0x3fefffffffffffff},
    {"fract_f64 $d0, $d1;", BitsOf(-1.25), 0, BitsOf(0.75)},
    // 1/49 can't be told exactly, but this quotient can.
    {"div_zero_f64 $d0, $d1, $d2;", BitsOf(49), BitsOf(49), BitsOf(1)},
    {"div_up_f64 $d0, $d1, $d2;", BitsOf(-49), BitsOf(49), BitsOf(-1)},
    // Too large a quotient, rounded down.
    {"div_ftz_down_f32 $s0, $s1, $s2;", kLargestF32, kFifthF32, kLargestF32},
    // Denormals count as zeros only when that is asked for.
    {"ceil_f64 $d0, $d1;", kDenormal, 0, BitsOf(1)},
    {"ceil_ftz_f64 $d0, $d1;", kDenormal, 0, 0},
    {"cvt_upi_s32_f64 $s0, $d1;", kDenormal, 0, 1},
    {"cvt_ftz_upi_s32_f64 $s0, $d1;", kDenormal, 0, 0},
    {"cvt_up_f32_f64 $s0, $d1;", kDenormal, 0, kDenormal},
    {"mul_ftz_f64 $d2, $d2, $d2; cvt_f32_f64 $s2, $d2; cvt_up_f32_f64 $s0, $d1; or_b32 $s0, $s0, $s2;",
     kDenormal, 0, kDenormal},
};

// The kernel reads a and b from the second and third place of a buffer, and writes the result to the first.
std::string KernelAround(const std::string& instructions) {
  const bool isWide = instructions.find("$d0") != std::string::npos;
  return R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %data) {
  ld_kernarg_u64 $d8, [%data];
  ld_global_u32 $s1, [$d8+8];
  ld_global_u32 $s2, [$d8+16];
  ld_global_u64 $d1, [$d8+8];
  ld_global_u64 $d2, [$d8+16];
  )" + instructions +
         (isWide ? "\n  st_global_u64 $d0, [$d8];\n" : "\n  st_global_u32 $s0, [$d8];\n") + "};\n";
}

TEST(CornerValues, AreWhatInstructionsSay) {
  for (const CornerCase& test : kCases)
    for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
      SCOPED_TRACE(testing::Message() << test.instructions << " on chip " << chip);
      const CompiledKernel compiled = CompileKernel(KernelAround(test.instructions), chip);
      ASSERT_EQ(compiled.code, E_SC_OK);
      const std::vector<uint64_t> before = {0, test.a, test.b}, after = {test.result, test.a, test.b};
      EXPECT_EQ(RunKernel(compiled.object, chip, KernelLaunch().Buffer(before, after)), "");
    }
}

}  // namespace
