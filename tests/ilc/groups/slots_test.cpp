#include "ilc/groups/slots.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/groups/clause.h"
#include "ilc/ir/parse.h"

namespace ilc {
namespace {

// Registers, constants and literals to read, and then a group.
constexpr char kProgram[] = R"(compute
ssa
B0 ENTRY -> B1
  %0:cb[3] = IrMemInit
  %1:R[1] = IrLoadTemp {assigned}
  %2:R[2] = IrLoadTemp {assigned}
  %3:R[3] = IrLoadTemp {assigned}
  %4:R[4] = IrLoadTemp {assigned}
  %5:kc[5] = IrProjection %0 {destOffset 5}
  %6:kc[6] = IrProjection %0 {destOffset 6}
  %7:LDS[0] = IrMemInit
B1 EXIT (B0)
)";

// How many of the instructions fit into one group, and how many of them stand in t.
std::string Fill(sc::TargetChip chip, const std::string& insts) {
  TestGraph graph(chip);
  const std::string error = ParseIR(kProgram + insts, graph.get());
  if (!error.empty()) return error;
  OpenGroup group;
  int fit = 0, inTrans = 0;
  for (IRInst* inst : graph->exit->insts) {
    const Placement placement = group.Check(inst);
    if (!placement) break;
    group.Apply(inst, placement);
    ++fit;
    inTrans += placement.slots == kTransSlot;
  }
  return std::to_string(fit) + " fit, " + std::to_string(inTrans) + " in t";
}

TEST(Slots, TakeWhatFits) {
  const struct {
    const char* name;
    const char* insts;
    const char* expected;
  } kCases[] = {
      {"five channels", R"(  %20.xyzw = IrAddFloat %1, %2
  %21.x___ = IrMulFloat %1, %2
  %22.x___ = IrMulFloat %1, %2
)",
       "2 fit, 1 in t"},
      {"a bit field has no form for t", R"(  %20.x___ = IrAddFloat %1, %2
  %21.x___ = IrBitExtractUint %1, %2, %3
)",
       "1 fit, 0 in t"},
      {"a product of integers goes to t alone", R"(  %20.x___ = IrMulLowInt %1, %2
  %21._y__ = IrMulLowInt %1, %2
)",
       "1 fit, 1 in t"},
      {"a memory access stands alone", R"(  %20.x___ = IrAddFloat %1, %2
  %21 = IrCbLoad %0, %1 {buffer 3}
)",
       "1 fit, 0 in t"},
      {"a fifth literal", R"(  %20.xyz_ = IrMulFloat %1, (2.0, 3.0, 4.0, 0.0)
  %21.___w = IrMulAddFloat %1, 5.0, 6.0
)",
       "1 fit, 0 in t"},
      {"literals are shared, and some numbers need none", R"(  %20.xyz_ = IrMulFloat %1, (2.0, 3.0, 4.0, 0.0)
  %21.___w = IrMulAddFloat %1, -0.5, 2.0
)",
       "2 fit, 0 in t"},
      {"four registers through one channel", R"(  %20.x___ = IrMulAddFloat %1.xxxx, %2.xxxx, %3.xxxx
  %21._y__ = IrMovFloat %4.xxxx
)",
       "1 fit, 0 in t"},
      {"a fifth constant", R"(  %20 = IrMovFloat %5
  %21.x___ = IrMovFloat %6.xxxx
)",
       "1 fit, 0 in t"},
      {"modes", R"(  %20.x___ = IrFlt32ToFlt16PlusInf %1.xxxx
  %21._y__ = IrAddFloat %1, %2
)",
       "1 fit, 0 in t"},
      {"halves of doubles", R"(  %20.xy__ = IrAddFlt64 %1, %2
  %21.__zw = IrAddFlt64 %1, %2
  %22.xy__ = IrAddFlt64 %1, %2
)",
       "2 fit, 0 in t"},
      {"sums take four slots", R"(  %20.x___ = IrDot4 %1, %2
  %21._y__ = IrBitExtractUint %1, %2, %3
)",
       "1 fit, 0 in t"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Fill(sc::SCCHIP_LARROW, c.insts), c.expected) << c.name;
}

TEST(Slots, TheGroupBeforeNeedsNoPorts) {
  TestGraph graph(sc::SCCHIP_LARROW);
  ASSERT_EQ(ParseIR(std::string(kProgram) + R"(  %20:R[9].x___ = IrMovFloat %4.xxxx {assigned}
  %21.x___ = IrMulAddFloat %1.xxxx, %2.xxxx, %3.xxxx
  %22._y__ = IrMovFloat %20.xxxx
)",
                    graph.get()),
            "");
  IRInst* first = graph->exit->insts.First();
  for (const bool clauseBetween : {false, true}) {
    OpenGroup group;
    group.Apply(first, group.Check(first));
    group.Close();
    if (clauseBetween) group.BeginClause();
    group.Apply(first->Next(), group.Check(first->Next()));
    EXPECT_NE(bool(group.Check(first->Next()->Next())), clauseBetween);
  }
}

