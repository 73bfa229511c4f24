/*
 * Tests the functions that insert ifs, loops and breaks into a finished graph, and the passes
 * built on such changes. Most tests follow one pattern: build a Graph, change it, require Faults()
 * to be empty, and compare the printed text where the exact result matters. Two of them try every
 * structured shape at each of its places. The rest cover loops over non-uniform operands, loads of
 * descriptors, and the removal of a loop header's exit edge.
 */
#include "sc/ir/structure.h"

#include <gtest/gtest.h>

#include "sc/ir/print.h"
#include "sc/ir/shapes.h"

using namespace sc;

namespace {

TEST(ScStructure, IfsNestInTheirArms) {
  Graph g("B0 -> B1\n vt1 = v_mov_b32 #1\n vt2 = v_mov_b32 vt1\nB1");
  // Splits B0 before vt2, which moves to the new block behind the if.
  IfThenElse* region = InsertIfThenElseBefore(g[0], g.Inst(0, 1));
  // Null in place of an instruction means the end of the block, here of the first arm.
  InsertIfThenElseBefore(region->header->GetSuccessor(0), nullptr);
  EXPECT_EQ(g.Faults(), "");
  // B2 and B7 take over what followed the two places of insertion, B3 to B6 are the outer if, and
  // B8 to B11 the inner one. B7 inherits the edge to the outer footer B6.
  EXPECT_EQ(ToText(*g.cfg), R"(main:
B0 -> B3
  vt1 = v_mov_b32 #1
B3 (B0) -> B4, B5  if exit B6
B4 (B3) -> B8
B8 (B4) -> B9, B10  if exit B11
B9 (B8) -> B11
B10 (B8) -> B11
B11 (B10, B9) -> B7
B7 (B11) -> B6
B5 (B3) -> B6
B6 (B5, B7) -> B2
B2 (B6) -> B1
  vt2 = v_mov_b32 vt1
B1 (B2)
)");
}

TEST(ScStructure, InsertsKeepEveryShapeSound) {
  for (const Shape& shape : kShapes) {
    if (!shape.structured) continue;
    // This copy stays unchanged and only supplies the blocks and places to try. Each insertion
    // gets a graph of its own, in which the block is found again by its id.
    const Graph whole(shape.text);
    for (const SCBlock* block : whole.cfg->blocks) {
      const int count = static_cast<int>(block->insts.TraverseAllToCount());
      // One place more than there are instructions: the last stands for the end of the block and
      // is passed as null.
      for (int place = 0; place <= count; ++place) {
        SCOPED_TRACE(std::string(shape.name) + " " + std::to_string(place) + " in " + ToText(*block));
        Graph g(shape.text);
        SCInst* inst = place < count ? g.Inst(block->id, place) : nullptr;
        // Phis have to stay at the start of their block, so nothing may be inserted before one.
        if (inst && inst->IsPhi()) continue;
        // Taken from the region behind the block and not from the block's own depth. The block
        // behind an outermost loop counts as depth 1 itself, but a loop inserted there lies
        // outside that loop and gets depth 1, not 2.
        const uint32_t depth = block->GetRegionBehind()->LoopDepth();
        WhileLoop* loop = InsertLoopBefore(g[block->id], inst, false);
        InsertIfBreakBefore(loop, loop->header->GetSuccessor(0), nullptr);
        EXPECT_EQ(g.Faults(), "");
        EXPECT_EQ(loop->depth, depth + 1);
        // Inserts once more at the exit of the new loop, which shows that a fresh region can
        // itself be built upon.
        InsertIfThenElseBefore(loop->exit, nullptr);
        EXPECT_EQ(g.Faults(), "");
      }
    }
  }
}

TEST(ScStructure, ForksLeadToWhatIsInserted) {
  Graph g(R"(
    B0 -> B1, B2
      s_cbranch_fork b1, B2
    B1 -> B3
    B2 -> B3
      vt1 = v_mov_b32 #1
    B3
  )");
  const IfThenElse* region = InsertIfThenElseBefore(g[2], g.Inst(2, 0));
  // The fork names its target twice, as a label operand and as a successor edge. Both have to move
  // to the new header; if one stayed behind, the instruction and the graph would disagree.
  EXPECT_EQ(g.Inst(0, 0)->GetSrcOperand(1)->Label(), region->header);
  EXPECT_EQ(g[0]->GetSuccessor(1), region->header);
  EXPECT_EQ(g.Faults(), "");
}

// ---- operands that have to be uniform ----

TEST(ScStructure, LoopsOverTheValuesOfAnOperand) {
  Graph g(R"(
    B0 -> B1
      vt1:16 = merge vt2, vt3, vt4, vt5
      vt6 = v_receivelane_b32 vt2, vt1[4:12]
      vt7 = v_mov_b32 vt6
    B1
  )");
  SCInst* inst = g.Inst(0, 1);
  // Source 1 is vt1[4:12], 12 bytes from byte 4 on. The loop reads its three dwords from the first
  // lane, merges them into st3 and compares that with the original, 8 bytes and then 4. Lanes that
  // agree run the instruction in B8 and leave through the break; the others go round again.
  EXPECT_TRUE(ExpandNonUniformInst(inst, 1, false));
  EXPECT_FALSE(ExpandNonUniformInst(inst, 1, false)) << "the operand is uniform now";
  EXPECT_EQ(g.Faults(), "");
  EXPECT_EQ(ToText(*g.cfg), R"(main:
B0 -> B3
  vt1:16 = merge vt2, vt3, vt4, vt5
B3 (B0, B5) -> B4  loop footer B5 exit B6
B4 (B3) -> B7
  st0 = v_readfirstlane_b32 vt1[4:4]
  st1 = v_readfirstlane_b32 vt1[8:4]
  st2 = v_readfirstlane_b32 vt1[12:4]
  st3:12 = merge st0, st1, st2
  b0 = v_cmp_u64.eq st3:8, vt1[4:8]
  b1 = v_cmp_u32.eq st3[8:4], vt1[12:4]
  b2 = s_and_b64 b0, b1
B7 (B4) -> B8, B9  break_if stay B9
  if_th_bit1 b2
B8 (B7) -> B6
  vt6 = v_receivelane_b32 vt2, st3:12
B9 (B7) -> B5
B5 (B9) -> B3
B6 (B8) -> B2
B2 (B6) -> B1
  vt7 = v_mov_b32 vt6
B1 (B2)
)");
}

TEST(ScStructure, ExpandedInstructionsStillReachTheirReaders) {
  int expanded = 0;
  for (const Shape& shape : kShapes) {
    if (!shape.structured) continue;
    const Graph whole(shape.text);
    for (const SCBlock* block : whole.cfg->blocks) {
      for (int place = 0; place < static_cast<int>(block->insts.TraverseAllToCount()); ++place) {
        SCOPED_TRACE(std::string(shape.name) + " " + std::to_string(place) + " in " + ToText(*block));
        Graph g(shape.text);
        SCInst* inst = g.Inst(block->id, place);
        if (!inst->IsAlu()) continue;
        // Adds 1 where the operand had to be expanded. Where it was left alone the graph still has
        // to be sound.
        expanded += ExpandNonUniformInst(inst, 0, false);
        EXPECT_EQ(g.Faults(), "");
      }
    }
  }
  // Keeps the test from passing without having expanded anything.
  EXPECT_GE(expanded, 15);
}

TEST(ScStructure, LoadsDescriptorsOfWhichOnlyTheAddressIsKnown) {
  Graph g(R"(
    B0 -> B1
      vt1:8 = merge vt2, vt3
      vt4 = buffer_load_dword vt2, vt1:8, #0, uav0
      vt5 = buffer_load_dword vt2, st1:16, #0, uav0
      vt6 = buffer_load_dword vt2, st2:8, #0, uav0
    B1
  )");
  // 16 is the size in bytes that a full descriptor has. vt1:8 is shorter and so taken as an
  // address, and since it sits in a vector register, each half goes through v_readfirstlane_b32
  // before the load.
  EXPECT_TRUE(ExpandDescriptorLoad(g.Inst(0, 1), 1, 16));
  // Counted from the end, because the first expansion put instructions in front and shifted the
  // places.
  EXPECT_FALSE(ExpandDescriptorLoad(g[0]->insts.Last()->Prev(), 1, 16)) << "it is a descriptor";
  // st2:8 is scalar already, so a single s_load_dword is enough.
  EXPECT_TRUE(ExpandDescriptorLoad(g[0]->insts.Last(), 1, 16));
  EXPECT_EQ(g.Faults(), "");
  // Only the two rewritten loads are marked exec_dependent; vt5 had its descriptor and stays as it
  // was.
  EXPECT_EQ(ToText(*g[0]), R"(B0 -> B1
  vt1:8 = merge vt2, vt3
  st3 = v_readfirstlane_b32 vt1
  st4 = v_readfirstlane_b32 vt1[4:4]
  st5:8 = merge st3, st4
  st6:16 = s_load_dword st5:8, #0
  vt4 = buffer_load_dword vt2, st6:16, #0, uav0 {exec_dependent}
  vt5 = buffer_load_dword vt2, st1:16, #0, uav0
  st7:16 = s_load_dword st2:8, #0
  vt6 = buffer_load_dword vt2, st7:16, #0, uav0 {exec_dependent}
)");
}

// ---- the exit edge of a loop's header ----

TEST(ScStructure, RemovesTheHeadersWayOutOfALoopWithOneBreak) {
  struct Case {
    const char* what;
    const char* text;
    const char* behindTheLoop;  // null: nothing changes
  };
  // In the two cases that change, the phi behind the loop loses the source that came over the
  // removed edge: "phi vt3, vt4" becomes "phi vt4". The edge stays where the header branches on a
  // condition, and where it is the only way out, since the loop could then never end.
  const Case cases[] = {
      {"an edge from the header", FindShape("loop with a way out of its header").text,
       "B5 (B3) -> B7\n  vt5 = phi vt4\n  vt6 = v_mov_b32 vt5\n"},
      {"a block on the edge", R"(
        B0 -> B1
          vt1 = v_mov_b32 #1
        B1 (B0, B4) -> B2, B8  loop footer B4 exit B5
        B2 -> B3, B6  break_if stay B6
          vt2 = v_mov_b32 vt1
          if_th_bit1 b1
        B3 -> B5
        B6 -> B4
        B4 -> B1
        B8 -> B5
        B5 (B3, B8) -> B7
          vt3 = phi vt2, vt1
        B7
      )",
       "B5 (B3) -> B7\n  vt3 = phi vt2\n"},
      {"a header that decides", R"(
        B0 -> B1
        B1 (B0, B4) -> B2, B5  loop footer B4 exit B5
          if_th_bit1 b2
        B2 -> B3, B6  break_if stay B6
          if_th_bit1 b1
        B3 -> B5
        B6 -> B4
        B4 -> B1
        B5 -> B7
        B7
      )",
       nullptr},
      {"no other way out", "B0 -> B1\nB1 -> B2, B3  loop footer B2 exit B3\nB2 -> B1\nB3 -> B4\nB4", nullptr},
      {"no way out of the header", FindShape("loop with two exits").text, nullptr},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    Graph g(c.text);
    // Stops at a faulty input, whose faults would otherwise be blamed on the pass.
    ASSERT_EQ(g.Faults(), "");
    const std::string before = ToText(*g.cfg);
    EXPECT_EQ(RemoveWhileLoopExtraEdge(g.cfg), c.behindTheLoop != nullptr);
    EXPECT_EQ(g.Faults(), "");
    // A changed graph is compared only at B5, so every case that expects a change has to give the
    // block behind its loop that id. The others must print exactly as before.
    if (c.behindTheLoop)
      EXPECT_EQ(ToText(*g[5]), c.behindTheLoop);
    else
      EXPECT_EQ(ToText(*g.cfg), before);
  }
}

}  // namespace
