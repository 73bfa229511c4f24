// Loops that are counted, written out, or made cheaper.
#include <gtest/gtest.h>

#include "../bridge/device.h"
#include "../il2ir/run.h"
#include "ilc/opt/values/trace.h"

namespace ilc {
namespace {

// Integer N is the number of rounds that a loop is about to make, float F the same number times 0.01. r1.x is
// the work-item's number, r4 takes the results, r5 is 0 and r6 is 1, 2, 3, 4.
struct Case {
  const char* name;
  const char* text;
  int loops;  // that are left on Larrow after 12 rounds
};

constexpr Case kCases[] = {
    {"tested first", R"(whileloop
ige r20, r5.x, l9.x
break_logicalnz r20.x
imul r7.x, r5.x, l1.y
iadd r4, r4, r7.x
iadd r5.x, r5.x, l0.y
endloop)",
     0},
    {"tested last", R"(whileloop
imul r7.x, r5.x, r1.x
iadd r4.x, r4.x, r7.x
iadd r5.x, r5.x, l0.y
ige r20, r5.x, l9.x
break_logicalnz r20.x
endloop
iadd r4.y, r4.y, r7.x
iadd r4.z, r5.x, r4.z)",
     0},
    {"tested in between", R"(whileloop
iadd r4.x, r4.x, r5.x
ixor r4.y, r4.x, r1.x
ige r20, r5.x, l9.x
break_logicalnz r20.x
iadd r4.z, r4.y, r4.x
iadd r5.x, r5.x, l0.y
endloop)",
     0},
    {"down", R"(mov r5.x, l9.x
whileloop
ige r20, l0.x, r5.x
break_logicalnz r20.x
iadd r4, r4.yzwx, r5.x
iadd r5.x, r5.x, l1.w
endloop)",
     0},
    {"past the limit, without a sign", R"(whileloop
ult r20, r5.x, l9.x
break_logicalz r20.x
iadd r4.x, r4.x, r5.x
iadd r5.x, r5.x, l0.w
endloop)",
     0},
    {"until it is equal", R"(whileloop
ieq r20, r5.x, l9.x
break_logicalnz r20.x
iadd r4.x, r4.x, r1.x
iadd r5.x, r5.x, l0.y
endloop)",
     0},
    {"a float", R"(itof r5.x, r5.x
whileloop
ge r20, r5.x, l9.y
break_logicalnz r20.x
iadd r4.x, r4.x, l0.y
add r5.x, r5.x, l9.z
endloop)",
     0},
    {"values change places", R"(mov r8, r1.x
whileloop
ige r20, r5.x, l9.x
break_logicalnz r20.x
mov r9, r6
mov r6, r8.yxwz
mov r8, r9
iadd r5.x, r5.x, l0.y
endloop
iadd r4, r4, r6
iadd r4.w, r4.w, r8.x)",
     0},
    {"the limit isn't known", R"(whileloop
ige r20, r5.x, r1.x
break_logicalnz r20.x
imul r7.x, r5.x, l9.x
iadd r4.x, r4.x, r7.x
iadd r5.x, r5.x, l0.y
endloop)",
     1},
    {"the program counts", R"(loop i0
imul r7.x, r5.x, r1.x
iadd r4, r4.yzwx, r7.x
iadd r5.x, r5.x, l0.w
endloop)",
     0},
    {"the program counts, but leaves before", R"(loop i2
ige r20, r5.x, l9.x
break_logicalnz r20.x
iadd r4, r4.yzwx, r5.x
iadd r5.x, r5.x, l0.y
endloop
iadd r4.x, r4.x, r5.x)",
     0},
    {"the program counts, and leaves later", R"(loop i1
ige r20, r5.x, l9.x
break_logicalnz r20.x
iadd r4, r4.yzwx, r5.x
iadd r5.x, r5.x, l0.y
endloop
iadd r4.x, r4.x, r5.x)",
     1},
    {"a loop in a loop, with a call", R"(whileloop
ige r20, r5.x, l9.x
break_logicalnz r20.x
mov r7, l0.x
loop i1
call 1
iadd r7.x, r7.x, l0.y
endloop
iadd r5.x, r5.x, l0.y
endloop)",
     0},
    {"a loop that goes on by itself", R"(loop i0
mov r7, l0.x
whileloop
ige r20, r7.x, r1.x
break_logicalnz r20.x
iadd r7.x, r7.x, l0.w
iadd r4.x, r4.x, r7.x
endloop
endloop)",
     12},
    {"without a second round", R"(loop i0
iadd r4.x, r4.x, r1.x
whileloop
iadd r4.y, r4.x, r6.y
break
endloop
endloop)",
     0},
};

std::string ProgramOf(const Case& test, int rounds) {
  char numbers[80];
  std::snprintf(numbers, sizeof numbers, "%d, %.9g, 0.01, 0", rounds, static_cast<float>(rounds) * 0.01f);
  return "il_cs_2_0\ndcl_num_thread_per_group 4, 1, 1\ndcl_raw_uav_id(0)\ndef i0, " + std::to_string(rounds) +
         ", 0, 1, 0\ndef i1, 3, 0, 1, 0\ndef i2, 255, 0, 1, 0\ndcl_literal l0, 0, 1, 2, 3\ndcl_literal l1, "
         "4, 5, 7, "
         "-1\ndcl_literal l9, " +
         numbers + R"(
dcl_literal l2, 1, 2, 3, 4
mov r1, vTidInGrp0.x000
mov r4, l0.xxxx
mov r5, l0.xxxx
mov r6, l2
)" + test.text +
         R"(
ishl r1.x, r1.x, l1.x
uav_raw_store_id(0) mem, r1.x, r4
endmain
func 1
iadd r4, r4, r7.x
iadd r4.x, r4.x, r5.x
ret
end
)";
}

