#include "sc/core/client_shaders.h"

#include <gtest/gtest.h>

using namespace sc;

namespace {

TEST(ClientShaders, GiveTheStagesTheirRecords) {
  const SCSourceFloatConstant floats[] = {{7, 1, 2, 3, 4}};
  _SC_SRCSHADER first = {}, second = {};
  first.floatConstants.lists[SC_STAGE_PIXEL] = floats;
  first.floatConstants.counts[SC_STAGE_PIXEL] = 1;
  first.boolConstants.counts[SC_STAGE_PIXEL] = 3;  // without a list
  _SC_HWSHADER output = {};
  const ClientShaders one(&first, &output);
  EXPECT_EQ(one.GetInShader(SC_STAGE_GEOMETRY), &first);
  EXPECT_EQ(one.GetOutShader(SC_STAGE_HULL), &output);
  EXPECT_EQ(one.GetInShader(SC_STAGE_DOMAIN), nullptr);
  const ClientShaders pair(&first, &second, &output);
  EXPECT_EQ(pair.GetInShader(SC_STAGE_VERTEX), &first);
  EXPECT_EQ(pair.GetInShader(SC_STAGE_GEOMETRY), &second);
  EXPECT_EQ(pair.GetOutShader(SC_STAGE_VERTEX), &output);

  EXPECT_EQ(pair.NumDrawTimeFloatConstants(SC_STAGE_PIXEL), 1);
  EXPECT_EQ(pair.NumDrawTimeIntConstants(SC_STAGE_HULL), -1);
  EXPECT_EQ(pair.GetDrawTimeFloatConstant(SC_STAGE_PIXEL, 0), floats);
  EXPECT_EQ(pair.GetDrawTimeFloatConstant(SC_STAGE_PIXEL, 1), nullptr);
  EXPECT_EQ(pair.GetDrawTimeBoolConstant(SC_STAGE_PIXEL, 0), nullptr);
}

TEST(ClientShaders, GetConstantsWhileTheirListsHaveRoom) {
  SCInternalConstant floats[1] = {};
  floats->value = 7;  // of an earlier compile
  _SC_HWSHADER record = {};
  record.internalConstants[0] = floats, record.internalConstantCapacities[0] = 1;
  ASSERT_EQ(AppendConstant(ConstantKind::Float, 5, 2, &record), floats);
  EXPECT_EQ((std::array{floats->number, floats->component, floats->value}), (std::array{5u, 2u, 0u}));
  EXPECT_EQ(record.internalConstantCounts[0], 1u);
  EXPECT_EQ(AppendConstant(ConstantKind::Float, 6, 0, &record), nullptr);
  record.internalConstantCapacities[1] = 1;  // without a list
  EXPECT_EQ(AppendConstant(ConstantKind::Int, 6, 0, &record), nullptr);
}

}  // namespace
