#include "interp.h"

#include <gtest/gtest.h>

#include "graph.h"
#include "ilc/ir/parse.h"

namespace ilc {
namespace {

std::vector<uint32_t> RunOn(const char* text, std::vector<uint32_t> memory, int groups = 1) {
  TestGraph graph;
  const std::string error = ParseIR(text, graph.get());
  EXPECT_EQ(error, "");
  Interp interp(graph.get());
  interp.uavs[0] = Bytes(memory);
  interp.Run({groups, 1, 1});
  return Numbers<uint32_t>(interp.uavs[0]);
}

// Each work-item adds up 0 to 4 and leaves at 3, then stores sum and id.
TEST(Interp, LoopsBreaksAndPartialWritesOnRegisters) {
  EXPECT_EQ(RunOn(R"(compute {groupSize (2, 1, 1)}
uav 0 {kind 1}
B0 ENTRY -> B1
  R[1] = IrMovFloat 0i
  R[2].x___ = IrMovFloat 0i
B1 LOOP_HEADER (B0, B6) -> B2, B7 {footer B6, exit B8}
  IrLoopStart 5i
B2 IF_HEADER -> B3, B4 {then B3, else B4, footer B5}
  IrCmp2 R[2].xxxx, 3i {relation eq}
B3 -> B9
B9 BREAK -> B8 {loop B1}
B4 -> B5
  R[1].x___ = IrAddInt R[1], R[2]
  R[2].x___ = IrAddInt R[2], 1i
B5 IF_FOOTER -> B6
B6 LOOP_FOOTER -> B1
B7 -> B8
B8 POST_LOOP_FOOTER -> B10
B10 -> B11
  R[1]._y__ = IrMovFloat A_TID[0].xxxx
  R[3] = IrLshlInt A_TID[0].xxxx, 3i
  UAV[0].xy__ = IrUavStore R[1], R[3] {uav 0}
B11 EXIT
)",
                  std::vector<uint32_t>(8), 2),
            (std::vector<uint32_t>{3, 0, 3, 1, 3, 2, 3, 3}));
}

// The group turns its numbers round, by way of its memory.
TEST(Interp, BarriersOrderGroupMemoryInSsaForm) {
  EXPECT_EQ(RunOn(R"(compute {groupSize (4, 1, 1), ldsBytes 16}
uav 0 {kind 1}
ssa
B0 ENTRY -> B2
  %1:I_TID[0] = IrLoadTemp
  %2 = IrLshlInt %1.xxxx, 2i
B2 BARRIER -> B3
  LDS[0] = IrLDSWrite %2, %1
  IrFence {threads, lds}
B3 -> B1
  %3 = IrXorInt %2, 12i
  %4 = IrLDSRead %3
  UAV[0].x___ = IrUavStore %4, %2 {uav 0}
B1 EXIT
)",
                  std::vector<uint32_t>(4)),
            (std::vector<uint32_t>{3, 2, 1, 0}));
}

TEST(Interp, FaultsNameTheInstruction) {
  try {
    RunOn("compute\nuav 0 {kind 1}\nB0 ENTRY -> B1\n  UAV[0].x___ = IrUavStore 1i, 64i {uav 0}\nB1 EXIT\n",
          {0});
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_NE(std::string(error.what()).find("access at byte 64 of 4: "), std::string::npos) << error.what();
  }
}

}  // namespace
}  // namespace ilc
