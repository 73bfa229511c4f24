/*
 * Runs the whole pass list over the known graph shapes and checks that control flow and values are
 * still sound.
 */
#include "sc/core/pass_list.h"

#include <gtest/gtest.h>

#include "hsail_asm/container.h"
#include "sc/ir/parse.h"
#include "sc/ir/shapes.h"
#include "sc/ir/verify.h"
#include "sc/sc_test.h"

namespace {

TEST(ScPassList, KeepsEveryGraphSound) {
  HSAIL_ASM::BrigContainer program;
  for (const Shape& shape : kShapes) {
    SCOPED_TRACE(shape.name);
    TestCompiler c;
    ParseIR(*c.get(), shape.text);
    // Passes that need structured control flow must be off before the run when the shape doesn't
    // have it.
    if (!shape.structured) SwitchOffStructuredPasses(*c.get());
    SCPassState state{program, 0};
    RunPasses(*c.get(), state);
    EXPECT_EQ(VerifyCFG(*c->cfg), "");
    EXPECT_EQ(VerifyValues(*c->cfg), "");
  }
}

TEST(ScPassList, NeedsAGraph) {
  TestCompiler c;
  HSAIL_ASM::BrigContainer program;
  SCPassState state{program, 0};
  EXPECT_THROW(RunPasses(*c.get(), state), SCCompileError);
}

}  // namespace
