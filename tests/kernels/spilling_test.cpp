/*
 * Compiles kernels under limits on vector and scalar registers, checks that the compiler reports
 * no more than allowed, and runs them to see that the results are still right. ExpectRight does
 * this for one chip and one pair of limits and returns the kernel's record, from which tests read
 * the scratch size or the register count to prove that values really were moved out. The kernels
 * come from the corpus, from CrowdedKernel with parameters derived from a seed, or from text put
 * together here. For the latter, Results computes in C++ what each of 64 items should store.
 */
#include <gtest/gtest.h>

#include "kernels/compile.h"
#include "kernels/crowded_kernel.h"

// Kernels compute the same when their values don't fit into the registers that they may use.

namespace {

// Tests with seeds pick one of these by seed % 3, so three seeds in a row cover the three chips.
constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};

// Returns what the kernel takes.
_SC_PD_HWSHADER ExpectRight(const std::string& text, TargetChip chip, const CompileSettings& settings,
                            const KernelLaunch& launch) {
  // Names the limits in each failure below, since callers run the same kernel under several of
  // them.
  SCOPED_TRACE("chip " + std::to_string(chip) + ", " + std::to_string(settings.vectorRegisters) +
               " vector and " + std::to_string(settings.scalarRegisters) + " scalar registers");
  const CompiledKernel kernel = CompileKernel(text, chip, settings);
  EXPECT_EQ(kernel.code, E_SC_OK);
  // ASSERT_EQ can't be used in a function that returns a value. The empty record has zero sizes,
  // so a caller that expects scratch memory reports a failure as well.
  if (kernel.code != E_SC_OK) return {};
  EXPECT_LE(kernel.record.common.NumVgprs, settings.vectorRegisters);
  EXPECT_LE(kernel.record.common.NumSgprs, settings.scalarRegisters);
  EXPECT_EQ(RunKernel(kernel.object, chip, launch), "");
  return kernel.record.common;
}

// `ofItem` repeats the kernel's arithmetic for one item. Its result wraps at 32 bits like the
// registers do.
template <class Function>
KernelLaunch Results(Function ofItem) {
  std::vector<uint32_t> results;
  for (uint32_t i = 0; i < 64; ++i) results.push_back(ofItem(i));
  return KernelLaunch().Result(results);
}

// Values from $s10 on, which are all needed across `between`, and are then added to $s1.
std::string Crowd(uint32_t count, const std::string& between) {
  // Value i is item * (i + 1) + 1. No item has the number 1000, but this is a comparison at run
  // time, so `between` stands in a real branch. It should set $s1, to which the sum is added. The
  // labels and $c6 are fixed, so a kernel can hold this text once only.
  std::string before, behind;
  for (uint32_t i = 0; i < count; ++i) {
    const std::string value = "$s" + std::to_string(10 + i);
    before += "mad_u32 " + value + ", $s0, " + std::to_string(i + 1) + ", 1;\n";
    behind += "add_u32 $s1, $s1, " + value + ";\n";
  }
  return before + "cmp_eq_b1_u32 $c6, $s0, 1000;\ncbr $c6, @never;\n" + between +
         "brn @sum;\n@never:\nmov_b32 $s1, 0;\n@sum:\n" + behind;
}
// The factors 1 to count add up to count * (count + 1) / 2, and each value brings one more. For 20
// values and item 3 that is 210 * 3 + 20 = 650.
uint32_t SumOfCrowd(uint32_t count, uint32_t item) { return count * (count + 1) / 2 * item + count; }

TEST(Spilling, KernelsOfTheCorpusFitIntoFewRegisters) {
  uint32_t inScratch = 0;
  for (const CorpusKernel& kernel : kCorpus) {
    if (kernel.text) continue;  // too long to be compiled so often
    SCOPED_TRACE(kernel.name);
    const std::string text = kernel.Text();
    const KernelLaunch launch = kernel.launch();
    for (TargetChip chip : kChips) {
      // Counts the pairs of kernel and chip that needed scratch memory. Vectors and scalars are
      // made scarce one after the other, so that a failure points to one of them.
      inScratch += ExpectRight(text, chip, {{}, kernel.fewVectors, 102}, launch).ScratchSize != 0;
      ExpectRight(text, chip, {{}, 256, kernel.fewScalars}, launch);
    }
  }
  // Without this the test would also pass if the limits were so wide that nothing was spilled.
  EXPECT_GE(inScratch, 12u);
}

