/*
 * Compares dot products run on the device with the interpreter's results for the same text, then
 * checks by the printed graph alone whether the optimiser splits them. The first test builds a
 * small program around each operation and set of sources, and both runs start from the same
 * memory. The second only parses and optimises, so it says nothing about the numbers.
 */
#include <gtest/gtest.h>

#include "../bridge/device.h"
#include "ilc/ir/print.h"

namespace ilc {
namespace {

// Each form with an input of its own for each term, and with one for all; the numbers are whole.
TEST(DotProducts, AreComputedByChannels) {
  // R[4] starts as 9 in all channels and the dot product writes only x and z. As the whole
  // register is stored, a y or w that gets overwritten shows up as well.
  const auto programOf = [](const std::string& dot) {
    return R"(compute {groupSize (4, 1, 1)}
uav 0 {kind 1}
B0 ENTRY -> B1
  R[1] = IrLshlInt A_TID[0].xxxx, 4i
  R[2] = IrUavLoad UAV[0], R[1] {uav 0}
  R[2] = IrInt2F R[2]
  R[3] = IrAddFloat R[2].wxzy, (1.0, 2.0, -3.0, 4.0)
  R[4] = IrMovFloat 9i
  R[4].x_z_ = )" +
           dot + R"(
  UAV[0] = IrUavStore R[4], R[1] {uav 0}
B1 EXIT
)";
  };
  Memories memories;
  std::vector<int32_t> numbers(16);
  // The numbers lie between -4 and 6, so that products and sums are exact as floats and the order
  // of the additions cannot change them.
  for (int i = 0; i < 16; ++i) numbers[static_cast<size_t>(i)] = i * 7 % 11 - 4;
  memories.uavs[0] = Bytes(numbers);
  for (const char* operation :
       {"IrDot3", "IrDot4", "IrDot3IEEE", "IrDot4IEEE", "IrDot2Add", "IrDot2AddIEEE"}) {
    for (const char* sources :
         {"R[2], R[3]", "-R[2].wyxz, |R[3]|", "R[2].yyyy, R[3].zzzz", "-R[2].xxxx, R[3]"}) {
      // The forms with Add in their names take a third source, which is added to the sum of the
      // products.
      const bool hasAddend = std::string(operation).find("Add") != std::string::npos;
      const std::string dot =
          std::string(operation) + " " + sources + (hasAddend ? ", -R[3].wzyx" : "") + " {shift 1}";
      SCOPED_TRACE(dot);
      const std::string text = programOf(dot);
      EXPECT_EQ(Numbers<uint32_t>(RunOnDevice(text, sc::SCCHIP_SABREL, {}, memories, {}).uavs[0]),
                Numbers<uint32_t>(RunInInterpreter(text, memories, {}).uavs[0]));
    }
  }
}

// The older chips have dot products, but the client may not want them.
TEST(DotProducts, AreSplitWhereTheClientAsks) {
  for (const bool isSplit : {false, true}) {
    TestGraph graph(sc::SCCHIP_LARROW);
    uint32_t options[4] = {};
    SCSetSCOption(options, SCOption_DECOMPOSE_DP, isSplit);
    graph.compiler.get()->options.InitTargetOptFlags(graph.chip);
    graph.compiler.get()->options.SetOptFlagsWithDriver(options, sc::SCOPTMODE_IL);
    ASSERT_EQ(ParseIR("compute {groupSize (4, 1, 1)}\nuav 0 {kind 1}\nB0 ENTRY -> B1\n"
                      "  R[1] = IrLshlInt A_TID[0].xxxx, 4i\n  R[2] = IrUavLoad UAV[0], R[1] {uav 0}\n"
                      "  R[2] = IrDot4 R[2], R[2].wzyx\n  UAV[0] = IrUavStore R[2], R[1] {uav 0}\nB1 EXIT\n",
                      graph.get()),
              "");
    RunOptimiser(graph.get());
    EXPECT_EQ(ToText(*graph.get()).find("IrDot4") == std::string::npos, isSplit);
  }
}

}  // namespace
}  // namespace ilc
