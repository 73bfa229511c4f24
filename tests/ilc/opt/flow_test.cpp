// Branches whose condition is known, and such as do nothing.
#include <gtest/gtest.h>

#include "../bridge/device.h"
#include "../il2ir/run.h"

namespace ilc {
namespace {

// The body has to leave r1.x alone, because the store behind it takes its address from there, and
// only r4.x reaches the memory.
struct Case {
  const char* name;
  const char* body;  // r1.x is the work-item's number, r2 is 0, r3 is 1
  int ifs;           // that are left
};

// Breaks count as ifs too: where counters run up to r1, the breaks are what stays, one in the
// first such case and three in the second, while the comparison of the two counters goes. The
// cases with four and five steps mark the limit up to which a path is computed without a branch.
// In "nested", r2.x is 0 and r3.x is 1, so only the if on r1.x is left.
constexpr Case kCases[] = {
    {"one path is dead", "if_logicalnz r2.x\niadd r4, r1, r3\nelse\niadd r4, r4, r3\nendif", 0},
    {"nested",
     "if_logicalz r2.x\nif_logicalnz r1.x\nmov r4, r3\nelse\nif_logicalz r3.x\nmov r4, "
     "r1\nendif\nendif\nendif",
     1},
    {"the live path leaves the loop",
     "whileloop\niadd r4, r4, r3\nif_logicalnz r3.x\nif_logicalnz r3.y\nbreak\nendif\niadd r4, r4, "
     "r4\nendif\n"
     "iadd r4, r4, r1\nendloop",
     0},
    {"the dead path leaves the loop",
     "mov r5, r2\nwhileloop\nif_logicalnz r2.x\nbreak\nendif\niadd r5, r5, r3\nilt r6, r3, "
     "r5\nbreak_logicalnz r6.x\n"
     "iadd r4, r4, r5\nendloop",
     0},
    {"nothing happens",
     "ilt r5, r3, r1\nif_logicalnz r5.x\nieq r6, r1, r5\nif_logicalnz r6.x\nmov r7, r1\nelse\nmov r7, "
     "r3\nendif\nendif",
     0},
    {"a value is compared with itself",
     "iadd r5, r1, r3\niadd r6, r3, r1\nilt r7, r5, r6\nif_logicalnz r7.x\nmov r4, r1\nendif", 0},
    {"both paths give two registers the same",
     "if_logicalnz r1.x\nmov r5, r1\nmov r6, r1\nelse\nmov r5, r3\nmov r6, r3\nendif\nine r7, r5, r6\n"
     "if_logicalnz r7.x\nmov r4, r3\nendif\niadd r4, r4, r5",
     0},
    {"counters that go together",
     "mov r5, r2\nmov r6, r2\nwhileloop\nige r7, r5, r1\nbreak_logicalnz r7.x\niadd r5, r5, r3\niadd r6, r6, "
     "r3\n"
     "endloop\nine r7, r5, r6\nif_logicalnz r7.x\nmov r4, r3\nendif\niadd r4, r4, r5",
     1},
    {"counters behind several breaks",
     "mov r5, r2\nmov r6, r2\nwhileloop\nige r7, r5, r1\nbreak_logicalnz r7.x\niadd r5, r5, r3\niadd r6, r6, "
     "r3\n"
     "ieq r7, r5, r1\nbreak_logicalnz r7.x\niadd r5, r5, r3\niadd r6, r6, r3\nige r7, r5, "
     "r1\nbreak_logicalnz r7.x\n"
     "endloop\nine r7, r5, r6\nif_logicalnz r7.x\nmov r4, r3\nendif\niadd r4, r4, r5",
     3},
    {"known before",
     "if_logicalnz r1.x\nif_logicalnz r1.x\nmov r4, r3\nelse\nmov r4, r1\nendif\nieq r5, r1, r2\n"
     "iadd r4, r4, r5\nendif",
     1},
    {"a value tells the way to it",
     "if_logicalnz r1.x\nmov r5, r3\nmov r6, r1\nelse\nmov r5, r2\nmov r6, r3\nendif\nif_logicalz r5.x\n"
     "if_logicalz r1.x\nmov r4, r6\nendif\nif_logicalnz r6.x\niadd r4, r4, r4\nendif\nendif",
     1},
    {"four steps on a path",
     "if_logicalnz r1.x\niadd r4, r3, r1\nimul r4, r4, r4\niadd r4, r4, r1\nimul r4, r4, r4\nendif", 0},
    {"five steps",
     "if_logicalnz r1.x\niadd r4, r3, r1\nimul r4, r4, r4\niadd r4, r4, r1\nimul r4, r4, r4\n"
     "iadd r4, r4, r1\nendif",
     1},
    {"a division is many", "if_logicalnz r1.x\nudiv r4.x, r3.x, r1.x\nendif", 1},
    {"a call in a dead path", "if_logicalnz r2.x\ncall 1\nendif\nif_logicalnz r1.x\ncall 1\nendif", 1},
};

TEST(Flow, LosesWhatIsDecidedOrEmpty) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    // r4 starts as 0, 1, 2, 3, so r4.x is 0 where a body does not write it. The shift by l0.z,
    // which is 2, gives every work-item a word of its own. Function 1 adds r1 to r4 and matters
    // only to the case with calls.
    const std::string text =
        "il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\n"
        "dcl_literal l0, 0, 1, 2, 3\nmov r1, vTidInGrp0.x000\nmov r2, l0.xxxx\nmov r3, l0.yyyy\n"
        "mov r4, l0\n" +
        std::string(test.body) +
        "\nishl r1.x, r1.x, l0.z\nuav_raw_store_id(0) mem.x, r1.x, r4.x\nendmain\nfunc 1\n"
        "iadd r4, r4, r1\nret\nend\n";
    kivil::ProgramReader::Options options;
    options.keepCalls = true;
    KivilProgram program(text, sc::SCCHIP_VESSA, options);
    // The reference has to be taken before the optimiser runs, as that changes this same graph;
    // later the comparison would be of the optimised program with itself.
    const std::vector<uint32_t> expected = program.Run(std::vector<uint32_t>(64));
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    int ifs = 0;
    for (const Block* block : program.graph->blocks) ifs += block->IsIfHeader();
    EXPECT_EQ(ifs, test.ifs) << ToText(*program.graph.get());
    EXPECT_EQ(program.Run(std::vector<uint32_t>(64)), expected);
    // The optimised graph also has to give the reference's numbers on the device, not just in the
    // interpreter.
    DeviceProgram device(program.graph, {});
    device.uavs[0] = Bytes(std::vector<uint32_t>(64));
    device.Run({});
    EXPECT_EQ(Numbers<uint32_t>(device.uavs[0]), expected);
  }
}

