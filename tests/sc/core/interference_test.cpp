#include "sc/core/interference.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "sc/sc_test.h"

using namespace sc;

namespace {

using Nodes = std::vector<int32_t>;

class Interference : public testing::Test {
 protected:
  InterferenceGraph::NodeArray& Array(const Nodes& nodes) {
    auto* array = arena.New<InterferenceGraph::NodeArray>(&arena);
    for (int32_t node : nodes) array->push_back(node);
    return *array;
  }
  static Nodes ToNodes(const InterferenceGraph::NodeArray& array) { return {array.begin(), array.end()}; }

  TestCompiler c;
  Arena& arena = c->passArena;
};

TEST_F(Interference, LaysValuesSideBySide) {
  constexpr int32_t kHole = InterferenceGraph::kHole;
  InterferenceGraph graph(&arena, 10);
  graph.JoinNodes(1, 1, 0);
  EXPECT_EQ(nullptr, graph[1].aggregate);
  graph.JoinNodes(2, 4, 4);

  InterferenceGraph::NodeArray& nodes = Array({});
  EXPECT_EQ(2u, graph.AggregateToNodeArray(4, &nodes));
  EXPECT_EQ((Nodes{2, 3, 4, 5}), ToNodes(nodes));
  InterferenceGraph::NodeArray& middle = Array({3, 4});
  EXPECT_EQ(1u, graph.ExpandNodeArrayToFullAggregates(&middle));
  EXPECT_EQ((Nodes{2, 3, 4, 5}), ToNodes(middle));

  InterferenceGraph::NodeArray& few = Array({8, 9});
  InterferenceGraph::PadNodes(&nodes, 0, &few, 2);
  EXPECT_EQ((Nodes{kHole, kHole, 8, 9}), ToNodes(few));
  InterferenceGraph::PadNodes(&nodes, 1, &few, 0);
  EXPECT_EQ((Nodes{kHole, 2, 3, 4, 5}), ToNodes(nodes));
  EXPECT_EQ((Nodes{kHole, kHole, 8, 9, kHole}), ToNodes(few));
}

TEST_F(Interference, MergesValues) {
  InterferenceGraph graph(&arena, 8);
  graph.JoinNodes(0, 2, 0);
  graph.JoinNodes(4, 3, 2);
  graph.AddEdge(5, 7);
  InterferenceGraph::NodeArray& target = Array({0, 1, InterferenceGraph::kHole});
  graph.MergeNodes(target, Array({4, 5, 6}), 8);
  EXPECT_EQ((Nodes{0, 1, 6}), ToNodes(target));
  EXPECT_EQ(1, graph.Find(5));
  EXPECT_TRUE(graph.Interfere(1, 7));
  EXPECT_EQ(2u, graph[6].position);
  EXPECT_EQ(2u, graph[0].aggregate->alignment);
  EXPECT_EQ((Nodes{0, 1, 6}), ToNodes(graph[1].aggregate->members));
  EXPECT_EQ((Nodes{8, 9, 10}), (Nodes{graph[0].color, graph[1].color, graph[6].color}));
}

// Nodes with few neighbours and with many, against a plain list of all pairs.
TEST_F(Interference, FollowsColorsThroughMerges) {
  constexpr int32_t kNodes = 500;
  std::mt19937 random(1);
  const auto below = [&](int32_t limit) {
    return static_cast<int32_t>(random() % static_cast<uint32_t>(limit));
  };
  InterferenceGraph graph(&arena, kNodes);
  std::vector<std::set<int32_t>> neighbors(kNodes);
  for (int32_t a = 0; a < kNodes; ++a) {
    graph.SetNodeAttr(a, 0, 1, below(60) - 1);
    for (int32_t b = 0; b < a; ++b) {
      if (below(kNodes) > a) continue;
      graph.AddEdge(a, b);
      graph.AddEdge(b, a);
      neighbors[a].insert(b);
      neighbors[b].insert(a);
    }
  }
  const auto meet = [&](int32_t a, int32_t b) {
    for (int32_t i = 0; i < kNodes; ++i)
      if (graph.Find(i) == a)
        for (int32_t k : neighbors[i])
          if (graph.Find(k) == b) return true;
    return false;
  };
  uint32_t merged = 0;
  for (int round = 0; round < 300; ++round) {
    const int32_t a = graph.Find(below(kNodes));
    const int32_t b = graph.Find(below(kNodes));
    if (a == b) continue;
    ASSERT_EQ(meet(a, b), graph.Interfere(a, b));
    if (!graph.Interfere(a, b)) {
      graph.MergeNodes(Array({a}), Array({b}), below(60) - 1);
      ++merged;
    }
    const int32_t node = graph.Find(a);
    const int32_t excluded = graph.Find(below(kNodes));
    std::set<int32_t> expected;
    for (int32_t i = 0; i < kNodes; ++i)
      if (graph.Find(i) == node)
        for (int32_t k : neighbors[i])
          if (graph.Find(k) != excluded) expected.insert(graph[graph.Find(k)].color);
    expected.erase(-1);
    BitSet colors(&arena, 64);
    graph.GetAllNeighborColors(node, Array({excluded}), &colors);
    std::set<int32_t> found;
    for (uint32_t color = 0; color < 64; ++color)
      if (colors.Has(color)) found.insert(static_cast<int32_t>(color));
    ASSERT_EQ(expected, found);
  }
  EXPECT_GT(merged, 50u);
}

}  // namespace
