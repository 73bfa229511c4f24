#include <gtest/gtest.h>

#include <numeric>

#include "kernels/compile.h"

// The lanes of a wave share one program counter. Each still computes what it would compute alone.

namespace {

constexpr uint32_t kItems = 96;  // one group, of one and a half waves

constexpr const char* kDeclarations = R"(
group_u32 &shared[96];

// Its division needs scalar registers for lane masks.
function &raise(arg_u32 %out)(arg_u32 %in) {
  ld_arg_u32 $s0, [%in];
  add_u32 $s1, $s0, 1;
  rem_s32 $s1, 1000, $s1;
  add_u32 $s0, $s0, $s1;
  st_arg_u32 $s0, [%out];
};

function &meet()() {
  barrier;
};
function &wait()() {
  { call &meet () (); }
};
)";

template <class Compute>
void ExpectResults(const std::string& body, Compute compute, size_t leastCodeBytes = 0,
                   const CompileSettings& settings = {}) {
  std::vector<uint32_t> results;
  for (uint32_t item = 0; item < kItems; ++item) results.push_back(compute(item));
  const KernelLaunch launch = KernelLaunch{{kItems, 1, 1}, {kItems, 1, 1}}.Result(results);
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
    SCOPED_TRACE(testing::Message() << "on chip " << chip);
    const CompiledKernel compiled = CompileKernel(KernelAround(body, kDeclarations), chip, settings);
    ASSERT_EQ(compiled.code, E_SC_OK);
    EXPECT_GE(compiled.object.size(), leastCodeBytes);
    EXPECT_EQ(RunKernel(compiled.object, chip, launch), "");
  }
}

// $c1 comes from a comparison, $c2 from operations on masks. Lanes leave both loops in different rounds.
TEST(ControlFlow, MasksAreReadBehindTwoLoops) {
  const std::string body = R"(
  mov_b32 $s1, $s0;
  mov_b32 $s2, 0;
@outer:
  mov_b32 $s3, 0;
@inner:
  mad_u32 $s1, $s1, 5, 3;
  and_b32 $s4, $s1, 16;
  cmp_eq_b1_u32 $c1, $s4, 0;
  and_b32 $s4, $s1, 64;
  cmp_eq_b1_u32 $c3, $s4, 0;
  not_b1 $c2, $c1;
  and_b1 $c2, $c2, $c3;
  and_b32 $s4, $s1, 7;
  cmp_eq_b1_u32 $c0, $s4, 2;
  cbr $c0, @next;
  add_u32 $s3, $s3, 1;
  cmp_lt_b1_u32 $c0, $s3, 5;
  cbr $c0, @inner;
@next:
  and_b32 $s4, $s1, 0x300;
  cmp_eq_b1_u32 $c0, $s4, 0x100;
  cbr $c0, @done;
  add_u32 $s2, $s2, 1;
  and_b32 $s4, $s0, 7;
  cmp_le_b1_u32 $c0, $s2, $s4;
  cbr $c0, @outer;
@done:
  cmov_b32 $s4, $c1, 1, 0;
  cmov_b32 $s5, $c2, 2, 0;
  add_u32 $s4, $s4, $s5;
  mad_u32 $s1, $s1, 4, $s4;)";
  ExpectResults(body, [](uint32_t item) {
    uint32_t x = item;
    for (uint32_t outer = 0; outer <= item % 8; ++outer) {
      for (uint32_t inner = 0; inner < 5; ++inner)
        if (x = x * 5 + 3; x % 8 == 2) break;
      if ((x & 0x300) == 0x100) break;
    }
    return 4 * x + (!(x & 16) ? 1 : !(x & 64) ? 2 : 0);
  });
}

// ---- loops with two entries ----

