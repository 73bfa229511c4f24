/*
 * Checks block orders, dominator frontiers and the edits of the control flow graph. Graphs are
 * parsed from short texts or taken from a list of named shapes, then edited, and verifiers return
 * their faults as text, so that an empty string means a sound graph. The edits are tried at many
 * places of the shapes and on random graphs, and smaller tests pin down what happens to branches,
 * calls, phis and roots.
 */
#include <gtest/gtest.h>

#include <random>

#include "sc/ir/builder.h"
#include "sc/ir/print.h"
#include "sc/ir/shapes.h"

using namespace sc;

namespace {

// ---- orders ----

struct Order {
  // The name by which FindShape looks up the graph's text.
  const char* shape;
  const char* postOrder;
  const char* frontiers;       // "block: its frontier", for those that have one
  const char* withThemselves;  // the same when blocks may be in their own frontier
};

// In "4: 1 10" block 4 has B1 and B10 in its frontier. The last column differs for the loop with
// two exits alone, where the loop's head B1 meets itself through the back edge. The unreachable B2
// is missing from its post order but still has a frontier.
const Order kOrders[] = {
    {"line", "2 1 0", "", ""},
    {"nested ifs", "8 7 4 3 2 5 1 0", "2: 7, 3: 4, 4: 7, 5: 7", "2: 7, 3: 4, 4: 7, 5: 7"},
    {"loop with two exits", "11 10 3 6 9 8 5 4 2 1 0", "2: 1, 3: 10, 4: 1 10, 5: 1 10, 6: 10, 8: 1, 9: 1",
     "1: 1, 2: 1, 3: 10, 4: 1 10, 5: 1 10, 6: 10, 8: 1, 9: 1"},
    {"loop with two entries", "4 3 2 1 0", "1: 2, 2: 1, 3: 1", "1: 2, 2: 1, 3: 1"},
    {"unreachable block", "4 3 1 0", "1: 3, 2: 3", "1: 3, 2: 3"},
};

std::string Frontiers(const Graph& g, bool withSequencing, bool includeSelf) {
  Vector<Vector<SCBlock*>*> frontiers(&g.cfg->compiler->passArena);
  BuildDominatorFrontiers(withSequencing, g.cfg, &frontiers, includeSelf);
  std::string text;
  // The list is indexed by block id, and blocks without a frontier have a null entry, which is
  // left out of the text.
  for (uint32_t i = 0; i < frontiers.size(); ++i)
    if (frontiers[i]) text += (text.empty() ? "" : ", ") + std::to_string(i) + ": " + Names(*frontiers[i]);
  return text;
}

TEST(ScCfg, BlocksComeBehindTheirSuccessorsInPostOrder) {
  for (const Order& order : kOrders) {
    Graph g(FindShape(order.shape).text);
    Vector<SCBlock*> blocks(&g.c->passArena);
    const uint32_t count = BuildPostOrder(false, g.cfg, &blocks);
    // The returned count must match what was appended to an empty list.
    EXPECT_EQ(count, blocks.size());
    EXPECT_EQ(Names(blocks), order.postOrder) << order.shape;
  }
}

TEST(ScCfg, PostOrderCoversAllFunctionsAndSequencing) {
  Graph g(R"(
    main:
    B0 -> B1, B2
    B1 -> B3 ~> B2
    B2 -> B3
    B3
    func1:
    B4 -> B5
    B5
  )");
  const auto order = [&](bool withSequencing) {
    Vector<SCBlock*> blocks(&g.c->passArena);
    BuildPostOrder(withSequencing, g.cfg, &blocks);
    return Names(blocks);
  };
  // Without the sequencing edge B1 ~> B2 nothing puts B2 below B1. With it B2 has to be finished
  // first, so the two change places. The blocks of func1 come before those of main.
  EXPECT_EQ(order(false), "5 4 3 1 2 0");
  EXPECT_EQ(order(true), "5 4 3 2 1 0");
  EXPECT_EQ(Frontiers(g, false, true), "1: 3, 2: 3");

  Vector<SCBlock*> part(&g.c->passArena);
  EXPECT_EQ(BuildRegionPostOrder(false, g[2], g[2], &part), 1u);
  // Counts just the three blocks of this call, though the list already holds one. B3 gets in
  // through B1, not through the exit B2.
  EXPECT_EQ(BuildRegionPostOrder(true, g[1], g[2], &part), 3u);
  EXPECT_EQ(Names(part), "2 3 2 1") << "the exit is not left, and the order is appended";
}

TEST(ScCfg, DominatorFrontiers) {
  for (const Order& order : kOrders) {
    Graph g(FindShape(order.shape).text);
    EXPECT_EQ(Frontiers(g, false, false), order.frontiers) << order.shape;
    EXPECT_EQ(Frontiers(g, false, true), order.withThemselves) << order.shape;
  }
}

// ---- edits, at every place of every shape ----

// Calls `edit` for each instruction of each shape, and with none for each block, on a fresh graph.
template <class Edit>
void ForEachPlace(Edit&& edit) {
  for (const Shape& shape : kShapes) {
    // This copy is only walked for its ids and counts. The edit gets a fresh graph parsed from the
    // same text, so ids and places agree.
    const Graph whole(shape.text);
    for (const SCBlock* block : whole.cfg->blocks) {
      const int count = static_cast<int>(block->insts.TraverseAllToCount());
      // The place one past the last instruction stands for null, so an empty block is tried once
      // as well.
      for (int place = 0; place <= count; ++place) {
        Graph g(shape.text);
        SCInst* inst = place < count ? g.Inst(block->id, place) : nullptr;
        // Phis have to stay together at the start of their block, so no edit is tried in front of
        // one.
        if (inst && inst->IsPhi()) continue;
        SCOPED_TRACE(std::string(shape.name) + ", B" + std::to_string(block->id) + ", instruction " +
                     std::to_string(place));
        edit(g, g[block->id], inst);
      }
    }
  }
}

TEST(ScCfg, SequencingEdgesMakeJoinsForTheStandaloneFrontiers) {
  Graph g("B0 -> B1, B2\n s_cbranch_execz B2\nB1 -> B3 ~> B2\nB2 -> B3\nB3");
  for (const bool withSequencing : {false, true}) {
    Vector<Vector<SCBlock*>*> frontiers(&g.cfg->compiler->passArena);
    CalculateDominatorFrontiers(withSequencing, g.cfg, &frontiers);
    EXPECT_TRUE(frontiers[1]->Contains(g[3]));
    // With the sequencing edge B2 can be reached from B0 and from B1, which makes it a join.
    // Without it B2 has B0 as its one predecessor. The entry dominates all blocks and so has no
    // frontier.
    EXPECT_EQ(frontiers[1]->Contains(g[2]), withSequencing);
    EXPECT_EQ(frontiers[0], nullptr);
  }
}

TEST(ScCfg, SplittingKeepsTheGraphSound) {
  ForEachPlace([](Graph& g, SCBlock* block, SCInst* inst) {
    // Ids from here on belong to new blocks. A split may return a block that was there before, and
    // then the checks on the fresh pair don't apply.
    const uint32_t lastId = g.cfg->NumBlockIds();
    SCBlock* behind = g.cfg->SplitBlockBefore(block, inst);
    EXPECT_EQ(g.Faults(), "");
    EXPECT_EQ(g.PostDominatorFaults(), "");
    EXPECT_EQ(behind->NumPreds(), 1u);
    EXPECT_TRUE(!inst || behind->insts.First() == inst);
    // Either nothing had to be split off, or the block behind is entered from the old one.
    EXPECT_TRUE(behind == block || behind->GetPredecessor(0) == block);
    if (behind->id < lastId) return;
    EXPECT_EQ(block->NumSuccs(), 1u);
    EXPECT_EQ(block->Next(), behind);
  });
}

TEST(ScCfg, FusingUndoesSplitting) {
  int fused = 0;
  ForEachPlace([&](Graph& g, SCBlock* block, SCInst* inst) {
    const std::string before = ToText(*g.cfg);
    const uint32_t lastId = g.cfg->NumBlockIds();
    if (g.cfg->SplitBlockBefore(block, inst)->id < lastId) return;
    // Not all splits can be undone, as fusing has its own conditions. The count at the end makes
    // sure that enough of them were.
    if (!FuseAdjacentBlocks(block)) return;
    ++fused;
    EXPECT_EQ(ToText(*g.cfg), before);
    EXPECT_EQ(g.Faults(), "");
    EXPECT_EQ(g.PostDominatorFaults(), "");
  });
  EXPECT_GT(fused, 20);
}

TEST(ScCfg, BlocksOnEdgesKeepTheGraphSound) {
  for (const Shape& shape : kShapes) {
    const Graph whole(shape.text);
    for (const SCBlock* from : whole.cfg->blocks) {
      for (const SCBlock* to : from->succs) {
        for (const bool afterFrom : {false, true}) {
          SCOPED_TRACE(std::string(shape.name) + ToText(*from) + (afterFrom ? " after " : " before ") +
                       std::to_string(to->id));
          Graph g(shape.text);
          SCBlock* a = g[from->id];
          SCBlock* b = g[to->id];
          // The new block has to take over the slots of both ends: phi sources go by the
          // predecessor's index, and a branch tells its ways apart by the successor's.
          const int out = a->WhichSuccessor(b);
          const int in = b->WhichPredecessor(a);
          SCBlock* mid = CreateBlockOnEdge(a, b, afterFrom);
          EXPECT_EQ(a->WhichSuccessor(mid), out);
          EXPECT_EQ(b->WhichPredecessor(mid), in);
          // The flag chooses the place in the layout, directly behind the start of the edge or
          // directly before its end.
          EXPECT_EQ(afterFrom ? mid->Prev() : mid->Next(), afterFrom ? a : b);
          EXPECT_EQ(VerifyValues(*g.cfg) + VerifyDominators(*g.cfg, false) + VerifyDominators(*g.cfg, true),
                    "");
        }
      }
    }
  }
}

std::string RandomGraph(std::mt19937& random) {
  // Gives 3 to 11 blocks. Targets start at B1, so the entry has no predecessors, and the last
  // block has no successors.
  const uint32_t last = 2 + random() % 9;
  const auto target = [&] { return " B" + std::to_string(1 + random() % last); };
  std::string text;
  for (uint32_t i = 0; i < last; ++i) {
    const std::string first = random() % 3 ? " B" + std::to_string(i + 1) : target();
    const std::string second = target();
    // A second target equal to the first is dropped, since an edge is there just once.
    text += "B" + std::to_string(i) + " ->" + first + (random() % 2 && first != second ? "," + second : "");
    // Two instructions per block let a split before the last one leave something on both sides.
    text += "\n vt1 = v_mov_b32 #1\n vt2 = v_mov_b32 #2\n";
  }
  return text + "B" + std::to_string(last);
}

TEST(ScCfg, EditsOfRandomGraphsKeepTheirTreesRight) {
  // A fixed seed gives the same sequence of numbers in each run.
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    const std::string text = RandomGraph(random);
    Graph g(text.c_str());
    // Random edges needn't form nested ifs and loops, so the graph mustn't claim that they do.
    g.cfg->structured = false;
    for (int edit = 0; edit < 12; ++edit) {
      SCBlock* block = g.cfg->blocks.First();
      for (uint32_t steps = random() % 12; steps > 0 && block->Next(); --steps) block = block->Next();
      // A block without successors has no edge to put a block on, so choice 0 falls to fusing
      // there.
      const uint32_t choice = random() % 3;
      if (choice == 0 && block->NumSuccs())
        CreateBlockOnEdge(block, block->succs[random() % block->NumSuccs()], random() % 2);
      else if (choice == 1)
        g.cfg->SplitBlockBefore(block, random() % 2 ? block->insts.Last() : nullptr);
      else
        FuseAdjacentBlocks(block);
      // Checked after each edit and ended at the first fault, because further edits of a broken
      // graph would tell nothing.
      ASSERT_EQ(VerifyCFG(*g.cfg) + VerifyDominators(*g.cfg, false) + VerifyDominators(*g.cfg, true), "")
          << text;
    }
  }
}

