#include <gtest/gtest.h>

#include <fstream>

#include "sc/brig/hsail.h"

namespace {

TEST(BrigGraph, BlocksAndEdges) {
  HsailProgram program(R"(
    function &unused()() {};
    kernel &k() {
      mov_b32 $s0, 1;
    @first:
      mov_b32 $s0, 2;
      cbr $c0, @second;
      mov_b32 $s0, 3;
    @second:
      mov_b32 $s0, 4;
      brn @first;
      mov_b32 $s0, 5;
    };)");
  program.BuildGraph();
  const std::string text = program.Text();
  EXPECT_EQ(text.substr(text.find("B4 (")), R"(B4 (B3) -> B6
  vt3 = v_mov_b32 #1
B6 (B4, B9) -> B7
  vt4 = v_mov_b32 #2
B7 (B6) -> B8, B11
  null = s_cbranch_fork b1, B11
B8 (B7) -> B9
  vt5 = v_mov_b32 #3
B11 (B7) -> B9
B9 (B11, B8) -> B6
  vt6 = v_mov_b32 #4
B5
)");
}

// Every operation occurs there. What can't be compiled is refused after the graph was checked.
constexpr std::string_view kDeclared = "function &done()();";  // and called
TEST(BrigGraph, GraphsOfTheCorpusAreSound) {
  const std::string folder = std::string(KCL_SOURCE_DIR) + "/tests/hsail_asm/corpus/";
  for (const char* name :
       {"arithmetic", "bits", "control", "conversions", "directives", "memory", "special"}) {
    std::ifstream file(folder + name + ".hsail");
    std::string text(std::istreambuf_iterator<char>(file), {});
    if (const size_t at = text.find(kDeclared); at != std::string::npos)
      text.replace(at, kDeclared.size(), "function &done()() {};");
    int kernels = 0;
    for (size_t at = 0; (at = text.find("\nkernel &", at)) != std::string::npos; ++at) {
      SCOPED_TRACE(std::string(name) + ", kernel " + std::to_string(kernels));
      try {
        HsailProgram(text, SCCHIP_SABREL, nullptr, kernels++).BuildGraph();
      } catch (const SCCompileError&) {
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
    }
    EXPECT_GT(kernels, 0);
  }
}

}  // namespace
