/*
 * Checks the tables that describe the instruction sets and the lookups built on them. The
 * parameterized tests walk all opcodes and encodings of a backend and ask for each by its number,
 * name and word, so they hold for entries added later. The others compare chosen words, opcodes,
 * operands and names with fixed values, often side by side for several generations, since the
 * differences between these are what goes wrong most easily. An empty string in such a table means
 * that a generation lacks the entry.
 */
#include "hx5/isa.h"

#include <gtest/gtest.h>

#include <string>

using namespace hx5;

namespace {

using E = hx5_enc;
using B = hx5_field;

// Turns a missing opcode into "", so that a table of cases can expect one without a null check.
const char* name(const hx5_opcode_rec* opcode) { return opcode ? opcode->name : ""; }
std::string encoding_of(const hx5_isa& isa, uint32_t word) {
  const hx5_encoding_rec* encoding = isa.get_encoding(word);
  return encoding ? encoding->name : "";
}

// How many registers each operand takes: "2 <- 1 1" for one destination and two sources.
std::string sizes(const hx5_opcode_rec& opcode, const hx5_operand_rec& form) {
  auto size = [&](const hx5_operand_slot& slot) {
    // A slot of size 0 takes the size of the opcode, so that one form can serve opcodes of several
    // widths.
    return std::to_string(slot.size ? slot.size : opcode.size);
  };
  std::string text;
  // Destinations put their blank behind and sources before, so an opcode without operands gives
  // just "<-".
  for (size_t i = 0; i < form.destinations(); ++i) text += size(form.destination[i]) + " ";
  text += "<-";
  for (size_t i = 0; i < form.sources(); ++i) text += " " + size(form.source[i]);
  return text;
}

// Each test built on this runs once for every backend in the instantiation below, with isa bound
// to that backend's tables.
class Isa : public testing::TestWithParam<hx5_backend> {
 protected:
  const hx5_isa& isa = hx5_get_isa(GetParam());

