/*
 * Compiles small HSAIL kernels and checks their branches, barriers, queries and system calls.
 * Branches and queries of the dispatch are run, and the stored results are compared with expected
 * numbers. Barriers, hardware queries and system calls are judged by the instructions they become,
 * as printed text. The branch tests share the frame that Results puts around a body, so the bodies
 * depend on its registers and its @end label.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "hsail_asm/names.h"
#include "sc/brig/hsail.h"
#include "sc/brig/passes.h"
#include "sc/ir/print.h"
#include "sc/ir/subr_descriptor.h"

using namespace sc;

namespace {

// ---- branches ----

// Runs a body for some numbers. It finds each in $s0 and leaves its result in $s1.
std::vector<uint32_t> Results(const std::string& body, std::vector<uint32_t> numbers) {
  // Work-item n loads and stores the word at byte 4 * n. A body may jump to @end, which stores
  // $s1, or return before it. It has to leave $d8 alone, since that holds the address for the
  // store.
  HsailProgram program(R"(
    kernel &k(kernarg_u64 %data) {
      workitemid_u32 $s9, 0;
      mul_u32 $s9, $s9, 4;
      cvt_u64_u32 $d9, $s9;
      ld_kernarg_u64 $d8, [%data];
      add_u64 $d8, $d8, $d9;
      ld_global_u32 $s0, [$d8];
      mov_b32 $s1, 0;)" +
                       body + R"(
    @end:
      st_global_u32 $s1, [$d8];
    };)");
  program.BuildGraph();
  // The numbers run side by side in one workgroup, so work-items of the same run take different
  // ways through the body.
  const auto count = static_cast<uint32_t>(numbers.size());
  const uint64_t data = program.memory.Put(numbers);
  program.Run({{count, 1, 1}, {count, 1, 1}}, data);
  return program.memory.Get<uint32_t>(data, count);
}

// A row has a name for failure messages, the body that Results runs, and a host function that
// gives the expected $s1 for a number, or whatever else the body leaves in memory.
struct Branches {
  const char* what;
  const char* body;
  uint32_t (*expected)(uint32_t number);
};
// Two rows are less plain. In the return from the middle, 77 is stored first and stays if the
// kernel returns, while numbers below 5 go on to @end and overwrite it with 0. In the loop with
// two entries, numbers below 4 skip the first addition of 10: 3 gives 1 + 11 + 11 = 23, which is
// 11 * 3 - 10.
constexpr Branches kBranches[] = {
    {"if", R"(
      cmp_lt_b1_u32 $c0, $s0, 5;
      cbr $c0, @end;
      mov_b32 $s1, 1;)",
     [](uint32_t n) { return n < 5 ? 0u : 1u; }},
    {"if and else", R"(
      cmp_lt_b1_u32 $c0, $s0, 5;
      cbr $c0, @small;
      add_u32 $s1, $s0, 100;
      brn @end;
    @small:
      add_u32 $s1, $s0, 200;)",
     [](uint32_t n) { return n < 5 ? n + 200 : n + 100; }},
    {"to the next instruction", R"(
      cmp_lt_b1_u32 $c0, $s0, 5;
      cbr $c0, @next;
    @next:
      add_u32 $s1, $s1, 1;
      brn @last;
    @last:
      add_u32 $s1, $s1, 1;)",
     [](uint32_t) { return 2u; }},
    {"return from the middle", R"(
      cmp_lt_b1_u32 $c0, $s0, 5;
      st_global_u32 77, [$d8];
      cbr $c0, @end;
      ret;
      mov_b32 $s1, 5;)",
     [](uint32_t n) { return n < 5 ? 0u : 77u; }},
    {"loop, tested at its end", R"(
    @loop:
      add_u32 $s1, $s1, $s0;
      sub_u32 $s0, $s0, 1;
      cmp_ne_b1_u32 $c0, $s0, 0;
      cbr $c0, @loop;)",
     [](uint32_t n) { return n * (n + 1) / 2; }},
    {"loop with a break and a continue", R"(
      mov_b32 $s2, 0;
    @loop:
      add_u32 $s2, $s2, 1;
      cmp_gt_b1_u32 $c0, $s2, $s0;
      cbr $c0, @end;
      cmp_eq_b1_u32 $c0, $s2, 3;
      cbr $c0, @loop;
      cmp_eq_b1_u32 $c1, $s2, 7;
      cbr $c1, @end;
      add_u32 $s1, $s1, $s2;
      brn @loop;)",
     [](uint32_t n) {
       uint32_t sum = 0;
       // 3 is the continue and 7 the break: 5 gives 1 + 2 + 4 + 5 = 12, and 8 and 13 both stop at
       // 18.
       for (uint32_t i = 1; i <= n && i != 7; ++i) sum += i == 3 ? 0 : i;
       return sum;
     }},
    {"loops in a loop, which exchange their values", R"(
      mov_b32 $s2, 1;
      mov_b32 $s3, 0;
    @outer:
      mov_b32 $s4, 0;
    @inner:
      mov_b32 $s5, $s2;
      add_u32 $s2, $s2, $s3;
      mov_b32 $s3, $s5;
      add_u32 $s4, $s4, 1;
      cmp_lt_b1_u32 $c0, $s4, 3;
      cbr $c0, @inner;
      sub_u32 $s0, $s0, 1;
      cmp_ne_b1_u32 $c0, $s0, 0;
      cbr $c0, @outer;
      mov_b32 $s1, $s2;)",
     [](uint32_t n) {
       uint32_t a = 1, b = 0;
       // The exchange returns the old b and moves a into b, so a becomes the sum of both, as in
       // the inner loop. With n = 1, the three steps give 1, 2 and 3.
       for (uint32_t i = 0; i < 3 * n; ++i) a = std::exchange(b, a) + a;
       return a;
     }},
    {"loop with two entries", R"(
      cmp_lt_b1_u32 $c0, $s0, 4;
      cbr $c0, @second;
    @first:
      add_u32 $s1, $s1, 10;
    @second:
      add_u32 $s1, $s1, 1;
      sub_u32 $s0, $s0, 1;
      cmp_ne_b1_u32 $c0, $s0, 0;
      cbr $c0, @first;)",
     [](uint32_t n) { return 11 * n - (n < 4 ? 10 : 0); }},
};

TEST(ControlFlow, FollowsBranches) {
  // The numbers lie on both sides of the limits in the bodies. 0 is left out because the loops
  // subtract before they test: it would wrap and go round 2^32 times.
  const std::vector<uint32_t> numbers = {1, 2, 3, 4, 5, 8, 13};
  for (const Branches& branches : kBranches) {
    SCOPED_TRACE(branches.what);
    std::vector<uint32_t> expected;
    for (uint32_t number : numbers) expected.push_back(branches.expected(number));
    EXPECT_EQ(Results(branches.body, numbers), expected);
  }
}

// The loop never leaves, but the graph still has to have a main exit.
TEST(ControlFlow, LoopsWithoutEnd) {
  HsailProgram program("kernel &k() { @loop: add_u32 $s0, $s0, $s1; brn @loop; };");
  program.BuildGraph();
  EXPECT_NE(program.cfg().GetMainExit(), nullptr);
}

TEST(ControlFlow, JumpsThroughRegistersAreRefused) {
  for (const char* text : {"kernel &k() { brn $d0; };", "kernel &k() { @a: cbr $c0, $d0, [@a]; };"}) {
    try {
      HsailProgram(text).BuildGraph();
      // Reached only if the compiler accepts the jump.
      ADD_FAILURE() << text;
    } catch (const CompileError& error) {
      EXPECT_EQ(error.code, SCERR_UNSUPPORTED_INSTRUCTION);
    }
  }
}

// ---- barriers ----

std::string FenceOf(const std::string& text) {
  HsailProgram program("kernel &k() {" + text + "};");
  for (const SCBlock* block : program.cfg().blocks)
    for (const SCInst* inst : block->insts)
      if (inst->Is(op::fence)) return ToText(*inst);
  // No row expects this text, so a missing fence shows up as a plain mismatch.
  return "none";
}

// sync_barrier makes waves wait for each other. It is absent where the barrier covers no more than
// one wave of 64 work-items, as with a width of 64, and is there for 128. A group of at most 64
// has the same effect on a group memory fence, while 65 already needs a second wave.
TEST(ControlFlow, BarriersAndFences) {
  constexpr const char* kCases[][2] = {
      {"barrier;", "lds0, uav0 = fence lds0, uav0 {sync_barrier, root}"},
      {"barrier_width(WAVESIZE);", "lds0, uav0 = fence lds0, uav0 {root}"},
      {"barrier_width(64)_fglobal;", "uav0 = fence uav0 {root}"},
      {"barrier_width(128)_fglobal;", "uav0 = fence uav0 {sync_barrier, root}"},
      {"maxflatworkgroupsize 64; barrier_fgroup;", "lds0 = fence lds0 {root}"},
      {"maxflatworkgroupsize 65; barrier_fgroup;", "lds0 = fence lds0 {sync_barrier, root}"},
      // The size of the group counts only where group memory alone is shared.
      {"maxflatworkgroupsize 64; barrier_fglobal;", "uav0 = fence uav0 {sync_barrier, root}"},
      {"sync_ar_cmp;", "lds0, uav0 = fence lds0, uav0 {scope component, order acquire_release, root}"},
  };
  for (const auto& [text, fence] : kCases) EXPECT_EQ(FenceOf(text), fence) << text;
}

// ---- queries ----

TEST(ControlFlow, QueriesOfTheDispatch) {
  // The last work-item is at (9, 5, 1). With groups of 4 x 4 x 1 it has the numbers 1 and 1 within
  // its group in the first two dimensions. 10 items need 3 groups, and its own group has only 6 -
  // 4 = 2 rows left.
  struct {
    const char* query;
    uint32_t expected;  // for the last work-item of a grid of 10 x 6 x 2, in groups of 4 x 4 x 1
  } const cases[] = {
      {"dim_u32 $s0", 3},
      {"workitemid_u32 $s0, 0", 1},
      {"workitemid_u32 $s0, 1", 1},
      {"workgroupid_u32 $s0, 2", 1},
      {"workitemabsid_u32 $s0, 0", 9},
      {"workitemabsid_u32 $s0, 1", 5},
      {"gridsize_u32 $s0, 0", 10},
      {"gridgroups_u32 $s0, 0", 3},
      {"workgroupsize_u32 $s0, 1", 4},
      {"currentworkgroupsize_u32 $s0, 1", 2},
      {"qid_u32 $s0", 7},
      {"maxcuid_u32 $s0", 31},
      {"maxwaveid_u32 $s0", 39},
      {"dispatchid_u64 $d0; st_global_u64 $d0, [$d1]; ld_global_u32 $s0, [$d1]", 42},
      {"nullptr_group_u32 $s0", 0},
      {"dispatchptr_u64 $d0; ld_global_u32 $s0, [$d0+16]", 6},
      {"qptr_u64 $d0; ld_global_u32 $s0, [$d0+28]", 7},
  };
  for (const auto& c : cases) {
    // A query leaves its answer in $s0 and must keep $d1, the address of the result. The
    // work-items all store there, so the check relies on the last one of the grid storing last.
    HsailProgram program(std::string("kernel &k(kernarg_u64 %to) { ld_kernarg_u64 $d1, [%to]; ") + c.query +
                         "; st_global_u32 $s0, [$d1]; };");
    program.BuildGraph();
    // Eight bytes, because the row for the dispatch's number stores 64 bits there before it loads
    // the low half.
    const uint64_t to = program.memory.Allocate(8);
    program.Run({{10, 6, 2}, {4, 4, 1}}, to);
    EXPECT_EQ(program.memory.Get<uint32_t>(to), c.expected) << c.query;
  }
}

// Real numbers come from the hardware. The code has to ask for the right bits.
TEST(ControlFlow, QueriesOfTheHardware) {
  HsailProgram program("kernel &k() { cuid_u32 $s0; waveid_u32 $s1; clock_u64 $d0; };");
  const std::string text = program.Text();
  const size_t body = text.find("B1 (");
  // The whole block is compared, so a new order or numbering of the instructions fails here too.
  // The wave's number is joined from two fields of one register: the first is shifted up by 2 to
  // make room for the second.
  EXPECT_EQ(text.substr(body, text.find("B2") - body), R"(B1 (B0)
  st0 = s_getreg_b32 #0x3204
  vt0 = v_mov_b32 st0
  st1 = s_getreg_b32 #0x2804
  st2 = s_bfe_u32 st1, #0x40000
  st3 = s_lshl_b32 st2, #2
  st4 = s_bfe_u32 st1, #0x20004
  vt1 = v_or_b32 st3, st4
  st5:8, uav0 = s_memtime uav0 {root}
  vt2:8 = v_mov_b64 st5:8
)");
}

TEST(ControlFlow, SystemCallsTrap) {
  HsailProgram program("kernel &k() { syscall_u32 $s0, 3, $s1, $s2, 4; };");
  const std::string text = program.Text();
  const size_t trap = text.find("= s_trap");
  // Starting at the equals sign leaves out what the trap writes. $s1 and $s2 arrive as vt0 and
  // vt1, and the constant 4 goes in directly.
  EXPECT_EQ(text.substr(trap, text.find('\n', trap) - trap),
            "= s_trap #64, sdesc0, st0:16, st1, vt0, vt1, #4, scratch0, uav0 {root}");
  ASSERT_EQ(program.cfg().subrs.size(), 1u);
  // One more than the four source operands of the system call.
  EXPECT_EQ(program.cfg().subrs[0]->arguments.size(), 5u);
}

}  // namespace
