/*
 * Runs small loops on an interpreter before and after a trip through SSA form and expects the same
 * stored numbers. A case's moves become the body of a loop in a text that is parsed, run, put into
 * SSA form, and stripped of moves, so that phis read one another directly. LeaveSSA then has to
 * order the copies, and PutOnRegisters makes the graph runnable again.
 */
#include "ilc/ssa/leave_ssa.h"

#include <gtest/gtest.h>

#include "../graph.h"
#include "../interp.h"
#include "ilc/ir/parse.h"
#include "ilc/ir/print.h"
#include "ilc/ssa/build_ssa.h"
#include "registers.h"

namespace ilc {
namespace {

struct Case {
  const char* name;
  const char* body;  // of a loop; R[1] to R[4] hold different numbers before it, R[5].x counts
  int saved;         // registers whose value is held elsewhere for a moment
};

constexpr Case kCases[] = {
    {"nothing moves", "R[9] = IrMovFloat R[1]", 0},
    {"a swap", "R[9] = IrMovFloat R[1]\nR[1] = IrMovFloat R[2]\nR[2] = IrMovFloat R[9]", 1},
    {"a rotation",
     "R[9] = IrMovFloat R[1]\nR[1] = IrMovFloat R[2]\nR[2] = IrMovFloat R[3]\nR[3] = IrMovFloat R[9]", 1},
    {"two swaps",
     "R[9] = IrMovFloat R[1]\nR[1] = IrMovFloat R[2]\nR[2] = IrMovFloat R[9]\n"
     "R[9] = IrMovFloat R[3]\nR[3] = IrMovFloat R[4]\nR[4] = IrMovFloat R[9]",
     2},
    {"a swap whose value goes elsewhere, too",
     "R[9] = IrMovFloat R[1]\nR[1] = IrMovFloat R[2]\nR[3] = IrMovFloat R[2]\nR[2] = IrMovFloat R[9]\n"
     "R[4] = IrMovFloat R[2]",
     1},
    {"channels change places", "R[1] = IrMovFloat R[1].wzyx", 0},
};

// The numberings of values see through the moves, so that phis read phis.
TEST(LeavingSsa, MovesAllPhisAtOnce) {
  for (const Case& test : kCases) {
    // One count alone could hide a mistake: two rounds of a swap, or three of a rotation, put all
    // values back where they were.
    for (int rounds = 0; rounds < 4; ++rounds) {
      SCOPED_TRACE(test.name + (" " + std::to_string(rounds)));
      const std::string text = R"(compute {groupSize (1, 1, 1)}
uav 0 {kind 1}
B0 ENTRY -> B1
  R[1] = IrMovFloat (1i, 2i, 3i, 4i)
  R[2] = IrMovFloat (5i, 6i, 7i, 8i)
  R[3] = IrMovFloat (9i, 10i, 11i, 12i)
  R[4] = IrMovFloat (13i, 14i, 15i, 16i)
B1 LOOP_HEADER (B0, B3) -> B2, B4 {footer B3, exit B5}
  IrLoopStart )" + std::to_string(rounds) +
                               R"(i
B2 -> B3
)" + std::string(test.body) + R"(
B3 LOOP_FOOTER -> B1
B4 -> B5
B5 POST_LOOP_FOOTER -> B6
B6 -> B7
  UAV[0] = IrUavStore R[1], 0i {uav 0}
  UAV[0] = IrUavStore R[2], 16i {uav 0}
  UAV[0] = IrUavStore R[3], 32i {uav 0}
  UAV[0] = IrUavStore R[4], 48i {uav 0}
B7 EXIT
)";
      TestGraph graph(sc::SCCHIP_LARROW);
      ASSERT_EQ(ParseIR(text, graph.get()), "");
      const auto run = [&] {
        Interp interp(graph.get());
        interp.uavs[0] = Bytes(std::vector<uint32_t>(16));
        interp.Run({});
        return Numbers<uint32_t>(interp.uavs[0]);
      };
      // This has to run first, as the steps below change the same graph in place.
      const std::vector<uint32_t> expected = run();
      BuildSSA(graph.get());
      // Inputs skip moves until they reach something else, but a move of a constant stays.
      // Swizzles add up on the way: .wzyx behind .wzyx gives .xyzw.
      for (Block* block : graph->blocks)
        for (IRInst* inst : block->insts)
          for (int i = 1; i <= inst->NumInputs(); ++i)
            while (inst->GetParm(i) && inst->GetParm(i)->op() == IrMovFloat &&
                   !inst->GetParm(i)->GetParm(1)->IsLoadConst()) {
              Operand& input = inst->In(i);
              const Operand& moved = input.parm()->In(1);
              input.swizzle = CombineSwizzle(moved.swizzle, input.swizzle);
              inst->SetParm(i, moved.parm());
            }
      LeaveSSA(graph.get());
      int saved = 0;
      // Counts the copies that got a register of their own, numbered like the copy itself.
      // Swapping R[1] and R[2] takes one, and two separate swaps take two.
      for (const Block* block : graph->blocks)
        for (const IRInst* inst : block->insts)
          saved += inst->Is(InstCoalescingCopy) && inst->destNumber == inst->id;
      EXPECT_EQ(saved, test.saved) << ToText(*graph.get());
      PutOnRegisters(graph.get());
      EXPECT_EQ(run(), expected) << ToText(*graph.get());
    }
  }
}

}  // namespace
}  // namespace ilc
