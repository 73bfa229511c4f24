/*
 * Runs late passes over small IR texts and compares the code that they leave. CheckCases parses a
 * case's text, runs the pass and compares what CodeOf prints, which has the instructions of each
 * block but not its edges or regions. Many cases rest on one fact: vector instructions do nothing
 * for lanes that exec leaves out, while scalar ones run regardless. Two tests differ: one measures
 * time, the other looks for the register of a far branch.
 */
#include <gtest/gtest.h>

#include "growth.h"
#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/lower/latepasses.h"
#include "sc/lower/wavecf.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

struct Case {
  const char* what;
  const char* before;
  const char* after;  // each block's instructions
};

std::string CodeOf(const SCCFG& cfg) {
  std::string code;
  for (const SCBlock* block : cfg.blocks) {
    code += "B" + std::to_string(block->id) + ":";
    const char* separator = " ";
    // The exchange gives a space before the first instruction and "; " before the others. An empty
    // block thus prints as "B2:" without a space at its end, as the expected texts have it.
    for (const SCInst* inst : block->insts) code += std::exchange(separator, "; ") + ToText(*inst);
    code += '\n';
  }
  return code;
}

template <size_t count>
void CheckCases(void (*pass)(SCCFG*), const Case (&cases)[count]) {
  for (const Case& c : cases) {
    TestCompiler compiler;
    SCCFG* cfg = ParseIR(*compiler.get(), c.before);
    pass(cfg);
    // The expected raw strings begin with a line break, which CodeOf doesn't print.
    EXPECT_EQ("\n" + CodeOf(*cfg), c.after) << c.what;
  }
}

TEST(ExecCleanUp, WritesExecNoMoreThanNeeded) {
  // A write to exec can go if the next write comes before anything that depends on the lanes. In
  // the second case B1 overwrites the mask of B0 at once, while in the third s_trap stands between
  // and keeps it. The first case may use s_and_saveexec_b64, as this stores the old exec and
  // narrows it in one step. In the last, the restored mask is put straight into the s_andn2_b64
  // that narrows it.
  static constexpr Case kCases[] = {
      {"saving and narrowing are one instruction", R"(
    B0 -> B1, B2  if exit B3
      s4:8 = s_mov_b64 exec
      exec = s_and_b64 s4:8, s6:8
      s_cbranch_execz B2, exec
    B1 -> B3
      s8 = s_mov_b32 #1
      v1 = v_mov_b32 s8
    B2 -> B3
      exec = s_andn2_b64 s4:8, exec
      v1 = v_mov_b32 #2
    B3
      exec = s_mov_b64 s4:8
      v2 = v_mov_b32 v1)",
       R"(
B0: s4:8, exec = s_and_saveexec_b64 s6:8, exec; s_cbranch_execz B2, exec
B1: s8 = s_mov_b32 #1; v1 = v_mov_b32 s8
B2: exec = s_andn2_b64 s4:8, exec; v1 = v_mov_b32 #2
B3: exec = s_mov_b64 s4:8; v2 = v_mov_b32 v1
)"},
      {"a mask that nobody runs with", R"(
    B0 -> B1
      exec = s_mov_b64 s4:8
    B1 -> B2
      exec = s_mov_b64 s6:8
      v1 = v_mov_b32 #1
    B2
      exec = s_mov_b64 s8:8
      s_endpgm #0)",
       R"(
B0:
B1: exec = s_mov_b64 s6:8; v1 = v_mov_b32 #1
B2: exec = s_mov_b64 s8:8; s_endpgm #0
)"},
      {"calls and traps run with the lanes, too", R"(
    B0 -> B1
      exec = s_mov_b64 s4:8
    B1
      s_trap #64
      exec = s_mov_b64 s6:8
      s_endpgm #0)",
       R"(
B0: exec = s_mov_b64 s4:8
B1: s_trap #64; exec = s_mov_b64 s6:8; s_endpgm #0
)"},
      {"what is restored only to be narrowed", R"(
    B0 -> B1, B2  if exit B3
      exec = s_mov_b64 s4:8
      exec = s_andn2_b64 exec, s6:8
      s_cbranch_execz B2, exec
    B1 -> B3
      v1 = v_mov_b32 #1
    B2 -> B3
    B3
      v1 = v_mov_b32 #1)",
       R"(
B0: exec = s_andn2_b64 s4:8, s6:8; s_cbranch_execz B2, exec
B1: v1 = v_mov_b32 #1
B2:
B3: v1 = v_mov_b32 #1
)"},
  };
  CheckCases([](SCCFG* cfg) { RemoveUnneededControlFlowExec(cfg, true); }, kCases);
}

