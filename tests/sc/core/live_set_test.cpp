#include "sc/core/live_set.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "sc/sc_test.h"

using namespace sc;

namespace {

using Numbers = std::vector<uint32_t>;

Numbers Elements(const LiveSet& set) {
  Numbers numbers;
  LiveSetIterator it(set);
  for (uint32_t n; (n = it.NextBit()) != LiveSet::kNone;) numbers.push_back(n);
  EXPECT_EQ(set.Count(), numbers.size());
  EXPECT_EQ(set.First(), numbers.empty() ? LiveSet::kNone : numbers.front());
  return numbers;
}

TEST(ScLiveSet, TurnsIntoBitsWhenAListWouldBeLarger) {
  const struct {
    uint32_t universe;
    uint32_t longestList;
  } cases[] = {{0, 0}, {100, 3}, {255, 3}, {256, 7}, {512, 15}, {1024, 31}};
  TestCompiler c;
  for (const auto& test : cases) {
    LiveSet set(&c->passArena, test.universe);
    EXPECT_EQ(set.First(), LiveSet::kNone);
    for (uint32_t i = 0; i < test.longestList; ++i) set.Add(i), set.Add(i);
    EXPECT_FALSE(set.IsDense()) << test.universe;
    if (test.universe == 0) continue;
    set.Add(test.longestList);
    EXPECT_TRUE(set.IsDense()) << test.universe;
    EXPECT_EQ(Elements(set).size(), test.longestList + 1);
  }
}

TEST(ScLiveSet, CopiesWhatFitsItsUniverse) {
  TestCompiler c;
  LiveSet large(&c->passArena, 200), small(&c->passArena, 40);
  for (uint32_t n : {1, 39, 40, 63, 199}) large.Add(n);
  small.Add(7);
  small = large;
  EXPECT_EQ(Elements(small), (Numbers{1, 39}));
  large = small;
  EXPECT_EQ(Elements(large), (Numbers{1, 39}));
  small.AddRun(10, 5);
  EXPECT_TRUE(small.IsDense());
  large |= small;
  EXPECT_EQ(Elements(large), (Numbers{1, 10, 11, 12, 13, 14, 39}));
}

TEST(ScLiveSet, CanChangeWhileItIsWalked) {
  TestCompiler c;
  LiveSet set(&c->passArena, 100);
  for (uint32_t n : {2, 5, 9}) set.Add(n);
  LiveSetIterator it(set);
  EXPECT_EQ(it.NextBit(), 2u);
  EXPECT_EQ(it.NextBit(), 5u);
  set.Remove(5);
  EXPECT_EQ(it.NextBit(), 9u);
  set.Remove(9);
  EXPECT_EQ(it.NextBit(), LiveSet::kNone);
  EXPECT_EQ(it.NextBit(), LiveSet::kNone);
}

// Lists, bits and mixtures of both against std::set.
TEST(ScLiveSet, ComputesAsSetsDo) {
  constexpr uint32_t kUniverse = 600;
  std::mt19937 random(1);
  TestCompiler c;
  for (int round = 0; round < 3000; ++round) {
    std::set<uint32_t> a, b, k;
    LiveSet sa(&c->passArena, kUniverse), sb(&c->passArena, kUniverse), sk(&c->passArena, kUniverse);
    const auto fill = [&](std::set<uint32_t>& model, LiveSet& set) {
      const uint32_t span = round % 2 ? kUniverse : 40;
      for (uint32_t i = random() % (random() % 4 ? 12 : 60); i > 0; --i) {
        const uint32_t n = random() % span;
        model.insert(n);
        set.Add(n);
      }
    };
    fill(a, sa), fill(b, sb), fill(k, sk);
    const size_t before = b.size();
    bool grew = false;
    switch (round % 5) {
      case 0:
        for (uint32_t n : a)
          if (k.count(n)) b.insert(n);
        grew = sa.AddCommonTo(sb, sk);
        break;
      case 1:
        for (uint32_t n : a)
          if (!k.count(n)) b.insert(n);
        grew = sa.AddDifferenceTo(sb, sk);
        break;
      case 2:
        b.insert(a.begin(), a.end());
        sb |= sa;
        grew = b.size() > before;
        break;
      case 3:
        for (uint32_t n : a) b.erase(n);
        sb -= sa;
        break;
      case 4:
        b = a;
        sb = sa;
        grew = b.size() > before;
        break;
    }
    ASSERT_EQ(Elements(sb), Numbers(b.begin(), b.end())) << round;
    ASSERT_EQ(grew, b.size() > before) << round;
  }
}

}  // namespace
