#include "sc/core/error.h"

#include <gtest/gtest.h>

using namespace sc;

namespace {

TEST(ScErrors, HaveTexts) {
  const struct {
    int32_t error;
    const char* text;
  } cases[] = {{SCERR_NONE, ""},
               {SCERR_OUT_OF_MEMORY, "Shader compiler had memory allocation problem"},
               {SCERR_OUT_OF_REGISTERS, "Not enough gprs to compile the shader"},
               {SCERR_UNKNOWN_CHIP, "Unknown chip"},
               {SCERR_BAD_PROGRAM, "Likely a problem in input program, however cannot be more specific"},
               {SCERR_LDS_LIMIT, "GPGPU, exceed the local data storage limit"},
               {SCERR_UNDEFINED_LABEL, "There is a call to an undefined label"},
               {SCERR_SCRATCH_LIMIT, "Not enough scratch space for spilling"},
               {SCERR_UNSUPPORTED_INSTRUCTION, "Shader uses an IL instruction not supported on this target"},
               {SCERR_NO_SUCH_DIRECTIVE, "BRIG directive not found"},
               {38, "Shader uses receivelane but dooesn't declare correct wave size"}};
  for (const auto& test : cases) EXPECT_STREQ(SCGetErrorMessage(ConvertErrorCode(test.error)), test.text);
  EXPECT_EQ(ConvertErrorCode(39), E_SC_UNCLEAR);
  EXPECT_EQ(ConvertErrorCode(-1), E_SC_UNCLEAR);
  EXPECT_STREQ(SCGetErrorMessage(33), "Unknown shader compiler error");
}

}  // namespace
