/*
 * Builds control flow graphs from text and checks what blocks and regions say of themselves:
 * roles, loop depth, enclosing region, else start and owning function. The first test goes through
 * a loop, ifs and a second function, the other through a block that belongs to no region.
 */
#include <gtest/gtest.h>

#include "sc/ir/shapes.h"

using namespace sc;

namespace {

// Lists the roles that hold, in the fixed order of the calls below and each after a space. A block
// without a role gives an empty string, and one with two gives, for example, " if_footer
// continue".
std::string Roles(const SCBlock* block) {
  std::string text;
  const auto add = [&](bool holds, const char* role) { text += holds ? std::string(" ") + role : ""; };
  add(block->IsMainEntry(), "main_entry");
  add(block->IsMainExit(), "main_exit");
  add(block->IsFuncEntry(), "func_entry");
  add(block->IsFuncExit(), "func_exit");
  add(block->IsLoopHeader(), "loop_header");
  add(block->IsLoopFooter(), "loop_footer");
  add(block->IsPostLoopFooter(), "post_loop_footer");
  add(block->IsIfHeader(), "if_header");
  add(block->IsIfFooter(), "if_footer");
  add(block->IsElseStart(), "else_start");
  add(block->IsBreak(), "break");
  add(block->IsContinue(), "continue");
  return text;
}

TEST(ScRegion, BlocksKnowTheirRoles) {
  Graph g(R"(
    main:
    B0 -> B1
    B1 -> B2, B10  loop footer B8 exit B10
    B2 -> B3, B5  break_if stay B7
    B3 -> B4
    B4 -> B10
    B5 -> B7
    B7 -> B8
    B8 -> B1
    B10 -> B11
    B11 -> B12, B13  if exit B14
    B12 -> B14
    B13 -> B14
    B14 -> B15
    B15
    func1:
    B16 -> B17
    B17
  )");
  std::string roles;
  for (const SCBlock* block : g.cfg->blocks)
    roles +=
        std::to_string(block->id) + " in " + std::to_string(block->LoopDepth()) + ":" + Roles(block) + "\n";
  // The block behind the loop, B10, still counts as depth 1; depth 0 starts again with B11.
  EXPECT_EQ(roles,
            "0 in 0: main_entry func_entry\n"
            "1 in 1: loop_header\n"
            "2 in 1: if_header\n"
            "3 in 1:\n"
            "4 in 1: break\n"
            "5 in 1: else_start\n"
            "7 in 1: if_footer continue\n"
            "8 in 1: loop_footer\n"
            "10 in 1: post_loop_footer\n"
            "11 in 0: if_header\n"
            "12 in 0:\n"
            "13 in 0: else_start\n"
            "14 in 0: if_footer\n"
            "15 in 0: main_exit func_exit\n"
            "16 in 0: func_entry\n"
            "17 in 0: func_exit\n");

  WhileLoop* loop = g[1]->region->AsWhileLoop();
  EXPECT_EQ(loop->NumBreaks(), 1u);
  // B7 has the role of a continue because it leads to the footer B8, yet the loop doesn't count it
  // as one.
  EXPECT_FALSE(loop->HasContinue());
  EXPECT_TRUE(g[3]->region->EnclosedIn(loop));
  EXPECT_FALSE(g[12]->region->EnclosedIn(loop));
  EXPECT_EQ(g[2]->GetElseStart(), g[5]);
  // B1 heads a loop and not an if, so it has no else start although it has two successors.
  EXPECT_EQ(g[1]->GetElseStart(), nullptr);
  EXPECT_EQ(g[5]->GetOwningFunc(), g.cfg->functions.First());
  EXPECT_EQ(g.cfg->GetMainExit(), g[15]);

  // For a block that ends a region this is the region around it: B7 ends the if and gives the
  // loop, B10 ends the loop and gives the function's region. B15 ends the function, which has
  // nothing around it, and gives the function's own region.
  EXPECT_EQ(g[4]->GetRegionBehind(), g[2]->region);
  EXPECT_EQ(g[7]->GetRegionBehind(), loop);
  EXPECT_EQ(g[10]->GetRegionBehind(), g[0]->region);
  EXPECT_EQ(g[15]->GetRegionBehind(), g[0]->region);

  // The edge from B1 to B10 goes past B2, so only B1 lies on every path to the exit B15.
  EXPECT_TRUE(g[2]->DominateOwningFuncExit() == false && g[1]->DominateOwningFuncExit());
}

TEST(ScRegion, BlocksOutsideRegionsHaveNoRole) {
  Graph g("B0 -> B1\nB1");
  // The new block has no region yet, so each of these queries has to cope without one.
  SCBlock* block = g.cfg->CreateBlockAfter(g[0]);
  EXPECT_EQ(Roles(block), "");
  EXPECT_EQ(block->LoopDepth(), 0u);
  EXPECT_EQ(block->GetOwningFunc(), nullptr);
  EXPECT_EQ(block->GetElseStart(), nullptr);
  EXPECT_FALSE(block->DominateOwningFuncExit());

  // The main entry is found by this flag and not by position: the graph's only function no longer
  // counts once it is cleared.
  g.cfg->functions.First()->isMain = false;
  EXPECT_EQ(g.cfg->GetMainEntry(), nullptr);
}

}  // namespace
