/*
 * Kernels are compiled and run twice, with regions asked for and without, and must store the same
 * data. Kernel wraps a body of jumps with the code that loads and stores, and Compile builds the
 * graph, runs it and returns the data with the size of the graph. The bodies are fixed shapes,
 * random graphs and nests, or long chains that would grow badly if code were copied. Beyond equal
 * results, the tests limit the number of instructions and, in one case, the registers in use.
 */
#include <gtest/gtest.h>

#include <random>

#include "sc/analysis/liveness.h"
#include "sc/brig/hsail.h"

using namespace sc;

// Graphs with regions compute the same as those without. HsailProgram::BuildGraph checks the regions.

namespace {

// Each work-item has one 32-bit number in the buffer, and Run gets this count in both of its
// sizes.
constexpr uint32_t kItems = 64;

// A body finds the work-item's number in $s0 and $s1 and zero in $s2, which most bodies use as a
// counter. It leaves its result in $s1, must keep $d0 and has to fall through at its end to reach
// the store. Work-item 3 stores at byte 12. As $s1 starts out different for each, the lanes part
// at branches.
std::string Kernel(const std::string& body) {
  return "kernel &k(kernarg_u64 %data) {\n"
         "  workitemabsid_u32 $s0, 0;\n"
         "  ld_kernarg_u64 $d0, [%data];\n"
         "  shl_u32 $s1, $s0, 2;\n"
         "  cvt_u64_u32 $d1, $s1;\n"
         "  add_u64 $d0, $d0, $d1;\n"
         "  mov_b32 $s1, $s0;\n"
         "  mov_b32 $s2, 0;\n" +
         body +
         "  st_global_u32 $s1, [$d0];\n"
         "  ret;\n"
         "};\n";
}

// `structured` is what the graph reports after building, which can be false although regions were
// asked for.
struct Outcome {
  bool structured;
  std::vector<uint32_t> data;
  uint32_t instructions;
};

// Each call has its own program and memory, so two outcomes share no state. BuildGraph has to come
// before the graph is read.
Outcome Compile(const std::string& text, bool structured) {
  HsailProgram program(text);
  program.BuildGraph(structured);
  const uint64_t data = program.memory.Allocate(4 * kItems);
  program.Run({{kItems, 1, 1}, {kItems, 1, 1}}, data);
  uint32_t instructions = 0;
  // Phis are left out of the count, since they only merge values where blocks meet.
  for (const SCBlock* block : program.cfg().blocks)
    for (const SCInst* inst : block->insts) instructions += !inst->IsPhi();
  return {program.cfg().structured, program.memory.Get<uint32_t>(data, kItems), instructions};
}

// `structured` is the answer expected when regions are asked for. The name becomes part of the
// test's name, so it has to be unique and made of letters and digits.
struct Shape {
  const char* name;
  bool structured;
  std::string body;
};
// GoogleTest prints the parameter with this. It has to be in the namespace of Shape to be found.
std::ostream& operator<<(std::ostream& out, const Shape& shape) { return out << shape.name; }

// Two paths meet at the barrier, and neither leads there always.
std::string SharedBarrier(const std::string& barrier) {
  // $c0 and $c1 are opposites that depend on bit 7 of $s1, which is clear for numbers below 128.
  // So all 64 work-items take @small and reach the barrier, although the graph doesn't show it; if
  // only some came, they would wait forever. Work-item 5 ends with (5 + 200) * 3 = 615.
  return R"(
  and_b32 $s3, $s1, 128;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cmp_ne_b1_u32 $c1, $s3, 0;
  cbr $c0, @small;
  add_u32 $s1, $s1, 100;
  cbr $c0, @meet;
  brn @end;
@small:
  add_u32 $s1, $s1, 200;
  cbr $c1, @end;
@meet:)" +
         barrier + R"(;
  mul_u32 $s1, $s1, 3;
@end:
)";
}