TEST(Spilling, CrowdedKernelsComputeTheSame) {
  // First vectors are scarce, then scalars, then both.
  const struct { uint32_t vectors, scalars; } limits[] = {{32, 102}, {256, 40}, {16, 40}};
  // Stops after the first seed that fails, as later ones would mostly bury its message.
  for (uint32_t seed = 1; seed <= 18 && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    // The parameters vary with the seed but are the same in each run. Seed 5 gives 8 + 35 = 43, 55
    // % 41 = 14, 5 / 2 % 4 = 2, and true for the last one.
    const CrowdedKernel kernel({seed, 8 + seed * 7 % 40, seed * 11 % 41, seed / 2 % 4, 10, seed % 5 == 0});
    const KernelLaunch launch = kernel.Launch();
    // At this level copies aren't coalesced, and slots not shared.
    const auto options = seed % 4 == 2 ? std::vector{SCOption_C1} : std::vector<SCOption>{};
    for (const auto& limit : limits)
      ExpectRight(kernel.Text(), kChips[seed % 3], {options, limit.vectors, limit.scalars}, launch);
  }
}

// Lanes that fail the first test go on without what is loaded for the second one.
TEST(Spilling, CrowdedLoopsMayEndByEitherOfTwoTests) {
  for (uint32_t seed = 1; seed <= 40 && !HasFailure(); ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    const CrowdedKernel kernel({seed, 8 + seed * 7 % 40, 4, seed % 2, 10, false, true});
    ExpectRight(kernel.Text(), kChips[seed % 3], {{}, 24}, kernel.Launch());
  }
}

TEST(Spilling, ScalarsGoToScratchMemoryOnRequest) {
  // Both have the same limits, so that a difference in scratch size can come from the option
  // alone.
  const CompileSettings inLanes{{}, 256, 32}, inScratch{{SCOption_HALVEK_SPILL_SCALARS_TO_SCRATCH}, 256, 32};
  for (uint32_t seed = 1; seed <= 3; ++seed) {
    SCOPED_TRACE("seed " + std::to_string(seed));
    const CrowdedKernel kernel({seed, 24, 40, seed - 1, 10});
    const KernelLaunch launch = kernel.Launch();
    // Values that don't fit must then be kept without scratch memory, in lanes of vector
    // registers.
    EXPECT_EQ(ExpectRight(kernel.Text(), SCCHIP_BRIMMEL, inLanes, launch).ScratchSize, 0u);
    EXPECT_NE(ExpectRight(kernel.Text(), SCCHIP_BRIMMEL, inScratch, launch).ScratchSize, 0u);
    // Vector values have their slots beside them.
    ExpectRight(kernel.Text(), SCCHIP_BRIMMEL, {inScratch.options, 16, 32}, launch);
    // The older chips can't store scalars.
    EXPECT_EQ(ExpectRight(kernel.Text(), SCCHIP_SABREL, inScratch, launch).ScratchSize, 0u);
  }
}

