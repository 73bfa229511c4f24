/*
 * Holds a table of machine words beside the text that the disassembler must give for them, sorted
 * by encoding. A row says for which generations it holds, and the test walks the table once for
 * each name in asic_names, skipping rows whose bit is not set. The bits of Generation and the
 * order of asic_names therefore belong together. Rows stand for single instructions read at word
 * 4, which matters for the labels of branches.
 */
#pragma once
#include <cstdint>

// Instructions of all encodings with their text.
namespace hx5 {

// One bit for each generation, so that a row can hold for several at once. The enum is unscoped
// because the rows combine into a plain unsigned and the test shifts that value. A further
// generation needs the next free bit, a name at the same place in asic_names and a larger count in
// the loops that run to 4.
enum Generation : unsigned {
  PD = 1,
  OX = 2,
  WLX8 = 4,
  WLX81 = 8,
  // OLD is 3 and NEW is 12. The two groups share no bit, so an instruction whose word changed
  // between them takes two rows: s_mov_b64 exec, s[4:5] is 0xBEFE0404 in OLD and 0xBEFE0104 in
  // NEW, with opcode 4 in the one and 1 in the other.
  OLD = PD | OX,
  NEW = WLX8 | WLX81,
  ALL = OLD | NEW
};
// The chip at index i stands for the generation with the value 1 << i: "FN" is at index 2 and so
// goes with WLX8, 4, and "QUOR" at index 3 with WLX81, 8. Changing the order would test rows
// against the wrong chips.
constexpr const char* asic_names[] = {"PD", "OX", "FN", "QUOR"};

// The rows are filled in by position, so a new field has to go to the end or be added to all of
// them. The array takes its length from the rows, and a new row needs no other change, as the test
// loops over whatever is there.
constexpr struct instruction_row {
  // A set of Generation bits. Where two generations read the same word differently, each has its
  // row: 0xD2990001 is v_cvt_pknorm_i16_f16 for WLX81 and VOP3_invalid_665 for WLX8.
  unsigned in;
  // The word that is decoded and the one behind it. In 0x7E0202FF the low byte FF asks for a
  // literal, which is then next. In NEW the low bytes F9 and FA make next a second half with
  // selections or lane control, while OLD reads F9 as s249 and ignores next. A 0 here does not
  // prove that the instruction is one word long: s_memtime has two.
  uint32_t word, next;
  // The text with single blanks and without address, as squeeze leaves it. Branches count from the
  // word after word 4: 0xBF857FFF goes to 5 + 0x7FFF = 0x8004, and 0xBF82FFFA to 5 - 6 = -1,
  // written with all 64 bits. An opcode number without a name is still written out: 0xBE81C802 has
  // C8 in its opcode field and gives SOP1_invalid_200. A closing vop3 marks a long form whose
  // operands the short form could hold too.
  const char* text;
} instructions[] = {
    // SOP1
    {OLD, 0xBEFE0404, 0, "s_mov_b64 exec, s[4:5]"},
    {NEW, 0xBEFE0104, 0, "s_mov_b64 exec, s[4:5]"},
    {OLD, 0xBEFC03FF, 0xDEADBEEF, "s_mov_b32 m0, 0xdeadbeef"},
    {PD, 0xBEE80470, 0, "s_mov_b64 s[104:105], [ttmp0,ttmp1]"},
    {OX, 0xBEE8047C, 0, "s_mov_b64 [flat_scratch_lo,flat_scratch_hi], [m0,invalid_125]"},
    {NEW, 0xBEE60168, 0, "s_mov_b64 [flat_scratch_lo,flat_scratch_hi], [xnack_mask_lo,xnack_mask_hi]"},
    {PD, 0xBE81C802, 0, "SOP1_invalid_200 s1, s2"},
    // SOPC
    {ALL, 0xBF06C001, 0, "s_cmp_eq_u32 s1, 64"},
    {NEW, 0xBF110903, 0, "s_set_gpr_idx_on s3, 0x9"},
    // SOPP
    {ALL, 0xBF810000, 0, "s_endpgm"},
    {ALL, 0xBF82FFFB, 0, "s_branch label_0000"},
    {ALL, 0xBF857FFF, 0, "s_cbranch_scc1 label_8004"},
    {ALL, 0xBF82FFFA, 0, "s_branch label_FFFFFFFFFFFFFFFF"},
    {ALL, 0xBF8C0000, 0, "s_waitcnt 0x0000"},
    {ALL, 0xBF8C0F7F, 0, "s_waitcnt 0x0f7f"},
    {ALL, 0xBF8C0F70, 0, "s_waitcnt vmcnt(0)"},
    {ALL, 0xBF8C0070, 0, "s_waitcnt vmcnt(0) & lgkmcnt(0)"},
    {ALL, 0xBF8C012F, 0, "s_waitcnt expcnt(2) & lgkmcnt(1)"},
    {ALL, 0xBF8C4070, 0, "s_waitcnt 0x4070"},
    {ALL, 0xBF900001, 0, "s_sendmsg sendmsg(MSG_INTERRUPT)"},
    {ALL, 0xBF900002, 0, "s_sendmsg sendmsg(MSG_GS, GS_OP_NOP)"},
    {ALL, 0xBF910022, 0, "s_sendmsghalt sendmsg(MSG_GS, GS_OP_EMIT, 0)"},
    {ALL, 0xBF90000F, 0, "s_sendmsg sendmsg(MSG_SYSMSG, GS_OP_NOP, 0)"},
    {OLD, 0xBF900004, 0, "s_sendmsg sendmsg(4, GS_OP_NOP, 0)"},
    {NEW, 0xBF900004, 0, "s_sendmsg sendmsg(MSG_SAVEWAVE, GS_OP_NOP, 0)"},
    {ALL, 0xBF901001, 0, "s_sendmsg 0x1001"},
    // SOPK
    {ALL, 0xB003FFFF, 0, "s_movk_i32 s3, 0xffff"},
    {OLD, 0xB903F801, 0, "s_getreg_b32 s3, hwreg(HW_REG_MODE)"},
    {NEW, 0xB8831841, 0, "s_getreg_b32 s3, hwreg(HW_REG_MODE, 1, 4)"},
    {OLD, 0xB9830801, 0, "s_setreg_b32 hwreg(HW_REG_MODE, 0, 2), s3"},
    {PD, 0xBA830801, 0, "s_setreg_imm32_b32 0x0801, s3"},
    {OX, 0xBAFF0801, 0x00001234, "s_setreg_imm32_b32 hwreg(HW_REG_MODE, 0, 2), 0x00001234"},
    {NEW, 0xBA000801, 0x00001234, "s_setreg_imm32_b32 hwreg(HW_REG_MODE, 0, 2), 0x00001234"},
    {OLD, 0xB8860001, 0, "s_cbranch_i_fork s[6:7], label_0006"},
    // SOP2
    {ALL, 0x806AD001, 0, "s_add_u32 vcc_lo, s1, -16"},
    // SMRD and SMEM
    {OLD, 0xC0840304, 0, "s_load_dwordx4 s[8:11], s[2:3], 0x04"},
    {OLD, 0xC2000409, 0, "s_buffer_load_dword s0, s[4:7], s9"},
    {OX, 0xC00002FF, 0x00000100, "s_load_dword s0, s[2:3], 0x00000100"},
    {NEW, 0xC00B0201, 0x00001000, "s_load_dwordx4 s[8:11], s[2:3], 0x1000 glc"},
    {NEW, 0xC0400141, 0x0000007C, "s_store_dword s5, s[2:3], m0"},
    {NEW, 0xC0900080, 0, "s_memtime s[2:3]"},
    // VOP1
    {ALL, 0x7E0202F2, 0, "v_mov_b32 v1, 1.0"},
    {ALL, 0x7E0202FF, 0x40490FDB, "v_mov_b32 v1, 0x40490fdb"},
    {ALL, 0x7E080507, 0, "v_readfirstlane_b32 s4, v7"},
    {ALL, 0x7E040901, 0, "v_cvt_f64_i32 v[2:3], v1"},
    {OLD, 0x7E0202F9, 0, "v_mov_b32 v1, s249"},
    {NEW, 0x7E0202F8, 0, "v_mov_b32 v1, 0.15915494"},
    {NEW, 0x7E0202F9, 0x00192D02,
     "v_mov_b32 v1, sext(-v2) clamp dst_sel: WORD_1 dst_unused: UNUSED_SEXT src0_sel: BYTE_1"},
    {NEW, 0x7E0202FA, 0xFF201B02, "v_mov_b32 v1, abs(v2) quad_perm{3, 2, 1, 0}"},
    {NEW, 0x7E0202FA, 0xA3091102, "v_mov_b32 v1, v2 row_shr:1 bank_mask:3 row_mask:a bound_ctrl:0"},
    {NEW, 0x7E0202FA, 0xFF010002, "v_mov_b32 v1, v2 invalid sel:256"},
    {NEW, 0x7E0202FA, 0xFF014302, "v_mov_b32 v1, v2 row_bcast:31"},
    {NEW, 0x7E0202FA, 0xFF014402, "v_mov_b32 v1, v2"},
    // VOPC
    {OLD, 0x7C020200, 0, "v_cmp_lt_f32 vcc, s0, v1"},
    {NEW, 0x7CC40902, 0, "v_cmp_eq_f64 vcc, v[2:3], v[4:5]"},
    {NEW, 0x7C8202F9, 0x24060000, "v_cmp_lt_f32 vcc, v0, abs(v1) dst_sel: BYTE_0 src1_sel: WORD_0"},
    // VOP2
    {ALL, 0x00020702, 0, "v_cndmask_b32 v1, v2, v3, vcc"},
    {OLD, 0x100206FF, 0x3F000001, "v_mul_f32 v1, 0x3f000001, v3"},
    {OLD, 0x40020702, 0x40490FDB, "v_madmk_f32 v1, v2, 0x40490fdb, v3"},
    {NEW, 0x30020702, 0x40490FDB, "v_madak_f32 v1, v2, v3, 0x40490fdb"},
    {OLD, 0x50020702, 0, "v_addc_u32 v1, vcc, v2, v3, vcc"},
    {OLD, 0x02020702, 0, "v_readlane_b32 s1, v2, s3"},
    {NEW, 0x020206F9, 0x15060602, "v_add_f32 v1, v2, -v3 src1_sel:WORD_1"},
    // VINTRP
    {OLD, 0xC8040D02, 0, "v_interp_p1_f32 v1, v2, attr3.y"},
    {NEW, 0xD4060302, 0, "v_interp_mov_f32 v1, p0, attr0.w"},
    {NEW, 0xD4060303, 0, "v_interp_mov_f32 v1, invalid_param_3, attr0.w"},
    // VOP3
    {OLD, 0xD2060001, 0x00020702, "v_add_f32 v1, v2, v3 vop3"},
    {OLD, 0xD2060001, 0x00000702, "v_add_f32 v1, v2, s3"},
    {OLD, 0xD2060001, 0x00020602, "v_add_f32 v1, s2, v3 vop3"},
    {OLD, 0xD2060101, 0x60020702, "v_add_f32 v1, -abs(v2), -v3"},
    {OLD, 0xD2060001, 0x80020702, "v_add_f32 v1, v2, v3 vop3"},
    {NEW, 0xD1010001, 0x80020702, "v_add_f32 v1, v2, v3 neg2"},
    {OLD, 0xD2060001, 0x18020702, "v_add_f32 v1, v2, v3 div:2"},
    {OLD, 0xD2060801, 0x00020702, "v_add_f32 v1, v2, v3 clamp"},
    {NEW, 0xD1018001, 0x08020702, "v_add_f32 v1, v2, v3 mul:2 clamp"},
    {OLD, 0xD2000001, 0x00120702, "v_cndmask_b32 v1, v2, v3, s[4:5]"},
    {OLD, 0xD2000001, 0x01AA0702, "v_cndmask_b32 v1, v2, v3, vcc vop3"},
    {NEW, 0xD1000001, 0x01AA0702, "v_cndmask_b32 v1, v2, v3, vcc vop3"},
    {NEW, 0xD041006A, 0x00020702, "v_cmp_lt_f32 vcc, v2, v3 vop3"},
    {NEW, 0xD0410002, 0x00020702, "v_cmp_lt_f32 s[2:3], v2, v3"},
    {OLD, 0xD2820001, 0x04120702, "v_mad_f32 v1, v2, v3, v4"},
    {OLD, 0xD2DA6A01, 0x04120702, "v_div_scale_f32 v1, vcc, v2, v3, v4"},
    {NEW, 0xD1CC0002, 0x04220D04, "v_fma_f64 v[2:3], v[4:5], v[6:7], v[8:9]"},
    {NEW, 0xD2740001, 0x00020543, "v_interp_p1ll_f16 v1, v2, attr3.y high"},
    {OLD, 0xD1900002, 0x00020702, "VOP3_invalid_200 s[2:3], v2, v3 vop3"},
    {OLD, 0xD2060001, 0x0001FF02, "v_add_f32 v1, v2, src_literal"},
    {WLX81, 0xD2990001, 0x00020702, "v_cvt_pknorm_i16_f16 v1, v2, v3"},
    {WLX8, 0xD2990001, 0x00020702, "VOP3_invalid_665 v1, v2, v3, s0"},
    // DS
    {OLD, 0xD8DC0102, 0x01000002, "ds_read2_b32 v[1:2], v2 offset0:2 offset1:1"},
    {NEW, 0xD81B0102, 0x00000302, "ds_write_b32 v2, v3 offset:258 gds"},
    // MUBUF
    {OLD, 0xE0305010, 0x80020102, "buffer_load_dword v1, v2, s[8:11], 0 offen offset:16 glc"},
    {OLD, 0xE0748000, 0x03420102, "buffer_store_dwordx2 v[1:2], v[2:3], s[8:11], s3 slc addr64"},
    {NEW, 0xE0523000, 0x80820102, "buffer_load_dword v[1:2], v[2:3], s[8:11], 0 offen idxen slc tfe"},
    {NEW, 0xE0F50000, 0x7C020000, "buffer_store_lds_dword s[8:11], m0 lds"},
    // MTBUF
    {OLD, 0xE8080000, 0x80020102, "tbuffer_load_format_x v1, v2, s[8:11], 0"},
    {OLD, 0xEBF30000, 0x80020102,
     "tbuffer_load_format_xyzw v[1:4], v2, s[8:11], 0 "
     "format:[BUF_DATA_FORMAT_32_32_32_32,BUF_NUM_FORMAT_FLOAT]"},
    {NEW, 0xEB89A000, 0x80020102,
     "tbuffer_load_format_xyzw v[1:4], v2, s[8:11], 0 idxen format:[BUF_NUM_FORMAT_FLOAT]"},
    {NEW, 0xE8700000, 0x80020102,
     "tbuffer_load_format_x v1, v2, s[8:11], 0 format:[BUF_DATA_FORMAT_32_32_32_32]"},
    // MIMG
    {ALL, 0xF0801F00, 0x00820105, "image_sample v[1:4], v[5:8], s[8:15], s[16:19] dmask:0xf unorm"},
    {ALL, 0xF0018100, 0x00020105, "image_load v[1:2], v[5:8], s[8:11] r128 tfe"},
    {NEW, 0xF0206300, 0x80020105, "image_store v[1:2], v[5:8], s[8:15] dmask:0x3 glc da d16"},
    // EXP
    {OLD, 0xF800180F, 0x04030201, "exp mrt0, v1, v2, v3, v4 done vm"},
    {OLD, 0xF800061F, 0x00000201, "exp param1, v1, v1, v2, v2 compr"},
    {NEW, 0xC40004C3, 0x00000001, "exp pos0, v1, v1, off, off compr"},
    {NEW, 0xC40000A0, 0x04030201, "exp invalid_target_10, off, off, off, off"},
    // FLAT
    {OX, 0xDC310000, 0x05000002, "flat_load_dword v5, v[2:3] glc"},
    {OX, 0xDC700000, 0x00000704, "flat_store_dword v[4:5], v7"},
    {OX, 0xDD440000, 0x01000402, "flat_atomic_cmpswap_x2 v[1:4], v[2:3], v[4:7]"},
    {NEW, 0xDC520000, 0x05800002, "flat_load_dword v[5:6], v[2:3] slc tfe"},
    // no encoding
    {NEW, 0xFC000000, 0, "invalid_fc000000"},
};

}  // namespace hx5