// ---- what an edit does ----

TEST(ScCfg, BranchesMoveWithTheirEdges) {
  Graph g(R"(
    B0 -> B1, B2  if exit B3
      vt1 = v_mov_b32 #1
      if_th_bit1 b1
    B1 -> B3
    B2 -> B3
    B3 (B2, B1) -> B4
      vt2 = phi vt1, vt1
    B4
  )");
  // Null splits before the branch, so if_th_bit1 and the note about its exit go to B5 with the two
  // edges. B6 takes B1's place among the predecessors of B3, which keeps the order of the phi's
  // sources.
  g.cfg->SplitBlockBefore(g[0], nullptr);
  g.cfg->SplitBlockBefore(g[1], nullptr);
  EXPECT_EQ(ToText(*g.cfg), R"(main:
B0 -> B5
  vt1 = v_mov_b32 #1
B5 (B0) -> B1, B2  if exit B3
  if_th_bit1 b1
B1 (B5) -> B6
B6 (B1) -> B3
B2 (B5) -> B3
B3 (B2, B6) -> B4
  vt2 = phi vt1, vt1
B4 (B3)
)");
}

TEST(ScCfg, CallsStayWithTheirCallSites) {
  Graph g(R"(
    main:
    B0 -> B1  calls func1
      vt1 = v_mov_b32 #1
      call _, _
    B1
    func1:
    B2 -> B3
    B3
  )");
  FuncRegion* func = g.cfg->functions.Last();
  // The call moves to the new block, and the links in both directions, callSites and calledFunc,
  // have to follow it.
  SCBlock* call = g.cfg->SplitBlockBefore(g[0], g[0]->insts.Last());
  EXPECT_EQ(func->callSites[0], call);
  EXPECT_EQ(call->calledFunc, func);
  EXPECT_EQ(g[0]->calledFunc, nullptr);
  EXPECT_FALSE(FuseAdjacentBlocks(g[0]));

  AddEdge(g[0], g[1]);  // so that the block behind the call has to be made
  SCBlock* behind = g.cfg->SplitBlockBefore(call, nullptr);
  // Unlike a branch, a call isn't moved by a split at the end: it stays, and the new block is
  // empty.
  EXPECT_FALSE(behind->HasInstructions());
  EXPECT_EQ(func->callSites.size(), 1u);
  EXPECT_EQ(func->callSites[0], call);
}

