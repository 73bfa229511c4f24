/*
 * Allocates registers for small programs and counts the 32-bit moves that still emit code. Each
 * case names the number that has to remain. The checker runs before the count, because moves could
 * also vanish by giving two values that are both needed the same register.
 */
#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

// The number of moves is compared exactly, so an allocation that does better than expected fails
// as well.
struct Case {
  const char* name;
  uint32_t moves;  // that remain
  const char* text;
};

// In the first case vt2 fills both halves of a pair, and as one value can't lie in two registers
// by itself, one move remains. In the second, two values are wanted in both orders: one pair can
// take them where they lie, the other needs a move for each half. In the last two, all pieces and
// phi inputs can start out in the registers where they are needed.
const Case kCases[] = {
    {"pieces of pairs, one of them twice", 1, R"(
      B0 -> B1
        v0:8 = init_opnd
        vt1 = v_add_i32 v0, #1
        vt2 = v_add_i32 vt1, v0
        vt3 = v_add_i32 vt2, vt1
        vt4:8 = merge vt1, vt3
        vt5:8 = merge vt2, vt2
        vt6 = v_add_i32 vt5:8[4:4], vt5:8[0:4]
        flat_store_dwordx2 v0:8, vt4:8
        flat_store_dword v0:8, vt6
      B1
    )"},
    {"pieces that are needed afterwards, at another place", 2, R"(
      B0 -> B1
        v0:8 = init_opnd
        vt1 = v_add_i32 v0, #1
        vt2 = v_add_i32 v0, #2
        vt3:8 = merge vt1, vt2
        vt4:8 = merge vt2, vt1
        flat_store_dwordx2 v0:8, vt3:8
        flat_store_dwordx2 v0:8, vt4:8
      B1
    )"},
    {"a descriptor made of scalar pairs", 0, R"(
      B0 -> B1
        v0:8 = init_opnd
        s8:16 = sys_input
        st1 = s_add_u32 s8, #16
        st2:8 = s_and_b64 s8:16[0:8], #15
        st3:8 = s_and_b64 s8:16[8:8], st2:8
        st4:16 = merge st3:8, st2:8
        vt1 = buffer_load_dword v0, st4:16, st1
        flat_store_dword v0:8, vt1
      B1
    )"},
    {"what goes round a loop", 0, R"(
      B0 -> B1
        v0:8 = init_opnd
        vt1 = v_add_i32 v0, #1
        vt2 = v_add_i32 v0, #2
      B1 (B0, B2) -> B2
        vt3 = phi vt1, vt5
        vt4 = phi vt2, vt6
      B2 -> B1, B3
        vt5 = v_add_i32 vt3, vt4
        vt6 = v_xor_b32 vt4, vt5
        s_cbranch_vccz B3
      B3
        flat_store_dword v0:8, vt6
    )"},
};

// Copies between equal registers are no code.
TEST(Coalesce, RemovesMoves) {
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.name);
    TestCompiler c;
    SCCFG* cfg = ParseIR(*c.get(), test.text);
    AllocatedRegisters(cfg).AllocateRegisters();
    EXPECT_EQ("", CheckAllocation(*cfg)) << ToText(*cfg);
    uint32_t moves = 0;
    for (const SCBlock* block : cfg->blocks)
      for (const SCInst* inst : block->insts)
        moves += inst->Is(op::v_mov_b32, op::s_mov_b32) && !inst->Has(SCINST_NO_CODE);
    EXPECT_EQ(moves, test.moves) << ToText(*cfg);
  }
}

}  // namespace
