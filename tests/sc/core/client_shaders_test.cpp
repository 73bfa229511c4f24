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
  SCInternalConstant literals[2];
  SCDefinedConstant integers[1];
  _SC_HWSHADER record = {};
  record.internalConstants[0] = literals, record.internalConstantCapacities[0] = 2;
  record.definedConstants[1] = integers, record.definedConstantCapacities[1] = 1;

  EXPECT_TRUE(ExtFloatConstComponentToDriver(5, 1.0f, 2, &record, true));
  EXPECT_TRUE(ExtRenderstateConstComponentToDriver(6, 9, 33, 0, &record));
  EXPECT_FALSE(ExtFloatConstComponentToDriver(7, 1.0f, 0, &record, true));
  const auto fields = [](const SCInternalConstant& c) {
    return std::array{c.number, c.component, c.sourceType, c.value};
  };
  EXPECT_EQ(fields(literals[0]), (std::array{5u, 2u, 1u, 0x3f800000u}));
  EXPECT_EQ(fields(literals[1]), (std::array{6u, 0u, 9u, 33u}));

  // Components of one register share an entry.
  EXPECT_TRUE(ExtIntConstComponentToDriver(3, 10, 1, &record, false));
  EXPECT_TRUE(ExtIntConstComponentToDriver(3, 20, 3, &record, false));
  EXPECT_FALSE(ExtIntConstComponentToDriver(4, 30, 0, &record, false));
  EXPECT_EQ((std::array{integers->number, integers->x, integers->y, integers->w}),
            (std::array{3u, 0u, 10u, 20u}));
  EXPECT_FALSE(ExtBoolConstComponentToDriver(0, true, 0, &record, false));
}

}  // namespace