// How far a clause reaches.
int CountGroups(const std::string& insts, Clause* clause, CFG* cfg) {
  EXPECT_EQ(ParseIR(kProgram + insts, cfg), "");
  int count = 0;
  for (Group group = FirstGroup(cfg->exit); group && clause->Add(group); group = group.Next()) ++count;
  return count;
}

TEST(Clauses, EndBeforeTheyAreTooLong) {
  const int fetches = TestGraph(sc::SCCHIP_LARROW)->chip->facts.groups.fetchesPerClause;
  const struct {
    const char* inst;
    int groups, words;
  } kCases[] = {
      {"  %%%d.x___ = IrAddFloat %%1, %%2\n", 128, 128},
      {"  %%%d.x___ = IrAddFloat %%1, 7.0\n", 64, 128},
      {"  %%%d = IrMulFloat %%1, (2.0, 3.0, 4.0, 5.0)\n", 21, 126},
      {"  %%%d = IrUavLoad %%0, %%1.xxxx {uav 0}\n", fetches, fetches},
      {"  %%%d:UAV[0] = IrUavStore %%1, %%2, %%0 {uav 0}\n", 1, 1},
  };
  for (const auto& c : kCases) {
    std::string insts;
    for (int i = 0; i < 200; ++i) {
      char line[100];
      std::snprintf(line, sizeof line, c.inst, 20 + i);
      insts += line;
    }
    TestGraph graph(sc::SCCHIP_LARROW);
    Clause clause(graph.get());
    EXPECT_EQ(CountGroups(insts, &clause, graph.get()), c.groups) << c.inst;
    EXPECT_EQ(clause.words(), c.words) << c.inst;
  }
}

TEST(Clauses, SeeConstantsThroughWindows) {
  const auto read = [](int id, int number) {
    return "  %" + std::to_string(100 + id) + ":kc[9] = IrProjection %0 {destOffset " +
           std::to_string(number) + "}\n  %" + std::to_string(id) + ".x___ = IrMovFloat %" +
           std::to_string(100 + id) + "\n";
  };
  TestGraph graph(sc::SCCHIP_LARROW);
  Clause clause(graph.get());
  // Of one buffer, 20 and 35 share a window. The rest takes one after the other until none is left.
  std::string insts = read(20, 35) + read(21, 20);
  for (int i = 0; i < 4; ++i) insts += read(22 + i, 100 * (i + 1));
  const int windows = graph->chip->facts.groups.constWindows;
  EXPECT_EQ(CountGroups(insts, &clause, graph.get()), 2 * (windows + 1) + 1);
  EXPECT_EQ(clause.window(0).first, 16);
  EXPECT_EQ(clause.window(0).size, 32);
  EXPECT_EQ(clause.window(1).first, 96);

  // In whatever order they are read.
  TestGraph other(sc::SCCHIP_TARSK);
  Clause small(other.get());
  CountGroups(read(20, 16) + read(21, 32) + read(22, 0) + read(23, 48), &small, other.get());
  EXPECT_TRUE(small.window(0).first == 0 && small.window(0).size == 32);
  EXPECT_TRUE(small.window(1).first == 32 && small.window(1).size == 32);
}

TEST(Clauses, SeeNoMemoryThroughTwoWindows) {
  constexpr int kAll = 5, kFirstRead = 4;
  const struct {
    const char* name;
    uint32_t isCertain, aliasesOf3, number;
    int groups, secondWindow;
  } kCases[] = {
      {"two buffers", 0, 0, 20, kAll, 16},
      {"they may be one", 0, 1 << 5, 20, kFirstRead, -1},
      {"other constants", 0, 1 << 5, 35, kAll, 32},
      {"they are one", 1, 1 << 5, 20, kAll, -1},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    const uint32_t aliases[17] = {c.isCertain, 0, 0, 0, c.aliasesOf3};
    TestGraph graph(sc::SCCHIP_TARSK);
    SetConstantBufferAliases(graph->chip, aliases);
    Clause clause(graph.get());
    const std::string insts =
        "  %30:cb[5] = IrMemInit\n  %31:kc[1] = IrProjection %0 {destOffset 20}\n"
        "  %32:kc[2] = IrProjection %30 {destOffset " +
        std::to_string(c.number) +
        "}\n"
        "  %33.x___ = IrMovFloat %31\n  %34.x___ = IrMovFloat %32\n";
    EXPECT_EQ(CountGroups(insts, &clause, graph.get()), c.groups);
    EXPECT_EQ(clause.window(1).size == 0 ? -1 : clause.window(1).first, c.secondWindow);
  }
}

}  // namespace
}  // namespace ilc
