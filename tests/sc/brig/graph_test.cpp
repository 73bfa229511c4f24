/*
 * Tests the control flow graph that is built from a program, by its shape and by its behaviour.
 * Two tests compare the printed graph with an exact text, and one builds a chain of 50000 blocks.
 * Another generates random kernels and requires the same memory contents from the translated
 * program before and after BuildGraph. The last one builds every kernel of the corpus files and
 * accepts CompileError as the only exception.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "sc/brig/hsail.h"
#include "sc/brig/passes.h"
#include "source_path.h"

using namespace sc;

namespace {

TEST(BrigGraph, HasABlockForEachStretchBetweenBranches) {
  HsailProgram program(R"(
    kernel &k() {
      laneid_u32 $s0;
    @first:
      laneid_u32 $s1;
      cbr $c0, @second;
      laneid_u32 $s2;
    @second:
      laneid_u32 $s3;
      brn @first;
      laneid_u32 $s4;
    };)");
  program.BuildGraph();
  const std::string text = program.Text();
  // The comparison starts at B1, so the contents of B0 are left open. $s4 is written after an
  // unconditional branch and can't be reached, hence four lane_id lines for five in the source. B8
  // is an empty block on the taken edge from B4 to B6.
  EXPECT_EQ(text.substr(text.find("B1 (")), R"(B1 (B0) -> B3
  vt7 = lane_id
B3 (B1, B6) -> B4
  vt8 = lane_id
B4 (B3) -> B5, B8
  null = s_cbranch_fork b1, B8
B5 (B4) -> B6
  vt9 = lane_id
B8 (B4) -> B6
B6 (B8, B5) -> B3
  vt10 = lane_id
B2
)");
}

// Each block dominates the next. A call for each of them would be more than a stack holds.
TEST(BrigGraph, TreesOfAnyDepthAreRenamed) {
  constexpr uint32_t kBlocks = 50000;
  std::string text = "kernel &k() { laneid_u32 $s0;";
  // Every label starts a new block that simply falls through to the next.
  for (uint32_t i = 0; i < kBlocks; ++i) text += "@l" + std::to_string(i) + ":";
  HsailProgram program(text + "mov_b32 $s1, $s0; };");
  BuildCFG(&program.cfg());
  BuildSSA(&program.cfg());
  EXPECT_GT(program.cfg().NumBlockIds(), kBlocks);
  // The value is defined in the first block and read in the last, so finding lane_id as the source
  // shows that renaming got through the whole chain.
  EXPECT_TRUE(program.cfg().GetMainExit()->preds[0]->insts.Last()->GetSrcDef(0)->Is(op::lane_id));
}

TEST(BrigGraph, DebuggersMayStopAtJumps) {
  const uint32_t options[4] = {1};  // no optimisation
  HsailProgram program("kernel &k() { brn @a; @a: ret; };", SCCHIP_SABREL, options);
  // The flag is set in a copy, which the compiler then points to. The copy has to outlive
  // BuildGraph.
  SCClientCompileState state = *program.compiler().clientState;
  state.stageFlags |= SCCLIENT_DEBUG_SUPPORT;
  program.compiler().clientState = &state;
  program.BuildGraph();
  const std::string text = program.Text();
  EXPECT_EQ(text.substr(text.find("B1 (")), R"(B1 (B0) -> B3
  null = s_nop #0 {root}
B3 (B1) -> B2
  null = s_nop #0 {root}
B2 (B3)
)");
}

// A kernel that jumps to and fro between its parts until it has run 40 of them.
std::string RandomKernel(uint32_t seed) {
  std::mt19937 random(seed);
  // Yields $s0 to $s5 only. $s6 counts the parts, and a random write to it could keep the kernel
  // from ending.
  const auto reg = [&] { return "$s" + std::to_string(random() % 6); };
  const uint32_t parts = 3 + random() % 8;
  const auto part = [&] { return "@p" + std::to_string(random() % parts); };
  std::string text = R"(
    function &mix(arg_u32 %to)(arg_u32 %from) {
      ld_arg_u32 $s0, [%from];
      cmp_lt_b1_u32 $c0, $s0, 1000;
      cbr $c0, @small;
      sub_u32 $s0, $s0, 999;
    @small:
      mul_u32 $s0, $s0, 3;
      st_arg_u32 $s0, [%to];
    };
    kernel &k(kernarg_u64 %data) {
      ld_kernarg_u64 $d0, [%data];
      mov_b32 $s6, 0;)";
  for (int i = 0; i < 6; ++i) text += "mov_b32 $s" + std::to_string(i) + ", " + std::to_string(i * i) + ";\n";
  for (uint32_t i = 0; i < parts; ++i) {
    // Each part counts itself on entry, and every jump leads to the start of a part, so each loop
    // passes this check and ends. The exit uses $c1 because the random branches overwrite $c0.
    text += "@p" + std::to_string(i) + ": add_u32 $s6, $s6, 1; cmp_gt_b1_u32 $c1, $s6, 40; cbr $c1, @end;\n";
    for (uint32_t count = random() % 4; count > 0; --count)
      text += "add_u32 " + reg() + ", " + reg() + ", " + reg() + ";\n";
    if (random() % 4 == 0)
      text += "{ arg_u32 %a; arg_u32 %b; st_arg_u32 " + reg() + ", [%a]; call &mix (%b) (%a); ld_arg_u32 " +
              reg() + ", [%b]; }\n";
    if (random() % 4 != 0)
      text += "cmp_lt_b1_u32 $c0, " + reg() + ", " + reg() + "; cbr $c0, " + part() + ";\n";
    if (random() % 4 == 0) text += "brn " + part() + ";\n";
  }
  text += "@end:\n";
  // Stores all six registers, 24 bytes, so that a wrong value in any of them shows. Result
  // allocates and reads the same size.
  for (int i = 0; i < 6; ++i)
    text += "st_global_u32 $s" + std::to_string(i) + ", [$d0+" + std::to_string(4 * i) + "];\n";
  return text + "};";
}

std::vector<uint32_t> Result(HsailProgram& program) {
  const uint64_t data = program.memory.Allocate(24);
  program.Run({}, data);
  return program.memory.Get<uint32_t>(data, 6);
}

TEST(BrigGraph, GraphsDoWhatTheirProgramsDo) {
  const uint32_t inlineAll[4] = {0, 0, 0, 1u << 17};
  for (uint32_t seed = 0; seed < 60; ++seed) {
    const std::string text = RandomKernel(seed);
    SCOPED_TRACE(text);
    // Run without BuildGraph, this gives the reference result. Each program is built from the text
    // anew, so the runs share no memory.
    HsailProgram plain(text);
    const std::vector<uint32_t> expected = Result(plain);
    // The cast gives both list elements the same pointer type, which the loop needs to deduce its
    // list.
    for (const uint32_t* options : {static_cast<const uint32_t*>(nullptr), inlineAll}) {
      HsailProgram program(text, SCCHIP_SABREL, options);
      program.BuildGraph();
      ASSERT_EQ(Result(program), expected);
    }
  }
}

// Every operation occurs there. What can't be compiled is refused after the graph was checked.
constexpr std::string_view kDeclared = "function &done()();";  // and called
TEST(BrigGraph, GraphsOfTheCorpusAreSound) {
  const std::string folder = sourcePath("tests/hsail_asm/corpus/");
  for (const char* name :
       {"arithmetic", "bits", "control", "conversions", "directives", "memory", "special"}) {
    std::ifstream file(folder + name + ".hsail");
    std::string text(std::istreambuf_iterator<char>(file), {});
    // The corpus only declares this function but also calls it, so an empty body is put in place
    // for the call.
    if (const size_t at = text.find(kDeclared); at != std::string::npos)
      text.replace(at, kDeclared.size(), "function &done()() {};");
    int kernels = 0;
    for (size_t at = 0; (at = text.find("\nkernel &", at)) != std::string::npos; ++at) {
      SCOPED_TRACE(std::string(name) + ", kernel " + std::to_string(kernels));
      try {
        // The index is raised before the constructor runs, so a refused kernel is counted too and
        // the next round takes the next one.
        HsailProgram(text, SCCHIP_SABREL, nullptr, kernels++).BuildGraph();
      } catch (const CompileError&) {
      } catch (const std::exception& error) {
        ADD_FAILURE() << error.what();
      }
    }
    // A file that can't be opened reads as empty text, and without this check it would pass with
    // no kernel tested.
    EXPECT_GT(kernels, 0);
  }
}

}  // namespace