TEST(ExecCompares, TakeLanesOut) {
  // v_cmpx writes its result to exec and tests just the lanes still running, so two in a row act
  // like the s_and_b64 of both. With s_andn2_b64 the lanes that pass leave, so the compares are
  // inverted. For floats, ge must become nge and not lt: a NaN fails ge and has to stay, but would
  // fail lt, too. In the last case the compare would move behind the add and keep vt1 alive beside
  // vt2, so the phi's values couldn't share a register.
  static constexpr Case kCases[] = {
      {"each of two tests", R"(
    B0 -> B1
      b1 = v_cmp_f32.lt vt1, #4.0
      b2 = v_cmp_i32.gt st1, vt2
      vt3 = v_add_i32 vt1, #1
      b3 = s_and_b64 b1, b2
    B1 -> B2, B0
      exec = s_and_b64 exec, b3
      s_cbranch_execnz B0, exec
    B2
      s_endpgm #0)",
       R"(
B0: vt3 = v_add_i32 vt1, #1
B1: vcc, exec = v_cmpx_f32.lt vt1, #4.0; vcc, exec = v_cmpx_i32.gt st1, vt2; s_cbranch_execnz B0, exec
B2: s_endpgm #0
)"},
      {"those that pass any; a NaN passes none", R"(
    B0 -> B1, B2
      b1 = v_cmp_f32.ge vt1, #4.0
      b2 = v_cmp_i32.le st1, vt2
      b3 = s_or_b64 b1, b2
      exec = s_andn2_b64 exec, b3
      s_cbranch_execz B2, exec
    B1 -> B2
      vt3 = v_mov_b32 #1
    B2
      s_endpgm #0)",
       R"(
B0: vcc, exec = v_cmpx_f32.nge vt1, #4.0; vcc, exec = v_cmpx_i32.gt st1, vt2; s_cbranch_execz B2, exec
B1: vt3 = v_mov_b32 #1
B2: s_endpgm #0
)"},
      {"not if others read the mask", R"(
    B0 -> B1, B2
      b1 = v_cmp_i32.lt vt1, #4
      exec = s_and_b64 exec, b1
      s_cbranch_execz B2, exec
    B1 -> B2
      vt3 = v_cndmask_b32 b1, #0, #1
    B2
      s_endpgm #0)",
       R"(
B0: b1 = v_cmp_i32.lt vt1, #4; exec = s_and_b64 exec, b1; s_cbranch_execz B2, exec
B1: vt3 = v_cndmask_b32 b1, #0, #1
B2: s_endpgm #0
)"},
      {"not where a counter would need a second register", R"(
    B0 -> B1
    B1 -> B2, B1
      vt1 = phi vt9, vt2
      b1 = v_cmp_i32.lt vt1, #4
      vt2 = v_add_i32 vt1, #1
      exec = s_and_b64 exec, b1
      s_cbranch_execnz B1, exec
    B2
      s_endpgm #0)",
       R"(
B0:
B1: vt1 = phi vt9, vt2; b1 = v_cmp_i32.lt vt1, #4; vt2 = v_add_i32 vt1, #1; exec = s_and_b64 exec, b1; s_cbranch_execnz B1, exec
B2: s_endpgm #0
)"},
  };
  CheckCases(NarrowExecByCompares, kCases);

  static constexpr Case kGuards[] = {{"of an if with nothing behind it", R"(
    B0 -> B1, B2
      b1 = v_cmp_i32.lt vt1, st1
      b2 = s_mov_b64 exec
      exec = s_and_b64 b2, b1
      s_cbranch_execz B2, exec
    B1 -> B2
      flat_store_dword vt2:8, vt1
    B2
      s_endpgm #0)",
                                      R"(
B0: vcc, exec = v_cmpx_i32.lt vt1, st1; s_cbranch_execz B2, exec
B1: flat_store_dword vt2:8, vt1
B2: s_endpgm #0
)"}};
  const auto afterCleanUp = [](SCCFG* cfg) {
    // The clean-up has to come first. B2 needs no lanes back, so the copy of exec in b2 can go,
    // and the compare can then narrow exec directly.
    RemoveUnneededControlFlowExec(cfg, false);
    NarrowExecByCompares(cfg);
  };
  CheckCases(afterCleanUp, kGuards);
}

// One discard behind the other.
TEST(ExecCompares, TakeTimeByTheirNumber) {
  const auto secondsFor = [](int count) {
    std::string text = "B0\n";
    for (int i = 1; i <= count; ++i) {
      const std::string mask = "b" + std::to_string(i);
      text += mask + " = v_cmp_i32.lt vt1, #4\nexec = s_and_b64 exec, " + mask + "\n";
    }
    TestCompiler compiler;
    SCCFG* cfg = ParseIR(*compiler.get(), text + "s_endpgm #0");
    // The clock starts after parsing, so the pass alone is measured. If it searched through all
    // earlier discards for each one, twice the count would take about four times as long.
    const double start = processorSeconds();
    NarrowExecByCompares(cfg);
    return processorSeconds() - start;
  };
  EXPECT_TRUE(growsByLength(secondsFor, 1000));
}

TEST(BranchRemoval, GoesWhereBranchesLead) {
  // In the first case B0 jumps to B2, B2 to B3 and B3 to B5, so B0 goes to B5 at once. B4 jumps to
  // itself, and following such a chain has to end. A jump also goes if just empty blocks lie
  // between it and its target. Over a jump, the condition is turned round, vccnz to vccz, and the
  // code behind the jump is reached by falling through. In the chain, nothing leads to B8, so its
  // code disappears, while B1 keeps its jump because B6 still has code.
  static constexpr Case kCases[] = {
      {"jumps to jumps, round in circles, to the next code", R"(
    B0 -> B1, B2
      s_cbranch_scc0 B2, scc
    B1 -> B4
      s4 = s_mov_b32 #1
      s_branch B4
    B2 -> B3
      s_branch B3
    B3 -> B5
      s_branch B5
    B4 -> B4
      s_branch B4
    B5 -> B7
      s4 = s_mov_b32 #2
      s_branch B7
    B6 -> B7
    B7
      s_endpgm #0)",
       R"(
B0: s_cbranch_scc0 B5, scc
B1: s4 = s_mov_b32 #1
B2:
B3:
B4: s_branch B4
B5: s4 = s_mov_b32 #2
B6:
B7: s_endpgm #0
)"},
      {"over a jump", R"(
    B0 -> B1, B2
      s_cbranch_vccnz B2, vcc
    B1 -> B3
      s_branch B3
    B2 -> B3
      s4 = s_mov_b32 #1
    B3
      s_endpgm #0)",
       R"(
B0: s_cbranch_vccz B3, vcc
B1:
B2: s4 = s_mov_b32 #1
B3: s_endpgm #0
)"},
      {"a chain of jumps", R"(
    B0 -> B1, B2
      s_cbranch_scc0 B2, scc
    B1 -> B7
      s4 = s_mov_b32 #1
      s_branch B7
    B2 -> B3
      s_branch B3
    B3 -> B4
      s_branch B4
    B4 -> B5
      s_branch B5
    B5 -> B6
      s_branch B6
    B8 -> B7
      s4 = s_mov_b32 #3
      s_branch B7
    B6 -> B7
      s4 = s_mov_b32 #2
    B7
      s_endpgm #0)",
       R"(
B0: s_cbranch_scc0 B6, scc
B1: s4 = s_mov_b32 #1; s_branch B7
B2:
B3:
B4:
B5:
B8:
B6: s4 = s_mov_b32 #2
B7: s_endpgm #0
)"},
  };
  CheckCases(RemoveBranches, kCases);
}

TEST(BranchRemoval, RunsShortPartsWithoutLanes) {
  // Without lanes, three moves do nothing and cost less than a branch, while five are still
  // skipped. The branch over B4 stays, since its s_mov_b32 would write s5 even without lanes. In
  // the last case the first part is empty, so the second can take its lanes directly. With exec
  // 1111 and vcc 0011, the old code made 1100 and then 1111 without 1100, which is 0011. One
  // s_and_saveexec_b64 with vcc gives the same mask and still saves 1111 in s4:8.
  static constexpr Case kCases[] = {
      {"three vector instructions", R"(
    B0 -> B1, B2  if exit B3
      s4:8, exec = s_and_saveexec_b64 s6:8, exec
      s_cbranch_execz B2, exec
    B1 -> B3 ~> B2
      v1 = v_mov_b32 #1
      v2 = v_mov_b32 #1
      v3 = v_mov_b32 #1
    B2 -> B3
      exec = s_andn2_b64 s4:8, exec
      s_cbranch_execz B3, exec
    B4 -> B3
      s5 = s_mov_b32 #1
    B3
      exec = s_mov_b64 s4:8)",
       R"(
B0: s4:8, exec = s_and_saveexec_b64 s6:8, exec
B1: v1 = v_mov_b32 #1; v2 = v_mov_b32 #1; v3 = v_mov_b32 #1
B2: exec = s_andn2_b64 s4:8, exec; s_cbranch_execz B3, exec
B4: s5 = s_mov_b32 #1
B3: exec = s_mov_b64 s4:8
)"},
      {"five", R"(
    B0 -> B1, B2  if exit B2
      s4:8, exec = s_and_saveexec_b64 s6:8, exec
      s_cbranch_execz B2, exec
    B1 -> B2
      v1 = v_mov_b32 #1
      v2 = v_mov_b32 #1
      v3 = v_mov_b32 #1
      v4 = v_mov_b32 #1
      v5 = v_mov_b32 #1
    B2
      exec = s_mov_b64 s4:8)",
       R"(
B0: s4:8, exec = s_and_saveexec_b64 s6:8, exec; s_cbranch_execz B2, exec
B1: v1 = v_mov_b32 #1; v2 = v_mov_b32 #1; v3 = v_mov_b32 #1; v4 = v_mov_b32 #1; v5 = v_mov_b32 #1
B2: exec = s_mov_b64 s4:8
)"},
      {"an empty part, and lanes for the other one", R"(
    B0 -> B1, B2  if exit B3
      s4:8 = s_mov_b64 exec
      exec = s_andn2_b64 s4:8, vcc
      s_cbranch_execz B2, exec
    B1 -> B3 ~> B2
    B2 -> B4
      exec = s_andn2_b64 s4:8, exec
      s_cbranch_execz B3, exec
    B4 -> B3
      s5 = s_mov_b32 #1
    B3
      exec = s_mov_b64 s4:8)",
       R"(
B0:
B1:
B2: s4:8, exec = s_and_saveexec_b64 vcc, exec; s_cbranch_execz B3, exec
B4: s5 = s_mov_b32 #1
B3: exec = s_mov_b64 s4:8
)"},
  };
  CheckCases(RemoveBranches, kCases);
}

