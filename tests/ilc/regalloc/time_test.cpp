/*
 * Times the way from SSA form to registers on programs that repeat one part many times, and fails
 * where growsByLength isn't content with how the time grows. Each case stresses something else,
 * such as blocks, partial writes or values that stay alive.
 */
#include "compile.h"
#include "growth.h"

namespace ilc {
namespace {

// Programs of any length, whose parts go on from each other.
struct Case {
  const char* name;
  int parts;
  const char* part;  // its number, and those of three registers
  // Adds up r100 and those that follow after the last part, so that the value of every part lives
  // until then.
  bool readAll = false;
};
constexpr Case kCases[] = {
    {"instructions", 1000, "iadd r%2$d, r%3$d, r%4$d.yzwx\n"},
    {"blocks", 250, "ilt r20.x, r2.x, r3.y\nif_logicalnz r20.x\niadd r%2$d, r%3$d, r4\nendif\n"},
    {"partial writes", 1000, "iadd r2.x, r2.x, r3.y\n"},
    {"readers of a constant", 1000, "iadd r%2$d, r%3$d, cb0[3]\n"},
    {"reads of group memory", 250,
     "iadd r0.y, r0.y, r0.x\nlds_load_id(1) r20.x, r0.y\nlds_load_id(1) r21.x, r0.x\niadd r%2$d, r%3$d, "
     "r20.x\n"
     "iadd r%2$d, r%2$d, r21.x\n"},
    {"values that live on", 500, "iadd r%1$d, r%3$d, r4\n", true},
};

// Only the steps from the schedule to the clauses are timed; reading the text and building SSA
// come before the clock starts.
double SecondsFor(const Case& c, int count) {
  std::string text = R"(il_cs_2_0
dcl_num_thread_per_group 64, 1, 1
dcl_raw_uav_id(0)
dcl_cb cb0[64]
dcl_lds_id(1) 1024
dcl_literal l0, 0, 1, 2, 4
ishl r0.x, vAbsTid0.x, l0.w
mov r0.y, r0.x
uav_raw_load_id(0) r2, r0.x
iadd r3, r2, l0
iadd r4, r3, r2
iadd r5, r4, r2
)";
  for (int i = 0; i < count; ++i) {
    char part[200];
    // The formats pick these by position: %1$d is a register of the part's own, the others go
    // round r2 to r5. Part 0 writes r2 from r3 and r4, part 3 writes r5 from r2 and r3, so each
    // part needs what earlier ones made.
    std::snprintf(part, sizeof part, c.part, 100 + i, 2 + i % 4, 2 + (i + 1) % 4, 2 + (i + 2) % 4);
    text += part;
  }
  for (int i = 0; c.readAll && i < count; ++i) text += "iadd r2, r2, r" + std::to_string(100 + i) + "\n";
  // Reads all four registers of the round, so the last parts have a reader too.
  text += "iadd r2, r2, r3\niadd r2, r2, r4\niadd r2, r2, r5\nuav_raw_store_id(0) mem, r0.x, r2\nend\n";
  KivilProgram program(text, sc::SCCHIP_LARROW);
  EXPECT_EQ(program.error, 0);
  SetOptions(program.graph);
  CFG* cfg = program.graph.get();
  BuildSSA(cfg);
  cfg->compiler->passArena.ReleaseInternal();
  const double start = processorSeconds();
  ScheduleInstructions(cfg, {124, 0});
  LeaveSSA(cfg);
  cfg->compiler->passArena.ReleaseInternal();
  AllocateRegisters(cfg, {124, 0});
  MarkClauses(cfg);
  return processorSeconds() - start;
}

TEST(AllocationTime, GrowsWithTheProgram) {
  for (const Case& c : kCases)
    EXPECT_TRUE(growsByLength([&](int count) { return SecondsFor(c, count); }, c.parts)) << c.name;
}

}  // namespace
}  // namespace ilc
