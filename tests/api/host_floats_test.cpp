#include <gtest/gtest.h>

#include <cfenv>
#include <string>

#include "kcl.h"

// A runtime's thread may have its own settings for floats; a compile neither follows nor changes them.
namespace {

std::string deviceCodeOfADivision() {
  const std::string text =
      "version 0:95:$full:$large; kernel &k(kernarg_u64 %p) {"
      "ld_kernarg_u64 $d0, [%p]; ld_global_f32 $s0, [$d0];"
      "div_f32 $s0, $s0, 3.0f; div_ftz_f32 $s0, $s0, 7.0f; st_global_f32 $s0, [$d0]; ret; };";
  kclCompiler* compiler = kclCompilerInit(nullptr, nullptr);
  const kclTargetInfo target = kclGetTargetInfo("hsail-64", "Sabrel", nullptr);
  kclBinary* binary = kclBinaryInit(sizeof(kclBinary), &target, nullptr, nullptr);
  kclInsertSection(compiler, binary, text.data(), text.size(), KCL_SECTION_SOURCE);
  kclCompile(compiler, binary, "", KCL_TYPE_HSAIL_TEXT, KCL_TYPE_ISA, nullptr);
  size_t size = 0;
  const void* code = kclGetDeviceBinary(compiler, binary, "&k", &size, nullptr);
  const std::string bytes = code ? std::string(static_cast<const char*>(code), size) : "";
  kclBinaryFini(binary);
  kclCompilerFini(compiler);
  return bytes;
}

}  // namespace

TEST(HostFloats, ACompileIgnoresTheThreadsRoundingAndTraps) {
  const std::string expected = deviceCodeOfADivision();
  ASSERT_NE(expected, "");
  std::fenv_t usual;
  std::fegetenv(&usual);
  std::fesetround(FE_TOWARDZERO);
  std::feclearexcept(FE_ALL_EXCEPT);
  feenableexcept(FE_ALL_EXCEPT);
  const std::string code = deviceCodeOfADivision();
  const int rounding = std::fegetround();
  const int traps = fegetexcept();
  std::fesetenv(&usual);
  EXPECT_TRUE(code == expected);
  EXPECT_EQ(rounding, FE_TOWARDZERO);
  EXPECT_EQ(traps, FE_ALL_EXCEPT);
}
