/*
 * Assembles small programs written as text and checks branches, calls, waits, padding, debug lines
 * and the code that a shader's stage adds. Program serves for plain code, which is either run on a
 * simulated wave through ResultOf or compared as a listing or as words. DeviceCode serves where
 * the stage matters: it takes a function that makes the stage's info, and GenerateAssembly has to
 * run before the listing, the words or the register count are read. Options and flags must be set
 * before assembling, as they change what is emitted.
 */
#include <gtest/gtest.h>

#include "sc/emit/debug_line.h"
#include "sc/emit/hazard_checker.h"
#include "sc/emit/program.h"
#include "support/elf_image.h"

using namespace sc;

// Branches, calls, and what the assembler puts between instructions.

namespace {

// Runs a wave; gives what one of its scalar registers holds at the end.
uint32_t ResultOf(Program& program, uint32_t reg) {
  uint32_t result = 0;
  wave::Machine machine;
  // With all registers at zero, Count builds its number from 0, and a compare of s9 with zero
  // holds.
  machine.onStart = [](wave::Wave& w) { std::fill_n(w.scalar, 104, 0); };
  machine.onEnd = [&](wave::Wave& w) { result = w.scalar[reg]; };
  machine.run(program.Kernel(), {});
  return result;
}

// A count of zero gives an empty string, so a block can be left without filler.
std::string Repeat(int count, const std::string& line) {
  std::string lines;
  while (count-- > 0) lines += line + "\n";
  return lines;
}

// s10 tells which blocks were run, in order.
std::string Count(int digit) {
  // Each call appends a decimal digit: a wave that runs Count(1) and then Count(3) ends with 13 in
  // s10.
  return " s10 = s_mul_i32 s10, #10\n s10 = s_add_i32 s10, #" + std::to_string(digit) + "\n";
}

const TargetChip kChips[] = {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL};

TEST(Assembler, BranchesLeadOverAnyDistance) {
  for (TargetChip chip : kChips) {
    for (int between : {0, 1000, 40000}) {
      // The path is B0, B3, back to B1, then B4, since s9 is still zero and the branch is taken;
      // hence 1345. The filler in B2 never runs but lies between the blocks, so jumps cross it in
      // both directions. 40000 words are more than a short branch can span. The pair s20:8 is
      // there for the address of a long jump.
      const std::string text = "B0 -> B3\n" + Count(1) + "s20:8 = s_branch B3\n B1 -> B2\n" + Count(4) +
                               "scc = s_cmp_u32.eq s9, #0\n s20:8 = s_cbranch_scc1 B4, scc\n B2 -> B3\n" +
                               Repeat(between, "s9 = s_mov_b32 s9") + "B3 -> B1\n" + Count(3) +
                               "s20:8 = s_branch B1\n B4\n" + Count(5) + "s_endpgm #0";
      Program program(chip, text);
      EXPECT_EQ(ResultOf(program, 10), 1345u) << "chip " << chip << ", " << between << " words";
    }
  }
}

// The address of a target is known only once all blocks have their places.
TEST(Assembler, NearBranchesNeedNoRegister) {
  // The branch keeps the room of the long form, five words, so that choosing the short one moves
  // no block. Four s_nop fill the rest, and B1 stays at word 5.
  EXPECT_EQ(Program(SCCHIP_SABREL, "B0 -> B1\n s20:8 = s_branch B1\n B1\n s_endpgm #0").Listing(),
            "s_branch label_0005\ns_nop 0x0000\ns_nop 0x0000\ns_nop 0x0000\ns_nop 0x0000\ns_endpgm \n");
}

// Of the code for a long distance, a wave may run the first instruction only.
TEST(Assembler, LongWaysCountForNoWaitStates) {
  const std::string load = "v1 = buffer_load_dword v0, s4:16, s8\n";
  // Both loads read s8, which v_readfirstlane_b32 has just written, so wait states are needed on
  // either way. When the branch isn't taken, the wave skips the rest of the jump's code, and that
  // code can't count towards the distance to the load in B1.
  Program program(SCCHIP_BRIMMEL,
                  "B0 -> B1, B2\n s8 = v_readfirstlane_b32 v0\n s20:8 = s_cbranch_scc1 B2, scc\n"
                  "B1 -> B2\n" +
                      load + "s_endpgm #0\n B2\n" + load + "s_endpgm #0");
  EXPECT_EQ(HazardChecker(program.compiler->target->facts, program.Assemble(), false).FindFault(), "")
      << program.Listing();
}

TEST(Assembler, ShortBranchesHaveTheirLimit) {
  const auto text = [](int between) {
    // This branch is given no register pair, so it has no long form to fall back on. The filler is
    // one word per line, which makes its count the branch's distance.
    return "B0 -> B1, B2\n s_cbranch_scc1 B2, scc\n B1 -> B2\n" + Repeat(between, "s9 = s_mov_b32 s9") +
           "B2\n s_endpgm #0";
  };
  // The low 16 bits of the first word are the signed distance, counted in words from the next
  // instruction. 32767 is the largest that fits.
  EXPECT_EQ(Program(SCCHIP_SABREL, text(32767)).Assemble()[0] & 0xffff, 32767u);
  // Built outside the EXPECT_THROW, so that only assembling may throw.
  Program tooFar(SCCHIP_SABREL, text(32768));
  EXPECT_THROW(tooFar.Assemble(), CompileError);
}

TEST(Assembler, CallsReturn) {
  for (TargetChip chip : kChips) {
    // Both calls go to the same function, and each has to return behind its own call: 5 * 3 * 3 =
    // 45. A wrong return address would repeat or skip a multiplication.
    Program program(chip, R"(
      main:
      B0 -> B1  calls func1
        s10 = s_mov_b32 #5
        s20:8 = call B3
      B1 -> B2  calls func1
        s20:8 = call B3
      B2
        s_endpgm #0
      func1:
      B3
        s10 = s_mul_i32 s10, #3
        ret s20:8
    )");
    EXPECT_EQ(ResultOf(program, 10), 45u) << "chip " << chip;
  }
}

// The wait that a call's result needs stands before the code that is patched.
TEST(Assembler, CallsMayOverwriteWhatAStoreStillReads) {
  // The store reads v4 to v7, and the call's result v5 is one of them. The s_nop must come before
  // s_getpc_b64, because the constant 0x14 counts the 20 bytes from the end of that instruction to
  // B2; a word put in between would make it wrong.
  const std::string listing = Program(SCCHIP_SABREL, R"(
    main:
    B0 -> B1  calls func1
      buffer_store_dwordx4 v0, v4:16, s4:16, #0
      s20:8, v5 = call B2
    B1
      s_endpgm #0
    func1:
    B2
      ret s20:8
  )")
                                  .Listing();
  EXPECT_NE(listing.find("s_nop 0x0000\ns_getpc_b64 s[20:21]\ns_add_u32 s20, s20, 0x00000014\n"),
            std::string::npos)
      << listing;
}

// Nobody knows what is in flight when a function begins, not even when its first block is empty.
TEST(Assembler, FunctionsWaitForEverything) {
  const std::string listing = Program(SCCHIP_SABREL, R"(
    main:
    B0 -> B1  calls func1
      s20:8 = call B3
    B1
      s_endpgm #0
    func1:
    B3 -> B4
    B4
      v2 = ds_read_b32 v0
      ret s20:8
  )")
                                  .Listing();
  // The first s_endpgm ends main, so what follows it is the whole function. Its full wait stands
  // at the start of B4 because B3 has no code. The second wait lets the load arrive before the
  // caller goes on.
  EXPECT_EQ(listing.substr(listing.find("s_endpgm")),
            "s_endpgm \ns_waitcnt 0x0000\nds_read_b32 v2, v0\ns_waitcnt lgkmcnt(0)\ns_setpc_b64 s[20:21]\n");
}

TEST(Assembler, LongRunsOfLongInstructionsBeginAtEvenWords) {
  // A ds_write_b32 takes two words and the s_mov_b32 before it one, so the run would start at an
  // odd word.
  const auto words = [](const char* before, int count) {
    const std::string run = Repeat(count, "ds_write_b32 v1, v2");
    return Program(SCCHIP_SABREL, "B0\n" + std::string(before) + run + "s_endpgm #0").Assemble().size();
  };
  // Eight instructions are not yet a long run and get no padding; nine get one word. Without the
  // leading s_mov_b32 the run is already even and nothing is added.
  EXPECT_EQ(words("s9 = s_mov_b32 #1\n", 8), 1 + 2 * 8 + 1u);
  EXPECT_EQ(words("s9 = s_mov_b32 #1\n", 9), 1 + 1 + 2 * 9 + 1u);
  EXPECT_EQ(words("", 9), 2 * 9 + 1u);
}

std::string ListingWithOption(SCOption option, const std::string& text) {
  uint32_t options[4] = {};
  SCSetSCOption(options, option, 1);
  return Program(SCCHIP_SABREL, text, options).Listing();
}

TEST(Assembler, BarriersKeepTheirDistance) {
  const std::string text = "B0 -> B1\n s_barrier #0\n B1\n fence {sync_barrier}\n s_endpgm #0";
  // The fence becomes a second s_barrier in the next block, so the option has to see the first one
  // across the block's border.
  EXPECT_EQ(Program(SCCHIP_SABREL, text).Listing(), "s_barrier \ns_barrier \ns_endpgm \n");
  EXPECT_EQ(ListingWithOption(SCOption_TRAVO_BARRIER_WORKAROUND_BUG405404, text),
            "s_barrier \ns_nop 0x0000\ns_barrier \ns_endpgm \n");
}

// A scalar load that arrives spoils the flag by which the branch knows that VCC is empty.
TEST(Assembler, ScalarLoadsArriveBeforeVccIsWrittenForABranch) {
  // The same two instructions are tried in both orders. If the load comes first, waiting before
  // the compare is enough. If it comes last, it may arrive after the compare, so the wait is
  // followed by s_mov_b64 vcc, vcc, which sets the flag anew.
  const std::string load = "s8 = s_load_dword s0:8, #0\n", compare = "vcc = v_cmp_u32.eq v0, v1\n";
  const auto listing = [](const std::string& code) {
    return ListingWithOption(
        SCOption_TRAVOBRUNE_VCCZ_CLOBBER_WORKAROUND_BUG457939,
        "B0 -> B1, B2\n" + code + "s_cbranch_vccz B2, vcc\n B1 -> B2\n B2\n s_endpgm #0");
  };
  EXPECT_EQ(listing(load + compare),
            "s_load_dword s8, s[0:1], 0x00\ns_waitcnt lgkmcnt(0)\nv_cmp_eq_u32 vcc, v0, v1\n"
            "s_cbranch_vccz label_0004\ns_endpgm \n");
  // Otherwise it is written again.
  EXPECT_EQ(listing(compare + load),
            "v_cmp_eq_u32 vcc, v0, v1\ns_load_dword s8, s[0:1], 0x00\ns_waitcnt lgkmcnt(0)\n"
            "s_mov_b64 vcc, vcc\ns_cbranch_vccz label_0005\ns_endpgm \n");
}

TEST(Assembler, UnknownOperationsEndTheCompile) {
  Program program(SCCHIP_VESSA, "B0\n v4 = flat_load_dword v2:8, uav0");
  try {
    program.Assemble();
    // Reached only if assembling didn't throw.
    FAIL();
  } catch (const CompileError& error) {
    EXPECT_EQ(error.code, SCERR_UNSUPPORTED_INSTRUCTION);
  }
}

// Each line begins with an instruction at which a debugger can stop.
TEST(Assembler, DebuggersFindLines) {
  Program program(SCCHIP_SABREL, R"(
    B0 -> B1
      s1 = s_mov_b32 #1
    B1
      s2 = s_mov_b32 #2
      s3 = s_mov_b32 #3
      s4 = s_mov_b32 #4
      s_endpgm #0
  )");
  int32_t offset = 98;
  // The five instructions get the locations 100, 102, 104, 106 and 108.
  for (SCBlock* block : program.compiler->cfg->blocks)
    for (SCInst* inst : block->insts) inst->location = offset += 2;
  // Set after the program is built but before Listing assembles it; this is what brings the s_nop
  // instructions and the debug data.
  program.compiler.state.stageFlags = SCCLIENT_DEBUG_INFO | SCCLIENT_DEBUG_SUPPORT;
  EXPECT_EQ(program.Listing(),
            "s_movk_i32 s1, 0x0001\n"
            "s_nop 0x0000\ns_movk_i32 s2, 0x0002\n"
            "s_nop 0x0000\ns_movk_i32 s3, 0x0003\ns_movk_i32 s4, 0x0004\n"
            "s_nop 0x0000\ns_endpgm \n");
  const auto image = kcl::ElfImage::read(program.info->debugData, program.info->debugDataSize);
  ASSERT_TRUE(image);
  const std::vector<uint8_t> section = image->contents(image->findSection(".debug_line"));
  llvm_sc::DWARFDebugLine::LineTable table;
  ASSERT_TRUE(llvm_sc::DWARFDebugLine::Parse({section.data(), section.size()}, table));
  std::string rows;
  for (const auto& row : table.rows)
    rows += std::to_string(row.address) + ":" + std::to_string(row.line) + " ";
  // Pairs of byte address and line. The code is eight instructions of four bytes, so the last
  // address, 32, is its end.
  EXPECT_EQ(rows, "4:100 8:100 12:104 16:104 20:104 32:104 ");
}

// The fetch shader fills the vertex's registers before anything reads them.
TEST(Assembler, VertexShadersCallTheirFetchShader) {
  const auto listing = [](const std::string& inputs) {
    // The inputs stand behind the first instruction in the text, yet the call must come out before
    // it.
    DeviceCode code(SCCHIP_SABREL, "v8 = v_mov_b32 v4\n" + inputs + "\n s_endpgm #0", InfoOf<SCShaderInfoVS>);
    code.assembler.GenerateAssembly();
    return code.Listing();
  };
  // Kind 11 supplies the fetch shader's address in s[2:3]; s_swappc_b64 jumps there and leaves the
  // return address in the same pair. Without that input, below, no call is made.
  EXPECT_EQ(listing("s4:8 = init_opnd {kind 16}\n s2:8 = init_opnd {kind 11}"),
            "s_swappc_b64 s[2:3], s[2:3]\nv_mov_b32 v8, v4\ns_endpgm \n");
  EXPECT_EQ(listing("s4:8 = init_opnd {kind 16}"), "v_mov_b32 v8, v4\ns_endpgm \n");
}

TEST(Assembler, GeometryShadersCountRegistersThatTheHardwareFills) {
  // The code itself uses v0 and v1, so 2 is the least. Primitives with more vertices raise the
  // count to 5 and 7, and instances raise it to 8 even for a point.
  const struct {
    SCShaderInfoGS::InputPrimitive primitive;
    uint32_t instances, registers;
  } cases[] = {{SCShaderInfoGS::Triangle, 0, 2},
               {SCShaderInfoGS::LineWithNeighbours, 0, 5},
               {SCShaderInfoGS::TriangleWithNeighbours, 0, 7},
               {SCShaderInfoGS::Point, 2, 8}};
  for (const auto& c : cases) {
    DeviceCode code(SCCHIP_SABREL, "v1 = v_mov_b32 v0\n s_endpgm #0", InfoOf<SCShaderInfoGS>);
    auto* info = static_cast<SCShaderInfoGS*>(code.compiler->shaderInfo);
    info->inputPrimitive = c.primitive;
    info->instanceCount = c.instances;
    code.assembler.GenerateAssembly();
    EXPECT_EQ(info->vgprCount, c.registers);
  }
}

// Pixels that were killed aren't exported, and the last export says that it is the last.
TEST(Assembler, PixelShadersEndWithAnExport) {
  // The pair s4:8 is the mask of pixels still alive. It has to be in exec before the export, which
  // then carries both done and vm.
  DeviceCode code(SCCHIP_SABREL, "z0 = exp v0, _, _, _, s4:8 {channels 1}\n s_endpgm #0",
                  [](CompilerBase* compiler) -> SCShaderInfo* {
                    auto* info = compiler->irArena.New<SCShaderInfoPS>(compiler);
                    info->exportsDepth = true;
                    return info;
                  });
  code.assembler.GenerateAssembly();
  const Vector<uint32_t>& words = code.assembler.emitter.words;
  EXPECT_EQ(ListingOf(SCCHIP_SABREL, words.begin(), words.size()),
            "s_mov_b64 exec, s[4:5]\ns_nop 0x0000\ns_nop 0x0000\n"
            "exp mrtz, v0, off, off, off done vm\ns_endpgm \n");
}

}  // namespace
