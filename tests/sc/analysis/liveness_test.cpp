#include "sc/analysis/liveness.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "sc/analysis/liveness_solver.h"
#include "sc/analysis/random_graph.h"
#include "sc/analysis/standalone_liveness.h"
#include "sc/ir/print.h"
#include "sc/ir/shapes.h"
#include "sc/target/target_info.h"

using namespace sc;

namespace {

// "block: live at its start > live at its end", for blocks with something live.
template <class Adapter>
std::string Live(Adapter& adapter) {
  std::set<std::tuple<SCRegType, int32_t, const SCOperand*>> values;
  for (const SCBlock* block : adapter.Blocks())
    for (const SCInst* inst : block->insts)
      for (const SCInst::src_desc& src : inst->Srcs())
        if (adapter.FirstUnit(src.operand) != adapter.kNoUnit)
          values.insert({src.operand->kind, src.operand->num, src.operand});
  const auto names = [&](const LiveSet& set) {
    std::string text;
    for (const auto& [kind, num, value] : values)
      if (set.Has(adapter.FirstUnit(value))) text += " " + ToText(*value);
    return text;
  };
  std::string text;
  for (SCBlock* block : adapter.Blocks().end()[-1]->cfg->blocks) {
    const BlockLiveness* sets = adapter.Sets(block);
    if (!sets || (sets->liveIn.IsEmpty() && sets->liveOut.IsEmpty())) continue;
    text += (text.empty() ? "" : ", ") + std::to_string(block->id) + ":" + names(sets->liveIn) + " >" +
            names(sets->liveOut);
  }
  return text;
}

std::string Live(const Graph& g, bool scalars) {
  StandaloneLivenessAdapter adapter(&g.cfg->compiler->passArena, g.cfg->functions.First(), scalars);
  BuildLiveness(adapter);
  return Live(adapter);
}

// "scalars/vectors" of each block.
std::string Pressures(const Graph& g, bool all = false) {
  Vector<Pressure> pressures(&g.cfg->compiler->passArena);
  ComputeBlockPressureForCFG(g.cfg, &pressures, all);
  std::string text;
  for (const Pressure& pressure : pressures)
    text +=
        (text.empty() ? "" : " ") + std::to_string(pressure.scalars) + "/" + std::to_string(pressure.vectors);
  return text;
}

TEST(ScLiveness, IsRightForEachShapeOfGraph) {
  const struct {
    const char* shape;
    const char* vectors;
    const char* scalars;
    const char* pressures;  // by block id
  } cases[] = {
      {"nested ifs", "0: vt1 >, 1: > vt2, 2: vt2 > vt3, 3: vt3 >, 5: vt2 >", "0: > b1, 1: b1 > b1, 2: b1 >",
       "2/1 2/1 2/2 0/1 0/1 0/1 0/0 0/0 0/0"},
      {"loop with two exits",
       "1: > vt3, 2: vt3 > vt4, 3: vt4 >, 4: vt4 > vt4 vt6, 5: vt4 vt6 > vt4 vt6, 6: vt4 >, 8: vt6 > vt6, "
       "9: vt6 >",
       "0: > b1, 1: b1 > b1, 2: b1 > b1, 4: b1 > b1, 5: b1 > b1, 8: b1 > b1, 9: b1 > b1",
       "2/1 2/1 2/1 0/1 2/2 2/2 0/1 0/0 2/1 2/1 0/0 0/0"},
      {"loop with two entries", "2: > vt5, 3: vt5 >", "0: > b1, 1: b1 > b1, 2: b1 > b1, 3: b1 > b1",
       "2/1 2/1 2/1 2/1 0/0"},
      {"unreachable block", "0: vt1 >", "", "0/1 0/1 0/0 0/0 0/0"},
  };
  for (const auto& test : cases) {
    Graph g(FindShape(test.shape).text);
    EXPECT_EQ(Live(g, false), test.vectors) << test.shape;
    EXPECT_EQ(Live(g, true), test.scalars) << test.shape;
    EXPECT_EQ(Pressures(g), test.pressures) << test.shape;
  }
}

TEST(ScLiveness, ValuesOfOneBlockCountOnRequest) {
  const Graph g(R"(
B0 -> B1
  vt1 = v_mov_b32 #1
  vt2 = v_mov_b32 #2
  vt3 = v_add_i32 vt1, vt2
B1
  vt4 = v_mov_b32 vt3
  vt5 = v_mov_b32 vt4)");
  EXPECT_EQ(Pressures(g), "0/1 0/1");
  EXPECT_EQ(Pressures(g, true), "0/2 0/1");
}

// Looks for a path from the block's start to a read of the register that no write stands on.
bool IsReadBehind(const SCBlock* start, int32_t reg) {
  std::set<const SCBlock*> seen = {start};
  std::vector<const SCBlock*> open = {start};
  while (!open.empty()) {
    const SCBlock* block = open.back();
    open.pop_back();
    bool written = false;
    for (const SCInst* inst : block->insts) {
      if (inst->GetSrcOperand(0)->num == reg) return true;
      if ((written = inst->Dst()->num == reg)) break;
    }
    for (const SCBlock* succ : block->succs)
      if (!written && seen.insert(succ).second) open.push_back(succ);
  }
  return false;
}

TEST(ScLiveness, RegistersInRandomGraphs) {
  constexpr uint32_t kRegisters = 6;
  std::mt19937 random(1);
  const auto code = [&] {
    std::string text;
    for (uint32_t i = random() % 3; i > 0; --i) {
      const uint32_t to = random() % kRegisters;
      text += " v" + std::to_string(to) + " = v_mov_b32 v" + std::to_string(random() % kRegisters) + "\n";
    }
    return text;
  };
  for (int round = 0; round < 200; ++round) {
    const std::string text = RandomGraph(random, 3 + random() % 20, code);
    Graph g(text.c_str());
    StandaloneLivenessAdapter adapter(&g.c->passArena, g.cfg->functions.First(), false);
    BuildLiveness(adapter);
    for (SCBlock* block : adapter.Blocks()) {
      for (uint32_t reg = 0; reg < adapter.NumUnits(); ++reg) {
        const auto isReadBehind = [&](const SCBlock* b) {
          return IsReadBehind(b, static_cast<int32_t>(reg));
        };
        const BlockLiveness& sets = *adapter.Sets(block);
        ASSERT_EQ(sets.liveIn.Has(reg), isReadBehind(block)) << "v" << reg << " at B" << block->id << "\n"
                                                             << text;
        ASSERT_EQ(sets.liveOut.Has(reg), std::any_of(block->succs.begin(), block->succs.end(), isReadBehind));
      }
    }
  }
}

TEST(ScLiveness, CountsWhatIsReadOfWideValues) {
  Graph g(R"(
    B0 -> B1
      vt1:16 = merge #1, #2, #3, #4
      s7 = s_mov_b32 #1
    B1
      vt2 = v_mov_b32 vt1[4:4]
      vt3 = v_add_f64 vt1[8:8], s4:8
  )");
  StandaloneLivenessAdapter vectors(&g.c->passArena, g.cfg->functions.First(), false);
  BuildLiveness(vectors);
  const uint32_t first = vectors.FirstUnit(g.Inst(0, 0)->Dst());
  const LiveSet& live = vectors.Sets(g[1])->liveIn;
  EXPECT_EQ(live.Count(), 3u);
  EXPECT_TRUE(live.Has(first + 1) && live.Has(first + 2) && live.Has(first + 3));

  StandaloneLivenessAdapter scalars(&g.c->passArena, g.cfg->functions.First(), true);
  BuildLiveness(scalars);
  EXPECT_EQ(scalars.NumUnits(), 8u);
  EXPECT_TRUE(scalars.Sets(g[0])->liveIn.Has(4) && scalars.Sets(g[0])->liveIn.Has(5));
  EXPECT_EQ(Pressures(g), "2/3 2/3");
}

// ---- sequencing and code for all lanes ----

const char kDivergentIf[] = R"(
  B0 -> B1
    vt1 = v_mov_b32 #1
    st1 = s_mov_b32 #1
  B1 -> B2, B3  if exit B4
    if_th_bit1 b1
  B2 -> B4 ~> B3
  B3 -> B4
    vt2 = v_add_i32 vt1, st1
  B4 -> B5
    vt3 = v_mov_b32 #1
  B5
    vt4 = v_mov_b32 vt2
)";

