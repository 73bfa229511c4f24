/*
 * Tests the dumps of compiled shaders, fetch shaders and source records by the exact text they
 * print. The records come from recordOf, and a Printed collects what the print callback receives,
 * with its tags. Most listings are compared whole; for fetch shaders, instructionsOf cuts a
 * listing down to its instructions. Further tests give damaged lengths or missing arguments, which
 * must end in a message or in no text.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "sc/dump/printed.h"

using namespace sc;

namespace {

constexpr uint32_t kMoveOne = 0x7e000281;  // v_mov_b32 v0, 1
constexpr uint32_t kChoose = 0;            // v_cndmask_b32 v0, s0, v0, vcc
constexpr uint32_t kEndProgram = 0xbf810000;

// The size in bytes is separate from the vector, so that a test can pass one that isn't a whole
// number of words. The callback goes in by address here, unlike in DumpHwShader.
std::string fetchShader(const std::vector<uint32_t>& code, uint32_t set, size_t size) {
  Printed printed;
  const DumpPrintFunc print = Printed::print;
  DumpHwFetchShader(&printed, code.data(), static_cast<uint32_t>(size), set, &print);
  return printed.text;
}

// Instructions of a listing, without their addresses.
std::string instructionsOf(const std::string& listing) {
  std::string result;
  // Starts at the first blank line, which ends the listing's head; a text without one gives an
  // empty result. Each step goes to the next line break.
  for (size_t at = listing.find("\n\n"); at != std::string::npos; at = listing.find('\n', at + 1)) {
    const size_t comment = listing.find("  //", at);
    const size_t end = listing.find('\n', at + 1);
    // A line without an address comment, such as the closing end, finds the comment of a later
    // line or none, and is skipped.
    if (comment >= end) continue;
    const std::string line = listing.substr(at + 1, comment - at - 1);
    // Drops the two spaces of indentation and the padding. In a line with s_endpgm the last letter
    // is at index 9, so 9 - 1 = 8 characters are taken.
    result += line.substr(2, line.find_last_not_of(' ') - 1) + "\n";
  }
  return result;
}

TEST(DumpHwShader, ListsTheCodeBehindItsHeader) {
  auto shader = recordOf<_SC_PD_HWSHADER_CS>(SC_STAGE_COMPUTE);
  const std::vector<uint32_t> code = {0xffffffff, 0xffffffff, kMoveOne, kEndProgram};
  // The code length includes the header: of 16 bytes the first 8 are skipped, which leaves two
  // instructions. Addresses count from behind the header.
  shader.common.objectHeaderByteSize = 8;
  shader.common.codeLenInByte = 16;
  Printed printed;
  // A pointer for a copy shader is passed as well, but a compute shader has none, so nothing of it
  // may be printed.
  DumpHwShader(&printed, &shader.common.head, code.data(), code.data(), Printed::print);
  EXPECT_EQ(printed.text, R"(; -------- Disassembly --------------------
shader main
  asic(OX)
  type(CS)

  v_mov_b32     v0, 1                                   // 000000000000: 7E000281
  s_endpgm                                              // 000000000004: BF810000
end

)");
  EXPECT_EQ(printed.tags, "");
}

TEST(DumpHwShader, ListsTheCopyShaderOfGeometryShaders) {
  auto shader = recordOf<_SC_PD_HWSHADER_GS>(SC_STAGE_GEOMETRY, E_SC_INSTRUCTION_SET_VESSA);
  const std::vector<uint32_t> code = {kMoveOne, kMoveOne, kEndProgram};
  shader.common.objectHeaderByteSize = 4;
  shader.common.codeLenInByte = 12;
  // The copy shader starts at code[1] and has a header of 4 bytes too. Of its 8 bytes one word is
  // left, the s_endpgm.
  shader.copyShader.common.codeLenInByte = 8;
  Printed printed;
  DumpHwShader(&printed, &shader.common.head, code.data(), &code[1], Printed::print);
  EXPECT_NE(printed.text.find("shader main\n  asic(PD)\n  type(GS)\n"), std::string::npos) << printed.text;
  EXPECT_NE(printed.text.find("; -------- Disassembly of Copy_Shader --------------------\n"
                              "shader Copy_Shader\n  asic(PD)\n  type(VS)\n\n  s_endpgm"),
            std::string::npos)
      << printed.text;
  EXPECT_EQ(printed.tags, "cs");
}

TEST(DumpHwFetchShader, LeavesOutTheZerosBehindTheCodeAlone) {
  const char* choose = "v_cndmask_b32  v0, s0, v0, vcc\n";
  // A zero word is an instruction of its own, so zeros can't simply be dropped. The one before
  // s_endpgm stays and those behind it go. In the third row the zero is the literal of the move
  // and belongs to it.
  const struct {
    std::vector<uint32_t> code;
    std::string instructions;
  } cases[] = {{{kMoveOne, kChoose, kEndProgram, 0, 0},
                "v_mov_b32     v0, 1\n" + (choose + std::string("s_endpgm\n"))},
               {{kEndProgram, 0, 0, 0}, "s_endpgm\n"},
               {{0x7e0002ff, 0}, "v_mov_b32     v0, 0x00000000\n"},  // a literal
               {{0, 0}, ""}};
  for (const auto& c : cases)
    EXPECT_EQ(instructionsOf(fetchShader(c.code, E_SC_INSTRUCTION_SET_BRIMMEL, 4 * c.code.size())),
              c.instructions);
}

TEST(DumpHwFetchShader, TellsOfWordsThatAreNoInstructions) {
  const std::string text =
      fetchShader({kMoveOne, 0xfffffff1, 0xfffffff2, kEndProgram}, E_SC_INSTRUCTION_SET_BRIMMEL, 16);
  // Words that can't be decoded are left out and the listing goes on behind them. The message
  // after the end names the first of them, not the second.
  EXPECT_EQ(instructionsOf(text), "v_mov_b32     v0, 1\ns_endpgm\n");
  EXPECT_EQ(text.substr(text.find("end\n")),
            "end\n; *W,ENCODE: No encoding found for instruction pattern 0xfffffff1\n\n");
}

TEST(DumpHwFetchShader, SaysWhatItCannotPrint) {
  const std::vector<uint32_t> code = {kMoveOne, kEndProgram};
  // Three bytes don't make a word, so just the title is printed. Without any bytes, or with an
  // unknown instruction set, there isn't even a title.
  const struct {
    uint32_t set;
    size_t size;
    std::string text;
  } cases[] = {
      {E_SC_INSTRUCTION_SET_VESSA, 3, "; -------- Disassembly of FS --------------------\n\n"},
      {E_SC_INSTRUCTION_SET_VESSA, 0, ""},
      {0, 8, ""},
      {15, 8, ""},
  };
  for (const auto& c : cases) EXPECT_EQ(fetchShader(code, c.set, c.size), c.text);
}

TEST(DumpHwFetchShader, EndsAtTheReturnOnOlderChips) {
  constexpr uint32_t kMorvith = 5;
  const std::vector<uint32_t> code = {0, 20u << 23 | 1u << 31, 0, 0};
  // The first two words print as one RET. The zeros behind it are within the given size but aren't
  // listed.
  EXPECT_EQ(fetchShader(code, kMorvith, 16), "\nFS; --------  Disassembly --------------------\n00 RET \n\n");
}

TEST(Dumps, SayWhenLengthsAreDamaged) {
  const std::string message = "The shader's record is damaged: its lengths don't fit together.\n";
  // The array has 32 bytes, far less than the lengths given below, so the lengths must be checked
  // before any code is read.
  const uint32_t code[8] = {};
  const auto expectMessage = [&](const _SC_HWSHADER& shader, const void* copyShader) {
    Printed printed;
    // Passes either the code or the copy shader and null for the other, so the message has to come
    // from the part under test.
    DumpHwShader(&printed, &shader, copyShader ? nullptr : code, copyShader, Printed::print);
    EXPECT_EQ(printed.text, message);
  };

  auto shader = recordOf<_SC_PD_HWSHADER_CS>(SC_STAGE_COMPUTE);
  shader.common.objectHeaderByteSize = 256;
  // The whole is one byte shorter than its header. Subtracting the two as unsigned numbers would
  // give a huge length.
  shader.common.codeLenInByte = 255;
  expectMessage(shader.common.head, nullptr);
  EXPECT_EQ(dataOf(shader.common.head), message);

  // A compute shader's record is shorter than those of the other stages.
  shader.common.codeLenInByte = 256;
  for (uint32_t stage : {0, 1, 2, 4, 5, 77}) {
    shader.common.head.shaderStage = stage;
    EXPECT_EQ(dataOf(shader.common.head), message) << stage;
  }
  shader.common.head.shaderStage = SC_STAGE_GEOMETRY;
  expectMessage(shader.common.head, code);

  auto geometry = recordOf<_SC_PD_HWSHADER_GS>(SC_STAGE_GEOMETRY);
  // The shader's own lengths fit here, with no code behind the header. The copy shader's 4 bytes
  // are less than the header of 8.
  geometry.common.objectHeaderByteSize = geometry.common.codeLenInByte = 8;
  geometry.copyShader.common.codeLenInByte = 4;
  expectMessage(geometry.common.head, code);
}

TEST(Dumps, PrintNothingWithoutWhatTheyNeed) {
  const auto shader = recordOf<_SC_PD_HWSHADER_CS>(SC_STAGE_COMPUTE);
  const _SC_SRCSHADER source = {};
  const DumpPrintFunc none = nullptr;
  const DumpPrintFunc print = Printed::print;
  Printed printed;
  // Each call lacks a record, the code or the callback. For fetch shaders the callback can be
  // missing in two ways: a null address, or the address of a null function.
  DumpSrcShaderData(&printed, nullptr, Printed::print);
  DumpSrcShaderData(&printed, &source, nullptr);
  DumpHwShader(&printed, nullptr, &shader, &shader, Printed::print);
  DumpHwShader(&printed, &shader.common.head, nullptr, nullptr, Printed::print);
  DumpHwShader(&printed, &shader.common.head, &shader, nullptr, nullptr);
  DumpHwShaderData(&printed, nullptr, Printed::print);
  DumpHwShaderData(&printed, &shader.common.head, nullptr);
  DumpHwFetchShader(&printed, nullptr, 4, E_SC_INSTRUCTION_SET_VESSA, &print);
  DumpHwFetchShader(&printed, &shader, 4, E_SC_INSTRUCTION_SET_VESSA, &none);
  DumpHwFetchShader(&printed, &shader, 4, E_SC_INSTRUCTION_SET_VESSA, nullptr);
  EXPECT_EQ(printed.text, "");
}

TEST(DumpSrcShaderData, PrintsConstantsAndOptions) {
  // Prints as count 3, start -1 and step 2; the fourth number isn't shown.
  const SCSourceIntConstant loops[] = {{3, -1, 2, 0}};
  // Any value but 0 is true, so the 7 prints as TRUE.
  const uint32_t flags[] = {0, 7};
  const SCSourceFloatConstant floats[] = {{0, 1, -0.5f, 1e10f, INFINITY}};
  _SC_SRCSHADER shader = {};
  shader.intConstants.lists[0] = loops;
  shader.intConstants.counts[0] = 1;
  // The count is still printed, but no constants follow it.
  shader.intConstants.counts[1] = 4;  // without a list
  shader.boolConstants.lists[1] = flags;
  shader.boolConstants.counts[1] = 2;
  shader.floatConstants.lists[2] = floats;
  shader.floatConstants.counts[2] = 1;
  shader.iConstantsAvailable.words[0] = 3;
  // The words form one row of bits: bits 0 and 1 of the first word, then bit 3 of the second,
  // which is 32 + 3 = 35.
  shader.iConstantsAvailable.words[1] = 8;
  shader.u32SCOptions[0] = 1u << 9;
  // Sets options 3 * 32 + 30 = 126 and 127. The word is printed in full, with the one name that
  // exists.
  shader.u32SCOptions[3] = 3u << 30;  // the last one has no name
  Printed printed;
  DumpSrcShaderData(&printed, &shader, Printed::print);
  EXPECT_EQ(printed.text, R"(; ------------- SC_SRCSHADER Dump ------------------
SC_SHADERSTATE: u32NumIntVSConst = 1
SC_SHADERSTATE: u32NumIntPSConst = 4
SC_SHADERSTATE: u32NumIntGSConst = 0

SC_SHADERSTATE: *** Integer VS ConstantsSC_SHADERSTATE: i0 = Count(3), LoopStart(-1), LoopStep(2)
SC_SHADERSTATE: u32NumBoolVSConst = 0
SC_SHADERSTATE: u32NumBoolPSConst = 2
SC_SHADERSTATE: u32NumBoolGSConst = 0

SC_SHADERSTATE: *** Bool PS ConstantsSC_SHADERSTATE: b0 = FALSE
SC_SHADERSTATE: b1 = TRUE
SC_SHADERSTATE: u32NumFloatVSConst = 0
SC_SHADERSTATE: u32NumFloatPSConst = 0
SC_SHADERSTATE: u32NumFloatGSConst = 1

SC_SHADERSTATE: *** Float GS ConstantsSC_SHADERSTATE: c0 = (1.0,-0.5,1.000000000e10,inf)
iConstantsAvailable = [0, 1, 35]
u32SCOptions[0] = 0x00000200 SCOption_INTERP_PACK_DISABLE
u32SCOptions[1] = 0x00000000
u32SCOptions[2] = 0x00000000
u32SCOptions[3] = 0xC0000000 SCOption_TRAVO_USE_MUBUF_FOR_RAW_BUFFERS
)");
}

}  // namespace
