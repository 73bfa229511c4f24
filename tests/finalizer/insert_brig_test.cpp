#include "program.h"

TEST(Assemble, StoresDebugInformationWhenTheOptionsAskForIt) {
  const std::string text = kVersion + storingKernel("k", 1);
  const struct {
    const char* options;
    std::string start;
  } cases[] = {{"", std::string("\4\0\0\0", 4)}, {"-g", "\177ELF"}};
  for (const auto& c : cases) {
    Program program;
    ASSERT_EQ(program.compileText(text, c.options), KCL_SUCCESS) << program.log();
    EXPECT_EQ(program.symbol(KCL_SECTION_DEBUG_HSA, "__debug_brig__").substr(0, 4), c.start) << c.options;
    EXPECT_TRUE(program.hasCode("&k"));
  }
}
