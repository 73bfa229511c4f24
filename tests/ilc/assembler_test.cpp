// The words that texts become, and the texts that are refused.
#include <gtest/gtest.h>

#include "ilc/text.h"

using namespace ilc::kivil;

using Words = std::vector<uint32_t>;

TEST(Assembler, WritesTheseWords) {
  constexpr uint32_t kTemp = 4 << 16, kModified = 1 << 22, kOffset = 1 << 26;
  const struct {
    const char* text;
    Words words;
  } cases[] = {
      {"il_ps_2_0", {0, 0x10200}},
      {"il_cs", {0, 0x30200}},
      {"il_vs_3_0_rt", {0, 0x2000300}},
      {"mov r0, r1", {71, kTemp, kTemp | 1}},
      {"mov_sat r0, R1.XY", {71, kTemp | kModified, 0x155, kTemp | kModified | 1, 0x1110}},
      {"add r0.x_zw, r1, r2_neg(x)", {3, kTemp | kModified, 0x51, kTemp | 1, kTemp | kModified | 2, 0x3218}},
      {"mov r0, cb1[7]", {71, kTemp, 31 << 16 | 1 | kOffset, 7}},
      {"mov r0, c[a0.x+2]", {71, kTemp, 1 << 16 | 2 | 1 << 23, 0}},
      {"mov r0, r[r2.y+3]", {71, kTemp, kTemp | 2 << 23 | kOffset, kTemp | kModified | 2, 0x1111, 3}},
      {"dcl_num_thread_per_group 64, 1, 1", {212 | 3 << 16, 64, 1, 1}},
      {"dcl_function_table_id(0) = {1, 2}{3}", {314, 3, 1, 2, 3}},
      {"whileloop_unroll(0)", {113 | 0x1FFF0000}},
      {"sample_resource(1)_sampler(2)_coordtype(normalized)_aoffimmi(1, -1, 0.5) r0, r1",
       {136 | 1 << 16 | 2 << 24 | 1 << 29 | 1u << 31, 4, 0x1FE02, kTemp, kTemp | 1}},
      {"dcl_typed_uav_id(3)_type(2d)_fmtx(float)", {423 | 3 << 16, 0x25}},
      {"dcl_typeless_uav_id(3)_access(read_only)", {424 | 3 << 16 | 1 << 26, 4, 0}},
      {"uav_raw_load_ext_indirect_untyped_stride(0x10)_id(0) r0, r1, r2",
       {225 | 1 << 28 | 1u << 31, 3, 16, kTemp, kTemp | 1, kTemp | 2}},
      {"uav_raw_load_ext_indirect_untyped_access(private)_length(64)_stride(4)_id(0) r0, r1, r2",
       {225 | 1 << 28 | 1u << 31, 15, 64, kTemp, kTemp | 1, kTemp | 2}},
      {"flat_load_size(dwordx4)_glc r0, r1", {557 | 9 << 16 | 1u << 31, 0x200, kTemp, kTemp | 1}},
      {"dcl_input_generic_interp(custom) v0", {633 | 6 << 16, 33 << 16}},
      {"mdef(7)_out(1)_in(2)_outline", {345 | 7 << 16, 2 | 1 << 8 | 1 << 16}},
      {"mcall(7)(r0),(r1, r2)", {347 | 7 << 16, 2 | 1 << 16, kTemp, kTemp | 1, kTemp | 2}},
      {"ordered_count_offset(0x10)_cntop(wrap) r0, r1, r2",
       {656 | 16 << 16 | 3 << 26, kTemp, kTemp | 1, kTemp | 2}},
      {"add_prec(xz) r0, r1, r2", {353 | 5 << 16, 3, kTemp, kTemp | 1, kTemp | 2}},
      {"dcl_literal l0, 1, .5, 0x10, -1", {121, 32 << 16, 1, 0x3F000000, 16, 0xFFFFFFFF}},
      {"def c0, 5, 5.0f, -0.0, 1e400", {28, 1 << 16, 0x40A00000, 0x40A00000, 0x80000000, 0x7F800000}},
      {";abcd", {15, 2, 0x64636261, 0}},
      {"dcl_num_blk_per_group 4 dcl_max_tessfactor64.0f", {312, 0x42800000}},
  };
  for (const auto& each : cases) {
    EXPECT_EQ(faultsOf(each.text), "") << each.text;
    EXPECT_EQ(tokensOf(each.text), each.words) << each.text;
  }
}

TEST(Assembler, SaysWhatIsWrong) {
  const struct {
    const char* text;
    const char* message;
  } cases[] = {
      {"", "syntax error"},
      {"none\nmov r0, r1", "syntax error"},
      {"MOV r0, r1", "syntax error"},
      {"mov r0", "syntax error"},
      {"mov r0.xx, r1", "Error: invalid mask index(0) largest(0)"},
      {"mov r65536, r1", "register number 65536 not in range [0 - 65535]"},
      {"mov_hi r0, r1", "modifier _hi is not valid for mov"},
      {"mov r0, r1_x4", "syntax error"},
      {"uav_store_sat r0, r1", "there is no result"},
      {"sample r0, r1", "syntax error"},
      {"sample_resource(0)_sampler(16) r0, r1", "_sampler 16 not in range [0 - 15]"},
      {"whileloop_unroll(4096)", "unroll factor 4096 not in range [0 - 4095]"},
      {"dcl_arena_uav_id(1024)", "dcl_arena_uav_id 1024 not in range [0 - 1023]"},
      {"uav_add_addr(64)_id(0) r0, r1", "_addr(64) modifier not allowed on this opcode"},
      {"uav_add_arena_id(0) r0, r1", "UAV id 0 is not declared as arena"},
      {"uav_add_ext_indirect_untyped_type(2d)_id(0) r0, r1, r2",
       "typeless UAV access must not specify either \"_type(2)\" and \"_fmt(0)\" instruction modifiers"},
      {"uav_load_ext_indirect_id(0) r0, r1, r2",
       "typed UAV access must specify \"_type(0)\" but neither \"_stride(0)\" nor \"_length(0)\""},
      {"ordered_count_cntop(add) r0, r1, r2", "Opcode requires offset"},
      {"dcl_lds_id(0) 4294967296", "number 4294967296 not in range [0 - 4294967295]"},
      {"dcl_immed_cbcount = 2 1", "the buffer has 1 values"},
  };
  for (const auto& each : cases)
    EXPECT_NE(faultsOf(each.text).find(each.message), std::string::npos) << faultsOf(each.text);
}

TEST(Assembler, TellsWhatTheProgramUses) {
  const struct {
    const char* text;
    bool usesGenericIo, readsFog;
  } cases[] = {{"il_ps_2_0\nmul r0, v0, r1", false, false},
               {"mul_ieee r0, r1, r2", true, false},
               {"il_gs_2_0", true, false},
               {"dcl_output_position o0", true, false},
               {"mov r0, vFog", false, true},
               {"mov oFog, r0", false, false}};
  for (const auto& each : cases) {
    const Assembly result = assemble(each.text, [](const std::string&) {});
    EXPECT_EQ(result.usesGenericIo, each.usesGenericIo) << each.text;
    EXPECT_EQ(result.readsFog, each.readsFog) << each.text;
  }
}

TEST(Assembler, GoesOnBehindAnError) {
  const Assembly result =
      assemble("il_cs_2_0\nmov r0\nadd r0, r1, r2\nsub r0, , r2\nend\n", [](const std::string&) {});
  EXPECT_EQ(result.errors, 2);
  EXPECT_EQ(textOf(result.tokens), "il_cs_2_0\nadd r0, r1, r2\nend\n");
}