TEST(ScCfg, WhatTellsBlocksApartForbidsFusing) {
  struct Case {
    const char* text;  // B1 may take in B2, or not
    bool fuses;
  };
  // After the plain chain, the cases bring in turn a second successor of B1, a second predecessor
  // of B2, no edge between the two, the exit, a different residency mark, a branch at the end of
  // B1, a phi in B2, and a loop that starts at B2.
  const Case cases[] = {
      {"B0 -> B1\nB1 -> B2\nB2 -> B3\nB3", true},
      {"B0 -> B1\nB1 -> B2, B3\nB2 -> B3\nB3", false},
      {"B0 -> B1, B2\nB1 -> B2\nB2 -> B3\nB3", false},
      {"B0 -> B1\nB1 -> B3\nB2 -> B3\nB3", false},
      {"B0 -> B1\nB1 -> B2\nB2", false},  // the function's exit stays
      {"B0 -> B1\nB1 -> B2  non_residential\nB2 -> B3\nB3", false},
      {"B0 -> B1\nB1 -> B2\n s_branch B2\nB2 -> B3\nB3", false},
      {"B0 -> B1\nB1 -> B2\nB2 -> B3\n vt1 = phi vt2\nB3", false},
      {"B0 -> B1\nB1 -> B2\nB2 -> B3  loop footer B3 exit B4\nB3 -> B2\nB4 -> B5\nB5", false},
  };
  for (const Case& c : cases) {
    Graph g(c.text);
    EXPECT_EQ(FuseAdjacentBlocks(g[1]), c.fuses) << c.text;
    // A fused block can't be found by its id any more.
    EXPECT_EQ(g[2] == nullptr, c.fuses) << c.text;
  }
}

