// Which functions take the place of their calls.
#include <gtest/gtest.h>

#include "../il2ir/run.h"
#include "../steps.h"
#include "ilc/opt/flow/inline_calls.h"

namespace ilc {
namespace {

std::string Additions(int count) {
  std::string text;
  for (int i = 0; i < count; ++i) text += "iadd r1.x, r1.x, r0.x\n";
  return text;
}
std::string Function(int number, const std::string& body) {
  return "func " + std::to_string(number) + "\n" + body + "ret\n";
}

constexpr const char* kTwoCalls = "call 1\ncall 1\n";

struct Case {
  const char* name;
  std::string main;
  std::string functions;
  // How many functions stay, by whose program it is.
  int older, newer, selective;
};
const Case kCases[] = {
    {"one call", "call 1\n", Function(1, "if_logicalnz r0.x\n" + Additions(9) + "endif\n"), 0, 0, 0},
    {"two calls of a short one", kTwoCalls, Function(1, Additions(6)), 0, 0, 1},
    {"two calls of a long one", kTwoCalls, Function(1, Additions(7)), 1, 1, 1},
    {"two calls of one with an if", kTwoCalls, Function(1, "if_logicalnz r0.x\nmov r1, r0\nendif\n"), 1, 1,
     1},
    {"a call in what is called twice", kTwoCalls, Function(1, "call 2\n") + Function(2, Additions(9)), 1, 1,
     1},
    {"nobody calls the caller", "call 2\n",
     Function(1, "call 2\ncall 3\n") + Function(2, Additions(9)) + Function(3, ""), 0, 0, 0},
    {"a function never returns", "if_logicalnz r9.x\ncall 1\nendif\n",
     Function(1, "whileloop\niadd r1.x, r1.x, r0.x\nendloop\n"), 0, 0, 0},
};

std::string ProgramOf(const std::string& main, const std::string& functions) {
  return "il_cs_2_0\ndcl_num_thread_per_group 64\ndcl_raw_uav_id(0)\ndcl_literal l0, 2, 0, 0, 0\n"
         "mov r0, vAbsTid0.xxxx\nmov r1, r0\nmov r9, l0.yyyy\n" +
         main + "ishl r0.x, r0.x, l0.x\nuav_raw_store_id(0) mem.x, r0.x, r1.x\nendmain\n" + functions +
         "end\n";
}

// An error's number, or how many functions stay.
int InlineIn(const std::string& text, sc::TargetChip chip, std::initializer_list<SCOption> wanted) {
  kivil::ProgramReader::Options options;
  options.keepCalls = true;
  KivilProgram program(text, chip, options);
  uint32_t flags[4] = {};
  for (const SCOption option : wanted) SCSetSCOption(flags, option, 1);
  SetOptions(program.graph);
  program.graph.compiler.get()->options.SetOptFlagsWithDriver(flags, sc::SCOPTMODE_IL);
  const auto run = [&] {
    Interp interp(program.graph.get());
    interp.uavs[0] = Bytes(std::vector<uint32_t>(64));
    interp.Run({});
    return interp.uavs[0];
  };
  const auto expected = run();
  InlineCalls(program.graph.get());
  CheckGraph("inlining", program.graph.get());
  EXPECT_EQ(run(), expected) << ToText(*program.graph.get());
  return static_cast<int>(program.graph->subroutines.size());
}

TEST(Calls, GiveWayToWhatTheyCall) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    const std::string text = ProgramOf(test.main, test.functions);
    EXPECT_EQ(InlineIn(text, sc::SCCHIP_LARROW, {}), test.older);
    EXPECT_EQ(InlineIn(text, sc::SCCHIP_LARROW, {SCOption_SELECTIVE_INLINE}), test.older);
    EXPECT_EQ(InlineIn(text, sc::SCCHIP_VESSA, {}), test.newer);
    EXPECT_EQ(InlineIn(text, sc::SCCHIP_VESSA, {SCOption_SELECTIVE_INLINE}), test.selective);
  }
  const std::string uncalled = ProgramOf("call 1\n", Function(1, "") + Function(2, "call 2\n"));
  EXPECT_EQ(InlineIn(uncalled, sc::SCCHIP_VESSA, {SCOption_KEEP_CALLS}), 1);
}

TEST(Calls, HaveAnEnd) {
  const auto chain = [](int length) {
    std::string functions;
    for (int i = 1; i < length; ++i) functions += Function(i, "call " + std::to_string(i + 1) + "\n");
    return ProgramOf("call 1\n", functions + Function(length, Additions(1)));
  };
  EXPECT_EQ(InlineIn(chain(32), sc::SCCHIP_LARROW, {}), 0);
  EXPECT_THROW(InlineIn(chain(33), sc::SCCHIP_LARROW, {}), sc::CompileError);
  const std::string circle = Function(1, "if_logicalnz r9.x\ncall 2\nendif\n") + Function(2, "call 1\n");
  EXPECT_THROW(InlineIn(ProgramOf("call 1\n", circle), sc::SCCHIP_VESSA, {}), sc::CompileError);
}

}  // namespace
}  // namespace ilc