  // An instruction with nothing but its encoding and its opcode.
  hx5_inst bare(E encoding, uint32_t number) {
    // Joins the bits that mark the encoding with the opcode number in its field; all operands stay
    // 0. The low half is the first word and the high half the second. For SOPP and number 1 this
    // gives 0xBF810000, s_endpgm. The backend must have the encoding, as the pointer is not
    // checked.
    uint64_t words = isa.lookup_encoding(encoding)->match | isa.bits(encoding, B::OP).put(number);
    return isa.decode(static_cast<uint32_t>(words), static_cast<uint32_t>(words >> 32));
  }
};

TEST_P(Isa, OpcodesAreFoundByNumberNameAndWord) {
  for (const hx5_opcode_rec& opcode : isa.opcodes()) {
    SCOPED_TRACE(opcode.name);
    // Compares addresses, not contents: two opcodes with the same number in one encoding, or with
    // the same name, would make one of them fail here.
    EXPECT_EQ(isa.get_opcode(opcode.encoding, opcode.opcode), &opcode);
    EXPECT_EQ(isa.find_opcode(opcode.name), &opcode);

    hx5_inst inst = bare(opcode.encoding, opcode.opcode);
    // Has to stop the test on failure, because the next lines read through the encoding and
    // operands found with the opcode.
    ASSERT_EQ(inst.opcode, &opcode);
    EXPECT_EQ(inst.encoding->id, opcode.encoding);
    ASSERT_TRUE(inst.operands);
    EXPECT_EQ(inst.operands->native, opcode.encoding);
  }
  // The beginning of v_add_f32 must not pass for the whole name.
  EXPECT_FALSE(isa.find_opcode("v_add_f3"));
  EXPECT_FALSE(isa.find_opcode("zzz"));
}

TEST_P(Isa, ShortVectorOpcodesCanBeWrittenAsVop3) {
  for (const hx5_opcode_rec& opcode : isa.opcodes()) {
    if (opcode.encoding != E::VOP1 && opcode.encoding != E::VOP2 && opcode.encoding != E::VOPC) continue;
    // Some short opcodes have no long form, and vop3_opcode has no number to give for them.
    if (opcode.opf.has(hx5_opf::NOVOP3)) continue;
    SCOPED_TRACE(opcode.name);
    hx5_inst inst = bare(E::VOP3, isa.vop3_opcode(opcode));
    // The long word leads back to the record of the short opcode; there is no second record for
    // it. Only the operand form differs: it is written as VOP3 and keeps the short encoding as its
    // native one.
    ASSERT_EQ(inst.opcode, &opcode);
    ASSERT_TRUE(inst.operands);
    EXPECT_EQ(inst.operands->encoding, E::VOP3);
    EXPECT_EQ(inst.operands->native, opcode.encoding);
  }
}

TEST_P(Isa, FieldsLieBesideTheEncodingsBits) {
  for (const hx5_encoding_rec& encoding : isa.encodings()) {
    for (size_t i = 0; i < hx5_num_field; ++i) {
      hx5_bits bits = isa.bits(encoding.id, static_cast<B>(i));
      // Empty bits mean that this encoding lacks the field.
      if (!bits) continue;
      SCOPED_TRACE(std::string(encoding.name) + " field " + std::to_string(i));
      // The size counts bytes, so 8 bytes give 64 bits and a field must end within them.
      EXPECT_LE(bits.low + bits.width, encoding.size * 8);
      // Putting all ones shows each bit the field can touch. If one lay in the mask, writing an
      // operand could turn the word into another encoding. Reading it back must give the full
      // width, so excess bits are cut and none is lost.
      EXPECT_EQ(bits.put(~0u) & encoding.mask, 0u);
      EXPECT_EQ(bits.get(bits.put(~0u)), bits.mask());
    }
  }
}

// A backend that is not listed here is left out of all three tests above without any failure.
INSTANTIATE_TEST_SUITE_P(All, Isa,
                         testing::Values(hx5_backend::PD, hx5_backend::OX, hx5_backend::wlx8,
                                         hx5_backend::wlx81));

// These are bound before main starts, so hx5_get_isa must not rely on objects of other source
// files that are themselves set up at run time.
const hx5_isa& pd = hx5_get_isa(hx5_backend::PD);
const hx5_isa& ox = hx5_get_isa(hx5_backend::OX);
const hx5_isa& wlx8 = hx5_get_isa(hx5_backend::wlx8);
const hx5_isa& wlx81 = hx5_get_isa(hx5_backend::wlx81);

// Patterns overlap: 0xBF810000, 0xBE800000 and 0xB0000000 begin with the same two bits as SOP2's
// 0x80000000, and 0x7E000000 with the same 0 bit as VOP2. The narrower patterns must therefore be
// tried before the wide ones.
TEST(IsaEncodings, FirstThatFitsCounts) {
  const struct {
    uint32_t word;
    // The encoding's name in each of three generations. The same word can change its meaning:
    // 0xC4000000 is SMRD for the first two and EXP for the third.
    const char *old, *ox, *wlx8;
  } cases[] = {
      {0xBF810000, "SOPP", "SOPP", "SOPP"}, {0xBE800000, "SOP1", "SOP1", "SOP1"},
      {0xB0000000, "SOPK", "SOPK", "SOPK"}, {0x80000000, "SOP2", "SOP2", "SOP2"},
      {0x7E000000, "VOP1", "VOP1", "VOP1"}, {0x7C000000, "VOPC", "VOPC", "VOPC"},
      {0x00000000, "VOP2", "VOP2", "VOP2"}, {0xC0000000, "SMRD", "SMRD", "SMEM"},
      {0xC4000000, "SMRD", "SMRD", "EXP"},  {0xC8000000, "VINTRP", "VINTRP", ""},
      {0xD4000000, "", "", "VINTRP"},       {0xDC000000, "", "FLAT", "FLAT"},
      {0xF8000000, "EXP", "EXP", ""},       {0xFFFFFFFF, "", "", ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.word);
    EXPECT_EQ(encoding_of(pd, c.word), c.old);
    EXPECT_EQ(encoding_of(ox, c.word), c.ox);
    EXPECT_EQ(encoding_of(wlx8, c.word), c.wlx8);
  }
}

TEST(IsaOpcodes, GenerationsDiffer) {
  // Fixed totals catch an opcode lost or added by accident; a wanted change to the tables has to
  // be made here too.
  EXPECT_EQ(pd.opcodes().size(), 817u);
  EXPECT_EQ(ox.opcodes().size(), 886u);
  EXPECT_EQ(wlx8.opcodes().size(), 975u);
  EXPECT_EQ(wlx81.opcodes().size(), 979u);

  const struct {
    const hx5_isa& isa;
    E encoding;
    // The number within the encoding. In VOP3 the short opcodes have ranges of their own: on pd
    // VOP2 starts at 256 and VOP1 at 384, so v_mov_b32 is 384 + 1, while on wlx8 VOPC starts at 0,
    // VOP2 at 256 and VOP1 at 320.
    uint32_t number;
    const char* name;
  } cases[] = {
      {pd, E::SOPP, 3, ""},
      {pd, E::SOP1, 34, "s_rfe_b64"},
      {pd, E::MUBUF, 112, "buffer_wbinvl1_sc"},
      {ox, E::MUBUF, 112, "buffer_wbinvl1_vol"},
      {pd, E::VOP3, 384 + 1, "v_mov_b32"},
      {pd, E::VOP3, 256 + 3, "v_add_f32"},
      {pd, E::VOP3, 321, "v_mad_f32"},
      {wlx8, E::VOPC, 16, "v_cmp_class_f32"},
      {wlx8, E::VOP3, 16, "v_cmp_class_f32"},
      {wlx8, E::VOP3, 0, ""},
      {wlx8, E::VOP3, 256, "v_cndmask_b32"},
      {wlx8, E::VOP3, 320, "v_nop"},
      {wlx8, E::VOP3, 448, "v_mad_legacy_f32"},
      {wlx8, E::VOP3, 624, "v_interp_p1_f32"},
      {wlx8, E::VOP3, 628, "v_interp_p1ll_f16"},
      {wlx8, E::VOP3, 1023, ""},
      {wlx8, E::VOP1, 77, ""},
      {wlx81, E::VOP1, 77, "v_cvt_norm_i16_f16"},
      {wlx81, E::VOP3, 320 + 77, "v_cvt_norm_i16_f16"},
      {wlx8, E::VOP3, 665, ""},
      {wlx81, E::VOP3, 665, "v_cvt_pknorm_i16_f16"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_STREQ(name(c.isa.get_opcode(c.encoding, c.number)), c.name);
  }
}

// The number of registers of each operand tells which form an opcode takes.
TEST(IsaOperands, FormsGiveTheirRegisters) {
  // Reads like the written operands: buffer_store_dwordx2 with "<- 2 2 4 1" takes two registers of
  // data, two of address, four for the resource and one for the offset.
  const struct {
    const char* name;
    const char *old, *ox, *wlx8;  // null: the generation lacks the opcode
  } cases[] = {
      {"s_mov_b64", "2 <- 2", "2 <- 2", "2 <- 2"},
      {"s_bfm_b64", "2 <- 1 1", "2 <- 1 1", "2 <- 1 1"},
      {"s_bcnt1_i32_b64", "1 <- 2", "1 <- 2", "1 <- 2"},
      {"s_endpgm", "<-", "<-", "<-"},
      {"s_load_dwordx4", "4 <- 2 1", "4 <- 2 1", "4 <- 2 1"},
      {"s_buffer_load_dword", "1 <- 4 1", "1 <- 4 1", "1 <- 4 1"},
      {"v_cndmask_b32", "1 <- 1 1 2", "1 <- 1 1 2", "1 <- 1 1 2"},
      {"v_addc_u32", "1 2 <- 1 1 2", "1 2 <- 1 1 2", "1 2 <- 1 1 2"},
      {"v_madmk_f32", "1 <- 1 1 1", "1 <- 1 1 1", "1 <- 1 1 1"},
      {"v_cvt_i32_f64", "1 <- 2", "1 <- 2", "1 <- 2"},
      {"v_cvt_u32_f64", "1 <- 2", "1 <- 2", "1 <- 2"},
      {"v_cvt_f64_u32", "2 <- 1", "2 <- 1", "2 <- 1"},
      {"v_cvt_f32_f64", "1 <- 2", "1 <- 2", "1 <- 2"},
      {"v_frexp_exp_i32_f64", "1 <- 2", "1 <- 2", "1 <- 2"},
      {"v_cmp_lt_f64", "2 <- 2 2", "2 <- 2 2", "2 <- 2 2"},
      {"v_cmp_class_f64", "2 <- 2 1", "2 <- 2 1", "2 <- 2 1"},
      {"v_cmp_class_f16", nullptr, nullptr, "2 <- 1 1"},
      {"v_ldexp_f64", "2 <- 2 1", "2 <- 2 1", "2 <- 2 1"},
      {"v_div_scale_f64", "2 2 <- 2 2 2", "2 2 <- 2 2 2", "2 2 <- 2 2 2"},
      {"v_mad_u64_u32", nullptr, "2 2 <- 1 1 2", "2 2 <- 1 1 2"},
      {"v_lshlrev_b64", nullptr, nullptr, "2 <- 1 2"},
      {"ds_write_b64", "<- 1 2", "<- 1 2", "<- 1 2"},
      {"ds_read2_b64", "4 <- 1", "4 <- 1", "4 <- 1"},
      {"ds_cmpst_rtn_b32", "1 <- 1 1 1", "1 <- 1 1 1", "1 <- 1 1 1"},
      {"ds_read_b128", nullptr, "4 <- 1", "4 <- 1"},
      {"buffer_store_dwordx2", "<- 2 2 4 1", "<- 2 2 4 1", "<- 2 2 4 1"},
      {"flat_load_dwordx4", nullptr, "4 <- 2", "4 <- 2"},
      {"flat_store_dword", nullptr, "<- 2 1", "<- 2 1"},
      {"flat_atomic_cmpswap_x2", nullptr, "4 <- 2 4", "4 <- 2 4"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Both newest generations share the last column, so an opcode that differs between them cannot
    // stand in this table.
    const struct {
      const hx5_isa& isa;
      const char* sizes;
    } generations[] = {{pd, c.old}, {ox, c.ox}, {wlx8, c.wlx8}, {wlx81, c.wlx8}};
    for (const auto& [isa, expected] : generations) {
      const hx5_opcode_rec* opcode = isa.find_opcode(c.name);
      // Presence itself is checked, so an opcode that turns up in a generation marked null fails
      // too.
      ASSERT_EQ(opcode != nullptr, expected != nullptr);
      if (!opcode) continue;
      // Asks with the opcode's own encoding twice, which gives its native form and not the VOP3
      // form of a short opcode.
      const hx5_operand_rec* form =
          isa.get_operand(opcode->encoding, opcode->encoding, opcode->sen, opcode->opf);
      ASSERT_TRUE(form);
      EXPECT_EQ(sizes(*opcode, *form), expected);
    }
  }
}

TEST(IsaDecode, TakesInstructionsApart) {
  // s_add_u32 s2, s1, 0x1234
  hx5_inst inst = pd.decode(0x8002FF01, 0x1234);
  // In 0x8002FF01 the bytes from the right are the first source 01, the second FF, which stands
  // for the literal in the next word, and the destination 02. That literal is why the length is 2.
  EXPECT_STREQ(name(inst.opcode), "s_add_u32");
  EXPECT_EQ(inst.length, 2u);
  EXPECT_EQ(inst.get(B::SDST), 2u);
  EXPECT_EQ(inst.get(B::SSRC0), 1u);
  EXPECT_EQ(inst.second(), 0x1234u);
  // Reading an absent field gives 0, so a caller cannot tell it from a field that holds 0.
  EXPECT_EQ(inst.get(B::VDST), 0u) << "a field that the encoding lacks";

  // flat_load_dword v5, v[2:3] glc
  inst = ox.decode(0xDC310000, 0x05000002);
  // The fields are spread over both words: GLC is bit 16 of the first, the address is the low byte
  // of the second and the destination its high byte.
  EXPECT_STREQ(name(inst.opcode), "flat_load_dword");
  EXPECT_EQ(inst.get(B::VDST), 5u);
  EXPECT_EQ(inst.get(B::VADDR), 2u);
  EXPECT_EQ(inst.get(B::GLC), 1u);

  // v_add_f32 v1, v2, v3 src1_sel:WORD_1
  inst = wlx8.decode(0x020206F9, 0x05060602);
  // F9 in the low byte is no operand but announces the extra word. The true first source is then
  // the low byte of that word, 02, and SRC1_SEL lies in its top byte, 05.
  EXPECT_STREQ(name(inst.opcode), "v_add_f32");
  EXPECT_EQ(inst.extra(), E::SDWA);
  EXPECT_EQ(inst.get_extra(B::SRC0), 2u);
  EXPECT_EQ(inst.get_extra(B::SRC1_SEL), 5u);

  // v_mov_b32 v1, v2 row_shr:1
  inst = wlx8.decode(0x7E0202FA, 0xFF011102);
  // FA announces the other kind of extra word. Its control field has nine bits from bit 8 on:
  // 0xFF011102 gives 0x111, a row shift by 1, and the top four bits give the row mask 15.
  EXPECT_EQ(inst.extra(), E::DPP);
  EXPECT_EQ(inst.get_extra(B::DPP_CTRL), 0x111u);
  EXPECT_EQ(inst.get_extra(B::ROW_MASK), 15u);
}

// A wrong length would make a listing read a literal as an instruction, or skip one. The second
// word is passed as 0 because the first alone decides. A word without encoding still has length 1,
// so that a reader can step over it.
TEST(IsaDecode, KnowsHowLongInstructionsAre) {
  const struct {
    const hx5_isa& isa;
    uint32_t word;
    uint32_t length;
  } cases[] = {
      {pd, 0xBF810000, 1},    // s_endpgm
      {pd, 0xBE8003FF, 2},    // s_mov_b32 s0, literal
      {pd, 0x7E0002FF, 2},    // v_mov_b32 v0, literal
      {pd, 0x7E0002F9, 1},    // no SDWA on this generation
      {wlx8, 0x7E0002F9, 2},  // v_mov_b32 v0, SDWA
      {pd, 0x40000000, 2},    // v_madmk_f32
      {wlx8, 0x30000000, 2},  // v_madak_f32
      {ox, 0xBAFF0801, 2},    // s_setreg_imm32_b32
      {wlx8, 0xBA000801, 2},  // s_setreg_imm32_b32
      {wlx8, 0xC0000000, 2},  // s_load_dword
      {pd, 0xC0000000, 1},    // s_load_dword
      {wlx8, 0xFC000000, 1},  // no encoding
  };
  for (const auto& c : cases) {
    // Written in hex, since the trace would otherwise show the word in decimal.
    SCOPED_TRACE(testing::Message() << std::hex << c.word);
    EXPECT_EQ(c.isa.decode(c.word, 0).length, c.length);
  }
}

TEST(IsaNames, AreFoundByValue) {
  const struct {
    const hx5_isa& isa;
    hx5_enum table;
    uint32_t value;
    const char* name;
  } cases[] = {
      {pd, hx5_enum::sdst_special, 104, ""},
      {ox, hx5_enum::sdst_special, 104, "flat_scratch_lo"},
      {wlx8, hx5_enum::sdst_special, 104, "xnack_mask_lo"},
      {pd, hx5_enum::sdst_special, 124, "m0"},
      {pd, hx5_enum::sdst_special, 125, ""},
      {pd, hx5_enum::ssrc_special, 193, "-1"},
      {pd, hx5_enum::ssrc_special, 248, ""},
      {wlx8, hx5_enum::ssrc_special, 248, "0.15915494"},
      {wlx8, hx5_enum::msg, 4, "MSG_SAVEWAVE"},
      {pd, hx5_enum::msg, 4, ""},
      {wlx81, hx5_enum::img_data_format, 24, "IMG_DATA_FORMAT_ETC2_RGB"},
  };
  for (const auto& c : cases) {
    const hx5_enum_rec* row = c.isa.find_name(c.table, c.value);
    // A value without a name gives null, shown as "" here.
    EXPECT_STREQ(row ? row->name : "", c.name) << c.value;
  }
  // Beside its name a special source has the 32 bits it stands for: 247 gives the float -4.0 and
  // 208 the integer 192 - 208 = -16.
  EXPECT_EQ(pd.find_name(hx5_enum::ssrc_special, 247)->constant, 0xC0800000u);
  EXPECT_EQ(pd.find_name(hx5_enum::ssrc_special, 208)->constant, 0xFFFFFFF0u);

  EXPECT_EQ(pd.fmt_to_name(hx5_number_format, 7), "BUF_NUM_FORMAT_FLOAT");
  // A value without a name still gets a text with its number, and a kind of format that does not
  // exist gives "unknown".
  EXPECT_EQ(pd.fmt_to_name(hx5_number_format, 9), "NFMT_UNK_9");
  EXPECT_EQ(pd.fmt_to_name(0, 15), "BUF_DATA_FORMAT_RESERVED_15");
  EXPECT_EQ(pd.fmt_to_name(5, 0), "unknown");
}

TEST(IsaNames, OfTheLanguageHaveTheirValues) {
  using T = hx5_nametree;
  // Stands for a name that is not found, as lookup returns an empty optional then.
  const uint32_t none = ~0u;
  const struct {
    const hx5_isa& isa;
    T tree;
    const char* name;
    // Names are found in all capitals or all small letters, but "Ds_sub_u32" mixes them and is
    // not. A status field has no value under its plain name, only an _OFFSET and a _SIZE. The
    // deprecated tree holds just the small spelling of hw_reg_mode, while consts has both.
    uint32_t value;
  } cases[] = {
      {pd, T::opcodes, "ds_sub_u32", 1},
      {pd, T::opcodes, "DS_SUB_U32", 1},
      {pd, T::opcodes, "Ds_sub_u32", none},
      {pd, T::opcodes, "s_mov_regrd_b32", none},
      {pd, T::opcodes_0arg, "s_mov_b32", none},
      {pd, T::vtx_fmts, "BUF_NUM_FORMAT_FLOAT", 0x30007},
      {pd, T::vtx_fmts, "NFMT_FLOAT", 0x30007},
      {wlx8, T::vtx_fmts, "NFMT_FLOAT", none},
      {wlx8, T::vtx_fmts, "IMG_DATA_FORMAT_ETC2_RGB", none},
      {wlx81, T::vtx_fmts, "IMG_DATA_FORMAT_ETC2_RGB", 24},
      {pd, T::spec_sels, "flat_scratch_lo", none},
      {ox, T::spec_sels, "flat_scratch_lo", 104},
      {wlx8, T::spec_vec_sels, "exec", 126},
      {wlx8, T::sgpr_name_sels, "s_global_wave_id", 18},
      {ox, T::sgpr_name_sels, "s_global_wave_id", none},
      {pd, T::consts, "HW_REG_MODE", 1},
      {pd, T::consts, "hw_reg_mode", 1},
      {pd, T::consts, "SENDMSG_STREAMID_SHIFT", 8},
      {wlx8, T::consts, "DWORD", 6},
      {wlx8, T::consts, "SQ_WAVE_STATUS_TRAP_EN_OFFSET", 6},
      {wlx8, T::consts, "SQ_WAVE_STATUS_TRAP_EN_SIZE", 1},
      {wlx8, T::consts, "SQ_WAVE_STATUS_TRAP_EN", none},
      {pd, T::consts, "SQ_WAVE_STATUS_TRAP_EN_OFFSET", 6},
      {pd, T::consts, "SQ_WAVE_STATUS_MUST_EXPORT_SIZE", none},
      {ox, T::consts, "SQ_WAVE_STATUS_MUST_EXPORT_OFFSET", 27},
      {wlx8, T::deprecated, "hw_reg_mode", 1},
      {wlx8, T::deprecated, "HW_REG_MODE", none},
  };
  for (const auto& c : cases) EXPECT_EQ(c.isa.lookup(c.tree, c.name).value_or(none), c.value) << c.name;

  // OX's opcodes without operands.
  size_t bare = 0;
  // Adds 1 for each opcode that the tree without operands also knows.
  for (const hx5_opcode_rec& opcode : ox.opcodes())
    bare += ox.lookup(T::opcodes_0arg, opcode.name).has_value();
  EXPECT_EQ(bare, 10u);
}

TEST(Asics, AreFoundByNameAndTellWhatTheyCanDo) {
  // Upper and lower case are the same here, but the whole name must fit. The result is an index
  // into asics, and -1 for an unknown name must not be used as one.
  EXPECT_EQ(find_asic("vessa"), 1);
  EXPECT_EQ(find_asic("FN"), 10);
  EXPECT_EQ(asics[find_asic("quor")].backend, hx5_backend::wlx81);
  EXPECT_EQ(find_asic("FNX"), -1);
  EXPECT_EQ(find_asic(""), -1);

  // Answers 1 or 0 for a known capability and -1 for an unknown name, so the result cannot simply
  // be taken as true or false.
  EXPECT_EQ(asic_capbyname(1, "ASIC_FED_INSTRUCTIONS"), 1);
  EXPECT_EQ(asic_capbyname(2, "ASIC_FED_INSTRUCTIONS"), 0);
  EXPECT_EQ(asic_capbyname(2, "PS"), 0);
  EXPECT_EQ(asic_capbyname(2, "XS"), -1);

  // Standing in the table of a backend is not enough: the chip decides as well, and BRIMMEL
  // refuses an opcode that WENDAL takes.
  const hx5_opcode_rec* exp = wlx8.find_opcode("v_exp_legacy_f32");
  EXPECT_FALSE(hx5_opcode_asic_compatible(*exp, asics[find_asic("BRIMMEL")]));
  EXPECT_TRUE(hx5_opcode_asic_compatible(*exp, asics[find_asic("WENDAL")]));
}

}  // namespace
