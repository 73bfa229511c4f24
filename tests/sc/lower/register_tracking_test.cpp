/*
 * Runs TransformForRegisterTracking on small programs over physical registers and checks it in two
 * ways. The table cases print the instructions that are left and compare them with expected text,
 * which pins down the moves that go and those that stay. The random test builds each generated
 * program twice, puts one through the pass and runs both on wave::Machine. It compares nothing but
 * memory, so the generated programs store the registers they work on before they end.
 */
#include <gtest/gtest.h>

#include <random>

#include "sc/emit/program.h"
#include "sc/ir/print.h"
#include "sc/lower/latepasses.h"

using namespace sc;

namespace {

// The instructions behind the pass, in short. Whoever serves the trap sees what the registers hold; where the
// program ends, nobody does.
std::string Track(TargetChip chip, const std::string& text, bool ends = false) {
  // The trap makes the final register contents count as read, so a last move into v1 has to stay.
  // Without it, moves that nothing in the text reads are dead. Both instructions land in the last
  // block of the text.
  Program program(chip, text + (ends ? "" : "\n s_trap #0") + "\n s_endpgm #0");
  TransformForRegisterTracking(program.compiler->cfg);
  std::string left;
  // Blocks are joined without a mark between them, so a case with several blocks expects one flat
  // list.
  for (const SCBlock* block : program.compiler->cfg->blocks)
    for (const SCInst* inst : block->insts)
      if (!inst->Is(op::s_endpgm, op::s_trap)) left += (left.empty() ? "" : "; ") + ToText(*inst);
  return left;
}

struct Case {
  const char* what;
  const char* text;
  const char* left;
  TargetChip chip = SCCHIP_SABREL;
};

// The expected text is what ToText prints, so 77777 comes back as 0x12fd1. In the case that goes
// there and back, v0 = v1 changes nothing because v1 already equals v0, and v2 then reads v0
// itself. Among the sums only v4 becomes v_mac_f32: v5 negates its addend, v6 has no vector
// register for the second factor, and v7 adds a register other than its destination. For v4 the
// factors swap, since the scalar s2 can only be the first one.
const Case kCases[] = {
    {"a copy isn't needed once its readers have the original",
     "B0\n v1 = v_mov_b32 v0\n v2 = v_add_f32 v1, v3\n v1 = v_mov_b32 #7",
     "v2 = v_add_f32 v0, v3; v1 = v_mov_b32 #7"},
    {"the same constant again", "B0\n s1 = s_mov_b32 #7\n s1 = s_mov_b32 #7\n s1 = s_mov_b32 #8",
     "s1 = s_mov_b32 #8"},
    {"the original has changed", "B0\n v1 = v_mov_b32 v0\n v0 = v_mov_b32 #1\n v2 = v_not_b32 v1",
     "v1 = v_mov_b32 v0; v0 = v_mov_b32 #1; v2 = v_not_b32 v1"},
    {"there and back", "B0\n v1 = v_mov_b32 v0\n v0 = v_mov_b32 v1\n v2 = v_mov_b32 v1",
     "v1 = v_mov_b32 v0; v2 = v_mov_b32 v0"},
    {"other lanes run", R"(
       B0
         v1 = v_mov_b32 v0
         s1 = s_mov_b32 #3
         exec = s_mov_b64 s4:8
         v2 = v_not_b32 v1
         v1 = v_mov_b32 #7
         s1 = s_mov_b32 #3)",
     "v1 = v_mov_b32 v0; s1 = s_mov_b32 #3; exec = s_mov_b64 s4:8; v2 = v_not_b32 v1; v1 = v_mov_b32 #7"},
    {"two constants that another pair has",
     "B0\n s2 = s_mov_b32 #-1\n s3 = s_mov_b32 #77777\n s4 = s_mov_b32 #-1\n s5 = s_mov_b32 #77777\n"
     " s6:8 = s_not_b64 s4:8",
     "s2 = s_mov_b32 #-1; s3 = s_mov_b32 #0x12fd1; s4:8 = s_mov_b64 s2:8; s6:8 = s_not_b64 s4:8"},
    {"two constants that are one", "B0\n s2 = s_mov_b32 #5\n s3 = s_mov_b32 #0\n s6:8 = s_not_b64 s2:8",
     "s2:8 = s_mov_b64 #5:8; s6:8 = s_not_b64 s2:8"},
    {"a pair that isn't aligned", "B0\n s3 = s_mov_b32 #0\n s4 = s_mov_b32 #0",
     "s3 = s_mov_b32 #0; s4 = s_mov_b32 #0"},
    {"moves that change what they move", "B0\n v1 = v_mov_b32 -v0\n v2 = v_not_b32 v1\n v1 = v_mov_b32 -v0",
     "v1 = v_mov_b32 -v0; v2 = v_not_b32 v1; v1 = v_mov_b32 -v0"},
    {"one lane is written, the others stay", R"(
       B0
         v1 = v_mov_b32 #0
         v1 = v_writelane_b32 s1, #3
         v2 = v_not_b32 v1)",
     "v1 = v_mov_b32 #0; v1 = v_writelane_b32 s1, #3; v2 = v_not_b32 v1"},
    {"a merge alone reads nothing", R"(
       B0
         v1 = v_mov_b32 #0
         v2 = v_mov_b32 #0
         v1:8 = merge v1, v2
         v1 = v_mov_b32 #2
         v3:8 = v_lshl_b64 v1:8, #3
         v2 = v_mov_b32 #2)",
     "v2 = v_mov_b32 #0; v1:8 = merge v1, v2; v1 = v_mov_b32 #2; v3:8 = v_lshl_b64 v1:8, #3; "
     "v2 = v_mov_b32 #2"},
    {"a vector instruction reads one scalar value only",
     "B0\n s3 = s_mov_b32 s9\n v1 = v_cndmask_b32 s2:8, v0, s3\n v2 = v_xor_b32 s3, v1",
     "s3 = s_mov_b32 s9; v1 = v_cndmask_b32 s2:8, v0, s3; v2 = v_xor_b32 s9, v1"},
    {"from block to block", R"(
       B0 -> B1
         v1 = v_mov_b32 v0
       B1 -> B2, B3
         v2 = v_not_b32 v1
         s_cbranch_scc0 B3
       B2 -> B3
         v3 = v_not_b32 v1
       B3
         v4 = v_not_b32 v1)",
     "v1 = v_mov_b32 v0; v2 = v_not_b32 v0; s_cbranch_scc0 B3; v3 = v_not_b32 v1; v4 = v_not_b32 v1"},
    {"only a wave that jumps writes the registers for the distance", R"(
       B0 -> B1, B2
         s2 = s_mov_b32 #7
         s2:8 = s_cbranch_scc0 B2
       B1 -> B2
         v3 = v_not_b32 s2
       B2)",
     "s2 = s_mov_b32 #7; s2:8 = s_cbranch_scc0 B2; v3 = v_not_b32 s2"},
    {"sums in place", R"(
       B0
         v4 = v_mad_f32 v1, s2, v4
         v5 = v_mad_f32 v1, v2, -v5
         v6 = v_mad_f32 s1, s1, v6
         v7 = v_mad_f32 v1, v2, v6)",
     "v4 = v_mac_f32 s2, v1, v4; v5 = v_mad_f32 v1, v2, -v5; v6 = v_mad_f32 s1, s1, v6; "
     "v7 = v_mad_f32 v1, v2, v6"},
};