// In TwoBreaks, work-item 9 gets 12 at once and leaves by @first with 1012, while 0 goes round
// three times and leaves by @second with 2009. In the shapes with a barrier, each work-item passes
// it equally often, such as three times in BarrierInLoop. TwoEntries expects no regions, because
// its loop is entered both at @first and at @second.
const Shape kShapes[] = {
    {"TwoBreaks", true, R"(
@loop:
  add_u32 $s1, $s1, 3;
  and_b32 $s3, $s1, 12;
  cmp_eq_b1_u32 $c0, $s3, 12;
  cbr $c0, @first;
  add_u32 $s2, $s2, 1;
  cmp_gt_b1_u32 $c0, $s2, 2;
  cbr $c0, @second;
  brn @loop;
@first:
  add_u32 $s1, $s1, 1000;
  brn @end;
@second:
  add_u32 $s1, $s1, 2000;
@end:
)"},
    {"BreakOutOfTwoLoops", true, R"(
@outer:
  mov_b32 $s3, 0;
@inner:
  add_u32 $s1, $s1, 5;
  and_b32 $s4, $s1, 31;
  cmp_eq_b1_u32 $c0, $s4, 7;
  cbr $c0, @out;
  add_u32 $s3, $s3, 1;
  cmp_lt_b1_u32 $c0, $s3, 3;
  cbr $c0, @inner;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 4;
  cbr $c0, @outer;
  add_u32 $s1, $s1, 1000;
@out:
)"},
    // Both sides of the first if lead to @tail, and both have another path past it.
    {"SharedTail", true, R"(
  and_b32 $s3, $s1, 1;
  and_b32 $s4, $s1, 2;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cmp_eq_b1_u32 $c1, $s4, 0;
  cbr $c0, @even;
  add_u32 $s1, $s1, 100;
  cbr $c1, @tail;
  brn @end;
@even:
  add_u32 $s1, $s1, 200;
  cbr $c1, @end;
@tail:
  mul_u32 $s1, $s1, 3;
@end:
)"},
    {"SharedLoop", true, R"(
  and_b32 $s3, $s1, 1;
  and_b32 $s4, $s1, 2;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cmp_eq_b1_u32 $c1, $s4, 0;
  cbr $c0, @even;
  add_u32 $s1, $s1, 100;
  cbr $c1, @loop;
  brn @end;
@even:
  add_u32 $s1, $s1, 200;
  cbr $c1, @end;
@loop:
  mad_u32 $s1, $s1, 3, 1;
  and_b32 $s3, $s1, 64;
  cmp_ne_b1_u32 $c0, $s3, 0;
  cbr $c0, @end;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 5;
  cbr $c0, @loop;
  add_u32 $s1, $s1, 7;
@end:
)"},
    {"SharedBarrier", true, SharedBarrier("barrier")},
    {"SharedBarrierOfAWave", true, SharedBarrier("barrier_width(WAVESIZE)")},
    {"BarrierInLoop", true, R"(
@loop:
  mad_u32 $s1, $s1, 3, 1;
  barrier;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 3;
  cbr $c0, @loop;
)"},
    {"TwoWaysBackBehindABarrier", true, R"(
@loop:
  barrier;
  mad_u32 $s1, $s1, 3, 1;
  add_u32 $s2, $s2, 1;
  cmp_ge_b1_u32 $c0, $s2, 5;
  cbr $c0, @end;
  and_b32 $s3, $s1, 4;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cbr $c0, @loop;
  add_u32 $s1, $s1, 7;
  brn @loop;
@end:
)"},
    {"WaysBackBeforeABarrierAndBehindIt", true, R"(
@loop:
  mad_u32 $s1, $s1, 3, 1;
  and_b32 $s3, $s1, 4;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cbr $c0, @loop;
  barrier;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 5;
  cbr $c0, @loop;
)"},
    {"TwoEntries", false, R"(
  and_b32 $s3, $s1, 1;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cbr $c0, @second;
@first:
  add_u32 $s1, $s1, 10;
@second:
  mul_u32 $s1, $s1, 3;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 4;
  cbr $c0, @first;
)"},
};

struct StructureAnalysis : testing::TestWithParam<Shape> {};
// These run as Shapes/StructureAnalysis, so the plain tests below can use the same suite name
// without this fixture.
INSTANTIATE_TEST_SUITE_P(Shapes, StructureAnalysis, testing::ValuesIn(kShapes),
                         [](const auto& info) { return std::string(info.param.name); });

TEST_P(StructureAnalysis, KeepsResults) {
  const std::string text = Kernel(GetParam().body);
  const Outcome outcome = Compile(text, true);
  // Without this check, a shape that fell back to the plain graph would pass by comparing it with
  // itself.
  EXPECT_EQ(outcome.structured, GetParam().structured);
  EXPECT_EQ(outcome.data, Compile(text, false).data);
}