// Lanes that have parted at the loop's end come back to what stands before the first fork.
std::string LoopThatParts(const std::string& start) {
  return "mov_b32 $s1, $s0; mov_b32 $s2, 3;\n@round:\n" + start + R"(
  and_b32 $s3, $s1, 2;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cbr $c0, @test;
@again:
  add_u32 $s1, $s1, 1;
@test:
  and_b32 $s3, $s1, 7;
  cmp_gt_b1_u32 $c0, $s3, 2;
  cbr $c0, @again;
  sub_u32 $s2, $s2, 1;
  cmp_ne_b1_u32 $c0, $s2, 0;
  cbr $c0, @round;)";
}

uint32_t Part(uint32_t x) {
  if (x & 2) ++x;
  while (x % 8 > 2) ++x;
  return x;
}

TEST(ControlFlow, PartedLanesComeBackToABarrier) {
  const std::string body = LoopThatParts(R"(
  barrier;
  shl_u32 $s4, $s0, 2;
  st_group_u32 $s1, [&shared][$s4];
  barrier;
  sub_u32 $s4, 380, $s4;
  ld_group_u32 $s3, [&shared][$s4];
  mad_u32 $s1, $s1, 2, $s3;)");
  std::vector<uint32_t> x(kItems);
  std::iota(x.begin(), x.end(), 0);
  for (int round = 0; round < 3; ++round) {
    const std::vector<uint32_t> shared = x;
    for (uint32_t i = 0; i < kItems; ++i) x[i] = Part(2 * x[i] + shared[kItems - 1 - i]);
  }
  ExpectResults(body, [&](uint32_t item) { return x[item]; });
}

// Some lanes end on one side, and both sides lead to a few instructions in which the others work together.
TEST(ControlFlow, LanesOfBothSidesWorkTogetherWithoutABarrier) {
  const std::string body = R"(
  mov_b32 $s1, $s0;
  shl_u32 $s4, $s0, 2;
  xor_b32 $s5, $s4, 8;
  st_group_u32 0, [&shared][$s4];
  and_b32 $s3, $s0, 2;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cbr $c0, @meet;
  and_b32 $s3, $s0, 12;
  cmp_eq_b1_u32 $c0, $s3, 12;
  cbr $c0, @end;
@meet:
  st_group_u32 $s0, [&shared][$s4];
  ld_group_u32 $s1, [&shared][$s5];
@end:
)";
  ExpectResults(body, [](uint32_t x) {
    const auto ends = [](uint32_t item) { return (item & 14) == 14; };
    return ends(x) ? x : ends(x ^ 2) ? 0 : x ^ 2;
  });
}

TEST(ControlFlow, PartedLanesComeBackToACall) {
  const std::string body = LoopThatParts(R"({
  arg_u32 %in;
  arg_u32 %out;
  st_arg_u32 $s1, [%in];
  call &raise (%out) (%in);
  ld_arg_u32 $s1, [%out];
})");
  ExpectResults(body, [](uint32_t x) {
    for (int round = 0; round < 3; ++round) x = Part(x + 1000 % (x + 1));
    return x;
  });
}

// Lanes wait for the next round with a scalar, while the others run on and need scalar registers, too.
TEST(ControlFlow, PartedLanesTakeAScalarIntoTheNextRound) {
  const std::string body = R"(
  dispatchptr_global_u64 $d2;
  mov_b32 $s1, 0;
  mov_b32 $s6, $s0;
  and_b32 $s5, $s0, 7;
  cmp_ne_b1_u32 $c0, $s5, 0;
  cbr $c0, @sum;
@never:
  brn @summed;
@sum:
  add_u32 $s1, $s1, $s6;
  ld_width(all)_global_u32 $s6, [$d2+12];
  sub_s32 $s5, $s5, 1;
  cmp_gt_b1_s32 $c0, $s5, 0;
  cbr $c0, @sum;
@summed:
  cmp_eq_b1_u32 $c0, $s1, 12345;
  cbr $c0, @never;
  add_u32 $s2, $s0, 1;
  rem_s32 $s2, 1000, $s2;
  add_u32 $s1, $s1, $s2;)";
  ExpectResults(body, [](uint32_t item) {
    const uint32_t sum = item % 8 == 0 ? 0 : item + (item % 8 - 1) * kItems;
    return sum + 1000 % (item + 1);
  });
}

