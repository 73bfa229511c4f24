/*
 * Checks that running the passes without a graph throws CompileError.
 */
#include "sc/driver/pass_list.h"

#include <gtest/gtest.h>

#include "sc/sc_test.h"

using namespace sc;

namespace {

TEST(ScPassList, NeedsAGraph) {
  TestCompiler c;
  PassState state;
  EXPECT_THROW(RunPasses(*c.get(), state), CompileError);
}

}  // namespace