// Places that lead to any others, until a work-item has seen enough of them. Short jumps make graphs that
// have regions more often.
std::string RandomJumps(std::mt19937& random, uint32_t places, uint32_t longest) {
  // Three times in four or more the target lies 1 to `longest` places ahead, and otherwise it is
  // the place itself or one before it. Both ends are capped: from place 2, a `back` of 5 gives 2 -
  // min(2, 4) = 0, and nothing goes beyond the last label.
  const auto label = [&](uint32_t from) {
    const uint32_t back = random() % 4 == 0 ? random() % (longest + 1) : 0;
    const uint32_t to = from + 1 + random() % longest;
    return "@p" + std::to_string(std::min(places, back > 0 ? from - std::min(from, back - 1) : to));
  };
  std::string text;
  for (uint32_t i = 0; i < places; ++i) {
    // Mixes $s1 at each place, so that the bit tested below differs between work-items and between
    // visits.
    text += "@p" + std::to_string(i) + ":\n  mad_u32 $s1, $s1, 1664525, " + std::to_string(random() % 1000) +
            ";\n";
    // $s2 counts the places visited. From the 61st on $c0 is set and all jumps go forward, so each
    // work-item gets to the last label and the kernel ends.
    text += "  add_u32 $s2, $s2, 1;\n  cmp_gt_b1_u32 $c0, $s2, 60;\n";
    if (random() % 3 == 0) text += "  cbr $c0, @p" + std::to_string(places) + ";\n";
    text += "  shr_u32 $s3, $s1, " + std::to_string(8 + random() % 20) +
            ";\n  and_b32 $s3, $s3, 1;\n  cmp_eq_b1_u32 $c1, $s3, 0;\n  or_b1 $c1, $c1, $c0;\n";
    // Only edges forward are left to those who have seen enough.
    text += "  cbr $c0, @p" + std::to_string(i + 1) + "x;\n  cbr $c1, " + label(i) + ";\n";
    // With this, the place has two jumps of its own. Without it, lanes that don't take the first
    // one fall into the next place.
    if (random() % 3 == 0) text += "  brn " + label(i) + ";\n";
    text += "@p" + std::to_string(i + 1) + "x:\n";
  }
  return text + "@p" + std::to_string(places) + ":\n";
}

TEST(StructureAnalysis, KeepsResultsOfRandomGraphs) {
  // The fixed seed gives a build the same graphs on each run.
  std::mt19937 random(7);
  uint32_t structured = 0;
  constexpr uint32_t kGraphs = 300;
  for (uint32_t i = 0; i < kGraphs; ++i) {
    // Graphs have 2 to 13 places and jumps of at most 1 to 4.
    const std::string text = Kernel(RandomJumps(random, 2 + random() % 12, 1 + random() % 4));
    SCOPED_TRACE(text);
    const Outcome plain = Compile(text, false);
    const Outcome outcome = Compile(text, true);
    ASSERT_EQ(outcome.data, plain.data);
    structured += outcome.structured;
    // Building regions may copy code. The constant leaves room for small graphs, where a few extra
    // instructions already multiply the size.
    EXPECT_LE(outcome.instructions, 4 * plain.instructions + 512);
    // An attempt that fails must leave no copies behind.
    if (!outcome.structured) {
      EXPECT_EQ(outcome.instructions, plain.instructions);
    }
  }
  // Both outcomes have to occur among the graphs, or one of the two paths above would go untested.
  EXPECT_GT(structured, kGraphs / 10);
  EXPECT_LT(structured, kGraphs);
}

// Whoever passes a guard shares all that follows with those who passed its first half only.
TEST(StructureAnalysis, CopiesNothingBehindGuards) {
  std::string body;
  for (uint32_t i = 0; i < 20; ++i) {
    const std::string number = std::to_string(i);
    // Only a number whose low four bits are 0001 gets past both jumps and leaves for @end; all
    // others go on at @on. Work-item 1 leaves at the first guard with 1 + 0 = 1.
    body += "  and_b32 $s3, $s1, 1; cmp_eq_b1_u32 $c0, $s3, 0; cbr $c0, @on" + number + ";\n" +
            "  and_b32 $s3, $s1, 14; cmp_ne_b1_u32 $c0, $s3, 0; cbr $c0, @on" + number + ";\n" +
            "  add_u32 $s1, $s1, " + number + "; brn @end;\n@on" + number + ":\n  mul_u32 $s1, $s1, 5;\n" +
            "  add_u32 $s1, $s1, $s0; shr_u32 $s3, $s1, 3; xor_b32 $s1, $s1, $s3;\n";
  }
  const std::string text = Kernel(body + "@end:");
  const Outcome plain = Compile(text, false), outcome = Compile(text, true);
  EXPECT_TRUE(outcome.structured);
  EXPECT_EQ(outcome.data, plain.data);
  // Both jumps of a guard lead to the same code. Copying what follows for each of them would
  // double it at every one of the 20 guards, far beyond this limit.
  EXPECT_LE(outcome.instructions, 2 * plain.instructions);
}

