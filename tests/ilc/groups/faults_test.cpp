#include "faults.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/ir/parse.h"

namespace ilc {
namespace {

constexpr char kStart[] = R"(compute
uav 0 {kind 1}
ssa
B0 ENTRY -> B1
  %1:R[0] = IrLoadTemp {assigned}
  %2:R[1] = IrLoadTemp {assigned}
  %3:R[6] = IrLoadTemp {assigned}
  %4:R[7] = IrLoadTemp {assigned}
  %5:UAV[0] = IrMemInit
  %6:LDS[0] = IrMemInit
  %7:SMB[0] = IrMemInit
  %8:cb[0] = IrMemInit
B1 EXIT (B0)
)";

// Schedules by hand, each with one fault, for a program of 8 registers, 2 that live in a clause (8 and 9),
// and the numbers 10 and 11 of previous results.
TEST(Faults, AreFound) {
  const struct {
    const char* name;
    const char* code;
    const char* fault;  // how it begins; empty: all is well
  } kCases[] = {
      {"a group", R"(
  %9:R[2].x___ = IrAddFloat %1, %1 {assigned, grouped}
  %10:R[2]._y__ = IrMulFloat %1, 2.0 {assigned, grouped}
  %11:R[3].x___ = IrAddFloat %1, %1 {assigned, trans})",
       ""},
      {"one slot for two", R"(
  %9:R[2].x___ = IrAddFloat %1, %1 {assigned, grouped}
  %10:R[3].x___ = IrMulFloat %1, 2.0 {assigned})",
       "its slot is taken"},
      {"one channel for two", R"(
  %9:R[2].x___ = IrAddFloat %1, %1 {assigned, grouped}
  %10:R[2].x___ = IrMulFloat %1, 2.0 {assigned, trans})",
       "a channel is written twice"},
      {"five literals", R"(
  %9:R[2] = IrMulFloat %1, (2.0, 3.0, 4.0, 5.0) {assigned, grouped}
  %10:R[3].x___ = IrMulFloat %1, 6.0 {assigned, trans})",
       "too many literals"},
      {"four registers through one channel", R"(
  %9:R[2].x___ = IrMulAddFloat %1.xxxx, %2.xxxx, %3.xxxx {assigned, grouped}
  %10:R[2]._y__ = IrMovFloat %4.xxxx {assigned})",
       "too many registers are read"},
      {"constants take the cycles of t", R"(
  %9:R[2].x___ = IrMulAddFloat %1.xxxx, %2.xxxx, %3.xxxx {assigned, grouped}
  %10:R[3].x___ = IrMulAddFloat %1.xxxx, %2.xxxx, 2.0 {assigned, trans})",
       ""},
      {"a previous result", R"(
  %9:R[10].x___ = IrAddFloat %1, %1 {assigned}
  %10:R[3].x___ = IrMulFloat %9, %1 {assigned})",
       ""},
      {"a result from before the previous one", R"(
  %9:R[10].x___ = IrAddFloat %1, %1 {assigned}
  %10:R[4].x___ = IrAddFloat %1, %1 {assigned}
  %11:R[3].x___ = IrMulFloat %9, %1 {assigned})",
       "that was no previous result"},
      {"a previous result of another clause", R"(
  %9:R[10].x___ = IrAddFloat %1, %1 {assigned}
  %10:R[3].x___ = IrMulFloat %9, %1 {assigned, clause})",
       "that was no previous result"},
      {"a register of the clause", R"(
  %9:R[8].x___ = IrAddFloat %1, %1 {assigned}
  %10:R[3].x___ = IrMovFloat %1 {assigned}
  %11:R[3].x___ = IrMulFloat %9, %1 {assigned})",
       ""},
      {"a register of another clause", R"(
  %9:R[8].x___ = IrAddFloat %1, %1 {assigned}
  %10:R[3].x___ = IrMovFloat %1 {assigned, clause}
  %11:R[3].x___ = IrMulFloat %9, %1 {assigned})",
       "another clause wrote it"},
      {"a fetch that needs another", R"(
  %9:R[2] = IrUavLoad %5, %1.xxxx {assigned, uav 0}
  %10:R[3] = IrUavLoad %5, %9.xxxx {assigned, uav 0})",
       "the clause is too long, or needs what it brings"},
      {"group memory", R"(
  %9:LDS_Q[0].x___ = IrLDSRead %1, %6
  %10:LDS_Q[0].x___ = IrLDSRead %2, %6
  %11:R[3].x___ = IrMovFloat %9 {assigned}
  %12:R[3]._y__ = IrMovFloat %10.xxxx {assigned})",
       ""},
      {"a register of t in the cycle that the queue leaves to others", R"(
  %9:LDS_Q[0].x___ = IrLDSRead %1, %6
  %10:R[2]._y__ = IrMulAddFloat %9.xxxx, %2.xxxx, %3.xxxx {assigned, grouped}
  %11:R[3].x___ = IrMulAddFloat %1.xxxx, 2.0, 3.0 {assigned, trans})",
       "too many registers are read"},
      {"an empty queue", R"(
  %9:LDS_Q[0].x___ = IrLDSRead %1, %6
  %10:R[3].x___ = IrMovFloat %9 {assigned}
  %11:R[3]._y__ = IrMovFloat %9.xxxx {assigned})",
       "the queue is empty"},
      {"more constants than windows", R"(
  %20:kc[0] = IrProjection %8 {destOffset 0}
  %21:kc[1] = IrProjection %8 {destOffset 100}
  %22:kc[2] = IrProjection %8 {destOffset 200}
  %23:kc[3] = IrProjection %8 {destOffset 300}
  %24:kc[4] = IrProjection %8 {destOffset 400}
  %25:R[2].x___ = IrAddFloat %20, %21 {assigned}
  %26:R[2].x___ = IrAddFloat %22, %23 {assigned}
  %27:R[2].x___ = IrMovFloat %24 {assigned})",
       "the clause is too long, or needs what it brings"},
      {"three halves of constants", R"(
  %20:kc[0] = IrProjection %8 {destOffset 0}
  %21:kc[1] = IrProjection %8 {destOffset 1}
  %22:R[2].x___ = IrMulAddFloat %20, %20.zzzz, %21 {assigned})",
       "too many constants"},
      {"a buffer that its own clause chooses", R"(
  %9:CF_INDEX[0].x___ = IrSetCFIndex %1.xxxx
  %10:kc[10] = IrProjection %9 {destOffset 5}
  %11:R[2].x___ = IrMovFloat %10 {assigned})",
       "the clause is too long, or needs what it brings"},
      {"the queue's order", R"(
  %9:LDS_Q[0].x___ = IrLDSRead %1, %6
  %10:LDS_Q[0].x___ = IrLDSRead %2, %6
  %11:R[3].x___ = IrMovFloat %10 {assigned}
  %12:R[3]._y__ = IrMovFloat %9.xxxx {assigned})",
       "something else comes first in the queue"},
      {"the queue is lost", R"(
  %9:LDS_Q[0].x___ = IrLDSRead %1, %6
  %11:R[3].x___ = IrMovFloat %9 {assigned, clause})",
       "nobody takes it from the queue"},
      {"an element of an array", R"(
  %9:A[0].x___ = IrMovaFloorInt %1.xxxx
  %10:TBI[10] = IrProjection %7, %9 {destOffset 2}
  %11:R[3] = IrMovFloat %10 {assigned}
  %12:SMB[0] = IrMovFloat %1, %9, %7 {destOffset 2})",
       ""},
      {"an index that is just loaded", R"(
  %9:A[0].x___ = IrMovaFloorInt %1.xxxx {grouped}
  %10:TBI[10] = IrProjection %7, %9 {destOffset 2, grouped}
  %11:R[3]._y__ = IrMovFloat %10 {assigned})",
       "the address register can't serve all"},
      {"the index of another element", R"(
  %9:A[0].x___ = IrMovaFloorInt %1.xxxx
  %10:A[0].x___ = IrMovaFloorInt %2.xxxx
  %11:SMB[0] = IrMovFloat %1, %9, %7 {destOffset 2})",
       "its index isn't in the address register"},
      {"an index of another clause", R"(
  %9:A[0].x___ = IrMovaFloorInt %1.xxxx
  %10:SMB[0] = IrMovFloat %1, %9, %7 {destOffset 2, clause})",
       "its index isn't in the address register"},
      {"group memory beside an array", R"(
  %9:A[0].x___ = IrMovaFloorInt %1.xxxx
  %10:LDS_Q[0].x___ = IrLDSRead %1, %6 {grouped}
  %11:SMB[0]._y__ = IrMovFloat %1, %9, %7
  %12:R[3].x___ = IrMovFloat %10 {assigned})",
       "the address register can't serve all"},
      {"a register too many", "\n  %9:R[12].x___ = IrAddFloat %1, %1 {assigned}",
       "there is no such register"},
      {"no register", "\n  %9.x___ = IrAddFloat %1, %1", "it has no register"},
      {"kept elsewhere", "\n  %9:R[2].x___ = IrAddFloat %1, %1, keep %2 {assigned}",
       "what it keeps lies elsewhere"},
  };
  for (const auto& c : kCases) {
    TestGraph graph(sc::SCCHIP_LARROW);
    const std::string text = kStart + std::string(c.code) + "\n";
    ASSERT_EQ(ParseIR(text, graph.get()), "") << c.name;
    const std::string faults = FindFaults(graph.get(), {8, 2}, true);
    EXPECT_EQ(faults.substr(0, faults.find(':')), c.fault) << c.name << "\n" << faults;
  }
}

TEST(Faults, AreClausesThatAreTooLong) {
  const struct {
    const char* inst;
    int most;
  } kCases[] = {{"  %%%d:R[2].x___ = IrAddFloat %%1, %%1 {assigned}\n", 128},
                {"  %%%d:R[2].x___ = IrAddFloat %%1, 7.0 {assigned}\n", 64},
                {"  %%%d:R[2] = IrUavLoad %%5, %%1.xxxx {assigned, uav 0}\n", 16}};
  for (const auto& c : kCases)
    for (const int count : {c.most, c.most + 1}) {
      std::string text = kStart;
      for (int i = 0; i < count; ++i) {
        char line[100];
        std::snprintf(line, sizeof line, c.inst, 20 + i);
        text += line;
      }
      TestGraph graph(sc::SCCHIP_LARROW);
      ASSERT_EQ(ParseIR(text, graph.get()), "");
      EXPECT_EQ(FindFaults(graph.get(), {8, 2}, true).empty(), count == c.most) << c.inst;
    }
}

}  // namespace
}  // namespace ilc
