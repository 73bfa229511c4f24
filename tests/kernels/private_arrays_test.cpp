/*
 * Compiles small kernels that write and read private arrays, and checks both the scratch memory
 * they ask for and the values they store. A table pairs the body of each kernel with a host
 * function that computes the same result; HoldTheirValues puts the body into a common frame and
 * runs it on three chips. Two further tests stand apart: one builds its own kernel and machine for
 * the small model, and one looks at the scratch and scalar registers of corpus kernels without
 * running them.
 */
#include <gtest/gtest.h>

#include <array>
#include <numeric>

#include "kernels/compile.h"

// Where private arrays lie: in registers when they are small and the lanes mostly share their indices, else
// in scratch memory. Their values are right in both places.

namespace {

constexpr TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};
constexpr uint32_t kItems = 64;

// One kernel with its answer. scratchWords tells where the arrays must end up: 0 stands for
// registers alone. The order of the fields matters, since kCases fills them by position and leaves
// vectorRegisters out where 256 will do.
struct PrivateArrayCase {
  const char* name;
  const char* arrays;
  const char* code;                // leaves its result in $s9; $s0 is the work-item
  uint32_t (*expected)(uint32_t);  // for a work-item
  uint32_t scratchWords;
  uint32_t vectorRegisters = 256;
};
// googletest prints a parameter with this, so a failure shows the case's name rather than the
// struct's bytes.
std::ostream& operator<<(std::ostream& out, const PrivateArrayCase& test) { return out << test.name; }

