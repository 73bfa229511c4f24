/*
 * Checks the pass that removes moves the legalizer made for single readers, when a register from
 * an earlier move already holds the value or, for a buffer address, a value near enough to be
 * reached by the offset. Each case compares both the number of changes the pass reports and the
 * text that is left.
 */
#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/ir/verify.h"
#include "sc/lower/latepasses.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// "{for one}" marks moves that were made for one reader.
std::string Cleaned(std::string text, int expectedChanges) {
  // Starts from the front each time, which ends because the replacement doesn't contain the short
  // mark.
  for (size_t at; (at = text.find("{for one}")) != text.npos;) text.replace(at, 9, "{legalizer_move}");
  TestCompiler c;
  SCCFG* cfg = ParseIR(c.compiler, "B0\n" + text);
  EXPECT_EQ(TransformForMoveCleanup(cfg), expectedChanges) << text;
  EXPECT_EQ(VerifyCFG(*cfg) + VerifyValues(*cfg), "");
  text.clear();
  for (const SCInst* inst : cfg->GetMainEntry()->insts) text += ToText(*inst) + "\n";
  return text;
}

// The three changes are the reads that now go to vt1: one in vt4 and two in vt6. The move that is
// shared loses its mark.
TEST(MoveCleanup, LetsReadersShareMoves) {
  EXPECT_EQ(Cleaned(R"(
    vt1 = v_mov_b32 #5 {for one}
    vt2 = v_not_b32 vt1
    vt3 = v_mov_b32 #5 {for one}
    vt4 = v_not_b32 vt3
    vt5 = v_mov_b32 #5 {for one}
    vt6 = v_add_i32 vt5, vt5
  )",
                    3),
            "vt1 = v_mov_b32 #5\nvt2 = v_not_b32 vt1\nvt4 = v_not_b32 vt1\nvt6 = v_add_i32 vt1, vt1\n");
}

// The text must come back unchanged, marks included, so the cases are written just as the printer
// writes them. In the last one, four other moves stand between the two of #1.
TEST(MoveCleanup, KeepsMovesThatDiffer) {
  const char* const cases[] = {
      // another value or width, a change on the way, other readers, too
      "vt1 = v_mov_b32 #5\nvt2 = v_mov_b32 #6 {legalizer_move}\nvt3 = v_not_b32 vt2\n",
      "vt1 = v_mov_b32 #5\nvt2:8 = v_mov_b64 #5:8 {legalizer_move}\nvt3 = v_not_b32 vt2\n",
      "vt1 = v_mov_b32 st1 {clamp}\nvt2 = v_mov_b32 st1 {legalizer_move}\nvt3 = v_not_b32 vt2\n",
      "vt1 = v_mov_b32 st1:8\nvt2 = v_mov_b32 st1[4:4] {legalizer_move}\nvt3 = v_not_b32 vt2\n",
      "vt1 = v_mov_b32 #5\nvt2 = v_mov_b32 #5\nvt3 = v_not_b32 vt2\n",
      // too long ago
      "vt1 = v_mov_b32 #1\nvt2 = v_mov_b32 #2\nvt3 = v_mov_b32 #3\nvt4 = v_mov_b32 #4\n"
      "vt5 = v_mov_b32 #5\nvt6 = v_mov_b32 #1 {legalizer_move}\nvt7 = v_not_b32 vt6\n",
  };
  for (const char* text : cases) EXPECT_EQ(Cleaned(text, 0), text);
}

TEST(MoveCleanup, AddressesMemoryFromConstantsNearby) {
  const std::string start = "vt1 = v_mov_b32 #4096\n";
  const auto load = [&](const char* address, int changes) {
    const std::string text = Cleaned(start + "vt2 = v_mov_b32 #" + address +
                                         " {for one}\nvt3 = buffer_load_dword vt2, st4:16, #0 {offset 16}",
                                     changes);
    return text.substr(start.size());
  };
  // 0x1008 is 8 above 4096, and 8 + 16 gives 24.
  EXPECT_EQ(load("0x1008", 1), "vt3 = buffer_load_dword vt1, st4:16, #0 {offset 24}\n");
  // The distance of 4079 and the old 16 make 4095, the largest offset that fits; one more, as in
  // the next line, doesn't.
  EXPECT_EQ(load("0x1fef", 1), "vt3 = buffer_load_dword vt1, st4:16, #0 {offset 4095}\n");
  EXPECT_NE(load("0x1ff0", 0), "");
  // 0xfec is 20 below 4096, so the offset would be -4. What counts in these two lines is the
  // expected 0 changes inside load.
  EXPECT_NE(load("0xfec", 0), "");
}

// The first move serves two accesses, so that it can't go when one of them finds a better one.
TEST(MoveCleanup, KeepsAddressesThatOthersUse) {
  // 0x1008 is reached from vt1 with offset 8, and then 0x1000 from vt4 with offset 16. The move to
  // vt1 loses its own reader but has gained vt3, so only vt2 goes.
  EXPECT_EQ(Cleaned(R"(
    vt1 = v_mov_b32 #0x1000 {for one}
    vt2 = v_mov_b32 #0x1008 {for one}
    vt3 = buffer_load_dword vt2, st4:16, #0
    vt4 = v_mov_b32 #0xff0 {for one}
    vt5 = buffer_load_dword vt1, st4:16, #0
    vt6 = buffer_load_dword vt4, st4:16, #0
  )",
                    2),
            "vt1 = v_mov_b32 #4096\nvt3 = buffer_load_dword vt1, st4:16, #0 {offset 8}\n"
            "vt4 = v_mov_b32 #4080\nvt5 = buffer_load_dword vt4, st4:16, #0 {offset 16}\n"
            "vt6 = buffer_load_dword vt4, st4:16, #0\n");
}

}  // namespace
