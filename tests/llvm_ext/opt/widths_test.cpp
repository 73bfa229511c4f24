// Numbers of 64 bits that are computed in 32, as they fit.
#include <gtest/gtest.h>

#include "program.h"

namespace {

TEST(Widths, AreThoseThatNumbersNeed) {
  const std::string quotient = "%a = zext i32 %i to i64\n%b = sext i32 %j to i64\n%r = udiv i64 %a, %b";
  const struct {
    std::string body;
    const char* result;
  } cases[] = {
      {quotient, "udiv i32"},
      {with(quotient, "sext", "zext"), "udiv i64"},
      {with(quotient, "zext i32 %i to i64", "add i64 1, 4294967295"), "udiv i64"},
  };
  for (const auto& [body, result] : cases) {
    Program program("declare void @use(...)\ndefine void @f(i32 %i, i32 %j, i1 %c, <2 x i32> %v) {\n" + body +
                    "\nret void\n}");
    program.hook.IsGPU = true;
    EXPECT_EQ(program.run("kiv-instcombine").count(result), 1u) << program.text();
  }
}

}  // namespace
