// What the optimiser leaves of small programs, as tests/ilc/costs.txt has it. A change that is meant to cost
// less refreshes the file with the table that the test prints.
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "../il2ir/run.h"
#include "../steps.h"
#include "source_path.h"

namespace ilc {
namespace {

// The body goes between a fixed beginning and end in CostsOf. It must leave r1.x as it is, since
// the last store takes its address from it.
struct Program {
  const char* name;
  const char* body;  // r1.x is the work-item's number, r4 the result
};

// In CostsOf l0 holds 0, 1, 2, 3 and l1 holds 4, 5, 7, 10. So both array loops take four steps,
// the constant if compares 0 with 1, and the four loads are at bytes 0, 4, 8 and 12 of the
// work-item's 16.
constexpr Program kPrograms[] = {
    {"sum of an array", R"(mov x0[0], r1.x
mov x0[1], l0
mov x0[2], l1
mov x0[3], r1.x
loop i0
iadd r4, r4, x0[r5.x]
iadd r5.x, r5.x, l0.y
endloop)"},
    {"the same, until a break", R"(mov x0[0], r1.x
mov x0[1], l0
mov x0[2], l1
mov x0[3], r1.x
whileloop
ige r20.x, r5.x, l1.x
break_logicalnz r20.x
iadd r4, r4, x0[r5.x]
iadd r5.x, r5.x, l0.y
endloop)"},
    {"a constant if", R"(ilt r20.x, l0.x, l0.y
if_logicalnz r20.x
iadd r4, r4, r1.x
else
imul r4, r4, r1.x
endif)"},
    {"four neighbouring loads", R"(ishl r6.x, r1.x, l1.x
uav_raw_load_id(0) r7.x, r6.x
iadd r6.x, r6.x, l1.x
uav_raw_load_id(0) r8.x, r6.x
iadd r6.x, r6.x, l1.x
uav_raw_load_id(0) r9.x, r6.x
iadd r6.x, r6.x, l1.x
uav_raw_load_id(0) r10.x, r6.x
iadd r4.x, r7.x, r8.x
iadd r4.x, r4.x, r9.x
iadd r4.x, r4.x, r10.x)"},
    {"an element's members", R"(mov r6.x, r1.x
mov r6.y, l0.x
uav_struct_load_id(1) r7.x, r6.xy
mov r6.y, l1.x
uav_struct_load_id(1) r8.x, r6.xy
ixor r4.x, r7.x, r8.x)"},
    {"products of a counter", R"(whileloop
ige r20.x, r5.x, r1.x
break_logicalnz r20.x
imul r6.x, r5.x, l1.y
imul r7.x, r5.x, l1.z
ixor r4.x, r4.x, r6.x
iadd r4.x, r4.x, r7.x
iadd r5.x, r5.x, l0.y
endloop)"},
    {"x / 10", "udiv r4.x, r1.x, l1.w"},
};

std::string CostsOf(const Program& program, sc::TargetChip chip) {
  KivilProgram compiled(
      "il_cs_2_0\ndcl_num_thread_per_group 64, 1, 1\ndcl_raw_uav_id(0)\ndcl_struct_uav_id(1) "
      "16\ndcl_indexed_temp_array x0[4]\n"
      "def i0, 4, 0, 1, 0\ndcl_literal l0, 0, 1, 2, 3\ndcl_literal l1, 4, 5, 7, 10\nmov r1, vTidInGrp0.x000\n"
      "mov r4, l0.xxxx\nmov r5, l0.xxxx\n" +
          std::string(program.body) +
          "\nishl r1.x, r1.x, l1.x\nuav_raw_store_id(0) mem, r1.x, r4\nendmain\nend\n",
      chip);
  EXPECT_EQ(compiled.error, 0);
  SetOptions(compiled.graph);
  RunOptimiser(compiled.graph.get());
  int moves = 0, operations = 0, products = 0, accesses = 0, ifs = 0, loops = 0;
  for (const Block* block : compiled.graph->blocks) {
    ifs += block->IsIfHeader();
    loops += block->IsLoopHeader();
    for (const IRInst* inst : block->insts) {
      const std::string name = inst->info->name;
      // The kind is told by the name alone, so an operation that multiplies and adds at once
      // counts as one product if its name has Mul in it.
      const bool isProduct = name.find("Mul") != name.npos || name.find("Div") != name.npos;
      // Accesses are sorted out first, so that one which is an ALU operation too is not counted
      // twice. An instruction that is neither stays out of the table.
      if (inst->Has<UavPayload>() || inst->Has<MemoryPayload>())
        ++accesses;
      else if (inst->Is(Attr::Alu))
        ++(inst->op() == IrMovFloat ? moves : isProduct ? products : operations);
    }
  }
  char line[160];
  // The widths are those of the heading in the test below: 25, 7, 10, 10, 7, 10, 5 and 7 make 81
  // characters, as long as no name outgrows its column.
  std::snprintf(line, sizeof line, "%-25s%-7s%10d%10d%7d%10d%5d%7d\n", program.name, sc::FactsOf(chip).name,
                operations, products, moves, accesses, ifs, loops);
  return line;
}

TEST(Optimiser, LeavesWhatTheTableSays) {
  std::string table = "program                  chip   operations  products  moves  accesses  ifs  loops\n";
  for (const Program& program : kPrograms)
    for (const sc::TargetChip chip : {sc::SCCHIP_VESSA, sc::SCCHIP_LARROW}) table += CostsOf(program, chip);
  std::ifstream file(sourcePath("tests/ilc/costs.txt"));
  std::stringstream expected;
  expected << file.rdbuf();
  // The whole text is compared, so a cheaper result fails just as a dearer one does. A file that
  // cannot be opened leaves the expected text empty, which fails too.
  EXPECT_EQ(table, expected.str()) << table;
}

}  // namespace
}  // namespace ilc