TEST(BranchRemoval, HandsValuesOnBeforeTheBranchBack) {
  // If the instruction moves before the branch, it also runs in the round that leaves the loop,
  // with no lanes. The vector register then stays as it was, but the add still writes its carry to
  // VCC. That does no harm if `compare` sets VCC anew before v_cndmask_b32 reads it.
  // v_readfirstlane_b32 and v_writelane_b32 write even without lanes, so they must stay in B2.
  const std::string sum = "v1 = v_add_i32 v1, #1", compare = "vcc = v_cmp_u32.lt v1, #9";
  const struct {
    const char* what;
    std::string next, behind;
    bool isBefore;
  } cases[] = {
      {"nobody wants VCC behind the loop", sum, compare, true},
      {"somebody does", sum, "v3 = v_mov_b32 v1", false},
      {"a scalar register would be written", "s8 = v_readfirstlane_b32 v1", compare, false},
      {"a scalar value is spilled", "v9 = v_writelane_b32 s8, #1", compare, false},
  };
  for (const auto& [what, next, behind, isBefore] : cases) {
    const std::string before = R"(
    B0 -> B1
    B1 -> B2, B3
      exec = s_andn2_b64 exec, s4:8
      s_cbranch_execz B3, exec
    B2 -> B1
      )" + next + R"(
      s_branch B1
    B3
      )" + behind + R"(
      v2 = v_cndmask_b32 vcc, #0, #1
      s_endpgm #0)";
    const std::string after = "\nB0:\nB1: exec = s_andn2_b64 exec, s4:8; " +
                              (isBefore ? next + "; s_cbranch_execnz B1, exec\nB2:"
                                        : "s_cbranch_execz B3, exec\nB2: " + next + "; s_branch B1") +
                              "\nB3: " + behind + "; v2 = v_cndmask_b32 vcc, #0, #1; s_endpgm #0\n";
    // The case holds bare pointers into the two strings, which live until the end of this round.
    const Case whole[] = {{what, before.c_str(), after.c_str()}};
    CheckCases(RemoveBranches, whole);
  }
}

