/*
 * Parses a small graph whose three scratch arrays compete for 100 registers, lets
 * PutArraysInRegisters() rewrite it, then checks the sizes it leaves and the text of the last
 * block. The first and third array move, while the second keeps its scratch accesses.
 */
#include "ilc/sched/arrays.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"

namespace ilc {
namespace {

// Arrays of 4, 95 and 10 elements: the second one finds no room.
constexpr char kArrays[] = R"(compute
scratch 0 4
scratch 1 95
scratch 2 10
ssa
B0 ENTRY -> B1
  %1:R[0] = IrLoadTemp {assigned}
  %2:SMB[0] = IrMemInit
  %3:SMB[1] = IrMemInit
  %4:SMB[2] = IrMemInit
B1 EXIT (B0)
  %5:SMB[0] = IrScratchStore %1, 3i, %2
  %6:SMB[0] = IrScratchStore %1, 4i, %5
  %7 = IrScratchLoad %6, 3i
  %8 = IrScratchLoad %6, -1i
  %9:SMB[1] = IrScratchStore %7, %1.yyyy, %3 {buffer 1}
  %10:SMB[2] = IrScratchStore %8, %1.yyyy, %4 {buffer 2, offset 2}
)";

TEST(Arrays, MoveToRegistersWhileThereIsRoom) {
  TestGraph graph(sc::SCCHIP_LARROW);
  ASSERT_EQ(ParseIR(kArrays, graph.get()), "");
  PutArraysInRegisters(graph.get(), 100);
  // All three would need 109 registers, so just 4 + 10 are taken.
  EXPECT_EQ(graph->arrayRegisters, 14);
  EXPECT_EQ(graph->scratchSizes[1], 95);
  std::string code;
  for (const IRInst* inst : graph->exit->insts) {
    const std::string text = ToText(*inst);
    // Drops the destination. Without a '=', npos + 2 wraps to 1 and just the first character is
    // lost.
    code += text.substr(text.find('=') + 2) + "\n";
  }
  // Element 4 of the first array doesn't exist, nor does -1.
  EXPECT_EQ(code.find("destOffset 4"), std::string::npos) << code;
  // The third array follows the first one's four registers, so its offset 2 becomes 4 + 2 = 6.
  for (const char* line : {"{destOffset 3}", "IrScratchStore", "IrMovaFloorInt", "{destOffset 6}"})
    EXPECT_NE(code.find(line), std::string::npos) << line << "\n" << code;
}

}  // namespace
}  // namespace ilc
