/*
 * Stores programs as BRIG, once by calling insertBRIG directly with a damaged container and once
 * through whole compiles, and checks which symbols the binary then has.
 */
#include "finalizer/hsail_stage.h"
#include "finalizer/program.h"
#include "frame/stage.h"
#include "hsail_asm/parser.h"

TEST(InsertBrig, RefusesAnItemWithoutSize) {
  HSAIL_ASM::BrigContainer brig;
  ASSERT_TRUE(HSAIL_ASM::assemble(kVersion + storingKernel("k", 1), brig));
  // The item's size is the 16-bit field at its start. With 0 there, a walk that steps by size
  // would never get past it.
  brig.directives().at(4).set<uint16_t>(0, 0);
  Program program;
  kivcl::CompilerStage stage(program.compiler, program.binary, nullptr);
  EXPECT_FALSE(kivcl::HSAIL::insertBRIG(stage, brig));
  EXPECT_EQ(program.symbol(KCL_SECTION_BRIG_CODE, "__BRIG__code"), "(none)");
}

TEST(Assemble, StoresDebugInformationWhenTheOptionsAskForIt) {
  const std::string text = kVersion + storingKernel("k", 1);
  const struct {
    const char* options;
    // The length is given because the literal holds zeros; without it the string would end after
    // its first byte.
    std::string start;
  } cases[] = {{"", std::string("\4\0\0\0", 4)}, {"-g", "\177ELF"}};
  for (const auto& c : cases) {
    Program program;
    ASSERT_EQ(program.compileText(text, c.options), KCL_SUCCESS) << program.log();
    EXPECT_EQ(program.symbol(KCL_SECTION_DEBUG_HSA, "__debug_brig__").substr(0, 4), c.start) << c.options;
    EXPECT_TRUE(program.hasCode("&k"));
  }
}