TEST(ScLiveness, ScalarsLiveAlongSequencing) {
  Graph g(kDivergentIf);
  EXPECT_EQ(Live(g, true), "0: b1 > st1 b1, 1: st1 b1 > st1, 2: st1 > st1, 3: st1 >");
  EXPECT_EQ(Live(g, false),
            "0: vt2 > vt1 vt2, 1: vt1 vt2 > vt1 vt2, 2: vt2 > vt2, 3: vt1 > vt2, 4: vt2 > vt2, 5: vt2 >");
}

// Knows beforehand in which regions code runs with all lanes.
struct AdapterWithRegions : StandaloneLivenessAdapter {
  using StandaloneLivenessAdapter::StandaloneLivenessAdapter;
  void InitBlock(SCBlock* block) {
    StandaloneLivenessAdapter::InitBlock(block);
    Sets(block)->wholeQuad = block->IsIfHeader();
  }
};

TEST(ScLiveness, CodeForAllLanesNeedsItsValuesOnBothWays) {
  Graph g(kDivergentIf);
  g.Inst(3, 0)->Set(SCINST_WHOLE_QUAD);
  AdapterWithRegions adapter(&g.c->passArena, g.cfg->functions.First(), false);
  BuildLiveness(adapter);
  EXPECT_EQ(
      Live(adapter),
      "0: vt2 > vt1 vt2, 1: vt1 vt2 > vt1 vt2, 2: vt1 vt2 > vt1 vt2, 3: vt1 > vt2, 4: vt2 > vt2, 5: vt2 >");
}

