/*
 * Assembles short IR texts that name registers filled in advance and checks the traces they leave:
 * the assembler's register counts, the user elements in the shader info and the listed
 * instructions. A DeviceCode is built first, then its shader info may be adjusted, and Assemble or
 * Listing does the work that the expectations look at. Refused inputs show up as a CompileError.
 */
#include <gtest/gtest.h>

#include "sc/emit/device_code.h"

using namespace sc;

// Registers that are filled before the program starts.

namespace {

constexpr auto VertexInfo = InfoOf<SCShaderInfoVS>;

TEST(Inputs, AreCountedAndAskedFor) {
  DeviceCode code(SCCHIP_SABREL, R"(
    v0:12 = init_opnd
    v4 = init_opnd
    s20:8 = init_opnd {kind 20}
    s4 = init_opnd {kind 6, value 3145748}
    s8:16 = init_opnd {kind 16, value 3, removed}
  )",
                  VertexInfo);
  EXPECT_TRUE(code.Assemble().empty());
  EXPECT_EQ(code.assembler.vgprCount, 5u);
  // s20:8 is eight bytes, s20 and s21, so the highest register used makes the count 22.
  EXPECT_EQ(code.assembler.sgprCount, 22u);
  const auto* info = static_cast<SCShaderInfoVS*>(code.compiler->shaderInfo);
  EXPECT_EQ(info->vgprCompCnt, 2u);
  ASSERT_EQ(info->userElements.size(), 2u);
  const SCUserElement constant = info->userElements[0], table = info->userElements[1];
  EXPECT_EQ(constant.element.dataClass, IMM_ALU_FLOAT_CONST);
  EXPECT_EQ(constant.element.value, 3u << 20 | 20);
  EXPECT_EQ(constant.element.firstRegister, 4u);
  EXPECT_TRUE(constant.used);
  // A removed input still gets its entry, 16 bytes as four registers, but is marked as not used.
  EXPECT_EQ(table.element.dataClass, PTR_VERTEX_BUFFER_TABLE);
  EXPECT_EQ(table.element.registerCount, 4u);
  EXPECT_FALSE(table.used);
}

TEST(Inputs, ThatHaveTheirPlacesAreNotAskedForAgain) {
  DeviceCode code(SCCHIP_SABREL, "s4 = init_opnd {kind 6, value 5}", VertexInfo);
  // With a place already given, s4 neither becomes a user element nor raises the register count.
  code.compiler->shaderInfo->placedUserElements = 1;
  code.Assemble();
  EXPECT_TRUE(code.compiler->shaderInfo->userElements.empty());
  EXPECT_EQ(code.assembler.sgprCount, 0u);
}

TEST(Inputs, ClientsFillSixteenRegisters) {
  // The first text covers s14 to s16, one past the sixteenth register, s15.
  for (const char* text : {"s14:12 = init_opnd {kind 1}", "s0 = init_opnd {kind 36}"})
    EXPECT_THROW(DeviceCode(SCCHIP_SABREL, text, VertexInfo).Assemble(), CompileError) << text;
}

// Its first half is how many bytes a work-item has, in whole groups of four words.
TEST(Inputs, FlatScratchIsSetUp) {
  const struct {
    // 8188 words are 32752 bytes, 0x7ff0, which fits a signed 16-bit immediate. 8189 words round
    // up to 8192, and their 0x8000 bytes would be sign-extended there, so a full literal is
    // needed.
    uint32_t words;
    const char* size;
  } cases[] = {{8188, "s_movk_i32 flat_scratch_lo, 0x7ff0\n"},
               {8189, "s_mov_b32 flat_scratch_lo, 0x00008000\n"}};
  for (const auto& c : cases) {
    DeviceCode code(SCCHIP_SABREL, "flat_scratch0 = init_flat_scratch s20", VertexInfo);
    code.compiler->shaderInfo->AddScratchBuffer(c.words, 1);
    EXPECT_EQ(code.Listing(), std::string(c.size) + "s_lshr_b32 flat_scratch_hi, s20, 8\n");
  }
}

}  // namespace
