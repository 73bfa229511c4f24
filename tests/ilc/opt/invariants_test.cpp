// Fast floats may group sums anew, but not those that say where triangles are.
#include <gtest/gtest.h>

#include "../il2ir/run.h"
#include "../steps.h"

namespace ilc {
namespace {

constexpr struct {
  const char* name;
  const char* body;
  int sums;  // o0 and o1 add up three numbers each, two of which they share
} kCases[] = {
    {"a position", "mov o0, r1\nmov o1, r2", 4},
    {"two colours", "mov o0, v0\nmov o1, r1\nmov o2, r2", 3},
    {"what decides about a position",
     "mov o1, r2\nlt r3.x, r1.x, v0.x\nif_logicalnz r3.x\nmov o0, v1\nelse\nmov o0, v2\nendif", 4},
};

TEST(Invariants, KeepTheirSums) {
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    KivilProgram program(
        "il_vs_2_0\ndcl_input_generic v0\ndcl_input_generic v1\ndcl_input_generic v2\ndcl_input_generic v3\n"
        "dcl_output_position o0\ndcl_output_generic o1\ndcl_output_generic o2\nadd r1, v0, v1\nadd r1, r1, "
        "v2\n"
        "add r2, v1, v2\nadd r2, r2, v3\n" +
            std::string(test.body) + "\nend\n",
        sc::SCCHIP_LARROW);
    ASSERT_EQ(program.error, 0);
    SetOptions(program.graph, true);
    RunOptimiser(program.graph.get());
    int sums = 0;
    for (const Block* block : program.graph->blocks)
      for (const IRInst* inst : block->insts) sums += inst->op() == IrAddFloat;
    EXPECT_EQ(sums, test.sums) << ToText(*program.graph.get());
  }
}

}  // namespace
}  // namespace ilc