TEST(RegisterTracking, RemovesNeedlessMoves) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.what);
    // Names the case in a failure, as the loop goes on to the others after a mismatch.
    EXPECT_EQ(Track(test.chip, test.text), test.left);
  }
}

// Without the trap, v1 and s1 are dead at the end and their moves go. Nobody reads v2 either, yet
// its v_not_b32 stays, because it isn't a move.
TEST(RegisterTracking, RemovesWhatNobodyReadsUntilTheEnd) {
  EXPECT_EQ(Track(SCCHIP_SABREL, "B0\n v1 = v_mov_b32 v0\n s1 = s_mov_b32 #7\n v2 = v_not_b32 v1", true),
            "v2 = v_not_b32 v0");
}

// ---- programs written at random ----

// Works on v0 to v7 and s20 to s27, which all end up in memory. v8 is each lane's place there.
class RandomMoves {
 public:
  explicit RandomMoves(uint32_t seed) : random_(seed) {}

  // Writes 1 to 4 blocks of random work and one more that stores everything. Each block leads to
  // the next and may also jump past it, so values can reach a block along different paths. No edge
  // goes backwards, so the program ends. The text is appended to text_, so an object is good for
  // one call.
  std::string Write() {
    const int blocks = 1 + Below(4);
    for (int block = 0; block < blocks; ++block) {
      text_ += "B" + std::to_string(block) + " -> B" + std::to_string(block + 1);
      // The jump needs a block behind the next one. With blocks = 3, block 1 can jump to B3, where
      // the stores are, but block 2 can't jump.
      const bool branches = Below(2) && block + 2 <= blocks;
      text_ += branches ? ", B" + std::to_string(block + 2) + "\n" : "\n";
      for (int i = Below(25); i > 0; --i) text_ += " " + Operation() + "\n";
      if (branches)
        text_ += " scc = s_cmp_u32.lt " + S() + ", " + S() + "\n s_cbranch_scc1 B" +
                 std::to_string(block + 2) + ", scc\n";
    }
    // The random work may have left any mask in exec, even an empty one, and every lane has to
    // store its results.
    text_ += "B" + std::to_string(blocks) + "\n exec = s_mov_b64 #-1\n";
    for (int i = 0; i < 8; ++i) {
      // Each lane fills 64 bytes: v0 at 0, s20 at 4, v1 at 8, up to s27 at 60.
      text_ += " buffer_store_dword v8, v" + std::to_string(i) + ", s12:16, #0 {offset " +
               std::to_string(8 * i) + "}\n";
      // The store takes its data from a vector register. v9 is free for that, as no random
      // operation touches it.
      text_ += " v9 = v_mov_b32 s" + std::to_string(20 + i) +
               "\n buffer_store_dword v8, v9, s12:16, #0 {offset " + std::to_string(8 * i + 4) + "}\n";
    }
    return text_ + " s_endpgm #0\n";
  }

