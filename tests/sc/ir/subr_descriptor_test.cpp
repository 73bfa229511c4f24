/*
 * Checks that a new descriptor has one clobber entry per scalar register and one use entry per
 * vector register, and how far its interface reaches.
 */
#include "sc/ir/subr_descriptor.h"

#include <gtest/gtest.h>

#include "sc/sc_test.h"
#include "sc/target/target_info.h"

using namespace sc;

namespace {

TEST(SubrDescriptor, FindsTheHighestRegisterOfItsInterface) {
  TestCompiler c;
  SubrDescriptor subr(c, &c->irArena, 3);
  EXPECT_EQ(subr.id, 3);
  EXPECT_EQ(subr.clobberedScalars.size(), static_cast<uint32_t>(c->target->GetScalarRegisterLimit()));
  EXPECT_EQ(subr.usedVectors.size(), static_cast<uint32_t>(c->target->GetVectorRegisterLimit()));
  EXPECT_EQ(subr.GetHighestPhyRegister(SCREG_S_FIX), 0);

  subr.arguments.push_back({SCREG_V_FIX, 4, 12});
  subr.arguments.push_back({SCREG_V_FIX, 2, 4});
  subr.results.push_back({SCREG_S_FIX, 8, 8});
  subr.returnAddress = {SCREG_S_FIX, 30, 8};
  // The answer is one past the last register: 12 bytes from 4 fill 4 to 6, hence 7. The return
  // address counts too, 30 + 2 = 32.
  EXPECT_EQ(subr.GetHighestPhyRegister(SCREG_V_FIX), 7);
  EXPECT_EQ(subr.GetHighestPhyRegister(SCREG_S_FIX), 32);
}

}  // namespace
