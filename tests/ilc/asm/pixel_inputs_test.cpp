#include "ilc/asm/pixel_inputs.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/chip/stages/usages.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"

namespace ilc {
namespace {

constexpr char kInputs[] = R"(pixel
ssa
B0 ENTRY -> B1
  %1:AP[0] = IrLoadInterp {type AP}
  %2:R[1] = IrLoadTemp {assigned}
  %3:PIVO[4] = IrLoadInterp {type PIVO, number 4}
  %4:INFOG[0] = IrLoadInterp {type INFOG}
  %5:PIVO[2] = IrLoadInterp {type PIVO, number 2}
B1 EXIT (B0)
)";

TEST(PixelInputs, GetPlacesInOrder) {
  const struct {
    sc::TargetChip chip;
    RegType type;
    int32_t places[4];  // in the order of the text
  } kCases[] = {{sc::SCCHIP_LARROW, RegLDS_PARAM, {3, 0, 2, 1}}, {sc::SCCHIP_TARSK, RegR, {4, 0, 3, 2}}};
  for (const auto& c : kCases) {
    TestGraph graph(c.chip);
    ASSERT_EQ(ParseIR(kInputs, graph.get()), "");
    PlacePixelInputs(graph.get());
    int i = 0;
    for (const IRInst* inst : graph->entry->insts) {
      if (inst->op() != IrLoadInterp) continue;
      EXPECT_EQ(inst->destType, c.type);
      EXPECT_EQ(inst->destNumber, c.places[i++]) << ToText(*inst);
    }
  }
}

TEST(PixelInputs, TellWhatTheyMean) {
  constexpr uint32_t kAll = 15;
  InterfacePayload what;
  for (int c = 0; c < 4; ++c) what.channel[c] = {static_cast<uint16_t>(c == 1 ? 6 : 5), UsageGeneric, 0};
  what.channel[3].usage = UsageFog;
  std::vector<Declared> declared = DeclarationsOf(what, kAll);
  ASSERT_EQ(declared.size(), 3u);
  EXPECT_EQ(declared[0].channels, 5u);
  EXPECT_EQ(declared[1].usageIndex, 6u);
  EXPECT_EQ(declared[2].usage, SCUSAGE_FOG);

  for (ComponentSemantic& channel : what.channel) channel = {1, UsageSecondaryColour, 0};
  declared = DeclarationsOf(what, kAll);
  ASSERT_EQ(declared.size(), 1u);
  EXPECT_EQ(declared[0].usageIndex, 3u);
}

}  // namespace
}  // namespace ilc
