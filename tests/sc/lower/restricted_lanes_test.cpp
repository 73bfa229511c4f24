/*
 * Checks how GenerateWaveCF treats instructions that carry a lane mask as an extra operand. Each
 * test parses a short block, lowers it and compares the printed result as a whole. Mostly the mask
 * moves into exec around the instruction and exec is put back behind it. The geometry and pixel
 * tests need stage info, which GraphicsCompiler attaches to the compiler first.
 */
#include <gtest/gtest.h>

#include "sc/analysis/dominators.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/lower/wavecf.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// A TestCompiler with the shader info of one stage. The info lives in the compiler's irArena, so
// nothing here deletes it.
template <class Info>
struct GraphicsCompiler : TestCompiler {
  GraphicsCompiler() {
    compiler.output = &record.head;
    compiler.shaderInfo = info = compiler.irArena.New<Info>(&compiler);
  }
  // The compiler keeps a pointer into this record, so the two have to live equally long.
  _SC_PD_HWSHADER record = {};
  Info* info;
};

// The code of a program's first block behind wave control flow.
std::string Generate(CompilerBase& compiler, const std::string& text) {
  // The text becomes B0. B1 gives it a successor, and its code isn't printed.
  SCCFG* cfg = ParseIR(compiler, "B0 -> B1\n" + text + "\nB1 (B0)");
  FindDominators(cfg);
  GenerateWaveCF(cfg);
  // Starts with a line break so that the expected raw strings can begin on a line of their own.
  std::string code = "\n";
  for (const SCInst* inst : cfg->GetMainEntry()->insts) code += ToText(*inst) + "\n";
  return code;
}

TEST(RestrictedLanes, StoresThatStayInTheirBuffer) {
  TestCompiler compiler;
  const char* const kStore =
      "vt1 = v_mov_b32 #1\n b1 = v_cmp_u32.lt vt1, #4\n buffer_store_byte vt1, vt1, st1:16, #0";
  EXPECT_EQ(Generate(*compiler.get(), std::string(kStore) + ", b1"), R"(
exec = sys_input
vt1 = v_mov_b32 #1
b1 = v_cmp_u32.lt vt1, #4
b2, exec = s_and_saveexec_b64 b1, exec
buffer_store_byte vt1, vt1, st1:16, #0
exec = s_mov_b64 b2
)");
}

// The first message runs under b1 with exec saved in b2. The second has a mask of all ones, so the
// operand just goes and exec stays. Message 3 keeps b1 as an operand and leaves exec alone.
TEST(RestrictedLanes, GeometryMessages) {
  GraphicsCompiler<SCShaderInfoGS> compiler;
  EXPECT_EQ(Generate(*compiler.get(), R"(
      b1 = v_cmp_u32.lt vt1, #4
      s_sendmsg #0, #0, b1 {message 2}
      s_sendmsg #0, #0, #-1:8 {message 4}
      s_sendmsg #0, #0, b1 {message 3})"),
            R"(
exec = sys_input
b1 = v_cmp_u32.lt vt1, #4
b2, exec = s_and_saveexec_b64 b1, exec
s_sendmsg #0, #0 {message 2}
exec = s_mov_b64 b2
s_sendmsg #0, #0 {message 4}
s_sendmsg #0, #0, b1 {message 3}
)");
}

// With whole quads, vmask0 has to be copied before s_wqm_b64 widens exec. The two stores with the
// same mask share one save and restore. Without whole quads and kills, exec already is the mask
// and the stores stay bare. After a kill, exec itself shrinks only where whole quads aren't
// needed.
TEST(RestrictedLanes, PixelsThatExist) {
  const std::string kStores = R"(
      vmask0 = init_opnd
      vt1 = v_mov_b32 #1
      buffer_store_dword vt1, vt1, st1:16, #0, vmask0
      buffer_store_dword vt1, vt1, st1:16, #4, vmask0)",
                    kKill = R"(
      b1 = s_not_b64 b2
      vmask1 = killnz b1, vmask0
      buffer_store_dword vt1, vt1, st1:16, #0, vmask1)";
  const struct {
    bool runsWholeQuads;
    std::string text;
    const char* code;
  } cases[] = {{true, kStores + kKill, R"(
exec = sys_input
vmask0 = s_mov_b64 exec
exec = s_wqm_b64 exec
vt1 = v_mov_b32 #1
b3 = s_mov_b64 exec
exec = s_and_b64 exec, vmask0
buffer_store_dword vt1, vt1, st1:16, #0
buffer_store_dword vt1, vt1, st1:16, #4
b1 = s_not_b64 b2
exec = s_mov_b64 b3
b4 = s_and_b64 exec, b1
vmask1 = killnz b4, vmask0
b5 = s_mov_b64 exec
exec = s_and_b64 exec, vmask1
buffer_store_dword vt1, vt1, st1:16, #0
exec = s_mov_b64 b5
)"},
               {false, kStores, R"(
exec = sys_input
vt1 = v_mov_b32 #1
buffer_store_dword vt1, vt1, st1:16, #0
buffer_store_dword vt1, vt1, st1:16, #4
)"},
               // Killed pixels stop.
               {false, "vmask0 = init_opnd\n vt1 = v_mov_b32 #1" + kKill, R"(
exec = sys_input
vmask0 = s_mov_b64 exec
vt1 = v_mov_b32 #1
b1 = s_not_b64 b2
b3 = s_and_b64 exec, b1
vmask1 = killnz b3, vmask0
exec = s_and_b64 exec, vmask1
b4 = s_mov_b64 exec
exec = s_and_b64 exec, vmask1
buffer_store_dword vt1, vt1, st1:16, #0
exec = s_mov_b64 b4
)"}};
  for (const auto& c : cases) {
    GraphicsCompiler<SCShaderInfoPS> compiler;
    // Has to be set before Generate, as the lowering depends on it.
    compiler.info->runsWholeQuads = c.runsWholeQuads;
    EXPECT_EQ(Generate(*compiler.get(), c.text), c.code);
  }
}

}  // namespace
