/*
 * Compiles small HSAIL kernels and checks what they learn about their dispatch, which registers
 * deliver it and what the compiler records. For the queries, ExpectQueries writes a kernel per
 * entry of kQueries and dimension, runs it on a grid and compares two words of memory with
 * Expected, which redoes the arithmetic on the host through Workitem. The tests of registers and
 * records read KernelInfo or the printed instructions instead. The debugger test drives the
 * translator by hand, because the debug flag has to be set before translation.
 */
#include <gtest/gtest.h>

#include "hsail_asm/parser.h"
#include "sc/brig/hsail.h"
#include "sc/ir/print.h"

using namespace sc;

namespace {

// ---- dispatch values ----

struct Workitem {
  // Held by reference, so the grid must outlive the item.
  const HsailGrid& grid;
  std::array<uint32_t, 3> group;
  std::array<uint32_t, 3> id;

  // Rounds up, so that a partial group counts: 100 work-items in groups of 64 give (100 + 63) / 64
  // = 2.
  uint32_t Groups(size_t dim) const { return (grid.size[dim] + grid.group[dim] - 1) / grid.group[dim]; }
  // The last group gets what the earlier ones left: group 1 of 100 work-items in 64s has min(64,
  // 100 - 64) = 36. The group index must be below Groups(dim), or the unsigned subtraction wraps
  // around.
  uint32_t CurrentSize(size_t dim) const {
    return std::min(grid.group[dim], grid.size[dim] - group[dim] * grid.group[dim]);
  }
};

// The name is the instruction without its type. Where hasDim is false, no dimension is written
// into the kernel and the function ignores its second argument.
struct Query {
  const char* name;
  bool hasDim;
  uint32_t (*expected)(const Workitem& item, size_t dim);
};
constexpr Query kQueries[] = {
    {"gridsize", true, [](const Workitem& item, size_t dim) { return item.grid.size[dim]; }},
    {"gridgroups", true, [](const Workitem& item, size_t dim) { return item.Groups(dim); }},
    {"workgroupsize", true, [](const Workitem& item, size_t dim) { return item.grid.group[dim]; }},
    {"currentworkgroupsize", true, [](const Workitem& item, size_t dim) { return item.CurrentSize(dim); }},
    {"workgroupid", true, [](const Workitem& item, size_t dim) { return item.group[dim]; }},
    {"workitemid", true, [](const Workitem& item, size_t dim) { return item.id[dim]; }},
    {"workitemflatid", false,
     [](const Workitem& item, size_t) {
       // X runs fastest. In groups of 4 x 3 x 2 the id (1, 2, 1) becomes 1 + 4 * (2 + 3 * 1) = 21.
       return item.id[0] + item.grid.group[0] * (item.id[1] + item.grid.group[1] * item.id[2]);
     }},
    {"dim", false,
     [](const Workitem& item, size_t) {
       // Counts up to the last dimension larger than 1, so a grid of 100 x 1 x 1 has one
       // dimension.
       return item.grid.size[2] > 1 ? 3u : item.grid.size[1] > 1 ? 2u : 1u;
     }},
};

// Neither number depends on the order in which work-items run. The maximum is kept beside the sum
// because wrong answers could cancel out in a sum alone.
struct Summary {
  uint32_t sum = 0;
  uint32_t most = 0;
  bool operator==(const Summary& other) const { return sum == other.sum && most == other.most; }
};

// Sums a query up over all work-items, as the kernel does.
Summary Expected(const HsailGrid& grid, const Query& query, size_t dim) {
  Summary summary;
  std::array<uint32_t, 3> at;
  for (at[2] = 0; at[2] < grid.size[2]; ++at[2]) {
    for (at[1] = 0; at[1] < grid.size[1]; ++at[1]) {
      for (at[0] = 0; at[0] < grid.size[0]; ++at[0]) {
        Workitem item{grid, {}, {}};
        for (size_t i = 0; i < 3; ++i) {
          // Position 70 in groups of 64 is work-item 6 of group 1.
          item.group[i] = at[i] / grid.group[i];
          item.id[i] = at[i] % grid.group[i];
        }
        const uint32_t value = query.expected(item, dim);
        // Wraps at 32 bits, just as the kernel's atomic addition does.
        summary.sum += value;
        summary.most = std::max(summary.most, value);
      }
    }
  }
  return summary;
}

void ExpectQueries(const std::string& controls, const HsailGrid& grid) {
  for (const Query& query : kQueries) {
    // A query without a dimension runs once, with dim 0.
    for (uint32_t dim = 0; dim < (query.hasDim ? 3 : 1); ++dim) {
      // The work-items share two words, the sum at %out and the maximum 4 bytes behind it, hence
      // the atomics.
      const std::string text = "kernel &k(kernarg_u64 %out) {" + controls + "ld_kernarg_u64 $d0, [%out];" +
                               query.name + "_u32 $s0" + (query.hasDim ? ", " + std::to_string(dim) : "") +
                               ";atomicnoret_add_global_u32 [$d0], $s0;"
                               "atomicnoret_max_global_u32 [$d0+4], $s0; };";
      SCOPED_TRACE(text);
      HsailProgram program(text);
      // The kernel adds to what it finds here, so the comparison counts on both words starting as
      // zero.
      const uint64_t out = program.memory.Allocate(8);
      program.Run(grid, out);
      const Summary found = {program.memory.Get<uint32_t>(out), program.memory.Get<uint32_t>(out + 4)};
      const Summary expected = Expected(grid, query, dim);
      EXPECT_EQ(found.sum, expected.sum);
      EXPECT_EQ(found.most, expected.most);
    }
  }
}

// What a kernel promises about its dispatches saves loads, and must not change the answers.
TEST(KernelResources, AnswerQueriesWithAndWithoutPromises) {
  // 100 isn't a multiple of 64, which leaves a last group of 36. The promise of no partial groups
  // needs the grid of 128, and the box has partial groups in all three dimensions, with one
  // work-item left over in each.
  const HsailGrid line = {{100, 1, 1}, {64, 1, 1}};
  const HsailGrid wholeLine = {{128, 1, 1}, {64, 1, 1}};
  const HsailGrid box = {{5, 4, 3}, {4, 3, 2}};
  const struct {
    const char* controls;
    const HsailGrid& grid;
  } kCases[] = {
      {"", line},
      {"requiredgridsize 100, 1, 1; requiredworkgroupsize 64, 1, 1;", line},
      {"requiredworkgroupsize 64, 1, 1;", line},
      {"requiredgridsize 100, 1, 1;", line},
      {"requireddim 1;", line},
      {"requirenopartialworkgroups;", wholeLine},
      {"requirenopartialworkgroups; requiredworkgroupsize 64, 1, 1;", wholeLine},
      {"requiredgridsize 128, 1, 1; requiredworkgroupsize 64, 1, 1;", wholeLine},
      {"", box},
      {"requireddim 3; requiredgridsize 5, 4, 3;", box},
  };
  for (const auto& [controls, grid] : kCases) ExpectQueries(controls, grid);
}

TEST(KernelResources, TheLastGroupMayBeSmaller) {
  HsailProgram program(R"(
      kernel &k(kernarg_u64 %out) {
        ld_kernarg_u64 $d0, [%out];
        currentworkgroupsize_u32 $s1, 0;
        gridgroups_u32 $s2, 0;
        st_global_u32 $s2, [$d0];
        atomicnoret_min_global_u32 [$d0+4], $s1;
        atomicnoret_max_global_u32 [$d0+8], $s1;
      };)");
  // The minimum has to start above the largest possible group, the maximum at zero.
  const uint64_t out = program.memory.Put(std::vector<uint32_t>{0, 1000, 0});
  program.Run({{100, 1, 1}, {64, 1, 1}}, out);
  // Two groups, the second with 100 - 64 = 36 work-items.
  EXPECT_EQ(program.memory.Get<uint32_t>(out, 3), (std::vector<uint32_t>{2, 36, 64}));
}

// ---- registers ----

// The first registers of the inputs, by the order of KernelInput; "-" for those that aren't delivered.
std::string Registers(const std::string& body) {
  HsailProgram program("kernel &k(kernarg_u32 %arg) {" + body + "};");
  const KernelInfo& info = *program.compiler().kernel;
  std::string text;
  // A negative number marks an input that isn't delivered.
  for (const int8_t first : info.firstRegister)
    text += (text.empty() ? "" : " ") + (first < 0 ? "-" : std::to_string(first));
  return text + ", " + std::to_string(info.userRegisters) + " user, dim " + std::to_string(info.workitemIds);
}

// The last three inputs are counted from 0 again, as they lie in vector registers. Ids of
// workgroups follow the user registers without gaps: with 4 user registers and the ids of X and Z
// in use, these get 4 and 5, and the next input gets 6.
TEST(KernelResources, RegistersFollowTheTableOfInputs) {
  const struct {
    const char* body;
    const char* registers;
  } kCases[] = {
      {"", "0 - - - - - - - - 4 0 - -, 4 user, dim 0"},
      {"ld_kernarg_u32 $s0, [%arg];", "0 - - 4 - - - - - 6 0 - -, 6 user, dim 0"},
      {"dispatchid_u64 $d0; ld_kernarg_u32 $s0, [%arg]; ld_u32 $s0, [$d1];",
       "0 - - 4 6 8 - - - 10 0 - -, 10 user, dim 0"},
      {"workgroupid_u32 $s0, 2; workgroupid_u32 $s0, 0; workitemid_u32 $s0, 1;",
       "0 - - - - - 4 - 5 6 0 1 -, 4 user, dim 1"},
      // A grid has no place in dimensions that it lacks.
      {"requireddim 1; workgroupid_u32 $s0, 1; workitemid_u32 $s0, 2;",
       "0 - - - - - - - - 4 0 - -, 4 user, dim 0"},
      {"stof_group_u64_u32 $d0, $s0; dim_u32 $s0; workitemid_u32 $s0, 2;",
       "0 4 6 - - - - - - 8 0 1 2, 8 user, dim 2"},
      {"requireddim 2; dim_u32 $s0;", "0 - - - - - - - - 4 0 - -, 4 user, dim 0"},
      {"requiredgridsize 100, 1, 1; requiredworkgroupsize 64, 1, 1; gridgroups_u32 $s0, 0;",
       "0 - - - - - - - - 4 0 - -, 4 user, dim 0"},
  };
  for (const auto& [body, registers] : kCases) EXPECT_EQ(Registers(body), registers) << body;
}

TEST(KernelResources, FlatScratchBeginsAtTheWavesShare) {
  HsailProgram program("kernel &k() { ld_u32 $s0, [$d0]; };");
  const std::string text = program.Text();
  // The line breaks at both ends make the search match whole lines. The shift by 8 turns the sum
  // of bytes into units of 256, and merge puts it into the upper half.
  EXPECT_NE(text.find(R"(
  st2 = s_add_u32 s4, st1
  st3 = s_lshr_b32 st2, #8
  st4:8 = merge s4[4:4], st3
  flat_scratch = s_mov_b64 st4:8
)"),
            std::string::npos)
      << text;
  EXPECT_EQ(program.cfg().flatScratchInit->Dst()->num, 4);
  EXPECT_EQ(program.cfg().scratchBase->Dst()->num, 0);
  EXPECT_EQ(program.cfg().scratchOffset->Dst()->num, 6);
}

// ---- what is recorded ----

TEST(KernelResources, RecordWhatTheKernelNeeds) {
  HsailProgram program(R"(version 0:96:$base:$small;
      kernel &k(kernarg_u64 %a, kernarg_u8 %b) {
        requiredworkgroupsize 16, 8, 2;
        private_u8 %p[10];
        group_u16 %g[3];
      };)");
  const KernelInfo& info = *program.compiler().kernel;
  // 8 bytes for %a and 1 for %b, without padding at the end.
  EXPECT_EQ(info.kernargSize, 9u);
  // The 10 bytes of %p are rounded up to whole dwords, while the 3 * 2 bytes of group memory below
  // stay as they are.
  EXPECT_EQ(info.privateSize, 12u);
  EXPECT_EQ(info.groupSize, 6u);
  EXPECT_EQ(info.hsailMinor, 96u);
  EXPECT_FALSE(info.largeModel);
  EXPECT_FALSE(info.fullProfile);
  EXPECT_EQ(info.requiredWorkgroupSize[1], 8u);
  EXPECT_EQ(info.controls.required_workgroup_size[2], 2u);
}

TEST(KernelResources, TellHowLargeGroupsMayBe) {
  // 0 means that the kernel promises nothing about the size. A required size counts as its
  // product, 16 * 8 * 2 = 256, and goes before the looser maximum.
  const std::pair<const char*, uint32_t> kCases[] = {
      {"", 0},
      {"requiredworkgroupsize 16, 8, 2;", 256},
      {"maxflatworkgroupsize 300;", 300},
      {"maxflatworkgroupsize 300; requiredworkgroupsize 64, 1, 1;", 64},
      {"requireddim 1;", 0},
  };
  for (const auto& [controls, size] : kCases) {
    HsailProgram program("kernel &k() {" + std::string(controls) + "};");
    EXPECT_EQ(program.compiler().maxGroupSize, size) << controls;
  }
}

// ---- debugging ----

TEST(KernelResources, DebuggersFindTheIds) {
  HSAIL_ASM::BrigContainer brig;
  ASSERT_TRUE(
      HSAIL_ASM::assemble("version 0:95:$full:$large; kernel &k() { private_u32 %p; };", brig, nullptr));
  TestCompiler compiler;
  // Has to be set before the translator runs, since it makes the kernel store its ids.
  compiler.state.stageFlags = SCCLIENT_DEBUG_SUPPORT;
  const HSAIL_ASM::Directive version = *brig.directives().begin();
  // Translation starts behind the version directive, which is the first in the container.
  BrigTranslator t(brig, version.brigEnd(), compiler);
  t.Translate();
  IRMemory memory;
  IRGroup group(*compiler->cfg, memory, 2);
  // Asked for instead of written as a number, because the inputs before it decide where the ids
  // begin.
  const auto first = static_cast<size_t>(t.info->FirstRegister(KernelInput::WorkgroupIdX));
  for (uint32_t dim = 0; dim < 3; ++dim) group.sgprs[first + dim] = 10 + dim;
  group.vgprs = {{1, 2, 3}, {4, 5, 6}};
  group.Run();
  std::vector<uint32_t> area(8);
  // Takes the second work-item: the ids of the group are the same for both, those of the work-item
  // are its own 4, 5 and 6.
  std::memcpy(area.data(), group.privateMemory[1].data(), 32);
  EXPECT_EQ(area, (std::vector<uint32_t>{10, 11, 12, 0, 4, 5, 6, 0}));
  // The 32 bytes of ids come first, then the 4 of %p.
  EXPECT_EQ(t.info->privateSize, 36u);
}

}  // namespace
