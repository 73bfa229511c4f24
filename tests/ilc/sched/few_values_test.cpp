/*
 * Runs two schedulers, MinRegSchedule and SethiUllmanSort, on the same small blocks and holds them
 * to the same demands. MostAlive() measures how many values of a block are alive at once, which
 * has to fall from 4 to 2, and OrderOf() gives the names in order, to show that a load stays ahead
 * of the store that overwrites its memory.
 */
#include "ilc/sched/few_values.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "../graph.h"
#include "ilc/ir/parse.h"

namespace ilc {
namespace {

std::string OrderOf(const Block* block) {
  std::string text;
  for (const IRInst* inst : block->insts) text += std::string(text.empty() ? "" : " ") + inst->info->name;
  return text;
}

bool IsValue(const IRInst* inst) { return RegTypeIsGpr(inst->destType); }

// The number of values that are alive at once.
int MostAlive(const Block* block) {
  int alive = 0, most = 0;
  std::map<const IRInst*, int> readers;
  // Counts reads rather than readers: an instruction that takes a value twice adds two.
  for (const IRInst* inst : block->insts)
    for (int i = 1; i <= inst->NumInputs(); ++i) ++readers[inst->GetParm(i)];
  for (const IRInst* inst : block->insts) {
    // Operands die before the result is born, so a result can take the place of an operand read
    // for the last time. Values from other blocks, such as %1, don't count.
    for (int i = 1; i <= inst->NumInputs(); ++i)
      alive -=
          IsValue(inst->GetParm(i)) && inst->GetParm(i)->block == block && --readers[inst->GetParm(i)] == 0;
    // A value that nobody reads takes no room.
    alive += IsValue(inst) && readers[inst] > 0;
    most = std::max(most, alive);
  }
  return most;
}

constexpr char kStart[] = R"(compute
uav 0 {kind 1}
ssa
B0 ENTRY -> B1
  %1:R[0] = IrLoadTemp {assigned}
  %2:UAV[0] = IrMemInit
B1 EXIT (B0)
)";

// Four values, which two stores add up in pairs.
constexpr char kPairs[] = R"(
  %3 = IrMulFloat %1, 2.0
  %4 = IrMulFloat %1, 3.0
  %5 = IrMulFloat %1, 4.0
  %6 = IrMulFloat %1, 5.0
  %7 = IrAddFloat %3, %4
  %8 = IrAddFloat %5, %6
  %9:UAV[0] = IrUavStore %7, %1.xxxx, %2 {uav 0}
  %10:UAV[0] = IrUavStore %8, %1.yyyy, %9 {uav 0}
)";

TEST(FewValues, AreAliveAtOnce) {
  for (const auto sort : {MinRegSchedule, SethiUllmanSort}) {
    TestGraph graph(sc::SCCHIP_LARROW);
    ASSERT_EQ(ParseIR(kStart + std::string(kPairs), graph.get()), "");
    const Block* block = graph->exit;
    EXPECT_EQ(MostAlive(block), 4);
    sort(graph.get());
    // Two products are alive, then their sum, which is stored before the next two begin. Holding
    // the first sum meanwhile would make it 3.
    EXPECT_EQ(MostAlive(block), 2) << OrderOf(block);
  }
}

// What reads memory doesn't pass those who write it.
TEST(FewValues, LeaveMemoryAsItIs) {
  for (const auto sort : {MinRegSchedule, SethiUllmanSort}) {
    TestGraph graph(sc::SCCHIP_LARROW);
    ASSERT_EQ(ParseIR(kStart + std::string(R"(
  %3 = IrUavLoad %2, %1.xxxx {uav 0}
  %4:UAV[0] = IrUavStore %1, %1.xxxx, %2 {uav 0}
  %5 = IrAddFloat %3, %1
  %6:UAV[0] = IrUavStore %5, %1.yyyy, %4 {uav 0}
)"),
                      graph.get()),
              "");
    // The store %4 uses no result of the load. What orders them is that both take the memory state
    // %2, which the store replaces.
    sort(graph.get());
    const std::string order = OrderOf(graph->exit);
    EXPECT_LT(order.find("IrUavLoad"), order.find("IrUavStore")) << order;
  }
}

}  // namespace
}  // namespace ilc