// Group memory needs its bound in M0, through which scalars are stored.
TEST(Spilling, StoresOfScalarsKeepM0) {
  // Each item works on its own word, which starts as its number, so the atomic additions count the
  // ways it took.
  std::string body = "group_u32 %shared[64];\nshl_u32 $s2, $s0, 2;\nst_group_u32 $s0, [%shared][$s2];\n";
  std::string ends;
  for (uint32_t i = 0; i < 12; ++i) {
    const std::string end = "@end" + std::to_string(i);
    body += "cmp_lt_b1_u32 $c0, $s0, " + std::to_string(4 * i) + ";\ncbr $c0, " + end +
            ";\natomicnoret_add_group_u32 [%shared][$s2], 100;\n";
    // Putting each end in front of the earlier ones nests the ifs: @end11 comes first and @end0
    // last. A lane that jumps to one end runs through those of the outer ifs too.
    ends.insert(0, end + ":\natomicnoret_add_group_u32 [%shared][$s2], 1000;\n");
  }
  const std::string text = KernelAround(body + ends + "ld_group_u32 $s1, [%shared][$s2];");
  // Item 9 passes the tests against 0, 4 and 8, which adds 300, and jumps to @end3, from where
  // four ends add 4000. With its own number that makes 4309.
  const KernelLaunch launch = Results(
      [](uint32_t i) { return i + 100 * std::min(i / 4 + 1, 12u) + 1000 * std::min(i / 4 + 2, 12u); });
  EXPECT_NE(ExpectRight(text, SCCHIP_BRIMMEL, {{SCOption_HALVEK_SPILL_SCALARS_TO_SCRATCH}, 256, 24}, launch)
                .ScratchSize,
            0u);
}

TEST(Spilling, SlotsMayLieBeyondTheReachOfOffsets) {
  // The array takes 1016 * 4 = 4064 bytes by itself, and the items use it up to byte 63 * 32 + 3.
  // Loading the item's number back from it shows whether slots and array overlap.
  const std::string body =
      "private_u32 %own[1016];\nshl_u32 $s2, $s0, 5;\nst_private_u32 $s0, [%own][$s2];\n" +
      Crowd(40, "ld_private_u32 $s1, [%own][$s2];\n");
  const KernelLaunch launch = Results([](uint32_t i) { return i + SumOfCrowd(40, i); });
  for (TargetChip chip : kChips)
    EXPECT_GT(ExpectRight(KernelAround(body), chip, {{}, 12}, launch).ScratchSize, 1024u);
}

// Of a long kernel's scalars, few are away at the same time.
TEST(Spilling, LanesAreUsedAgain) {
  constexpr uint32_t kRounds = 16, kDepth = 14;
  std::string body = "mov_b32 $s1, 0;\n";
  for (uint32_t round = 0; round < kRounds; ++round) {
    std::string ends;
    for (uint32_t i = 0; i < kDepth; ++i) {
      // Numbered through over the rounds, since a label may occur only once in a kernel.
      const std::string end = "@end" + std::to_string(round * kDepth + i);
      body += "cmp_lt_b1_u32 $c0, $s0, " + std::to_string(4 * i) + ";\ncbr $c0, " + end +
              ";\nadd_u32 $s1, $s1, 1;\n";
      ends.insert(0, end + ":\nadd_u32 $s1, $s1, 100;\n");
    }
    body += ends;
  }
  // The ifs nest as in StoresOfScalarsKeepM0. Item 9 gets 3 + 400 in each round, 403 * 16 = 6448
  // in total.
  const KernelLaunch launch = Results([=](uint32_t i) {
    return kRounds * (std::min(i / 4 + 1, kDepth) + 100 * std::min(i / 4 + 2, kDepth));
  });
  const uint32_t free = ExpectRight(KernelAround(body), SCCHIP_BRIMMEL, {}, launch).NumVgprs;
  // One more vector register than without a limit has to do for the scalars of all 16 rounds. If
  // each round took fresh lanes, the count would grow with the rounds.
  EXPECT_EQ(ExpectRight(KernelAround(body), SCCHIP_BRIMMEL, {{}, 256, 24}, launch).NumVgprs, free + 1);
}

