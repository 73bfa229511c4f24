/*
 * Parses small programs, runs the register allocator on them and checks where an instruction's
 * operands ended up. The first test builds one program around each table entry, so that the
 * instruction's sources are still read afterwards, then compares register numbers or ranges.
 * CheckAllocation judges the whole result before a single operand is looked at. The second test
 * follows the last source of a load back to the constants that fill its registers.
 */
#include <gtest/gtest.h>

#include "sc/ir/parse.h"
#include "sc/ir/print.h"
#include "sc/regalloc/check.h"
#include "sc/regalloc/regalloc.h"
#include "sc/sc_test.h"

using namespace sc;

namespace {

SCInst* Find(const SCCFG& cfg, SCOpcode opcode) {
  for (SCBlock* block : cfg.blocks)
    for (SCInst* inst : block->insts)
      if (inst->Is(opcode)) return inst;
  return nullptr;
}

// Sub-locations count bytes, registers count dwords, hence the division by 4. A source at register
// 4 with sub-location 4 and one dword covers [5, 6), so a destination at 5 overlaps it and one at
// 6 doesn't. Ranges of different register kinds never overlap.
bool Overlap(const SCInst& inst, const SCOperand& dst, uint32_t src) {
  const SCOperand& source = *inst.GetSrcOperand(src);
  const int32_t first = source.num + inst.GetSrcSubLoc(src) / 4;
  const auto end = [](int32_t begin, uint32_t dwords) { return begin + static_cast<int32_t>(dwords); };
  return dst.kind == source.kind && first < end(dst.num, dst.DwordSize()) &&
         dst.num < end(first, inst.GetSrcDwordSize(src));
}

struct Case {
  TargetChip chip;
  SCOpcode opcode;
  // Same wants the first destination to start at the source's register; Different wants no
  // destination to share a dword with the source.
  enum Demand { Same, Different } demand;
  std::vector<uint32_t> srcs;
  const char* code;
};

const Case kCases[] = {
    // The accumulator is overwritten, but the code behind still needs its value.
    {SCCHIP_BRIMMEL, op::v_mac_f16, Case::Same, {2}, "vt4 = v_mac_f16 vt1, vt2, vt3"},
    {SCCHIP_SABREL,
     op::buffer_atomic_add,
     Case::Same,
     {1},
     "vt4, uav1 = buffer_atomic_add vt1, vt2, st1:16, #0, uav0"},
    // What shares the register with a half keeps its place.
    {SCCHIP_BRIMMEL,
     op::v_add_i32,
     Case::Same,
     {2},
     "vt4 = v_add_i32 vt1, vt2, vt3 {dst_offset 2, dst_width 2}"},
    {SCCHIP_SABREL, op::v_addc_u32, Case::Different, {2}, "vt4, b2 = v_addc_u32 vt1, vt2, b1"},
    {SCCHIP_VESSA,
     op::div_step_u32,
     Case::Different,
     {0, 1},
     "st4, st5, st6, st7 = div_step_u32 st2, st3, #5"},
};

TEST(RegisterConstraints, AreKept) {
  for (const Case& test : kCases) {
    // The tail reads vt1, vt2, vt3, b1, st2 and st3 again. Their values must therefore survive the
    // tested instruction, even where it overwrites a source's register.
    const std::string text = std::string(R"(
      B0 -> B1
        v0:8 = init_opnd
        s8:16 = sys_input
        st1:16 = merge s8:16
        st2 = s_mov_b32 #2
        st3 = s_mov_b32 #3
        vt1 = v_mov_b32 #1
        vt2 = v_mov_b32 #2
        vt3 = v_mov_b32 #3
        b1 = v_cmp_u32.eq v0, vt1
        )") + test.code + R"(
        vt10 = v_add_i32 vt1, vt2
        vt11 = v_add_i32 vt10, vt3
        vt12 = v_cndmask_b32 b1, vt11, st2
        vt13 = v_add_i32 vt12, st3
        vt14 = v_add_i32 vt13, )" +
                             (test.opcode == op::div_step_u32 ? "st4" : "vt4") + R"(
        flat_store_dword v0:8, vt14
      B1
    )";
    TestCompiler c(test.chip);
    SCCFG* cfg = ParseIR(*c.get(), text);
    AllocatedRegisters(cfg).AllocateRegisters();
    EXPECT_EQ("", CheckAllocation(*cfg)) << text;
    const SCInst* inst = Find(*cfg, test.opcode);
    ASSERT_NE(inst, nullptr) << text;
    for (uint32_t src : test.srcs) {
      if (test.demand == Case::Same) {
        EXPECT_EQ(inst->Dst()->num, inst->GetSrcOperand(src)->num) << ToText(*inst);
      }
      // All destinations count here: div_step_u32 has four, and none may touch source 0 or 1.
      for (const SCOperand* dst : inst->Dsts())
        EXPECT_TRUE(test.demand == Case::Same || !Overlap(*inst, *dst, src)) << ToText(*inst);
    }
  }
}

// A load that may leave registers unwritten finds zeros there.
TEST(RegisterConstraints, UnwrittenResultsAreZero) {
  TestCompiler c;
  SCCFG* cfg = ParseIR(*c.get(), R"(
    B0 -> B1
      v0:8 = init_opnd
      s8:16 = sys_input
      vt1:8 = buffer_load_dword v0, s8:16, #0 {tfe}
      flat_store_dword v0:8, vt1:8[4:4]
    B1
  )");
  AllocatedRegisters(cfg).AllocateRegisters();
  EXPECT_EQ("", CheckAllocation(*cfg));
  const SCInst* load = Find(*cfg, op::buffer_load_dword);
  // The allocated load carries the zeros as its last source, which has to share the register of
  // the result.
  const SCOperand* zeros = load->GetSrcOperand(load->NumSrcs() - 1);
  EXPECT_EQ(zeros->num, load->Dst()->num);
  ASSERT_TRUE(zeros->Def()->Is(op::merge));
  // The result has 8 bytes, so two dwords are merged. Each may have passed through several moves,
  // which are followed until one reads an immediate.
  for (uint32_t i = 0; i < 2; ++i) {
    const SCInst* move = zeros->Def()->GetSrcDef(i);
    while (!move->SrcIsImmed(0)) move = move->GetSrcDef(0);
    EXPECT_EQ(move->GetSrcImmed(0), 0u) << ToText(*cfg);
  }
}

}  // namespace
