/*
 * Checks the opcode table in both directions: Find() turns a name into an opcode, Get() gives its
 * mnemonic back, and HwOpcode() gives its number on a chip. The first test compares chosen rows
 * with known numbers, the second counts the opcodes that have a number at all.
 */
#include <gtest/gtest.h>

#include "sc/ir/opcode.h"

using namespace sc;

namespace {

TEST(SCOpcodeInfoTable, KnowsTheNumbersOfEachChip) {
  struct Case {
    const char* name;
    // -1 stands for no number on that chip; 0 is a valid number, as for exp and s_nop.
    // buffer_load_dwordx3, for example, has none on the first chip and 15 on the second.
    int vessa, sabrel, brimmel, quor;
  };
  const Case cases[] = {
      {"buffer_atomic_add", 50, 50, 66, 66},
      {"buffer_atomic_rsub", 52, -1, -1, -1},
      {"buffer_load_dwordx3", -1, 15, 22, 22},
      {"buffer_load_format_d16_x", -1, -1, -1, 8},
      {"ds_write_b8", 30, 30, 30, 30},
      {"exp", 0, 0, 0, 0},
      {"flat_load_dword", -1, 12, 20, 20},
      {"phi", -1, -1, -1, -1},
      {"s_and_saveexec_b64", 36, 36, 32, 32},
      {"s_lshl_b64", 31, 31, 29, 29},
      {"s_mov_b32", 3, 3, 0, 0},
      {"s_cmov_b32", 5, 5, 2, 2},
      {"s_add_i32", 2, 2, 2, 2},
      {"s_mul_i32", 38, 38, 36, 36},
      {"s_nop", 0, 0, 0, 0},
      {"v_add_f32", 3, 3, 1, 1},
      {"v_add_f64", 356, 356, 640, 640},
      {"v_add_i32", 37, 37, 25, 25},
      {"v_addc_u32", 40, 40, 28, 28},
      {"v_cmp_f32", -1, -1, -1, -1},
      {"v_div_i64", -1, -1, -1, -1},
      {"v_mad_u32_u24", 323, 323, 451, 451},
      {"v_mov_b32", 1, 1, 1, 1},
      {"v_nop", 0, 0, 0, 0},
      {"v_mqsad_u32_u8", -1, 373, 487, 487},
      // Under another name in the machine's language.
      {"s_cbranch_fork", 17, 17, 16, 16},
      {"fence", 10, 10, 10, 10},
      {"v_mul_lo_i32", 363, 363, 645, 645},
      {"v_qsad_pk_u16_u8", 370, 370, 485, 485},
      // The number of the long encoding, since these are always written in it.
      {"v_ldexp_f32", 299, 299, 648, 648},
      {"v_bfm_b32", 286, 286, 659, 659},
  };
  for (const Case& test : cases) {
    const SCOpcode opcode = SCOpcodeInfoTable::Find(test.name);
    // Getting the same name back shows that Find() hit the right row, without which the numbers
    // below would be those of another opcode.
    EXPECT_STREQ(SCOpcodeInfoTable::Get(opcode).mnemonic, test.name);
    EXPECT_EQ(SCOpcodeInfoTable::HwOpcode(opcode, SCCHIP_VESSA), test.vessa) << test.name;
    EXPECT_EQ(SCOpcodeInfoTable::HwOpcode(opcode, SCCHIP_SABREL), test.sabrel) << test.name;
    EXPECT_EQ(SCOpcodeInfoTable::HwOpcode(opcode, SCCHIP_BRIMMEL), test.brimmel) << test.name;
    EXPECT_EQ(SCOpcodeInfoTable::HwOpcode(opcode, SCCHIP_QUOR), test.quor) << test.name;
  }
  // Without a chip there is no number, even for an opcode that has one on all four.
  EXPECT_EQ(SCOpcodeInfoTable::HwOpcode(op::v_mov_b32, SCCHIP_NONE), -1);
  // The beginning of a name, here of v_add_f32, must not be taken for the name.
  EXPECT_EQ(SCOpcodeInfoTable::Find("v_add_f3"), op::sc_op_unknown);
}

// A machine operation whose name the instruction sets don't know would be taken for one that the chip lacks.
TEST(SCOpcodeInfoTable, OnlyOperationsWithoutACodeLackNumbers) {
  uint32_t encodable = 0;
  for (int32_t i = 0; i < op::kCount; ++i) {
    const auto opcode = static_cast<SCOpcode>(i);
    const auto has = [&](TargetChip chip) { return SCOpcodeInfoTable::HwOpcode(opcode, chip) >= 0; };
    // The whole || expression adds 0 or 1, so an opcode counts once however many chips have it.
    encodable += has(SCCHIP_VESSA) || has(SCCHIP_SABREL) || has(SCCHIP_BRIMMEL) || has(SCCHIP_QUOR);
  }
  // An exact count: adding an opcode that one of these chips can encode means raising it.
  EXPECT_EQ(encodable, 696u);
}

}  // namespace