TEST(Constants, ComeFirstWhereTheOthersOverwriteThem) {
  // Written before exec is narrowed, the constant reaches the lanes of both parts, and B1 then
  // overwrites it in its own. With s6:8 as 0011, all four lanes get 0, the lower two then v3, and
  // B2 has nothing left to do. This fails if B1 reads the old v1, or if it doesn't write v1 at all
  // and its lanes would lose their value. It also fails in B3 of the last case, where exec still
  // has the lanes of B2 and the constant would miss others.
  static constexpr Case kCases[] = {
      {"a value or a constant, twice", R"(
    B0 -> B1, B2  if exit B3
      s4:8, exec = s_and_saveexec_b64 s6:8, exec
    B1 -> B3 ~> B2
      v1 = v_mov_b32 v3
    B2 -> B3
      exec = s_andn2_b64 s4:8, exec
      v1 = v_mov_b32 #0
    B3 -> B4, B5  if exit B6
      exec = s_mov_b64 s4:8
      v4 = v_mov_b32 v1
      exec = s_and_b64 s4:8, s8:8
    B4 -> B6 ~> B5
      v2 = v_mov_b32 v3
    B5 -> B6
      exec = s_andn2_b64 s4:8, exec
      v2 = v_mov_b32 #5
    B6
      exec = s_mov_b64 s4:8)",
       R"(
B0: v1 = v_mov_b32 #0; s4:8, exec = s_and_saveexec_b64 s6:8, exec
B1: v1 = v_mov_b32 v3
B2:
B3: exec = s_mov_b64 s4:8; v4 = v_mov_b32 v1; v2 = v_mov_b32 #5; exec = s_and_b64 s4:8, s8:8
B4: v2 = v_mov_b32 v3
B5:
B6: exec = s_mov_b64 s4:8
)"},
      {"the value is made of what the register held", R"(
    B0 -> B1, B2  if exit B3
      s4:8, exec = s_and_saveexec_b64 s6:8, exec
    B1 -> B3 ~> B2
      v1 = v_add_f32 v1, v3
    B2 -> B3
      exec = s_andn2_b64 s4:8, exec
      v1 = v_mov_b32 #0
    B3
      exec = s_mov_b64 s4:8)",
       R"(
B0: s4:8, exec = s_and_saveexec_b64 s6:8, exec
B1: v1 = v_add_f32 v1, v3
B2: exec = s_andn2_b64 s4:8, exec; v1 = v_mov_b32 #0
B3: exec = s_mov_b64 s4:8
)"},
      {"the value is there already; the mask is another one", R"(
    B0 -> B1, B2  if exit B3
      s4:8, exec = s_and_saveexec_b64 s6:8, exec
    B1 -> B3 ~> B2
      v2 = v_mov_b32 v3
    B2 -> B3
      exec = s_andn2_b64 s4:8, exec
      v1 = v_mov_b32 #0
    B3 -> B4, B5  if exit B6
      exec = s_and_b64 s4:8, s8:8
    B4 -> B6 ~> B5
      v1 = v_mov_b32 v3
    B5 -> B6
      exec = s_andn2_b64 s4:8, exec
      v1 = v_mov_b32 #0
    B6
      exec = s_mov_b64 s4:8)",
       R"(
