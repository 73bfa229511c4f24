// Quotients and remainders by constants.
#include <gtest/gtest.h>

#include "../il2ir/run.h"
#include "../steps.h"
#include "ilc/ir/parse.h"

namespace ilc {
namespace {

// Numbers around the divisor's multiples, where an inexact quotient shows.
std::vector<uint32_t> NumbersFor(uint32_t divisor) {
  std::vector<uint32_t> numbers = {0, 1, 2, 0x7FFFFFFF, 0x80000000, 0x80000001, 0xFFFFFFFE, 0xFFFFFFFF};
  // The largest factor whose product with the divisor still fits into 32 bits; for 10 it is
  // 429496729.
  const uint32_t most = 0xFFFFFFFF / divisor;
  // Eight numbers are there already and each round adds two, so 28 rounds end at exactly 64, one
  // for each work-item.
  for (uint32_t k = 0; numbers.size() < 64; ++k) {
    // Odd rounds count down from the largest factor, even ones scatter over 1 to most. For 10,
    // round 0 gives 10 and 9, round 1 gives 4294967290 and 4294967289. The factor is at least 1,
    // so taking 1 off the product cannot wrap.
    const uint32_t factor = k % 2 ? most - k / 2 % most : k * 0x9E3779B1 % most + 1;
    for (const uint32_t step : {0u, 1u}) numbers.push_back(factor * divisor - step);
  }
  return numbers;
}

TEST(Divisions, ByConstantsAreExactProducts) {
  std::vector<uint32_t> divisors = {3,   5,   6,    7,          10,         12,         14,        60,
                                    100, 641, 1000, 0x7FFFFFFF, 0x80000001, 0xFFFFFFFE, 0xFFFFFFFF};
  // The shift by 0 to 29 bits gives divisors of many sizes. Setting bits 0 and 2 makes them odd
  // and at least 5, so none is zero; the even divisors come from the list above.
  for (uint32_t i = 1; i < 200; ++i) divisors.push_back((i * 0x9E3779B1 >> i % 30) | 5);
  for (size_t i = 0; i < divisors.size(); ++i) {
    const uint32_t divisor = divisors[i];
    SCOPED_TRACE(divisor);
    const sc::TargetChip chip = i % 2 ? sc::SCCHIP_VESSA : sc::SCCHIP_LARROW;
    KivilProgram program(
        "il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\ndcl_literal l0, 4, 8, 0, " +
            std::to_string(static_cast<int32_t>(divisor)) +
            "\nishl r1.x, vTidInGrp0.x, l0.x\nuav_raw_load_id(0) r2.x, r1.x\n"
            "udiv r3.x, r2.x, l0.w\numod r3.y, r2.x, l0.w\nuav_raw_store_id(0) mem.xy, r1.x, r3\nend\n",
        chip);
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    for (const Block* block : program.graph->blocks)
      for (const IRInst* inst : block->insts)
        EXPECT_FALSE(std::string(inst->info->name).find("Div") != std::string::npos ||
                     inst->op() == IrRecipUInt)
            << ToText(*program.graph.get());
    // Each work-item owns four words: it reads its number from the first, then puts the quotient
    // there and the remainder into the second.
    const std::vector<uint32_t> numbers = NumbersFor(divisor);
    std::vector<uint32_t> memory(64 * 4);
    for (size_t k = 0; k < 64; ++k) memory[4 * k] = numbers[k];
    const std::vector<uint32_t> got = program.Run(memory);
    for (size_t k = 0; k < 64; ++k) {
      ASSERT_EQ(got[4 * k], numbers[k] / divisor) << numbers[k];
      ASSERT_EQ(got[4 * k + 1], numbers[k] % divisor) << numbers[k];
    }
  }
}

// At level 1 the general expansion stays, which is the third input.
TEST(Divisions, AreReplacedWhereThatIsOptimised) {
  for (const bool isOptimised : {false, true})
    for (const char* division : {"IrUDivPreVn", "IrUModPreVn"}) {
      TestGraph graph(sc::SCCHIP_LARROW);
      uint32_t options[4] = {};
      SCSetSCOption(options, SCOption_C1, !isOptimised);
      graph.compiler.get()->options.InitTargetOptFlags(graph.chip);
      graph.compiler.get()->options.SetOptFlagsWithDriver(options, sc::SCOPTMODE_IL);
      // The bit reversal only serves as a mark. Nothing but the division's third input reads it,
      // so it disappears from the text once the division no longer needs that input. The program
      // is not run, so its value does not matter.
      ASSERT_EQ(ParseIR("compute {groupSize (4, 1, 1)}\nuav 0 {kind 1}\nB0 ENTRY -> B1\n"
                        "  R[1] = IrLshlInt A_TID[0].xxxx, 4i\n  R[2] = IrUavLoad UAV[0], R[1] {uav 0}\n"
                        "  R[3] = IrBitReverseUint R[2]\n  R[2] = " +
                            std::string(division) +
                            " R[2], 8i, R[3]\n  UAV[0] = IrUavStore R[2], R[1] {uav 0}\nB1 EXIT\n",
                        graph.get()),
                "");
      RunOptimiser(graph.get());
      EXPECT_EQ(ToText(*graph.get()).find("IrBitReverseUint") == std::string::npos, isOptimised) << division;
    }
}

}  // namespace
}  // namespace ilc