// Each loop would pass on the breaks of all loops inside it.
TEST(StructureAnalysis, DoesNotGrowDeepNestsOfLoops) {
  std::string body;
  std::string ends;
  for (uint32_t i = 0; i < 60; ++i) {
    const std::string label = "@l" + std::to_string(i);
    body += label + ": add_u32 $s1, $s1, 1; cmp_gt_b1_u32 $c0, $s1, 99; cbr $c0, @end;";
    // Put in front, so that the innermost loop is closed first.
    ends = "cmp_lt_b1_u32 $c0, $s1, 70; cbr $c0, " + label + ";" + ends;
  }
  const std::string text = Kernel(body + ends + "@end:");
  // Equal counts mean that nothing was added at any of the 60 levels to pass a break on.
  EXPECT_EQ(Compile(text, true).instructions, Compile(text, false).instructions);
}

// Lanes that wait take registers, which a chip has few of. So they leave the ifs around before they come to
// those that lie deepest. In very large functions that costs too much.
TEST(StructureAnalysis, CutsDeepNestsOfIfs) {
  // Only the depth of 6000 is expected to stay without regions. The results have to agree at all
  // depths.
  for (const uint32_t depth : {10u, 50u, 51u, 80u, 400u, 6000u}) {
    std::string body;
    std::string ends;
    for (uint32_t i = 0; i < depth; ++i) {
      const std::string number = std::to_string(i);
      // Work-item 5 passes the tests 0 to 5 and multiplies six times, then jumps to @e6 and adds 6
      // + 5 + ... + 0 on the way out. It ends with 5 * 729 + 21 = 3666.
      body +=
          "  cmp_lt_b1_u32 $c0, $s0, " + number + ";\n  cbr $c0, @e" + number + ";\n  mul_u32 $s1, $s1, 3;\n";
      ends = "@e" + number + ":\n  add_u32 $s1, $s1, " + number + ";\n" + ends;
    }
    const std::string text = Kernel(body + ends);
    const Outcome plain = Compile(text, false), outcome = Compile(text, true);
    EXPECT_EQ(outcome.structured, depth < 5000) << depth;
    EXPECT_EQ(outcome.data, plain.data) << depth;
    EXPECT_LE(outcome.instructions, 2 * plain.instructions) << depth;
  }
}

// Each number is read by the next step alone, and only by lanes that come there.
TEST(StructureAnalysis, KeepsNoRegistersForLanesThatNeedNone) {
  // The steps use $s10 to $s120, one register more than there are steps.
  constexpr uint32_t kSteps = 110;
  std::string body = "  mov_b32 $s5, 0;\n@again:\n  add_u32 $s10, $s1, $s5;\n";
  for (uint32_t i = 0; i < kSteps; ++i) {
    // Step i reads `value` and writes `next`. Nothing behind @out reads either, so a lane that has
    // left needs none of them, and $s10 is written anew in each of the three rounds.
    const std::string value = "$s" + std::to_string(10 + i), next = "$s" + std::to_string(11 + i);
    body += "  mad_u32 " + next + ", " + value + ", 1664525, " + std::to_string(i) + ";\n  shr_u32 $s3, " +
            next +
            ", 9; and_b32 $s3, $s3, 63; cmp_eq_b1_u32 $c0, $s3, 0; cbr $c0, @out;\n  add_u32 $s1, $s1, " +
            value + ";\n";
  }
  body += "@out:\n  add_u32 $s5, $s5, 1; cmp_lt_b1_u32 $c0, $s5, 3; cbr $c0, @again;\n";
  const std::string text = Kernel(body);
  const Outcome plain = Compile(text, false), outcome = Compile(text, true);
  EXPECT_TRUE(outcome.structured);
  EXPECT_EQ(outcome.data, plain.data);

  // Compile returns only numbers, so the graph is built once more to measure it. It doesn't have
  // to run for that.
  HsailProgram program(text);
  program.BuildGraph(true);
  // The vector takes its memory from the program's arena and must not outlive the program.
  Vector<Pressure> pressures(&program.compiler().passArena);
  ComputeBlockPressureForCFG(&program.cfg(), &pressures);
  uint32_t most = 0;
  for (const Pressure& pressure : pressures) most = std::max(most, pressure.vectors);
  // The highest pressure of a block has to stay far below the 110 values of the chain, which would
  // add up if waiting lanes kept theirs.
  EXPECT_LE(most, 12u);
}