TEST(ScCfg, EdgesAreAddedOnceAndReplacedInPlace) {
  Graph g("B0 -> B1, B2\nB1 -> B3\nB2 -> B3\nB3");
  // This edge is already there and the next one never was, so both calls leave the lists as they
  // are.
  AddEdge(g[0], g[1]);
  RemoveEdge(g[1], g[2]);
  EXPECT_EQ(Names(g[0]->succs), "1 2");
  EXPECT_EQ(g[0]->GetSuccessor(-1), nullptr);
  EXPECT_EQ(g[0]->GetSuccessor(2), nullptr);
  EXPECT_EQ(g[0]->WhichSuccessor(g[3]), -1);

  // The edge keeps slot 0 among B0's successors, while B3 gets its new predecessor at the end.
  MoveEdgeEnd(g[0], g[1], g[3]);
  EXPECT_EQ(Names(g[0]->succs), "3 2");
  EXPECT_EQ(Names(g[3]->preds), "1 2 0");
  EXPECT_EQ(Names(g[1]->preds), "");
  // Moving the start to where it already is changes nothing.
  MoveEdgeStart(g[3], g[1], g[1]);
  EXPECT_EQ(Names(g[3]->preds), "1 2 0");
  MoveEdgeStart(g[2], g[0], g[1]);
  EXPECT_EQ(Names(g[1]->succs), "3 2");
  EXPECT_EQ(VerifyCFG(*g.cfg), "");
}