// ---- long kernels ----

constexpr size_t kShortReach = 4 * 32768;  // bytes
constexpr uint32_t kSteps = 8400;          // of four words each

uint32_t ConstantOf(uint32_t step) { return 0x10001 * (step + 100); }

std::string LongPart() {
  std::string text;
  for (uint32_t step = 0; step < kSteps; ++step)
    text += "xor_b32 $s1, $s1, " + std::to_string(ConstantOf(step)) + ";\nmul_u32 $s1, $s1, 3;\n";
  return text;
}

uint32_t ComputeLongPart(uint32_t x) {
  for (uint32_t step = 0; step < kSteps; ++step) x = (x ^ ConstantOf(step)) * 3;
  return x;
}

// Both loops begin at one place, and only the outer one has the barriers. A called function may have them,
// too.
TEST(ControlFlow, LanesOfAnInnerLoopAreAwaitedAtABarrier) {
  for (const std::string barrier : {"barrier;", "{ call &wait () (); }"}) {
    SCOPED_TRACE(barrier);
    const std::string body = R"(
  shl_u32 $s6, $s0, 2;
  add_u32 $s7, $s0, 1;
  rem_u32 $s7, $s7, 96;
  shl_u32 $s7, $s7, 2;
  and_b32 $s5, $s0, 3;
  mov_b32 $s1, 0;
  mov_b32 $s2, 0;
  mov_b32 $s3, 0;
@again:
  add_u32 $s2, $s2, 1;
  cmp_le_b1_u32 $c0, $s2, $s5;
  cbr $c0, @again;
  )" + barrier + R"(
  st_group_u32 $s3, [&shared][$s6];
  )" + barrier + R"(
  ld_group_u32 $s4, [&shared][$s7];
  mad_u32 $s1, $s1, 10, $s4;
  add_u32 $s3, $s3, 1;
  cmp_lt_b1_u32 $c0, $s3, 4;
  cbr $c0, @again;)";
    ExpectResults(body, [](uint32_t) { return 123u; });
  }
}

// All lanes that add 1 or 1000 add the same, while others wait. Some of them leave the loop before.
TEST(ControlFlow, WaitingLanesLeaveSharedValuesAlone) {
  const std::string body = R"(
  workgroupid_u32 $s5, 0;
  mov_b32 $s1, $s0;
  mov_b32 $s2, 0;
@again:
  and_b32 $s3, $s1, 3;
  cmp_eq_b1_u32 $c0, $s3, 0;
  cbr $c0, @next;
  mov_b32 $s4, 1000;
  cmp_ne_b1_u32 $c1, $s5, 0;
  cbr $c1, @add;
  cmp_gt_b1_u32 $c0, $s1, 90;
  cbr $c0, @done;
  mov_b32 $s4, 1;
@add:
  add_u32 $s1, $s1, $s4;
@next:
  add_u32 $s1, $s1, 6;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 5;
  cbr $c0, @again;
@done:)";
  const auto compute = [](uint32_t x) {
    for (uint32_t round = 0; round < 5; ++round, x += 6) {
      if (x % 4 == 0) continue;
      if (x > 90) break;
      ++x;
    }
    return x;
  };
  ExpectResults(body, compute);
}

// In each round all lanes get the same from the comparison. They leave the loop in different ones.
TEST(ControlFlow, LanesTakeTheLastComparisonOutOfTheLoop) {
  const std::string body = R"(
  and_b32 $s1, $s0, 7;
  mov_b32 $s2, 0;
@again:
  add_u32 $s2, $s2, 1;
  mulhi_u32 $s3, $s2, 0x40000000;
  cmp_gt_b1_u32 $c1, $s3, 0;
  cmp_le_b1_u32 $c0, $s2, $s1;
  cbr $c0, @again;
  cbr $c1, @done;
  rem_u32 $s1, 1000, $s2;
@done:)";
  ExpectResults(body, [](uint32_t item) {
    const uint32_t rounds = item % 8 + 1;
    return rounds < 4 ? 1000 % rounds : item % 8;
  });
}

