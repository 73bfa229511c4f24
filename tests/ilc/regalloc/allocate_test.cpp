/*
 * Compiles small programs down to registers and runs them after each step on the interpreter,
 * where the UAV must end the same each time. Two more tests look for the limits: how many elements
 * spill memory gives out, and how few registers will do with and without spilling. The programs
 * find their input in what kStart sets up and leave their results in r2, which the test stores.
 */
#include "ilc/regalloc/allocate.h"

#include "../groups/start.h"
#include "compile.h"
#include "ilc/regalloc/spill.h"

namespace ilc {
namespace {

// Results in r2.
const struct {
  const char* name;
  // Stands between kStart and the store of r2, so it must leave r0.x, the address, alone.
  const char* body;
} kPrograms[] = {
    {"more values than registers", R"(iadd r3, r1, l0
imul r4, r1, r3
ixor r5, r4, r1.yzwx
iadd r6, r5, r3.wzyx
imul r7, r6, r1
ixor r8, r7, r4
iadd r9, r8, r5
ixor r10, r9, r6
iadd r2, r3, r4
iadd r2, r2, r5
iadd r2, r2, r6
iadd r2, r2, r7
iadd r2, r2, r8
iadd r2, r2, r9
iadd r2, r2, r10
)"},
    {"results that keep channels", kKeptChannels},
    {"constants", R"(iadd r3, cb0[1], cb0[2]
ixor r3, r3, cb1[20].wzyx
ixor r3, r3, cb1[500]
mad r3, cb0[3], cb0[4], cb0[5].xxyy
mad r4, l1, l1.wzyx, cb0[5]
iand r4.x, r1.x, l0.y
iadd r2, r3, cb1[r4.x + 7]
ixor r2, r2, cb[r4.x][9]
)"},
    {"group memory", kGroupMemory},
    {"doubles", R"(f2d r3.xy, r1.x
f2d r3.zw, l1.y
dmul r4.xy, r3.xy, r3.zw
dadd r4.zw, r3.zw, r4.xy
d2f r2.x, r4.xy
d2f r2.y, r4.zw
mov r2.zw, r1
)"},
};

// Five programs, two register files and three ways to make groups give 30 compilations, each named
// by its trace.
TEST(Allocation, KeepsWhatProgramsCompute) {
  const auto setUp = [](Interp& interp) {
    std::vector<uint32_t> memory(4 * 64), constants(4 * 600);
    for (uint32_t i = 0; i < memory.size(); ++i) memory[i] = i * 2654435761u;
    // These bits run from 1.0 up to some thousands, so mad meets neither NaNs nor infinities. 600
    // vectors are enough for cb1[500].
    for (uint32_t i = 0; i < constants.size(); ++i) constants[i] = 0x3F800000 + i * 40503;
    interp.uavs[0] = Bytes(memory);
    interp.constants[0] = interp.constants[1] = Bytes(constants);
  };
  // As written, the first program has the eight values r3 to r10 waiting at once, which is more
  // than the six registers of the second file.
  constexpr RegisterFile kFiles[] = {{124, 2}, {6, 0}};
  for (const auto& c : kPrograms)
    for (const RegisterFile& file : kFiles)
      for (const Groups groups : {Groups::Plain, Groups::Packed, Groups::Scheduled}) {
        SCOPED_TRACE(c.name + (" with " + std::to_string(file.temps)));
        KivilProgram program(kStart + std::string(c.body) + "uav_raw_store_id(0) mem, r0.x, r2\nend\n",
                             sc::SCCHIP_LARROW);
        SetOptions(program.graph);
        CompileAndCompare(program, file, groups, setUp);
      }
}

TEST(Allocation, EndsWhereMemoryIsFull) {
  TestGraph graph(sc::SCCHIP_LARROW);
  SpillMemory memory(graph.get());
  int elements = 0;
  try {
    // The loop ends only when NewElement throws; until then the elements must come as 0, 1, 2 and
    // so on.
    for (;; ++elements) EXPECT_EQ(memory.NewElement(), elements);
  } catch (const AttemptError& failure) {
    EXPECT_EQ(failure.code, sc::SCERR_SCRATCH_LIMIT);
  }
  // The call that fails isn't counted, so the last element has number 8095.
  EXPECT_EQ(elements, 8096);
}

TEST(Allocation, EndsWhereRegistersAreTooFew) {
  // The mad reads three vectors, r1, r3 and r4, while r0.x still waits for the store. Three
  // registers are therefore enough only if something may be spilled, and two are not enough even
  // then. An error of 0 means that allocation succeeds.
  const struct {
    int32_t registers;
    bool spills;
    int error;
  } kCases[] = {{2, true, sc::SCERR_OUT_OF_REGISTERS}, {3, true, 0}, {3, false, sc::SCERR_OUT_OF_REGISTERS}};
  for (const auto& c : kCases) {
    KivilProgram program(kStart + std::string(R"(iadd r3, r1, l0
imul r4, r1, r3
mad r2, r1, r3, r4
uav_raw_store_id(0) mem, r0.x, r2
end
)"),
                         sc::SCCHIP_LARROW);
    SetOptions(program.graph);
    CFG* cfg = program.graph.get();
    if (!c.spills) cfg->compiler->ResetOptFlag(sc::SCFLAG_SPILL);
    BuildSSA(cfg);
    SchedulePlainly(cfg);
    LeaveSSA(cfg);
    int error = 0;
    try {
      AllocateRegisters(cfg, {c.registers, 0});
    } catch (const sc::CompileError& failure) {
      error = failure.code;
    }
    EXPECT_EQ(error, c.error) << c.registers << " registers";
  }
}

}  // namespace
}  // namespace ilc
