// Programs from IR text to device code, which has to compute what the interpreter does.
#include <gtest/gtest.h>

#include "device.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"
#include "ilc/ssa/build_ssa.h"

namespace ilc {
namespace {

struct Program {
  const char* name;
  int groups;
  const char* text;
};

constexpr Program kPrograms[] = {
    {"LoadAddStore", 2, R"(compute {groupSize (64, 1, 1)}
uav 0 {kind 1}
B0 ENTRY -> B1
  R[1] = IrLshlInt A_TID[0].xxxx, 2i
  R[2].x___ = IrUavLoad UAV[0], R[1].xxxx {uav 0}
  R[2].x___ = IrAddInt R[2], 5i
  UAV[0].x___ = IrUavStore R[2], R[1].xxxx {uav 0}
B1 EXIT
)"},
};

class Programs : public testing::TestWithParam<Program> {};
INSTANTIATE_TEST_SUITE_P(Bridge, Programs, testing::ValuesIn(kPrograms),
                         [](const auto& info) { return info.param.name; });

std::vector<uint32_t> Memory() {
  std::vector<uint32_t> memory(1024);
  for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 0x9E3779B1 >> 16;
  return memory;
}

TEST_P(Programs, ComputeWhatTheInterpreterDoes) {
  for (TargetChip chip : {SCCHIP_VESSA, SCCHIP_SABREL, SCCHIP_BRIMMEL}) {
    TestGraph graph(chip);
    ASSERT_EQ(ParseIR(GetParam().text, graph.get()), "");
    BuildSSA(graph.get());
    Interp interp(graph.get());
    interp.uavs[0] = Bytes(Memory());
    interp.Run({GetParam().groups, 1, 1});

    DeviceProgram program(graph, {});
    program.uavs[0] = Bytes(Memory());
    program.Run({GetParam().groups, 1, 1});
    EXPECT_EQ(Numbers<uint32_t>(program.uavs[0]), Numbers<uint32_t>(interp.uavs[0]));
  }
}

}  // namespace
}  // namespace ilc
