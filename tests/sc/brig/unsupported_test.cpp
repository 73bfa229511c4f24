#include <gtest/gtest.h>

#include "sc/brig/passes.h"
#include "sc/ir/parse.h"
#include "sc/sc_test.h"

namespace {

bool Refuses(const char* text) {
  TestCompiler compiler;
  SCCFG* cfg = ParseIR(*compiler.get(), text);
  try {
    SCRefuseUnsupported(cfg);
  } catch (const SCCompileError& error) {
    EXPECT_EQ(error.code, SCERR_UNSUPPORTED_INSTRUCTION);
    return true;
  }
  return false;
}

// Instructions without code appear as `undefined`. They matter when the program can't do without them.
TEST(Unsupported, OnlyWhatIsNeeded) {
  EXPECT_FALSE(Refuses(R"(
    B0
      vt1 = undefined {kind 1, value 102}
      vt2 = v_add_i32 vt1, #1
  )"));
  EXPECT_TRUE(Refuses(R"(
    B0
      vt1 = undefined {kind 1, value 102}
      vt2 = v_add_i32 vt1, #1
      uav1 = buffer_store_dword vt2, vt2, st3:16, #0, uav0 {root}
  )"));
  EXPECT_FALSE(Refuses(R"(
    B0
      vt1 = undefined
      uav1 = buffer_store_dword vt1, vt1, st3:16, #0, uav0 {root}
  )"));
}

}  // namespace
