#include "sc/driver/pass_list.h"

#include <gtest/gtest.h>

#include "hsail_asm/container.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

TEST(ScPassList, NeedsAGraph) {
  TestCompiler c;
  HSAIL_ASM::BrigContainer program;
  PassState state{program, 0};
  EXPECT_THROW(RunPasses(*c.get(), state), CompileError);
}

}  // namespace