// Places in the code are byte offsets, while the host's functions count elements. Item 3 of
// Neighbours skips the store, reads elements 6 and 7, and gets 100 * 6 + 7 + 1 * 2 + 0 * 11 = 609.
// The workgroup's size is 64, so OneIndexForAllLanes shifts it to 8, which is element 2. In
// CountsOfEachLane, an item divisible by 3 counts all 64 rounds in the first element and finds it
// at 50 or above in 14 of them, hence 14640000.
const PrivateArrayCase kCases[] = {
    {"KnownPlaces", "private_u32 %a[3];", R"(
  st_private_u32 $s0, [%a];
  st_private_u32 7, [%a][4];
  ld_private_u32 $s2, [%a];
  st_private_u32 $s2, [%a][8];
  ld_private_u32 $s3, [%a][4];
  ld_private_u32 $s4, [%a][8];
  mad_u32 $s9, $s3, 10, $s4;)",
     [](uint32_t i) { return 70 + i; }, 0},

    // Each lane reads behind its own index, and some may not write.
    {"Neighbours", "private_u32 %a[12];", R"(
  mov_b32 $s2, 0;
@fill:
  shl_u32 $s3, $s2, 2;
  st_private_u32 $s2, [%a][$s3];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 12;
  cbr $c0, @fill;
  and_b32 $s4, $s0, 7;
  shl_u32 $s4, $s4, 2;
  cmp_lt_b1_u32 $c0, $s0, 20;
  cbr $c0, @read;
  st_private_u32 $s0, [%a][$s4+12];
@read:
  ld_private_u32 $s5, [%a][$s4+12];
  ld_private_u32 $s6, [%a][$s4+16];
  mad_u32 $s9, $s5, 100, $s6;
  ld_private_u32 $s5, [%a][4];
  ld_private_u32 $s6, [%a][8];
  mad_u32 $s9, $s5, $s6, $s9;
  ld_private_u32 $s5, [%a];
  ld_private_u32 $s6, [%a][44];
  mad_u32 $s9, $s5, $s6, $s9;)",
     [](uint32_t i) { return 100 * (i < 20 ? i % 8 + 3 : i) + i % 8 + 6; }, 0},

    {"OneIndexForAllLanes", "private_u32 %a[9];", R"(
  workgroupsize_u32 $s7, 0;
  shr_u32 $s7, $s7, 3;
  st_private_u32 $s0, [%a][$s7+4];
  st_private_u32 5, [%a][$s7];
  and_b32 $s4, $s0, 3;
  shl_u32 $s4, $s4, 2;
  st_private_u32 9, [%a][$s4+16];
  ld_private_u32 $s5, [%a][$s7+4];
  ld_private_u32 $s6, [%a][$s7];
  mad_u32 $s9, $s5, 100, $s6;)",
     [](uint32_t i) { return 100 * i + 5; }, 0},

    // No index leads out of the array, whichever lanes run.
    {"IndicesThatStayInside", "private_u32 %a[9];", R"(
  mov_b32 $s2, 0;
@fill:
  shl_u32 $s3, $s2, 2;
  add_u32 $s4, $s2, $s0;
  st_private_u32 $s4, [%a][$s3];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 9;
  cbr $c0, @fill;
  workgroupsize_u32 $s7, 0;
  mov_b32 $s2, 0;
  mov_b32 $s9, 0;
@next:
  add_u32 $s3, $s2, 3;
  and_b32 $s3, $s3, 7;
  shl_u32 $s3, $s3, 2;
  ld_private_u32 $s4, [%a][$s3];
  rem_u32 $s3, $s2, 7;
  shl_u32 $s3, $s3, 2;
  mad_u32 $s9, $s9, 3, $s4;
  and_b32 $s6, $s9, 0x100;
  cmp_eq_b1_u32 $c0, $s6, 0;
  cbr $c0, @skip;
  ld_private_u32 $s5, [%a][$s3+8];
  add_u32 $s9, $s9, $s5;
  st_private_u32 $s9, [%a][$s3];
@skip:
  and_b32 $s3, $s9, 7;
  shl_u32 $s3, $s3, 2;
  st_private_u32 $s2, [%a][$s3];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, $s7;
  cbr $c0, @next;)",
     [](uint32_t item) {
       // The kernel's loop on the host. kItems is the number of rounds because the kernel takes
       // its bound from the workgroup's size, and uint32_t wraps as mad_u32 does.
       std::array<uint32_t, 9> a;
       std::iota(a.begin(), a.end(), item);
       uint32_t sum = 0;
       for (uint32_t i = 0; i < kItems; ++i) {
         // The remainder matches the kernel's mask with 7. This read comes before the stores of
         // the round, so it sees what earlier rounds left.
         sum = 3 * sum + a[(i + 3) % 8];
         // sum is raised first and then stored. i % 7 is at most 6, so the read ends at element 8,
         // the last of nine.
         if (sum & 0x100) a[i % 7] = sum += a[i % 7 + 2];
         // The index follows the new sum if the line above changed it, and this store may
         // overwrite the element written there.
         a[sum % 8] = i;
       }
       return sum;
     },
     0},

    {"HistogramOfEachLane", "private_u32 %a[16];", R"(
  mov_b32 $s2, 0;
@clear:
  shl_u32 $s3, $s2, 2;
  st_private_u32 0, [%a][$s3];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 16;
  cbr $c0, @clear;
  mov_b32 $s2, 0;
@count:
  mul_u32 $s3, $s2, $s0;
  and_b32 $s3, $s3, 15;
  shl_u32 $s3, $s3, 2;
  ld_private_u32 $s4, [%a][$s3];
  add_u32 $s4, $s4, 1;
  st_private_u32 $s4, [%a][$s3];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 64;
  cbr $c0, @count;
  ld_private_u32 $s9, [%a][32];)",
     [](uint32_t i) { return i % 2    ? 4
                             : i % 4  ? 8
                             : i % 8  ? 16u
                             : i % 16 ? 32u
                                      : 0u; }, 16},

    // Each of few elements is chosen, to read and to write, and conditions are kept meanwhile.
    {"CountsOfEachLane", "private_u32 %a[3];", R"(
  st_private_u32 0, [%a];
  st_private_u32 0, [%a][4];
  st_private_u32 0, [%a][8];
  mov_b32 $s2, 0;
  mov_b32 $s9, 0;
@count:
  mul_u32 $s3, $s2, $s0;
  rem_u32 $s3, $s3, 3;
  shl_u32 $s3, $s3, 2;
  ld_private_u32 $s4, [%a][$s3];
  cmp_lt_b1_u32 $c1, $s4, 50;
  add_u32 $s4, $s4, 1;
  st_private_u32 $s4, [%a][$s3];
  cmov_b32 $s5, $c1, 0, 1;
  add_u32 $s9, $s9, $s5;
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, 64;
  cbr $c0, @count;
  ld_private_u32 $s4, [%a];
  ld_private_u32 $s5, [%a][4];
  mad_u32 $s9, $s9, 100, $s4;
  mad_u32 $s9, $s9, 100, $s5;
  ld_private_u32 $s4, [%a][8];
  mad_u32 $s9, $s9, 100, $s4;)",
     [](uint32_t i) { return i % 3 ? 222121 : 14640000u; }, 0},

    {"WideElements", "private_u64 %a[4];", R"(
  cvt_u64_u32 $d2, $s0;
  shl_u64 $d3, $d2, 33;
  or_b64 $d2, $d2, $d3;
  st_private_u64 $d2, [%a];
  st_private_u64 5, [%a][8];
  st_private_u64 $d3, [%a][16];
  st_private_u64 6, [%a][24];
  and_b32 $s4, $s0, 3;
  shl_u32 $s4, $s4, 3;
  ld_private_u64 $d4, [%a][$s4];
  shr_u64 $d5, $d4, 32;
  cvt_u32_u64 $s5, $d5;
  cvt_u32_u64 $s6, $d4;
  mad_u32 $s9, $s5, 100, $s6;)",
     [](uint32_t i) {
       // Element 0 holds i in its lower word and, through the shift by 33, 2 * i in its upper one:
       // i = 4 makes 100 * 8 + 4 = 804. Element 2 has a lower word of 0, so i = 6 gives 1200. The
       // constants 5 and 6 have an upper word of 0.
       const uint32_t results[] = {200 * i + i, 5, 200 * i, 6};
       return results[i % 4];
     },
     0},

    // Conditions are kept while an element is being selected, and so is the bound of group memory.
    {"AmongConditionsAndGroupMemory", "private_u32 %a[4]; private_u32 %b[4]; group_u32 %g[64];", R"(
  st_private_u32 11, [%a];
  st_private_u32 12, [%a][4];
  st_private_u32 13, [%a][8];
  st_private_u32 $s0, [%a][12];
  and_b32 $s4, $s0, 3;
  shl_u32 $s4, $s4, 2;
  st_group_u32 $s0, [%g][$s1];
  cmp_lt_b1_u32 $c1, $s0, 10;
  ld_private_u32 $s5, [%a][$s4];
  st_private_u32 $s5, [%b][$s4];
  cmov_b32 $s6, $c1, 1000, 2000;
  barrier_width(all);
  xor_b32 $s7, $s1, 4;
  ld_group_u32 $s7, [%g][$s7];
  ld_private_u32 $s5, [%b][$s4];
  add_u32 $s9, $s5, $s6;
  add_u32 $s9, $s9, $s7;)",
     [](uint32_t i) { return (i % 4 == 3 ? i : 11 + i % 4) + (i < 10 ? 1000 : 2000) + (i ^ 1); }, 0},

    {"TooLarge", "private_u32 %a[300];", R"(
  mul_u32 $s4, $s0, 16;
  st_private_u32 $s0, [%a][$s4];
  ld_private_u32 $s9, [%a][$s4];)",
     [](uint32_t i) { return i; }, 300},

    // An address and a value near it are constants of the loop.
    {"ConstantsNearAConstantAddress", "private_u32 %a[2000];", R"(
  mov_b32 $s2, 0;
  mov_b32 $s9, 3;
  workgroupsize_u32 $s7, 0;
  st_private_u32 $s0, [%a][6000];
@next:
  add_u32 $s3, $s2, $s0;
  and_b32 $s4, $s3, 1;
  cmp_eq_b1_u32 $c0, $s4, 0;
  cbr $c0, @store;
  ld_private_u32 $s4, [%a][6000];
  add_u32 $s4, $s4, $s2;
  st_private_u32 $s4, [%a][6000];
  mov_b32 $s9, 5900;
@store:
  shl_u32 $s4, $s3, 2;
  st_private_u32 $s9, [%a][$s4];
  add_u32 $s2, $s2, 1;
  cmp_lt_b1_u32 $c0, $s2, $s7;
  cbr $c0, @next;
  ld_private_u32 $s5, [%a][6000];
  ld_private_u32 $s6, [%a][$s4];
  add_u32 $s9, $s5, $s6;)",
     [](uint32_t i) { return i + (i % 2 ? 992 : 1024) + 5900; }, 2000},

    {"NoRegistersLeft", "private_u32 %a[16];", R"(
  and_b32 $s4, $s0, 15;
  shl_u32 $s4, $s4, 2;
  st_private_u32 $s0, [%a][$s4];
  ld_private_u32 $s9, [%a][$s4];)",
     [](uint32_t i) { return i; }, 16, 16},

    {"Bytes", "private_u8 %a[8];", R"(
  and_b32 $s4, $s0, 7;
  st_private_u8 $s0, [%a][$s4];
  ld_private_u8 $s9, [%a][$s4];)",
     [](uint32_t i) { return i; }, 4},

    {"ReachedByFlatAddress", "private_u32 %a[4];", R"(
  lda_private_u32 $s4, [%a];
  stof_private_u64_u32 $d2, $s4;
  st_private_u32 $s0, [%a][4];
  ld_u32 $s9, [$d2+4];)",
     [](uint32_t i) { return i; }, 4},
};