class Loops : public testing::TestWithParam<sc::TargetChip> {};

TEST_P(Loops, MakeTheirRounds) {
  for (const Case& test : kCases) {
    for (const int rounds : {0, 1, 2, 3, 5, 12, 21, 33, 70}) {
      SCOPED_TRACE(test.name + (" " + std::to_string(rounds)));
      kivil::ProgramReader::Options options;
      options.keepCalls = true;
      KivilProgram program(ProgramOf(test, rounds), GetParam(), options);
      const std::vector<uint32_t> before(16), expected = program.Run(before);
      SetOptions(program.graph);
      RunOptimiser(program.graph.get(), [&](const Step& step) {
        EXPECT_EQ(program.Run(before), expected) << "behind " << step.name << "\n"
                                                 << ToText(*program.graph.get());
      });
      if (GetParam() == sc::SCCHIP_LARROW) {
        int loops = 0;
        for (const Block* block : program.graph->blocks) loops += block->IsLoopHeader();
        if (rounds == 12) {
          EXPECT_EQ(loops, test.loops) << ToText(*program.graph.get());
        }
      } else if (rounds == 12) {
        DeviceProgram device(program.graph, {});
        device.uavs[0] = Bytes(before);
        device.Run({});
        EXPECT_EQ(Numbers<uint32_t>(device.uavs[0]), expected);
      }
      if (HasFailure()) return;
    }
  }
}

// What is too long to be written out makes some rounds at a time.
TEST(LoopSteps, AreWrittenOutInPart) {
  std::string text = "whileloop\nige r20, r5.x, l9.x\nbreak_logicalnz r20.x\n";
  for (int i = 0; i < 30; ++i) text += "ixor r4, r4.yzwx, r5.x\niadd r4, r4, r6\n";
  text += "iadd r5.x, r5.x, l0.y\nendloop";
  constexpr struct {
    int rounds;
    uint32_t left;
  } kCases[] = {{70, 10}, {64, 16}, {61, 61}};
  for (const auto& [rounds, left] : kCases) {
    KivilProgram program(ProgramOf({"", text.c_str(), 1}, rounds), sc::SCCHIP_LARROW);
    const std::vector<uint32_t> before(16), expected = program.Run(before);
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    EXPECT_EQ(program.Run(before), expected) << rounds;
    for (const Block* block : program.graph->blocks)
      if (block->IsLoopHeader()) {
        EXPECT_EQ(TraceValue(block->loop->start->In(1)), Value::OfBits(left));
      }
  }
}

TEST(LoopSteps, AddWhereTheyMultiplied) {
  for (const char* product : {"imul r7.x, r5.x, l1.y", "imul r7.x, r1.x, r5.x",
                              "iadd r8.x, r5.x, l0.w\nimul r7.x, r8.x, l1.z", "umul r7.x, r5.x, l9.x"}) {
    SCOPED_TRACE(product);
    const std::string text = "whileloop\nige r20, r5.x, r1.x\nbreak_logicalnz r20.x\n" +
                             std::string(product) + "\nixor r4.x, r4.x, r7.x\niadd r5.x, r5.x, l0.w\nendloop";
    KivilProgram program(ProgramOf({"", text.c_str(), 1}, 13), sc::SCCHIP_LARROW);
    const std::vector<uint32_t> before(16), expected = program.Run(before);
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    EXPECT_EQ(program.Run(before), expected);
    program.graph->ComputeLoopDepths();
    for (const Block* block : program.graph->blocks)
      for (const IRInst* inst : block->insts)
        EXPECT_FALSE(block->loopDepth > 0 && std::string(inst->info->name).find("Mul") != std::string::npos)
            << ToText(*program.graph.get());
  }
}

// From Vessa on what only some iterations need stays there, as there may be none.
TEST(LoopSteps, ComputeOnceWhatStaysTheSame) {
  constexpr struct {
    const char* body;
    bool leaves;
  } kBodies[] = {
      {"imul r7.x, r1.x, r1.x\nixor r4.x, r4.x, r7.x", true},
      {"imul r7.x, r1.x, r5.x\nixor r4.x, r4.x, r7.x", false},
      {"iand r8.x, r5.x, l0.w\nif_logicalnz r8.x\nimul r7.x, r1.x, r1.x\niadd r7.x, r7.x, r1.x\n"
       "imul r7.x, r7.x, r7.x\niadd r7.x, r7.x, r1.x\nimul r7.x, r7.x, r7.x\nixor r4.x, r4.x, r7.x\nendif",
       false},
  };
  for (const auto& test : kBodies) {
    SCOPED_TRACE(test.body);
    const std::string text = "whileloop\nige r20, r5.x, r1.x\nbreak_logicalnz r20.x\n" +
                             std::string(test.body) + "\niadd r5.x, r5.x, l0.w\nendloop";
    KivilProgram program(ProgramOf({"", text.c_str(), 1}, 13), sc::SCCHIP_VESSA);
    const std::vector<uint32_t> before(16), expected = program.Run(before);
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    EXPECT_EQ(program.Run(before), expected);
    program.graph->ComputeLoopDepths();
    bool leaves = true;
    for (const Block* block : program.graph->blocks)
      for (const IRInst* inst : block->insts) leaves &= block->loopDepth == 0 || inst->op() != IrMulLowInt;
    EXPECT_EQ(leaves, test.leaves) << ToText(*program.graph.get());
  }
}

INSTANTIATE_TEST_SUITE_P(Chips, Loops, testing::Values(sc::SCCHIP_VESSA, sc::SCCHIP_LARROW),
                         [](const auto& chip) { return std::string(sc::FactsOf(chip.param).name); });

}  // namespace
}  // namespace ilc