// Each if leads to the end of any around it. Some have a loop or other ifs in front, whose breaks leave more.
// Some numbers are as old as the round before.
std::string RandomNest(std::mt19937& random, uint32_t depth) {
  // `ends` grows at the front, so the labels close from the innermost if outward.
  std::string text, ends;
  // One of $s10 to $s17. All are set before @again, so none is read unset in the first round, and
  // later rounds find what earlier ones left.
  const auto reg = [&] { return "$s" + std::to_string(10 + random() % 8); };
  for (uint32_t i = 10; i < 18; ++i) text += "  mov_b32 $s" + std::to_string(i) + ", $s0;\n";
  text += "  mov_b32 $s5, 0;\n@again:\n";
  for (uint32_t i = 0; i < depth; ++i) {
    const std::string number = std::to_string(i);
    // Picks the if itself or one up to 16 levels further out, never beyond the outermost. At level
    // 3, a draw of 2 * 8 is cut to 3 and gives 0.
    const auto any = [&] { return std::to_string(i - std::min<uint32_t>(i, random() % 3 * (random() % 9))); };
    // Sets $c0 when the chosen bits of $s1 are all zero. A mask has one to five bits, so some
    // jumps are taken often and others rarely.
    const auto test = [&] {
      return "  shr_u32 $s3, $s1, " + std::to_string(random() % 24) + "; and_b32 $s3, $s3, " +
             std::to_string(1 + random() % 31) + "; cmp_eq_b1_u32 $c0, $s3, 0;\n";
    };
    text += "  mad_u32 $s1, $s1, 1664525, " + std::to_string(random() % 1000) + ";\n";
    text += "  add_u32 " + reg() + ", $s1, " + reg() + "; xor_b32 $s1, $s1, " + reg() + ";\n";
    // A small if that closes before the next one opens.
    if (random() % 6 == 0)
      text += test() + "  cbr $c0, @s" + number + "; xor_b32 $s1, $s1, 77; @s" + number + ":\n";
    // The loop ends when $s2 reaches a multiple of four, so after four rounds at most. Its break
    // may leave several of the ifs around it at once.
    if (random() % 6 == 0)
      text += "@l" + number + ":\n  mad_u32 $s1, $s1, 22695477, 1;\n" + test() + "  cbr $c0, @e" + any() +
              ";\n  add_u32 $s2, $s2, 1; and_b32 $s3, $s2, 3; cmp_ne_b1_u32 $c0, $s3, 0; cbr $c0, @l" +
              number + ";\n";
    text += test() + "  cbr $c0, @e" + any() + ";\n";
    ends = "@e" + number + ":\n  add_u32 $s1, $s1, " + number + ";\n" + ends;
  }
  return text + ends + "  add_u32 $s5, $s5, 1; cmp_lt_b1_u32 $c0, $s5, 3; cbr $c0, @again;\n";
}

TEST(StructureAnalysis, KeepsResultsOfRandomNests) {
  std::mt19937 random(11);
  constexpr uint32_t kNests = 60;
  uint32_t structured = 0;
  for (uint32_t i = 0; i < kNests; ++i) {
    // Nests are 20 to 119 ifs deep, and the whole nest is repeated three times.
    const std::string text = Kernel(RandomNest(random, 20 + random() % 100));
    const Outcome plain = Compile(text, false), outcome = Compile(text, true);
    ASSERT_EQ(outcome.data, plain.data) << text;
    structured += outcome.structured;
  }
  // Not every nest has to get regions, but more than half must, or equal results would say little.
  EXPECT_GT(structured, kNests / 2);
}

}  // namespace
