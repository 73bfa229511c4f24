/*
 * Checks how a client's options, the optimization level and the target chip together decide which
 * numbered flags are on. ClientOptions packs options into the words a driver would pass, and
 * BrigOptions turns those words and a chip into Options. The tests then ask for flags with IsOn
 * and compare them with tables.
 */
#include "sc/core/options.h"

#include <gtest/gtest.h>

#include "sc/sc_test.h"

using namespace sc;

namespace {

using Flags = std::vector<int>;

struct ClientOptions {
  // Takes a braced list, so that a table row can name its options directly; those not named stay
  // 0.
  ClientOptions(std::initializer_list<int> options) {
    for (int option : options) SCSetSCOption(words, option, 1);
  }
  uint32_t words[4] = {};
};

// The chip has to be known as well as the client's words, since the same words give different
// flags on different chips.
Options BrigOptions(const ClientOptions& client, int chip = SCCHIP_BRIMMEL) {
  Options options;
  options.InitTargetOptFlags(static_cast<TargetChip>(chip));
  options.SetOptFlagsWithDriver(client.words, SCOPTMODE_BRIG);
  return options;
}

TEST(ScOptions, TurnPassesOnByLevel) {
  // Flags outside this list aren't compared. The lists below must keep its ascending order,
  // because vectors are equal only element by element.
  const Flags asked = {2,   14,  16,  18,  22,  23,  24,  30,  37,  38,  40,  45,  46,  47,
                       48,  49,  50,  58,  59,  60,  61,  62,  63,  81,  82,  83,  84,  85,
                       88,  91,  92,  110, 111, 120, 140, 190, 191, 192, 196, 216, 219, 221,
                       222, 223, 224, 228, 229, 234, 235, 236, 237, 238, 242, 243, 246};
  // Without options the level is 2. Level 1 keeps eight of the 28 flags, and level 0 loses 120 as
  // well.
  const struct {
    ClientOptions client;
    int level;
    Flags on;
  } cases[] = {
      {{}, 2, {14, 16, 18, 22, 30, 37, 38, 40, 45, 46, 47,  48,  49,  50,
               59, 60, 61, 63, 81, 82, 83, 85, 88, 92, 120, 140, 191, 192}},
      {{SCOption_C1}, 1, {16, 18, 45, 59, 85, 120, 191, 192}},
      {{SCOption_C0}, 0, {16, 18, 45, 59, 85, 191, 192}},
  };
  for (const auto& test : cases) {
    const Options options = BrigOptions(test.client);
    Flags on;
    for (int flag : asked)
      if (options.IsOn(flag)) on.push_back(flag);
    EXPECT_EQ(on, test.on) << test.level;
    EXPECT_EQ(options.optLevel(), test.level);
  }
  // When two levels are asked for, 2 wins over 0.
  EXPECT_EQ(BrigOptions({SCOption_C0, SCOption_C2}).optLevel(), 2);
}

TEST(ScOptions, FollowTheClient) {
  // A row names just the flags its options must change or hold. Several differ from the defaults
  // above: 37, 40 and 50 are on at level 2 until an option turns them off, while 228, 224 and 91
  // need an option to come on.
  const struct {
    ClientOptions client;
    Flags on;
    Flags off;
  } cases[] = {
      {{SCOption_IGNORE_UNBOUND_RESOURCE}, {227, 228}, {}},
      {{SCOption_DISABLE_LOOP_UNROLLING}, {}, {3, 37, 40}},
      {{SCOption_NO_IF_CONVERSION}, {}, {28}},
      {{SCOption_NO_IF_CONVERSION, SCOption_IF_CONVERSION_ALWAYS}, {28}, {}},
      {{SCOption_SCHEDULE_NO_REORDER}, {}, {50}},
      {{SCOption_BRUNE_STORE_COALESCE_WORKAROUND_BUG452151}, {224}, {}},
      {{SCOption_USE_BUFFER_FOR_HSA_GLOBAL}, {91}, {89, 90}},
      {{SCOption_BRUNE_FORCE_FLAT_64}, {243}, {}},
      {{SCOption_SGPR_COUNTER_SRC1_FORWARDING}, {246}, {}},
      {{SCOption_DISABLE_SCRATCH_TO_ARRAY}, {}, {SCFLAG_TRANSFORM_SCRATCH}},
  };
  for (const auto& test : cases) {
    const Options options = BrigOptions(test.client);
    for (int flag : test.on) EXPECT_TRUE(options.IsOn(flag)) << flag;
    for (int flag : test.off) EXPECT_FALSE(options.IsOn(flag)) << flag;
  }
  EXPECT_EQ(BrigOptions({}).IfConversion(), 1);
  // The request to convert always beats the one not to convert, in flag 28 as well as in the mode.
  EXPECT_EQ(BrigOptions({SCOption_NO_IF_CONVERSION, SCOption_IF_CONVERSION_ALWAYS}).IfConversion(), 3);
}

TEST(ScOptions, NeedTheChipsConsent) {
  // The client asks for the same five options on each chip, so the differences between the rows
  // come from the chip alone. Flag 212, for instance, is on for 15 and 16, but not for 14.
  const ClientOptions client = {SCOption_SELK_ENABLE_UAV_BOUNDS_CHECK_IN_SHADER,
                                SCOption_QUEN_BRANCH_IN_NESTED_LOOPS_WORKAROUND_BUG281276,
                                SCOption_MARB_UAV_EXTENDED_CACHING, SCOption_VELMONT_DBPATH_WAW_WORKAROUND,
                                SCOption_BRUNE_FORCE_FLAT_64};
  const struct {
    int chip;
    Flags on;
  } cases[] = {{12, {34}},           {5, {34, 114, 194}},       {10, {34, 114, 194}},
               {14, {34, 114, 211}}, {15, {34, 114, 211, 212}}, {16, {34, 114, 211, 212, 230}},
               {SCCHIP_VESSA, {243}}};
  for (const auto& test : cases) {
    const Options options = BrigOptions(client, test.chip);
    Flags on;
    for (int flag : {34, 114, 194, 211, 212, 230, 243})
      if (options.IsOn(flag)) on.push_back(flag);
    EXPECT_EQ(on, test.on) << test.chip;
  }
}

TEST(ScOptions, DontReachLaterCompiles) {
  // Both a client's option and a direct reset change the flags here. Setting them again from empty
  // words must undo both, or one compile's choices would leak into the next.
  Options options = BrigOptions({SCOption_DISABLE_SCRATCH_TO_ARRAY, SCOption_C1});
  options.ResetOptFlag(SCFLAG_LEGALIZE);
  options.SetOptFlagsWithDriver(ClientOptions({}).words, SCOPTMODE_BRIG);
  EXPECT_TRUE(options.IsOn(SCFLAG_TRANSFORM_SCRATCH));
  EXPECT_TRUE(options.IsOn(SCFLAG_LEGALIZE));
  // SCFLAG_COUNT is one past the last flag, and asking for it throws.
  EXPECT_THROW(options.IsOn(SCFLAG_COUNT), std::out_of_range);
}

}  // namespace