// What a loop changes in each round is there all the time, so that few loads may run ahead.
TEST(Spilling, ValuesOfALoopLeaveLittleRoomForLoads) {
  constexpr uint32_t kValues = 100;
  std::string before, round, sum;
  for (uint32_t i = 0; i < kValues; ++i) {
    const std::string value = "$s" + std::to_string(10 + i);
    before += "add_u32 " + value + ", $s0, " + std::to_string(i) + ";\n";
    // Reads at most byte 60 + 4 * 99 = 456, well within the 800 that the fill loop has written.
    round += "ld_private_u32 $s4, [%own][$s3+" + std::to_string(4 * i) + "];\nmad_u32 " + value + ", " +
             value + ", 3, $s4;\n";
    sum += "xor_b32 $s1, $s1, " + value + ";\n";
  }
  // Each place holds its own offset.
  const std::string body =
      "private_u32 %own[200];\nand_b32 $s3, $s0, 60;\nmov_b32 $s2, 0;\n@fill:\n"
      "st_private_u32 $s2, [%own][$s2];\nadd_u32 $s2, $s2, 4;\n"
      "cmp_lt_b1_u32 $c0, $s2, 800;\ncbr $c0, @fill;\nmov_b32 $s2, 0;\n" +
      before + "@round:\n" + round +
      "add_u32 $s2, $s2, 1;\ncmp_le_b1_u32 $c0, $s2, $s3;\ncbr $c0, @round;\nmov_b32 $s1, 0;\n" + sum;
  // The test stands at the loop's end, so there are offset + 1 rounds. Item 5 has the offset 4 and
  // makes five.
  const KernelLaunch launch = Results([&](uint32_t item) {
    const uint32_t offset = item & 60;
    uint32_t result = 0;
    for (uint32_t i = 0; i < kValues; ++i) {
      uint32_t value = item + i;
      for (uint32_t round = 0; round <= offset; ++round) value = value * 3 + offset + 4 * i;
      result ^= value;
    }
    return result;
  });
  // The 100 values live through the whole loop, which leaves 28 registers for loaded words and all
  // else. No limit is set, so it is the compiler's own choice of order that is tested.
  EXPECT_LE(ExpectRight(KernelAround(body), SCCHIP_SABREL, {}, launch).NumVgprs, 128u);
}

// A loop goes on while two tests hold. Lanes that fail the first don't load what the second one reads.
TEST(Spilling, LanesLeaveBetweenTwoTests) {
  constexpr uint32_t kValues = 10;
  std::string before, round, sum;
  for (uint32_t i = 0; i < kValues; ++i) {
    const std::string value = "$s" + std::to_string(10 + i);
    before += "mad_u32 " + value + ", $s0, " + std::to_string(i) + ", 1;\n";
    round += "mad_u32 " + value + ", " + value + ", 3, $s2;\n";
    sum += "xor_b32 $s1, $s1, " + value + ";\n";
  }
  // $s3 and $s4 are the two bounds, the item's low three bits and the rest. Both tests are joined
  // into one branch, and the bounds are needed again behind the loop.
  const std::string body = "and_b32 $s3, $s0, 7;\nshr_u32 $s4, $s0, 3;\nmov_b32 $s2, 0;\n" + before +
                           "@round:\n" + round +
                           "add_u32 $s2, $s2, 1;\ncmp_le_b1_u32 $c0, $s2, $s3;\n"
                           "cmp_le_b1_u32 $c1, $s2, $s4;\nand_b1 $c0, $c0, $c1;\ncbr $c0, @round;\n"
                           "mad_u32 $s1, $s3, 16, $s4;\n" +
                           sum;
  // Item 21 has the bounds 5 and 2 and so makes three rounds. Its first value goes from 1 to 3, 10
  // and 32.
  const KernelLaunch launch = Results([](uint32_t item) {
    uint32_t result = (item & 7) * 16 + item / 8;
    for (uint32_t i = 0; i < kValues; ++i) {
      uint32_t value = item * i + 1;
      for (uint32_t round = 0; round <= std::min(item & 7, item / 8); ++round) value = value * 3 + round;
      result ^= value;
    }
    return result;
  });
  for (const TargetChip chip : kChips) ExpectRight(KernelAround(body), chip, {{}, 12}, launch);
}

// Groups are counted by scalar divisions, in loops.
TEST(Spilling, QuotientsOfScalarsMayBeSpilled) {
  std::string body = "mov_b32 $s1, 0;\n";
  for (const std::string dim : {"0", "1", "2"})
    for (const char* query : {"gridgroups_u32 $s2, ", "currentworkgroupsize_u32 $s2, "})
      body += query + dim + ";\nmad_u32 $s1, $s1, 10, $s2;\n";
  // There is one group of 64 by 1 by 1 items. The sum goes 1, then 10 + 64 = 74, and then gets a 1
  // appended four times, up to 741111.
  ExpectRight(KernelAround(body), SCCHIP_SABREL, {{}, 256, 24}, Results([](uint32_t) { return 741111u; }));
}

