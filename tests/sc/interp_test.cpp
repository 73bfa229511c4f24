#include "sc/interp.h"

#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// Runs a program that leaves its result in global memory at vt0:8, which every work-item finds in v0 and v1.
struct Program {
  explicit Program(const char* text, uint32_t workitems = 1)
      : cfg(ParseIR(*compiler.get(), text)), group(*cfg, memory, workitems), out(memory.Allocate(64)) {
    for (uint32_t i = 0; i < workitems; ++i)
      group.vgprs[i] = {static_cast<uint32_t>(out), static_cast<uint32_t>(out >> 32), i};
  }
  std::vector<uint32_t> Run(size_t count) {
    group.Run();
    return memory.Get<uint32_t>(out, count);
  }

  TestCompiler compiler;
  IRMemory memory;
  SCCFG* cfg;
  IRGroup group;
  uint64_t out;
};

TEST(Interpreter, PhisExchangeTheirValues) {
  // The two phis exchange their values each time.
  Program program(R"(
    B0 -> B1
      v0:8 = init_opnd
    B1 -> B2, B3
      vt1 = phi #1, vt2
      vt2 = phi #2, vt1
      vt3 = phi #0, vt4
      b1 = v_cmp_u32.lt vt3, #3
      if_th_bit1 b1
    B2 -> B1
      vt4 = v_add_i32 vt3, #1
    B3
      flat_store_dword v0:8, vt1
  )");
  EXPECT_EQ(program.Run(1)[0], 2u);
}

TEST(Interpreter, BarriersLetOthersCatchUp) {
  Program program(R"(
    B0
      v0:8 = init_opnd
      v2 = sys_input
      vt1 = v_lshl_b32 v2, #2
      ds_write_b32 vt1, v2
      fence {sync_barrier}
      vt2 = v_sub_i32 #12, vt1
      vt3 = ds_read_b32 vt2
      vt5 = v_add_i32 v0, vt1
      vt6:8 = merge vt5, v0:8[4:4]
      flat_store_dword vt6:8, vt3
  )",
                  4);
  EXPECT_EQ(program.Run(4), (std::vector<uint32_t>{3, 2, 1, 0}));
}

// What no program should do.
TEST(Interpreter, FindsFaults) {
  const char* const kFaulty[] = {
      // reads a register without a value
      "B0\n vt1 = v_add_i32 vt2, #1",
      // writes 4 bytes of 8
      "B0\n vt1:8 = v_mov_b32 #1",
      // reads the memory as it was before the store
      R"(B0
        uav1 = init_opnd
        v0:8 = init_opnd
        uav2 = flat_store_dword v0:8, #1, uav1
        vt1 = flat_load_dword v0:8, uav1)",
      "B0 -> B0\n s_nop #0\nB1",
      "B0\n vt1 = flat_load_dword #4096:8",
  };
  for (const char* text : kFaulty) {
    Program program(text);
    program.group.mostSteps = 1000;
    EXPECT_THROW(program.group.Run(), IRFault) << text;
  }
}

}  // namespace
