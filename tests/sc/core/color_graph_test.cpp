#include <gtest/gtest.h>

#include <random>

#include "sc/core/interference.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

struct Node {
  int colorClass;
  int size;
  int color;  // -1: to be found
};

std::vector<int> Color(const std::vector<Node>& nodes, const std::vector<std::pair<int, int>>& edges,
                       uint32_t limit = 1024) {
  TestCompiler c;
  InterferenceGraph graph(&c->passArena, static_cast<uint32_t>(nodes.size()));
  for (size_t i = 0; i < nodes.size(); ++i)
    graph.SetNodeAttr(static_cast<int32_t>(i), nodes[i].colorClass, nodes[i].size, nodes[i].color);
  for (const auto& [a, b] : edges) graph.AddEdge(a, b);
  graph.ColorGraph({{limit, limit}});
  std::vector<int> colors;
  for (size_t i = 0; i < nodes.size(); ++i) colors.push_back(graph.GetRegColor(static_cast<int32_t>(i)));
  return colors;
}

TEST(ColorGraph, GivesNeighboursDifferentColors) {
  using Colors = std::vector<int>;
  const Node open = {0, 1, -1};
  EXPECT_EQ(Color({}, {}), Colors{});
  EXPECT_EQ(Color({open, open}, {{0, 1}}), (Colors{0, 1}));
  // Classes don't disturb each other.
  EXPECT_EQ(Color({open, {1, 1, -1}}, {{0, 1}}), (Colors{0, 0}));
  EXPECT_EQ(Color({{0, 2, 3}, open}, {{0, 1}}), (Colors{3, 0}));
  EXPECT_EQ(Color({{0, 2, 1}, {0, 2, -1}}, {{0, 1}}), (Colors{1, 3}));
  // There is no room for both.
  EXPECT_EQ(Color({open, open}, {{0, 1}}, 1), (Colors{0, -1}));
}

TEST(ColorGraph, NeighborsNeverShareRegisters) {
  std::mt19937 random(1);
  for (int round = 0; round < 30; ++round) {
    std::vector<Node> nodes;
    std::vector<std::pair<int, int>> edges;
    for (int i = 0; i < 60; ++i) {
      nodes.push_back({static_cast<int>(random() % 2), 1 + static_cast<int>(random() % 3), -1});
      for (int k = 0; k < i; ++k)
        if (random() % 30 < static_cast<uint32_t>(round)) edges.push_back({k, i});
    }
    const std::vector<int> colors = Color(nodes, edges);
    for (int color : colors) EXPECT_GE(color, 0);
    for (const auto& [a, b] : edges) {
      if (nodes[a].colorClass != nodes[b].colorClass) continue;
      EXPECT_TRUE(colors[a] + nodes[a].size <= colors[b] || colors[b] + nodes[b].size <= colors[a]);
    }
  }
}

}  // namespace
