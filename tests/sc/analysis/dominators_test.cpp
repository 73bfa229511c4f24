#include "sc/analysis/dominators.h"

#include <gtest/gtest.h>

#include "sc/analysis/random_graph.h"
#include "sc/ir/shapes.h"

using namespace sc;

namespace {

struct Trees {
  const char* shape;
  const char* dom;  // "parent: its children" for those that have any
  const char* postDom;
  const char* postOrder;
};

const Trees kTrees[] = {
    {"nested ifs", "0: 1, 1: 2 7 5, 2: 3 4, 7: 8", "1: 0, 4: 2 3, 7: 4 1 5, 8: 7", "8 7 4 3 2 5 1 0"},
    {"loop with two exits", "0: 1, 1: 2, 2: 3 10 4, 4: 5, 5: 6 8, 8: 9, 10: 11",
     "1: 0 9, 2: 1, 5: 4, 9: 8, 10: 3 2 5 6, 11: 10", "11 10 3 6 9 8 5 4 2 1 0"},
    {"loop with two entries", "0: 1 2, 2: 3, 3: 4", "2: 0 1, 3: 2, 4: 3", "4 3 2 1 0"},
    {"unreachable block", "0: 1 3, 3: 4", "3: 0 1 2, 4: 3", "4 3 1 0"},
    {"branches that share a target", "0: 1 4 5, 1: 2, 2: 3", "4: 3, 5: 2 1 0 4", "5 4 3 2 1 0"},
};

std::string Tree(const Graph& g, bool post) {
  const auto links = post ? &SCBlock::postDom : &SCBlock::dom;
  std::string text;
  for (const SCBlock* block : g.cfg->blocks) {
    if (!(block->*links).firstChild) continue;
    text += (text.empty() ? "" : ", ") + std::to_string(block->id) + ":";
    for (const SCBlock* child = (block->*links).firstChild; child; child = (child->*links).next)
      text += " " + std::to_string(child->id);
  }
  return text;
}

TEST(ScDominators, AreRightForEachShapeOfGraph) {
  for (const Trees& test : kTrees) {
    Graph g(FindShape(test.shape).text);
    Vector<SCBlock*> postOrder(&g.cfg->compiler->passArena);
    FindDominators(g.cfg, &postOrder);
    EXPECT_EQ(Tree(g, false), test.dom) << test.shape;
    EXPECT_EQ(Tree(g, true), test.postDom) << test.shape;
    EXPECT_EQ(Names(postOrder), test.postOrder) << test.shape;
  }
}

SCBlock* LowestAboveBoth(SCBlock* a, SCBlock* b, TreeLinks<SCBlock> SCBlock::*links) {
  for (; a; a = (a->*links).parent)
    for (SCBlock* above = b; above; above = (above->*links).parent)
      if (above == a) return a;
  return nullptr;
}

TEST(ScDominators, AreRightInRandomGraphs) {
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    const std::string text = RandomGraph(random, 3 + random() % 30, [] { return ""; });
    Graph g(text.c_str());
    EXPECT_EQ(VerifyDominators(*g.cfg, false) + VerifyDominators(*g.cfg, true), "") << text;
    for (const bool post : {false, true}) {
      const auto links = post ? &SCBlock::postDom : &SCBlock::dom;
      const BlockDominators inquirer(g.cfg, post);
      for (SCBlock* a : g.cfg->blocks) {
        const SCBlock* parent = (a->*links).parent;
        EXPECT_EQ(inquirer.DepthOf(a), parent ? inquirer.DepthOf(parent) + 1 : 0);
        for (SCBlock* b : g.cfg->blocks) {
          SCBlock* both = LowestAboveBoth(a, b, links);
          ASSERT_EQ(inquirer.FindLCA(a, b), both) << a->id << " " << b->id << "\n" << text;
          ASSERT_EQ(inquirer.Dominates(a, b), both == a);
        }
      }
    }
  }
}

TEST(ScDominators, FunctionsHaveTreesOfTheirOwn) {
  Graph g("main:\nB0 -> B1\nB1\nfunc1:\nB2 -> B3\nB3");
  const BlockDominators inquirer(g.cfg, false);
  EXPECT_EQ(g[2]->dom.parent, nullptr);
  EXPECT_FALSE(inquirer.Dominates(g[0], g[3]));
  EXPECT_TRUE(inquirer.Dominates(g[2], g[3]));
  EXPECT_EQ(inquirer.FindLCA(g[1], g[3]), nullptr);
  EXPECT_EQ(inquirer.FindLCA(nullptr, g[3]), g[3]);
}

// Nothing may go as deep on the stack as the program is long, or take the square of its length.
TEST(ScDominators, AreFoundInLinearTime) {
  constexpr uint32_t kBlocks = 100000;
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), "B0");
  SCBlock* entry = cfg->blocks.First();
  SCBlock* last = entry;
  for (uint32_t i = 1; i < kBlocks; ++i) {
    SCBlock* block = cfg->CreateBlockAtEnd();
    AddEdge(last, block);
    if (i % 3 == 0) AddEdge(block, last->GetPredecessor(0));
    last = block;
  }
  cfg->functions.First()->exit = last;
  FindDominators(cfg);
  FindPostDominators(cfg);
  const BlockDominators inquirer(cfg, false);
  EXPECT_EQ(inquirer.DepthOf(last), kBlocks - 1);
  EXPECT_EQ(inquirer.FindLCA(last, entry->Next()), entry->Next());
  EXPECT_EQ(BlockDominators(cfg, true).DepthOf(entry), kBlocks - 1);
}

}  // namespace