TEST(ScCfg, InstructionsFindTheirPlace) {
  Graph g(R"(
    B0 -> B1
    B1 -> B1, B2
      vt1 = phi vt2, vt2
      if_th_bit1 b1
    B2
  )");
  const auto move = [&] { return MakeSCInst(g.c, op::v_mov_b32); };
  g[1]->InsertAfterPhis(move());
  g[1]->InsertBeforeCF(move());
  // With neither phis nor a branch in B0, both ways of inserting must still work.
  g[0]->InsertAfterPhis(move());
  g[0]->InsertBeforeCF(move());
  std::string order;
  for (const SCInst* inst : g[1]->insts) order += std::string(inst->Info().mnemonic) + " ";
  EXPECT_EQ(order, "phi v_mov_b32 v_mov_b32 if_th_bit1 ");
  EXPECT_EQ(g[0]->insts.TraverseAllToCount(), 2u);

  SCInst* branch = g[1]->GetCFInst();
  g[1]->Remove(branch);
  EXPECT_TRUE(branch->Has(SCINST_REMOVED));
  // A removed instruction still knows its block, although the block no longer lists it.
  EXPECT_EQ(branch->block, g[1]);
  EXPECT_EQ(g[1]->GetCFInst(), nullptr);
}

TEST(ScCfg, DeletedBlocksTakeTheirRootsAlong) {
  Graph g("B0 -> B1\nB1\n s_endpgm #0");
  SCInst* root = g[1]->insts.First();
  EXPECT_TRUE(g.cfg->IsInRootSet(root));
  // The block loses its edge before it is deleted, and its s_endpgm must leave the root set with
  // it.
  RemoveEdge(g[0], g[1]);
  g[1]->RemoveAndDelete();
  EXPECT_FALSE(g.cfg->IsInRootSet(root));
  // The id of the deleted block isn't handed out again.
  EXPECT_EQ(g.cfg->CreateBlockAtEnd()->id, 2u);
}

}  // namespace
