#include <gtest/gtest.h>

#include "sc/brig/hsail.h"
#include "sc/brig/passes.h"
#include "sc/ir/parse.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

bool Refuses(const char* text) {
  TestCompiler compiler;
  SCCFG* cfg = ParseIR(*compiler.get(), text);
  try {
    RefuseUnsupported(cfg);
  } catch (const CompileError& error) {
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

TEST(Unsupported, NothingVanishesWithoutAWord) {
  const std::pair<const char*, const char*> kCases[] = {
      {"shl_u8x4 $s0, $s1, 1;", "Error: The instruction shl isn't supported for its type\n"},
      {"cmov_u8x4 $s0, $s1, $s2, $s3;", "Error: The instruction cmov isn't supported for its type\n"},
      {"countlane_u32_u32 $s0, $s1;", "Error: The instruction countlane isn't supported\n"},
      {"alloca_private_u32 $s0, 4;", "Error: The instruction alloca isn't supported\n"},
      {"initfbar $s1;", "Error: The instruction initfbar isn't supported\n"},
      {"atomic_or_rlx_cmp_b32 $s0, [$d1], 1;",
       "Error: An atomic operation isn't supported for its segment and type: ao=11 type=15\n"},
      {"nop; debugtrap_u32 1; cleardetectexcept_u32 1;", ""},
  };
  for (const auto& [text, message] : kCases) {
    HsailProgram program("kernel &k() {" + std::string(text) + "st_global_u32 $s0, [$d0]; };", SCCHIP_VESSA);
    const auto* client = static_cast<const TestClient*>(program.compiler().client.client);
    testing::internal::CaptureStdout();  // which is the host's
    bool fails = false;
    try {
      program.BuildGraph();
    } catch (const CompileError&) {
      fails = true;
    }
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
    EXPECT_EQ(client->log, message);
    EXPECT_EQ(fails, *message != 0) << text;
  }
}

}  // namespace
