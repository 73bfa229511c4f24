// The prefixes of register files.
#include "ilc/kivil/registers.h"

#include <gtest/gtest.h>

using namespace ilc::kivil;

// One register file can have two names, vT in pixel programs and oT elsewhere. A number without a
// file has a null prefix.
TEST(Registers, PixelProgramsHaveTheirOwnPrefixes) {
  EXPECT_STREQ(info(RegisterFile::TexCoord).pixelPrefix, "vT");
  EXPECT_STREQ(info(RegisterFile::TexCoord).prefix, "oT");
  EXPECT_EQ(registerFileInfo(29).prefix, nullptr);
  EXPECT_EQ(registerFileInfo(63).prefix, nullptr);
}
