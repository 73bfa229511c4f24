// What is done for chips that issue groups, some of it only there: short ifs, loops' invariants, long sums,
// facts behind conditions, constants of 64 bits.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>

#include "../il2ir/run.h"
#include "../steps.h"

namespace ilc {
namespace {

struct Case {
  const char* name;
  const char* body;  // r1.x is the work-item's number, r2 what it finds in memory, r4 the result
  int ifs;           // that are left
  int inLoops;       // operations other than moves that are left there
  int longest;       // sums one after the other
};

constexpr Case kCases[] = {
    {"a short if", "ilt r5, r2, r1.x\nif_logicalnz r5.x\niadd r4, r2, r1\nelse\nixor r4.x, r1.x, l1.x\nendif",
     0, 0, 1},
    {"with one path, reversed", "if_logicalz r2.y\niadd r4.yz, r2, r1.x\nendif", 0, 0, 1},
    {"nested",
     "if_logicalnz r2.x\niadd r4, r2, r1\nif_logicalz r2.z\nixor r4, r4.wzyx, r1.x\nendif\nendif\niadd r4, "
     "r4, r2",
     0, 0, 2},
    {"it stores", "if_logicalnz r2.x\nishl r6.x, r1.x, l3.x\nuav_raw_store_id(0) mem.x, r6.x, r1.x\nendif", 1,
     0, 0},
    {"a long path",
     "if_logicalnz r2.x\niadd r4, r2, r1\nixor r4, r4, r2\nimul r4, r4, r2\nixor r4, r4, r1\nimul r4, r4, "
     "r2\n"
     "ixor r4, r4, r2\nimul r4, r4, r1.x\nendif",
     1, 0, 1},
    {"the same condition twice",
     "if_logicalnz r2.x\nixor r4, r4, r2\nimul r4, r4, r2\nixor r4, r4, r1\nimul r4, r4, r2\nelse\nmov r5, "
     "r2\nendif\n"
     "ixor r6, r1, r2.y\nif_logicalnz r2.x\nimul r4, r4, r2.y\nixor r4, r4, r2\nimul r4, r4, r2.yzwx\nixor "
     "r4, r4, r1.x\n"
     "else\nixor r5, r5, r4\nendif\nixor r4, r4, r5\nixor r4, r4, r6",
     1, 0, 0},
    {"another condition",
     "if_logicalnz r2.x\nixor r4, r4, r2\nimul r4, r4, r2\nixor r4, r4, r1\nimul r4, r4, r2\nixor r4, r4, "
     "r1\nimul r4, r4, "
     "r2\nixor r4, r4, r1\nendif\nif_logicalnz r4.x\nishl r6.x, r1.x, l3.x\nuav_raw_store_id(0) mem.x, r6.x, "
     "r1.x\nendif",
     2, 0, 0},
    {"an invariant",
     "whileloop\nige r20, r5.x, r2.x\nbreak_logicalnz r20.x\nimul r6, r2, r1.x\nixor r6, r6, l1.x\nixor r4, "
     "r4.yzwx, r6\n"
     "iadd r5.x, r5.x, l0.y\nendloop",
     1, 2, 1},
    {"an invariant of constants",
     "dcl_cb cb1[2]\nwhileloop\nige r20, r5.x, r2.x\nbreak_logicalnz r20.x\nimul r6, r2, cb1[0]\nixor r6, "
     "r6, "
     "cb1[1]\nixor r4, r4.yzwx, r6\niadd r5.x, r5.x, l0.y\nendloop",
     1, 2, 1},
    {"a long sum",
     "iadd r4, r2.x, r2.y\niadd r4, r4, r2.z\niadd r4, r4, r2.w\niadd r4, r4, r1.x\nixor r6, r2, l1.x\niadd "
     "r4, r4, r6.x\n"
     "iadd r4, r4, r6.y\niadd r4, r4, r6.z",
     0, 0, 3},
    {"behind an equation",
     "ixor r5.x, r2.x, l1.y\nieq r6.x, r5.x, l1.z\nif_logicalnz r6.x\nimul r4.x, r2.x, r2.x\niadd r4.x, "
     "r4.x, l0.w\n"
     "ishl r6.x, r1.x, l3.x\nuav_raw_store_id(0) mem.x, r6.x, r4.x\nendif",
     1, 0, 0},
    {"doubles",
     "f2d r5.xy, l2.x\nf2d r6.xy, l2.y\ndmul r5.xy, r5.xy, r6.xy\ndadd r5.xy, r5.xyxy, r6.xyxy\nd2f r4.x, "
     "r5.xy",
     0, 0, 0},
};

class OlderSteps : public testing::TestWithParam<sc::TargetChip> {};

// How many sums wait for each other.
int LongestSum(const CFG* cfg) {
  std::map<const IRInst*, int> length;
  int longest = 0;
  for (const Block* block : cfg->blocks)
    for (const IRInst* inst : block->insts) {
      int& own = length[inst];
      for (int i = 1; i <= inst->NumInputs(); ++i) own = std::max(own, length[inst->GetParm(i)]);
      if (inst->op() == IrAddInt) longest = std::max(longest, ++own);
    }
  return longest;
}

TEST_P(OlderSteps, LeaveLessToDo) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    const std::string text =
        "il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\ndcl_literal l0, 0, 1, 2, 3\n"
        "dcl_literal l3, 4, 0, 0, 0\ndcl_literal l1, 100, 3, 6, 7\ndcl_literal l2, 1.5, 0.25, 2.0, 3.0\nmov "
        "r1, vTidInGrp0.x000\n"
        "ishl r3.x, r1.x, l3.x\nuav_raw_load_id(0) r2, r3.x\nmov r4, l0.xxxx\nmov r5, l0.xxxx\n" +
        std::string(test.body) + "\nishl r3.x, r1.x, l3.x\nuav_raw_store_id(0) mem, r3.x, r4\nendmain\nend\n";
    KivilProgram program(text, GetParam());
    std::vector<uint32_t> memory(256);
    for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 7 % 11;
    const auto run = [&] {
      return program
          .Run(1,
               [&](Interp& interp) {
                 interp.uavs[0] = Bytes(memory);
                 interp.constants[1] = Bytes(std::vector<uint32_t>{3, 5, 7, 9, 2, 4, 6, 8});
               })
          .uavs.at(0);
    };
    const auto expected = run();
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    EXPECT_EQ(run(), expected) << ToText(*program.graph.get());
    int ifs = 0, inLoops = 0, loops = 0;
    for (const Block* block : program.graph->blocks) {
      ifs += block->IsIfHeader();
      loops += block->IsLoopHeader() - block->Is(BlockKind::PostLoopFooter);
      for (const IRInst* inst : block->insts)
        inLoops += loops > 0 && inst->Is(Attr::Alu) && !inst->Is(InstControl) && inst->op() != IrMovFloat;
    }
    EXPECT_EQ(ifs, test.ifs) << ToText(*program.graph.get());
    EXPECT_EQ(inLoops, test.inLoops) << ToText(*program.graph.get());
    EXPECT_EQ(LongestSum(program.graph.get()), test.longest) << ToText(*program.graph.get());
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, OlderSteps,
                         testing::Values(sc::SCCHIP_TARSK, sc::SCCHIP_LARROW, sc::SCCHIP_ZINDAR),
                         [](const auto& chip) { return std::string(sc::FactsOf(chip.param).name); });

}  // namespace
}  // namespace ilc