// Nobody needs the upper half, but it comes from the same slot as the lower one.
TEST(Spilling, APairMayHoldOneValueTwice) {
  // $s9 must survive the crowd to be used behind it. Only the pair's lower half gets into the sum,
  // so item 3 ends with 21 + 650 = 671.
  const std::string body = "mul_u32 $s9, $s0, 7;\n" + Crowd(20, "mov_b32 $s1, 0;\n") +
                           "combine_v2_b64_b32 $d2, ($s9, $s9);\n"
                           "cvt_u32_u64 $s9, $d2;\nadd_u32 $s1, $s1, $s9;\n";
  const KernelLaunch launch = Results([](uint32_t i) { return 7 * i + SumOfCrowd(20, i); });
  for (TargetChip chip : kChips)
    ExpectRight(KernelAround(body), chip, {{SCOption_C1}, 12, 102, SCCLIENT_DEBUG_SUPPORT}, launch);
}

TEST(Spilling, UniformLoadsAreNotRepeatedBehindStores) {
  constexpr uint32_t kLoads = 24;
  std::string loads, stores, sum;
  for (uint32_t i = 0; i < kLoads; ++i) {
    const std::string address = "[$d0+" + std::to_string(16 * i) + "]";
    std::string values;
    for (uint32_t k = 0; k < 4; ++k) {
      const std::string value = "$s" + std::to_string(10 + 4 * i + k);
      values += (k ? ", " : "") + value;
      sum += "add_u32 $s1, $s1, " + value + ";\n";
    }
    loads += "ld_v4_width(all)_global_u32 (" + values + "), " + address + ";\n";
    // Overwrites the loaded words with $s1, which is still 0. A load done again behind the stores
    // would add 0 instead of 1.
    stores += "st_v4_global_u32 ($s1, $s1, $s1, $s1), " + address + ";\n";
  }
  // The barrier keeps any item from storing before the others have loaded. The sum stands behind a
  // branch that no item takes, so the values stay in use across the stores.
  const std::string text = R"(version 0:95:$full:$large;
kernel &k(kernarg_u64 %ones, kernarg_u64 %sum) {
ld_kernarg_u64 $d0, [%ones];
ld_kernarg_u64 $d1, [%sum];
workitemabsid_u32 $s0, 0;
mov_b32 $s1, 0;
)" + loads + "barrier;\n" + stores +
                           "cmp_eq_b1_u32 $c0, $s0, 1000;\ncbr $c0, @end;\n" + sum +
                           "@end:\nst_global_u32 $s1, [$d1];\n};";
  // The 96 ones must all be zero afterwards, and every item writes the same sum, 96, to the one
  // word of the result.
  const KernelLaunch launch =
      KernelLaunch()
          .Buffer(std::vector<uint32_t>(4 * kLoads, 1), std::vector<uint32_t>(4 * kLoads, 0))
          .Result(std::vector<uint32_t>{4 * kLoads});
  for (const TargetChip chip : kChips) ExpectRight(text, chip, {}, launch);
}

TEST(Spilling, LimitsThatNothingFitsIntoAreRefused) {
  // The first two lack scalars and vectors as such. Twelve vector registers are enough for a crowd
  // of 20 at SCOption_C1, as APairMayHoldOneValueTwice shows, but are refused at SCOption_C0.
  for (const CompileSettings& settings :
       {CompileSettings{{}, 256, 6}, {{}, 0, 102}, {{SCOption_C0}, 12, 102}}) {
    const CompiledKernel kernel =
        CompileKernel(KernelAround(Crowd(20, "mov_b32 $s1, 1;\n")), SCCHIP_SABREL, settings);
    EXPECT_STREQ(SCGetErrorMessage(static_cast<uint32_t>(kernel.code)),
                 "Not enough gprs to compile the shader");
  }
}

}  // namespace