 private:
  // Gives 0 to limit - 1, so limit must be above zero. A remainder of std::mt19937 gives the same
  // draws for a seed with any standard library, which the standard distributions don't promise.
  int Below(int limit) { return static_cast<int>(random_() % static_cast<uint32_t>(limit)); }
  std::string V() { return "v" + std::to_string(Below(8)); }
  std::string S() { return "s" + std::to_string(20 + Below(8)); }
  // Pairs start at an even register, s20 to s26, so the last one ends at s27 and stays within the
  // stored range.
  std::string S2() { return "s" + std::to_string(20 + 2 * Below(4)) + ":8"; }
  // With three values to choose from, the same constant is loaded again often. Lane numbers come
  // from here too.
  std::string Constant() { return "#" + std::to_string(Below(3)); }

  // Cases 0 to 14 and 22 are moves, 16 of 24, so there is plenty for the pass to find. The others
  // read the copies or change part of what was copied.
  std::string Operation() {
    switch (Below(24)) {
      case 0:
      case 1:
      case 2:
      case 3:
      case 4:
        return V() + " = v_mov_b32 " + V();
      case 5:
        return V() + " = v_mov_b32 " + S();
      case 6:
      case 7:
        return V() + " = v_mov_b32 " + Constant();
      case 8:
      case 9:
      case 10:
        return S() + " = s_mov_b32 " + S();
      case 11:
        return S() + " = s_mov_b32 " + Constant();
      case 12:
        return "m0 = s_mov_b32 " + (Below(2) ? S() : Constant());
      case 13:
        return S() + " = s_mov_b32 m0";
      case 14:
        // The pair holds an arbitrary mask, so a vector copy made before this may hold for other
        // lanes than those that run after it.
        return "exec = s_mov_b64 " + S2();
      case 15:
        // Changes a single lane, whatever exec says, so v may no longer equal what it was copied
        // from.
        return V() + " = v_writelane_b32 " + S() + ", " + Constant();
      case 16:
        return S() + " = v_readlane_b32 " + V() + ", " + Constant();
      case 17:
        return S2() + " = s_not_b64 " + S2();
      case 18:
        return S() + " = s_add_i32 " + S() + ", " + S();
      case 19:
        return V() + " = v_cndmask_b32 " + S2() + ", " + V() + ", " + V();
      case 20: {
        // Drawn once and used twice: the addend has to be the destination for the sum to be done
        // in place.
        const std::string sum = V();
        return sum + " = v_mad_f32 " + V() + ", " + V() + ", " + sum;
      }
      case 21:
        return S2() + " = v_cmp_u32.lt " + V() + ", " + V();
      case 22:
        // Flips the sign, so the two registers differ although the instruction is a move.
        return V() + " = v_mov_b32 -" + V();
      default:
        return V() + " = v_xor_b32 " + (Below(2) ? V() : S()) + ", " + V();
    }
  }