struct PrivateArrays : testing::TestWithParam<PrivateArrayCase> {};
// The case names become part of the test names, so each must be unique and hold only letters,
// digits and underscores.
INSTANTIATE_TEST_SUITE_P(Kernels, PrivateArrays, testing::ValuesIn(kCases),
                         [](const auto& info) { return info.param.name; });

TEST_P(PrivateArrays, HoldTheirValues) {
  const PrivateArrayCase& test = GetParam();
  // The frame gives a case its number in $s0 and 4 * $s0 in $s1, and afterwards stores $s9 at %out
  // + $s1. A case may read $s1 but must leave it unchanged, or its result lands in another item's
  // word.
  const std::string text = std::string("version 0:95:$full:$large;\nkernel &k(kernarg_u64 %out) {\n") +
                           test.arrays + R"(
  workitemid_u32 $s0, 0;
  shl_u32 $s1, $s0, 2;)" + test.code +
                           R"(
  cvt_u64_u32 $d0, $s1;
  ld_kernarg_u64 $d1, [%out];
  add_u64 $d0, $d1, $d0;
  st_global_u32 $s9, [$d0];
  ret;
};
)";
  std::vector<uint32_t> expected(kItems);
  for (uint32_t i = 0; i < kItems; ++i) expected[i] = test.expected(i);
  for (TargetChip chip : kChips) {
    SCOPED_TRACE(chip);
    const CompiledKernel kernel = CompileKernel(text, chip, {{}, test.vectorRegisters});
    // A chip that doesn't support one of the instructions is passed over; any other failure ends
    // the test.
    if (kernel.code == E_SC_UNSUPPORTED_INSTRUCTION) continue;
    ASSERT_EQ(kernel.code, E_SC_OK);
    // ScratchSize counts words, and the expected number is rounded up to a multiple of four. 0
    // stays 0, while the 8 bytes of the case Bytes still take 4 words.
    EXPECT_EQ(kernel.record.common.ScratchSize, (test.scratchWords + 3) / 4 * 4);
    EXPECT_EQ(RunKernel(kernel.object, chip, KernelLaunch().Result(expected)), "");
  }
}