B0: s4:8, exec = s_and_saveexec_b64 s6:8, exec
B1: v2 = v_mov_b32 v3
B2: exec = s_andn2_b64 s4:8, exec; v1 = v_mov_b32 #0
B3: exec = s_and_b64 s4:8, s8:8
B4: v1 = v_mov_b32 v3
B5: exec = s_andn2_b64 s4:8, exec; v1 = v_mov_b32 #0
B6: exec = s_mov_b64 s4:8
)"},
  };
  CheckCases(GiveConstantsFirst, kCases);
}

TEST(StallSlots, TakeVectorInstructionsFromTheNextBlock) {
  // The moved instructions now run on the way to B2 as well, but no lane is left there, so they
  // change nothing. A scalar instruction would take effect, which is why the second case stops at
  // s_mov_b32 and leaves v3 behind it. In the third, B1 is its own successor: an instruction taken
  // out of it would be missing from the second round on.
  static constexpr Case kCases[] = {
      {"one behind a scalar instruction", R"(
    B0 -> B1, B2
      s4:8, exec = s_and_saveexec_b64 s6:8, exec
      s_cbranch_execz B2, exec
    B1 -> B2
      v1 = v_mov_b32 #1
      v2 = v_mov_b32 #1
    B2
      s_endpgm #0)",
       R"(
B0: s4:8, exec = s_and_saveexec_b64 s6:8, exec; v1 = v_mov_b32 #1; s_cbranch_execz B2, exec
B1: v2 = v_mov_b32 #1
B2: s_endpgm #0
)"},
      {"up to a scalar one", R"(
    B0 -> B1, B2
      exec = v_cmpx_class_f32 v1, v2
      s_cbranch_execz B2, exec
    B1 -> B2
      v1 = v_mov_b32 #1
      v2 = v_mov_b32 #1
      s4 = s_mov_b32 #1
      v3 = v_mov_b32 #1
    B2
      s_endpgm #0)",
       R"(
B0: exec = v_cmpx_class_f32 v1, v2; v1 = v_mov_b32 #1; v2 = v_mov_b32 #1; s_cbranch_execz B2, exec
B1: s4 = s_mov_b32 #1; v3 = v_mov_b32 #1
B2: s_endpgm #0
)"},
      {"not where others come", R"(
    B0 -> B1, B2
      exec = v_cmpx_class_f32 v1, v2
      s_cbranch_execz B2, exec
    B1 -> B1, B2
      v1 = v_mov_b32 #1
      s_cbranch_scc0 B1, scc
    B2
      s_endpgm #0)",
       R"(
B0: exec = v_cmpx_class_f32 v1, v2; s_cbranch_execz B2, exec
B1: v1 = v_mov_b32 #1; s_cbranch_scc0 B1, scc
B2: s_endpgm #0
)"},
  };
  CheckCases(FillStallSlots, kCases);
}