  std::mt19937 random_;
  std::string text_;
};

// Runs the program on a fresh machine and returns the memory it stored to, 16 words for each lane.
// Start values depend on nothing but register and lane, so two runs can be compared.
std::vector<uint32_t> Results(Program& program) {
  constexpr uint32_t kItemBytes = 64;
  std::vector<uint32_t> memory(wave::laneCount * kItemBytes / 4);
  wave::Machine machine;
  const uint64_t address = machine.addBuffer(memory.data(), 4 * memory.size(), "memory");
  machine.onStart = [&](wave::Wave& w) {
    // Goes to s12 to s15, where the stores expect it: the address in two halves, then the size in
    // bytes.
    const uint32_t descriptor[] = {static_cast<uint32_t>(address), static_cast<uint32_t>(address >> 32),
                                   static_cast<uint32_t>(4 * memory.size()), 0x27fac};
    for (uint32_t i = 0; i < 4; ++i) w.scalar[12 + i] = descriptor[i];
    // The factor is odd, so the eight products differ and a mixed-up register shows in memory. The
    // vector registers below work the same way, with a different number for each lane and
    // register.
    for (uint32_t i = 0; i < 8; ++i) w.scalar[20 + i] = 0x9e3779b9 * (i + 1);
    // A program may read m0 before it has written it.
    w.scalar[wave::M0] = 99;
    for (uint32_t lane = 0; lane < wave::laneCount; ++lane) {
      for (uint32_t i = 0; i < 8; ++i) w.vector[i][lane] = 0x85ebca6b * (lane * 8 + i + 1);
      w.vector[8][lane] = lane * kItemBytes;
    }
  };
  machine.run(program.Kernel(), {});
  return memory;
}

TEST(RegisterTracking, LeavesAllResultsAsTheyWere) {
  for (uint32_t seed = 0; seed < 1000; ++seed) {
    const std::string text = RandomMoves(seed).Write();
    // Both come from the same text, so the pass is all that can make their results differ.
    Program before(SCCHIP_SABREL, text), after(SCCHIP_SABREL, text);
    TransformForRegisterTracking(after.compiler->cfg);
    const std::string now = ToText(*after.compiler->cfg);
    ASSERT_EQ(Results(after), Results(before)) << "seed " << seed << "\n" << text << now;
  }
}

}  // namespace
