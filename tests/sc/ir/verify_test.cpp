/*
 * Damages a sound graph in one way at a time and checks which fault the verifier tells first. Each
 * entry of kDamages pairs that fault with a function that does the damage. The test parses kSound
 * anew for every entry, so no damage carries over to the next.
 */
#include <gtest/gtest.h>

#include "sc/ir/shapes.h"

using namespace sc;

namespace {

// The damages rely on this shape. B3 leaves the loop and B4 stays, so vt5 reaches B6 but neither
// B4 nor the loop's phi. B2 lies on both ways and may define vt4 for the next round.
constexpr const char* kSound = R"(
  B0 -> B1
    vt1 = v_mov_b32 #1
    vt2 = v_mov_b32 vt1
  B1 (B0, B5) -> B2  loop footer B5 exit B6
    vt3 = phi vt2, vt4
  B2 -> B3, B4  break_if stay B4
    vt4 = v_mov_b32 vt3
    if_th_bit1 b1
  B3 -> B6
    vt5 = v_mov_b32 vt4
  B4 -> B5
  B5 -> B1
  B6 -> B7
    vt6 = v_mov_b32 vt5
  B7
    s_endpgm #0
)";

struct Damage {
  const char* fault;  // the first that is told
  void (*damage)(Graph& g);
};

// The first entry does nothing and expects no fault, which shows that kSound itself passes. Where
// the edge from B0 is cut, the phi loses its source as well, so that their numbers still agree.
const Damage kDamages[] = {
    {"", [](Graph&) {}},

    {"B0 -> B1: unknown to B1", [](Graph& g) { g[1]->preds.RemoveAt(0), g.Inst(1, 0)->RemoveSrcOperand(0); }},
    {"B0 <- B7: unknown to B7", [](Graph& g) { g[0]->preds.push_back(g[7]); }},
    {"B0 -> B1: twice", [](Graph& g) { g[0]->succs.push_back(g[1]); }},
    {"B0 ..> B2: unknown to B2", [](Graph& g) { g[0]->seqSuccs.push_back(g[2]); }},
    {"B6 -> B7: not in the layout", [](Graph& g) { g[7]->DListNode::Remove(); }},

    {"B0: v_mov_b32 believes to be in B3", [](Graph& g) { g.Inst(0, 0)->block = g[3]; }},
    {"B0: v_mov_b32 believes to be removed", [](Graph& g) { g.Inst(0, 0)->Set(SCINST_REMOVED); }},
    {"B1: phi has 1 sources for 2 predecessors", [](Graph& g) { g.Inst(1, 0)->RemoveSrcOperand(1); }},
    {"B1: phi stands behind v_mov_b32",
     [](Graph& g) {
       SCInst* move = g.Inst(0, 0);
       g[0]->Remove(move);
       g[1]->Insert(move);
     }},
    {"B2: if_th_bit1 stands before v_mov_b32",
     [](Graph& g) {
       // Append puts the move behind the test that has to end the block.
       SCInst* move = g.Inst(0, 1);
       g[0]->Remove(move);
       g[2]->Append(move);
     }},

    {"B4: in the if at B2, but the loop at B1 is open",
     [](Graph& g) { g[3]->region = g[2]->region, g[2]->region->footer = g[3]; }},
    {"B4: in no region", [](Graph& g) { g[4]->region = nullptr; }},
    {"the loop at B1 has depth 4 in depth 0", [](Graph& g) { g[1]->region->AsWhileLoop()->depth = 4; }},
    {"the if at B2 has 1 successors instead of 2", [](Graph& g) { RemoveEdge(g[2], g[4]); }},
    {"B5 -> B7: leaves the loop at B1 before its end", [](Graph& g) { AddEdge(g[5], g[7]); }},
    {"B0 -> B4: enters the if at B2 behind its header", [](Graph& g) { AddEdge(g[0], g[4]); }},
    {"B7 -> B7: goes back without a loop", [](Graph& g) { AddEdge(g[7], g[7]); }},

    {"B0: v_mov_b32 reads vt1, which has no definition", [](Graph& g) { g[0]->Remove(g.Inst(0, 0)); }},
    {"B0: v_mov_b32 reads vt1 before B0 defines it",
     [](Graph& g) {
       SCInst* move = g.Inst(0, 0);
       g[0]->Remove(move);
       g[0]->Append(move);
     }},
    {"B2: v_mov_b32 reads vt5 before B3 defines it",
     [](Graph& g) { g.Inst(2, 0)->SetSrcOperand(0, g.Inst(3, 0)->Dst()); }},
    {"B1: phi reads vt5 from B5, which B3 does not reach",
     [](Graph& g) { g.Inst(1, 0)->SetSrcOperand(1, g.Inst(3, 0)->Dst()); }},

    {"B4: below B3 instead of B2",
     [](Graph& g) {
       // The tree stays consistent in itself here, but B4 can be reached without passing B3.
       RemoveDomRelation(g[2], g[4]);
       AddDomRelation(g[3], g[4]);
     }},
    {"B4: listed 0 times below B2",
     [](Graph& g) {
       // Removing the relation clears both directions. Setting the parent again leaves just the
       // list of children wrong.
       RemoveDomRelation(g[2], g[4]);
       g[4]->dom.parent = g[2];
     }},
};

TEST(ScVerify, EachFaultIsNamed) {
  for (const Damage& damage : kDamages) {
    Graph g(kSound);
    ASSERT_TRUE(g.cfg->structured);
    damage.damage(g);
    const std::string faults = g.Faults();
    // Later lines may be consequences of the same damage and aren't compared. Without a line
    // break, substr takes the whole string, so no faults give "".
    EXPECT_EQ(faults.substr(0, faults.find('\n')), damage.fault);
  }
}

}  // namespace