// The phi's registers have the value of the lanes that wait.
TEST(ScLiveness, BlocksForAllLanesOnTheSecondWayKeepWhatTheOthersNeedBehindTheIf) {
  Graph g(R"(
    B0 -> B1
      vt1 = v_mov_b32 #1
      vt2 = v_mov_b32 #1
    B1 -> B2, B3  if exit B4
      if_th_bit1 b1
    B2 -> B4 ~> B3
      vt3 = v_mov_b32 #2
    B3 -> B4  whole_quad
      vt4 = v_add_i32 vt1, vt1
    B4 -> B5
      vt5 = phi vt3, vt4
    B5
      vt6 = v_add_i32 vt5, vt2
  )");
  EXPECT_EQ(Live(g, false),
            "0: > vt1 vt2, 1: vt1 vt2 > vt1 vt2, 2: vt2 > vt2, 3: vt1 vt2 vt5 > vt2 vt5, 4: vt2 > vt2 vt5, "
            "5: vt2 vt5 >");
}

TEST(ScLiveness, BlocksKnowOnWhichWayOfTheirIfTheyLie) {
  const struct {
    const char* graph;
    const char* onSecondPath;
  } cases[] = {
      {FindShape("nested ifs").text, "4 5"},
      {FindShape("loop with two exits").text, "4 8"},
      {R"(
        B0 -> B1
        B1 -> B2, B3  if exit B12
        B2 -> B12
        B3 -> B4
        B4 -> B5, B6  if exit B7
        B5 -> B7
        B6 -> B7
        B7 -> B8
        B8 (B7, B9) -> B9, B10  loop footer B9 exit B10
        B9 -> B8
        B10 -> B11
        B11 -> B12
        B12 -> B13
        B13
       )",
       "3 4 6 8 9 10 11"},
  };
  for (const auto& test : cases) {
    Graph g(test.graph);
    g[0]->wholeQuad = true;
    g[0]->Append(MakeSCInst(g.c, op::s_nop));
    StandaloneLivenessAdapter adapter(&g.c->passArena, g.cfg->functions.First(), false);
    BuildLiveness(adapter);
    Vector<SCBlock*> found(&g.c->passArena);
    for (SCBlock* block : g.cfg->blocks)
      if (adapter.Sets(block)->onSecondPath) found.push_back(block);
    EXPECT_EQ(Names(found), test.onSecondPath) << test.graph;
  }
}

// ---- calls ----

TEST(ScLiveness, CallsCountWithWhatTheFunctionNeeds) {
  Graph g(R"(
    main:
    B0 -> B1  calls func1
      vt1 = v_mov_b32 #1
      call _, _
    B1
      vt2 = v_mov_b32 vt1
    func1:
    B2 -> B3
      vt3:16 = merge #1, #2, #3, #4
    B3
      vt4 = v_add_f64 vt3[0:8], vt3[8:8]
  )");
  g.c->target = g.c->irArena.New<TargetInfo>(g.c.get());
  SubrDescriptor* subr = g.cfg->AppendNewSubrDescriptor();
  g.cfg->functions.Last()->subr = subr;
  g.Inst(0, 1)->SetSrcSubrDescriptor(1, subr);
  EXPECT_EQ(Pressures(g), "0/5 0/1 0/4 0/4");
}

}  // namespace