// The way back, the break and the way around the if are all too far for a short branch. The second wave has
// no lane in the if.
TEST(ControlFlow, BranchesLeadFartherThanShortOnes) {
  const std::string body = R"(
  mov_b32 $s1, $s0;
  and_b32 $s2, $s0, 3;
@again:
  cmp_eq_b1_u32 $c0, $s2, 0;
  cbr $c0, @done;
  cmp_gt_b1_u32 $c0, $s0, 40;
  cbr $c0, @around;
)" + LongPart() + R"(
@around:
  add_u32 $s1, $s1, 7;
  sub_u32 $s2, $s2, 1;
  brn @again;
@done:)";
  const auto compute = [](uint32_t item) {
    uint32_t x = item;
    for (uint32_t round = item % 4; round > 0; --round) x = (item > 40 ? x : ComputeLongPart(x)) + 7;
    return x;
  };
  ExpectResults(body, compute, kShortReach);
}

// The loop is short enough for short branches until most of its values have to lie in memory.
TEST(ControlFlow, BranchesReachAcrossSpills) {
  constexpr uint32_t kValues = 40, kSums = 3900;
  const auto value = [](uint32_t i) { return "$s" + std::to_string(4 + i % kValues); };
  std::string start, loop, end;
  for (uint32_t i = 0; i < kValues; ++i) {
    start += "add_u32 " + value(i) + ", $s0, " + std::to_string(i) + ";\n";
    end += "xor_b32 $s1, $s1, " + value(i) + ";\n";
  }
  for (uint32_t i = 0; i < kSums; ++i)
    loop += "sad_u32_u32 " + value(i) + ", " + value(i + 10) + ", " + value(i + 20) + ", " + value(i + 29) +
            ";\n";
  const auto compute = [](uint32_t item) {
    uint32_t x[kValues], all = 0;
    std::iota(x, x + kValues, item);
    for (uint32_t round = item < 64 ? item % 3 : 0; round > 0; --round)
      for (uint32_t i = 0; i < kSums; ++i) {
        const uint32_t a = x[(i + 10) % kValues], b = x[(i + 20) % kValues];
        x[i % kValues] = std::max(a, b) - std::min(a, b) + x[(i + 29) % kValues];
      }
    for (const uint32_t one : x) all ^= one;
    return all;
  };
  const std::string body = start + R"(
  rem_u32 $s2, $s0, 3;
  cmp_ge_b1_u32 $c0, $s0, 64;
  cbr $c0, @done;
@again:
  cmp_eq_b1_u32 $c0, $s2, 0;
  cbr $c0, @done;
  sub_u32 $s2, $s2, 1;
)" + loop + "brn @again;\n@done:\nmov_b32 $s1, 0;\n" +
                           end;
  ExpectResults(body, compute, kShortReach, {{}, 12});
}

// Odd work-items jump into the middle of the loop.
TEST(ControlFlow, LongLoopsMayHaveTwoEntries) {
  const std::string body = R"(
  mov_b32 $s1, $s0;
  and_b32 $s2, $s0, 3;
  and_b32 $s3, $s0, 1;
  cmp_eq_b1_u32 $c0, $s3, 1;
  cbr $c0, @middle;
@again:
)" + LongPart() + R"(
@middle:
  add_u32 $s1, $s1, 7;
  sub_s32 $s2, $s2, 1;
  cmp_gt_b1_s32 $c0, $s2, 0;
  cbr $c0, @again;)";
  const auto compute = [](uint32_t item) {
    uint32_t x = (item % 2 ? item : ComputeLongPart(item)) + 7;
    for (uint32_t round = item % 4; round > 1; --round) x = ComputeLongPart(x) + 7;
    return x;
  };
  ExpectResults(body, compute, kShortReach);
}

}  // namespace