// R[2] is a byte, R[3] the same as a float, and R[4] any number.
TEST(Flow, RangesDecideConditions) {
  // A byte is at most 255, so "greater than 300" is false and "at most 255" true, but "greater
  // than 254" stays open. R[4] may be a NaN: it is then not less than itself, which agrees with
  // other numbers, but not less or equal either, so that comparison is decided only with fast
  // floats.
  constexpr struct {
    const char* condition;
    bool isDecided;
    bool isFast = false;
  } kConditions[] = {
      {"IrCmp2 R[2].xxxx, 300i {relation gt}", true},
      {"IrCmp2 R[2].xxxx, 255i {relation le}", true},
      {"IrCmp2 R[2].xxxx, 254i {relation gt}", false},
      {"IrCmp2 R[3].xxxx, -1.0 {relation >}", true, true},
      {"IrCmp2 R[3].xxxx, -1.0 {relation >}", false},
      {"IrCmp2 -R[3].xxxx, 2.0 {relation ==}", true, true},
      {"IrCmp2 R[4].xxxx, R[4].xxxx {relation <}", true},
      {"IrCmp2 R[4].xxxx, R[4].xxxx {relation <=}", false},
      {"IrCmp2 R[4].xxxx, R[4].xxxx {relation <=}", true, true},
  };
  for (const auto& test : kConditions) {
    SCOPED_TRACE(test.condition);
    TestGraph graph(sc::SCCHIP_ZINDAR);
    SetOptions(graph, test.isFast);
    // ParseIR returns its complaint as text, empty if there is none. The two paths store different
    // things, 1 or the byte, so neither is empty and the if goes only when its condition is known.
    ASSERT_EQ(
        ParseIR(
            "compute {groupSize (16, 1, 1)}\nuav 0 {kind 1}\nB0 ENTRY -> B1\nB1 -> B2\n"
            "  R[1].x___ = IrLshlInt I_TID[0].xxxx, 2i\n  R[4].x___ = IrUavLoad UAV[0], R[1].xxxx {uav 0}\n"
            "  R[2].x___ = IrAndInt R[4], 255i\n  R[3].x___ = IrInt2F R[2].xxxx\n"
            "B2 IF_HEADER -> B3, B4 {then B3, else B4, footer B5}\n  " +
                std::string(test.condition) +
                "\nB3 -> B5\n  UAV[0].x___ = IrUavStore 1i, R[1].xxxx {uav 0}\nB4 -> B5\n"
                "  UAV[0].x___ = IrUavStore R[2], R[1].xxxx {uav 0}\nB5 IF_FOOTER -> B6\nB6 EXIT\n",
            graph.get()),
        "");
    // Each call starts a new interpreter on the same memory, so the results before and after the
    // optimiser can be compared. The words run from 0x3F800000 to 0x50911109, and their low bytes,
    // which become R[2], differ: 0, 0x67, 0xCE and so on.
    const auto run = [&] {
      std::vector<uint32_t> memory(16);
      for (uint32_t i = 0; i < 16; ++i) memory[i] = 0x3F800000 + i * 0x1234567;
      Interp interp(graph.get());
      interp.uavs[0] = Bytes(memory);
      interp.Run({});
      return interp.uavs[0];
    };
    const auto expected = run();
    RunOptimiser(graph.get());
    EXPECT_EQ(run(), expected);
    // The condition counts as decided when no if header is left in the graph.
    bool isDecided = true;
    for (const Block* block : graph->blocks) isDecided &= !block->IsIfHeader();
    EXPECT_EQ(isDecided, test.isDecided) << ToText(*graph.get());
  }
}

}  // namespace
}  // namespace ilc