// A branch of a block of `before` instructions to one behind `between` others, and back.
std::string LongProgram(int between) {
  const auto nops = [](int count) {
    std::string text;
    while (count-- > 0) text += "s_nop #0\n";
    return text;
  };
  // The 4096 instructions of B3 stand behind the branch's target, so they must not count towards
  // its distance.
  return "B0 -> B1, B2\n s_cbranch_scc0 B2, scc\nB1 -> B2\n" + nops(between) + "B2 -> B3\nB3\n" + nops(4096);
}

TEST(LargeBranches, GetRegistersWhenTheirTargetIsFar) {
  // The two lengths lie right on both sides of the limit, so a limit that is off by one fails.
  for (const auto& [between, isLong] : {std::pair(4095, false), {4096, true}}) {
    TestCompiler compiler;
    SCCFG* cfg = ParseIR(*compiler.get(), LongProgram(between));
    EXPECT_EQ(EstimateAndAllocateSREGForLargeBranch(cfg), isLong);
    // A branch within reach may have no result at all, hence the test for null. A far one gets a
    // scalar temporary of eight bytes, enough for a 64-bit address.
    const SCOperand* way = cfg->GetMainEntry()->GetCFInst()->Dst();
    EXPECT_EQ(way && way->kind == SCREG_STEMP && way->size == 8, isLong);
  }
}

}  // namespace
