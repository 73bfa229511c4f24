// Geometry programs: vertices whose room is known, and cuts that nothing follows.
#include <gtest/gtest.h>

#include <cstring>

#include "../il2ir/run.h"
#include "../steps.h"

namespace ilc {
namespace {

struct Case {
  const char* name;
  const char* body;      // of a program that makes at most 3 vertices; r0.x is the primitive's number
  const char* messages;  // that are left
  int ifs;
  bool countVaries;
};

constexpr Case kCases[] = {
    {"no more than there is room for", "emit\nemit\nemit\nemit\nemit", "IrEmit IrEmit IrEmit ", 0, false},
    {"cuts at the end", "emit\ncut\nemitcut\ncut\ncut", "IrEmit IrCut IrEmit ", 0, false},
    {"a cut that may be the last", "if_logicalnz r0.x\nemit\ncut\nelse\nemit\nendif", "IrEmit IrCut IrEmit ",
     1, false},
    {"one path makes none", "if_logicalnz r0.x\nemit\nendif\nemit\nemit", "IrEmit IrEmit IrEmit ", 1, true},
    {"one path may make too many", "if_logicalnz r0.x\nemit\nendif\nemit\nemit\nemit",
     "IrEmit IrEmit IrEmit IrEmit ", 2, true},
    {"too many on all paths", "emit\nif_logicalnz r0.x\nemit\nemit\nelse\nemit\nemit\nendif\nemit",
     "IrEmit IrEmit IrEmit IrEmit IrEmit ", 1, false},
    {"any number",
     "whileloop\nemit\nige r0.y, r0.x, l0.y\nbreak_logicalnz r0.y\niadd r0.x, r0.x, l0.x\nendloop", "IrEmit ",
     2, true},
    {"a function makes them",
     "call 1\ncut\ncall 1\ncut\nendmain\nfunc 1\nif_logicalnz r0.x\nemit\nendif\nret", "IrCut IrEmit ", 2,
     true},
};

TEST(Vertices, AreCountedOnAllPaths) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    kivil::ProgramReader::Options options;
    options.keepCalls = std::strstr(test.body, "call") != nullptr;
    KivilProgram program(
        "il_gs_2_0\ndcl_input_primitive_point\ndcl_output_topology_line_strip\n"
        "dcl_max_output_vertex_count(3)\ndcl_output_position o0\ndcl_literal l0, 1, 70, 0, 0\n"
        "mov r0, vPrimIndex.x\nmov o0, v[0][0]\n" +
            std::string(test.body) + "\nend\n",
        sc::SCCHIP_VESSA, options);
    ASSERT_EQ(program.error, 0);
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    std::string messages;
    int ifs = 0;
    for (const Block* block : program.graph->blocks) {
      ifs += block->IsIfHeader();
      for (const IRInst* inst : block->insts)
        if (inst->op() == IrEmit || inst->op() == IrCut || inst->op() == IrEmitThenCut)
          messages += std::string(inst->info->name) + " ";
    }
    EXPECT_EQ(messages, test.messages) << ToText(*program.graph.get());
    EXPECT_EQ(ifs, test.ifs) << ToText(*program.graph.get());
    EXPECT_EQ(program.graph->geometry.countVaries, test.countVaries);
  }
}

TEST(Vertices, MayShareTheirViewport) {
  constexpr struct {
    const char* between;
    bool isOne;
  } kChanges[] = {{"mov o0.x, r0.x", true}, {"mov o1.x, r0.x", true}, {"mov o1.x, r1.x", false}};
  for (const auto& test : kChanges) {
    SCOPED_TRACE(test.between);
    KivilProgram program(
        "il_gs_2_0\ndcl_input_primitive_point\ndcl_output_topology_line_strip\n"
        "dcl_max_output_vertex_count(3)\ndcl_output_position o0\ndcl_output_viewport_array_index o1\n"
        "mov r0, vPrimIndex.x\niadd r1, r0, r0\nmov o0, v[0][0]\nmov o1.x, r0.x\nemit\n" +
        std::string(test.between) + "\nemit\nend\n");
    ASSERT_EQ(program.error, 0);
    SetOptions(program.graph);
    RunOptimiser(program.graph.get());
    EXPECT_EQ(program.graph->geometry.hasOneViewport, test.isOne);
  }
}

}  // namespace
}  // namespace ilc