// The small model knows a private address by the size of private memory.
TEST(PrivateArrays, StayInTheirSegmentWhenTheSmallModelAsks) {
  // The kernel stores 7 only if the load from %a is right and segmentp takes the flat address for
  // a private one; when segmentp says no, cmov puts 1 there. Addresses have 32 bits here, so %out
  // is a kernarg_u32.
  const CompiledKernel kernel = CompileKernel(R"(version 0:95:$full:$small;
    kernel &k(kernarg_u32 %out) {
      private_u32 %a[2];
      ld_kernarg_u32 $s0, [%out];
      st_private_u32 7, [%a][4];
      lda_private_u32 $s1, [%a][4];
      stof_private_u32_u32 $s1, $s1;
      segmentp_private_b1_u32 $c0, $s1;
      ld_private_u32 $s2, [%a][4];
      cmov_b32 $s2, $c0, $s2, 1;
      st_global_u32 $s2, [$s0];
    };)",
                                              SCCHIP_SABREL);
  ASSERT_EQ(kernel.code, E_SC_OK);
  uint32_t result = 0;
  wave::Machine machine(wave::Model::Small);
  wave::Arguments arguments;
  // The kernel's store shows up in result itself, so the variable must live through the run. The
  // cast matches the 32-bit argument.
  arguments.add(static_cast<uint32_t>(machine.addBuffer(&result, sizeof result, "result")));
  machine.run(wave::readKernel(wave::Chip::Sabrel, kernel.object.data(), kernel.object.size()), {},
              arguments.bytes);
  EXPECT_EQ(result, 7u);
}

// Their results are checked with those of the other kernels. In private40 each lane has an index of its own.
TEST(PrivateArrays, OfTheCorpusNeedNoScratchMemory) {
  for (const CorpusKernel& kernel : kCorpus) {
    const std::string name = kernel.name;
    // rfind from position 0 can match only at the start, which makes it a test for the prefix.
    if (name.rfind("private", 0) != 0 || name == "private40") continue;
    for (TargetChip chip : kChips) {
      const CompiledKernel compiled = CompileKernel(kernel.Text(), chip);
      EXPECT_EQ(compiled.record.common.ScratchSize, 0u) << name;
      // The scalar registers that led there serve the indexing.
      EXPECT_LE(compiled.record.common.NumSgprs, 22u) << name;
    }
  }
}

}  // namespace
