/*
 * Holds the name tables as compile-time constants: each row pairs a name with its number, and the
 * inline source constants also carry their 32-bit pattern. The base tables are plain arrays, and
 * later ones are derived from them, so a derived table states only what differs: with() merges in
 * rows for new values, while renamed() overwrites rows whose value already exists. Both helpers
 * rely on how their input is laid out, the first on ascending values and the second on row n
 * having value n. A row added or moved in a base table therefore also reaches the tables derived
 * from it.
 */
#pragma once
#include "hx5/isa.h"

namespace hx5 {

// Names of registers, constants and formats, each table by value.
namespace tables {

// An older generation's table with more rows, each at the place of its value.
template <size_t N, size_t M>
constexpr std::array<hx5_enum_rec, N + M> with(const hx5_enum_rec (&old)[N], const hx5_enum_rec (&more)[M]) {
  // A merge of two lists, both of which must already ascend by value; neither is sorted here.
  // Equal values aren't joined: both rows are kept, the one from `more` first, and the result no
  // longer ascends strictly, which in_order() would reject.
  std::array<hx5_enum_rec, N + M> result{};
  size_t i = 0, j = 0;
  // The result has exactly N + M rows, so each step takes one row and both inputs are used up
  // together at the end.
  for (hx5_enum_rec& row : result)
    row = j == M || (i < N && old[i].value < more[j].value) ? old[i++] : more[j++];
  // Testing j == M first keeps more[j] from being read past its end, and i < N does the same for
  // old[i]. With 106 next in `old` and 104, 105 in `more`, the two new rows go first and then the
  // rest of `old` follows.
  return result;
}

// An older generation's table, whose values count from 0, with other names for some.
template <size_t N, size_t M>
constexpr std::array<hx5_enum_rec, N> renamed(const hx5_enum_rec (&old)[N], const hx5_enum_rec (&names)[M]) {
  // The size stays N: this can replace rows but not add any. A new value needs with() instead.
  std::array<hx5_enum_rec, N> result{};
  // Copies row by row, since a built-in array can't be assigned to a std::array.
  for (size_t i = 0; i < N; ++i) result[i] = old[i];
  // The value serves as the index, which is right only if `old` has no gaps and starts at 0. A
  // value of N or more would index past the end, which doesn't compile in a constant. The whole
  // row is replaced, so the old name is gone from the new table.
  for (const hx5_enum_rec& row : names) result[row.value] = row;
  return result;
}

// Ascending, but with a gap at 125, so a row's place can't be worked out from its value, and
// renamed() can't be used on this table. It must stay in order because two merges below build on
// it.
constexpr hx5_enum_rec pd_sdst_special[] = {
    {"vcc_lo", 106}, {"vcc_hi", 107},  {"tba_lo", 108},  {"tba_hi", 109}, {"tma_lo", 110}, {"tma_hi", 111},
    {"ttmp0", 112},  {"ttmp1", 113},   {"ttmp2", 114},   {"ttmp3", 115},  {"ttmp4", 116},  {"ttmp5", 117},
    {"ttmp6", 118},  {"ttmp7", 119},   {"ttmp8", 120},   {"ttmp9", 121},  {"ttmp10", 122}, {"ttmp11", 123},
    {"m0", 124},     {"exec_lo", 126}, {"exec_hi", 127},
};

// Both new values lie below 106, so they come before vcc_lo and the 21 rows grow to 23.
constexpr auto ox_sdst_special = with(pd_sdst_special, {{"flat_scratch_lo", 104}, {"flat_scratch_hi", 105}});

// The flat_scratch pair has other numbers here than in the table above: 102 and 103, while 104 and
// 105 now name the xnack_mask pair. This is why it starts from the PD table and not from the OX
// one, where 104 and 105 would then occur twice.
constexpr auto wlx8_sdst_special = with(
    pd_sdst_special,
    {{"flat_scratch_lo", 102}, {"flat_scratch_hi", 103}, {"xnack_mask_lo", 104}, {"xnack_mask_hi", 105}});

// The third column is the constant's 32-bit pattern. Integers 0 to 64 are coded as 128 + n, so 64
// is 192; -1 to -16 are coded as 192 + |n|, so -16 is 208, with the pattern in two's complement,
// 0xFFFFFFF0. The fractions hold IEEE single-precision bits, and each negative one differs from
// its positive neighbour just in the top bit: 0x3F000000 and 0xBF000000. The last five rows name
// sources without a fixed value and so give no pattern. Nothing is listed for 209 to 239 or 248 to
// 250.
constexpr hx5_enum_rec pd_ssrc_special[] = {
    {"0", 128, 0},
    {"1", 129, 1},
    {"2", 130, 2},
    {"3", 131, 3},
    {"4", 132, 4},
    {"5", 133, 5},
    {"6", 134, 6},
    {"7", 135, 7},
    {"8", 136, 8},
    {"9", 137, 9},
    {"10", 138, 10},
    {"11", 139, 11},
    {"12", 140, 12},
    {"13", 141, 13},
    {"14", 142, 14},
    {"15", 143, 15},
    {"16", 144, 16},
    {"17", 145, 17},
    {"18", 146, 18},
    {"19", 147, 19},
    {"20", 148, 20},
    {"21", 149, 21},
    {"22", 150, 22},
    {"23", 151, 23},
    {"24", 152, 24},
    {"25", 153, 25},
    {"26", 154, 26},
    {"27", 155, 27},
    {"28", 156, 28},
    {"29", 157, 29},
    {"30", 158, 30},
    {"31", 159, 31},
    {"32", 160, 32},
    {"33", 161, 33},
    {"34", 162, 34},
    {"35", 163, 35},
    {"36", 164, 36},
    {"37", 165, 37},
    {"38", 166, 38},
    {"39", 167, 39},
    {"40", 168, 40},
    {"41", 169, 41},
    {"42", 170, 42},
    {"43", 171, 43},
    {"44", 172, 44},
    {"45", 173, 45},
    {"46", 174, 46},
    {"47", 175, 47},
    {"48", 176, 48},
    {"49", 177, 49},
    {"50", 178, 50},
    {"51", 179, 51},
    {"52", 180, 52},
    {"53", 181, 53},
    {"54", 182, 54},
    {"55", 183, 55},
    {"56", 184, 56},
    {"57", 185, 57},
    {"58", 186, 58},
    {"59", 187, 59},
    {"60", 188, 60},
    {"61", 189, 61},
    {"62", 190, 62},
    {"63", 191, 63},
    {"64", 192, 64},
    {"-1", 193, 0xFFFFFFFF},
    {"-2", 194, 0xFFFFFFFE},
    {"-3", 195, 0xFFFFFFFD},
    {"-4", 196, 0xFFFFFFFC},
    {"-5", 197, 0xFFFFFFFB},
    {"-6", 198, 0xFFFFFFFA},
    {"-7", 199, 0xFFFFFFF9},
    {"-8", 200, 0xFFFFFFF8},
    {"-9", 201, 0xFFFFFFF7},
    {"-10", 202, 0xFFFFFFF6},
    {"-11", 203, 0xFFFFFFF5},
    {"-12", 204, 0xFFFFFFF4},
    {"-13", 205, 0xFFFFFFF3},
    {"-14", 206, 0xFFFFFFF2},
    {"-15", 207, 0xFFFFFFF1},
    {"-16", 208, 0xFFFFFFF0},
    {"0.5", 240, 0x3F000000},
    {"-0.5", 241, 0xBF000000},
    {"1.0", 242, 0x3F800000},
    {"-1.0", 243, 0xBF800000},
    {"2.0", 244, 0x40000000},
    {"-2.0", 245, 0xC0000000},
    {"4.0", 246, 0x40800000},
    {"-4.0", 247, 0xC0800000},
    {"src_vccz", 251},
    {"src_execz", 252},
    {"src_scc", 253},
    {"src_lds_direct", 254},
    {"src_literal", 255},
};

// Adds 1/(2*pi) as a single-precision pattern. Its value 248 falls in the gap between -4.0 at 247
// and src_vccz at 251, so the merge places it in the middle.
constexpr auto wlx8_ssrc_special = with(pd_ssrc_special, {{"0.15915494", 248, 0x3E22F983}});

// Counts from 1, not 0, so row n has value n + 1 and renamed() would overwrite the wrong rows
// here.
constexpr hx5_enum_rec pd_hw_reg[] = {
    {"HW_REG_MODE", 1},      {"HW_REG_STATUS", 2},    {"HW_REG_TRAPSTS", 3},   {"HW_REG_HW_ID", 4},
    {"HW_REG_GPR_ALLOC", 5}, {"HW_REG_LDS_ALLOC", 6}, {"HW_REG_IB_STS", 7},    {"HW_REG_PC_LO", 8},
    {"HW_REG_PC_HI", 9},     {"HW_REG_INST_DW0", 10}, {"HW_REG_INST_DW1", 11}, {"HW_REG_IB_DBG0", 12},
};

// 13 is above all the old values, so the merge uses up the old rows first and appends this one.
constexpr auto wlx8_hw_reg = with(pd_hw_reg, {{"HW_REG_IB_DBG1", 13}});

// Values 4 to 14 are left out, so the table has to be searched by value and not indexed.
constexpr hx5_enum_rec pd_msg[] = {
    {"MSG_INTERRUPT", 1},
    {"MSG_GS", 2},
    {"MSG_GS_DONE", 3},
    {"MSG_SYSMSG", 15},
};

// 4 goes between MSG_GS_DONE at 3 and MSG_SYSMSG at 15.
constexpr auto wlx8_msg = with(pd_msg, {{"MSG_SAVEWAVE", 4}});

// The values fill two bits, the width that SENDMSG_GSOP_SIZE gives this part of the message
// constant. GS_OP_EMIT_CUT is 3, the bits of EMIT and CUT together.
constexpr hx5_enum_rec gs_op[] = {
    {"GS_OP_NOP", 0},
    {"GS_OP_CUT", 1},
    {"GS_OP_EMIT", 2},
    {"GS_OP_EMIT_CUT", 3},
};

// The deprecated short names. They have the same numbers as the BUF_NUM_FORMAT rows of PD, and
// lookup() marks both kinds with hx5_number_format.
constexpr hx5_enum_rec nfmt[] = {
    {"NFMT_UNORM", 0}, {"NFMT_SNORM", 1}, {"NFMT_USCALED", 2},   {"NFMT_SSCALED", 3},
    {"NFMT_UINT", 4},  {"NFMT_SINT", 5},  {"NFMT_SNORM_OGL", 6}, {"NFMT_FLOAT", 7},
};

// Also deprecated names, with the numbers of the BUF_DATA_FORMAT rows, but without one for the
// reserved value 15.
constexpr hx5_enum_rec dfmt[] = {
    {"DFMT_INVALID", 0},      {"DFMT_8", 1},          {"DFMT_16", 2},           {"DFMT_8_8", 3},
    {"DFMT_32", 4},           {"DFMT_16_16", 5},      {"DFMT_10_11_11", 6},     {"DFMT_11_11_10", 7},
    {"DFMT_10_10_10_2", 8},   {"DFMT_2_10_10_10", 9}, {"DFMT_8_8_8_8", 10},     {"DFMT_32_32", 11},
    {"DFMT_16_16_16_16", 12}, {"DFMT_32_32_32", 13},  {"DFMT_32_32_32_32", 14},
};

// Must keep all of 0 to 7 in order, because the renaming below indexes it by value.
constexpr hx5_enum_rec pd_buf_num_format[] = {
    {"BUF_NUM_FORMAT_UNORM", 0},     {"BUF_NUM_FORMAT_SNORM", 1}, {"BUF_NUM_FORMAT_USCALED", 2},
    {"BUF_NUM_FORMAT_SSCALED", 3},   {"BUF_NUM_FORMAT_UINT", 4},  {"BUF_NUM_FORMAT_SINT", 5},
    {"BUF_NUM_FORMAT_SNORM_OGL", 6}, {"BUF_NUM_FORMAT_FLOAT", 7},
};

// Only row 6 changes: BUF_NUM_FORMAT_SNORM_OGL is no longer found in this table, and its number
// now prints as reserved.
constexpr auto wlx8_buf_num_format = renamed(pd_buf_num_format, {{"BUF_NUM_FORMAT_RESERVED_6", 6}});

// Several of these numbers are also number formats: 7 is BUF_DATA_FORMAT_11_11_10 here and
// BUF_NUM_FORMAT_FLOAT above. A bare number thus doesn't say which table it belongs to.
constexpr hx5_enum_rec buf_data_format[] = {
    {"BUF_DATA_FORMAT_INVALID", 0},      {"BUF_DATA_FORMAT_8", 1},
    {"BUF_DATA_FORMAT_16", 2},           {"BUF_DATA_FORMAT_8_8", 3},
    {"BUF_DATA_FORMAT_32", 4},           {"BUF_DATA_FORMAT_16_16", 5},
    {"BUF_DATA_FORMAT_10_11_11", 6},     {"BUF_DATA_FORMAT_11_11_10", 7},
    {"BUF_DATA_FORMAT_10_10_10_2", 8},   {"BUF_DATA_FORMAT_2_10_10_10", 9},
    {"BUF_DATA_FORMAT_8_8_8_8", 10},     {"BUF_DATA_FORMAT_32_32", 11},
    {"BUF_DATA_FORMAT_16_16_16_16", 12}, {"BUF_DATA_FORMAT_32_32_32", 13},
    {"BUF_DATA_FORMAT_32_32_32_32", 14}, {"BUF_DATA_FORMAT_RESERVED_15", 15},
};

// The reserved rows 8, 14 and 15 keep the count unbroken, so that value and place agree for
// renamed().
constexpr hx5_enum_rec pd_img_num_format[] = {
    {"IMG_NUM_FORMAT_UNORM", 0},        {"IMG_NUM_FORMAT_SNORM", 1},     {"IMG_NUM_FORMAT_USCALED", 2},
    {"IMG_NUM_FORMAT_SSCALED", 3},      {"IMG_NUM_FORMAT_UINT", 4},      {"IMG_NUM_FORMAT_SINT", 5},
    {"IMG_NUM_FORMAT_SNORM_OGL", 6},    {"IMG_NUM_FORMAT_FLOAT", 7},     {"IMG_NUM_FORMAT_RESERVED_8", 8},
    {"IMG_NUM_FORMAT_SRGB", 9},         {"IMG_NUM_FORMAT_UBNORM", 10},   {"IMG_NUM_FORMAT_UBNORM_OGL", 11},
    {"IMG_NUM_FORMAT_UBINT", 12},       {"IMG_NUM_FORMAT_UBSCALED", 13}, {"IMG_NUM_FORMAT_RESERVED_14", 14},
    {"IMG_NUM_FORMAT_RESERVED_15", 15},
};

// Replaces rows 6 and 10 to 13; 8, 14 and 15 are already reserved in the base table. All 16 rows
// remain.
constexpr auto wlx8_img_num_format = renamed(pd_img_num_format, {{"IMG_NUM_FORMAT_RESERVED_6", 6},
                                                                 {"IMG_NUM_FORMAT_RESERVED_10", 10},
                                                                 {"IMG_NUM_FORMAT_RESERVED_11", 11},
                                                                 {"IMG_NUM_FORMAT_RESERVED_12", 12},
                                                                 {"IMG_NUM_FORMAT_RESERVED_13", 13}});

// All 64 values from 0 to 63 have a row, reserved ones included. Leaving out a reserved row would
// shift the later ones, and the renaming below would then hit the wrong formats.
constexpr hx5_enum_rec img_data_format[] = {
    {"IMG_DATA_FORMAT_INVALID", 0},
    {"IMG_DATA_FORMAT_8", 1},
    {"IMG_DATA_FORMAT_16", 2},
    {"IMG_DATA_FORMAT_8_8", 3},
    {"IMG_DATA_FORMAT_32", 4},
    {"IMG_DATA_FORMAT_16_16", 5},
    {"IMG_DATA_FORMAT_10_11_11", 6},
    {"IMG_DATA_FORMAT_11_11_10", 7},
    {"IMG_DATA_FORMAT_10_10_10_2", 8},
    {"IMG_DATA_FORMAT_2_10_10_10", 9},
    {"IMG_DATA_FORMAT_8_8_8_8", 10},
    {"IMG_DATA_FORMAT_32_32", 11},
    {"IMG_DATA_FORMAT_16_16_16_16", 12},
    {"IMG_DATA_FORMAT_32_32_32", 13},
    {"IMG_DATA_FORMAT_32_32_32_32", 14},
    {"IMG_DATA_FORMAT_RESERVED_15", 15},
    {"IMG_DATA_FORMAT_5_6_5", 16},
    {"IMG_DATA_FORMAT_1_5_5_5", 17},
    {"IMG_DATA_FORMAT_5_5_5_1", 18},
    {"IMG_DATA_FORMAT_4_4_4_4", 19},
    {"IMG_DATA_FORMAT_8_24", 20},
    {"IMG_DATA_FORMAT_24_8", 21},
    {"IMG_DATA_FORMAT_X24_8_32", 22},
    {"IMG_DATA_FORMAT_RESERVED_23", 23},
    {"IMG_DATA_FORMAT_RESERVED_24", 24},
    {"IMG_DATA_FORMAT_RESERVED_25", 25},
    {"IMG_DATA_FORMAT_RESERVED_26", 26},
    {"IMG_DATA_FORMAT_RESERVED_27", 27},
    {"IMG_DATA_FORMAT_RESERVED_28", 28},
    {"IMG_DATA_FORMAT_RESERVED_29", 29},
    {"IMG_DATA_FORMAT_RESERVED_30", 30},
    {"IMG_DATA_FORMAT_RESERVED_31", 31},
    {"IMG_DATA_FORMAT_GB_GR", 32},
    {"IMG_DATA_FORMAT_BG_RG", 33},
    {"IMG_DATA_FORMAT_5_9_9_9", 34},
    {"IMG_DATA_FORMAT_BC1", 35},
    {"IMG_DATA_FORMAT_BC2", 36},
    {"IMG_DATA_FORMAT_BC3", 37},
    {"IMG_DATA_FORMAT_BC4", 38},
    {"IMG_DATA_FORMAT_BC5", 39},
    {"IMG_DATA_FORMAT_BC6", 40},
    {"IMG_DATA_FORMAT_BC7", 41},
    {"IMG_DATA_FORMAT_RESERVED_42", 42},
    {"IMG_DATA_FORMAT_RESERVED_43", 43},
    {"IMG_DATA_FORMAT_FMASK8_S2_F1", 44},
    {"IMG_DATA_FORMAT_FMASK8_S4_F1", 45},
    {"IMG_DATA_FORMAT_FMASK8_S8_F1", 46},
    {"IMG_DATA_FORMAT_FMASK8_S2_F2", 47},
    {"IMG_DATA_FORMAT_FMASK8_S4_F2", 48},
    {"IMG_DATA_FORMAT_FMASK8_S4_F4", 49},
    {"IMG_DATA_FORMAT_FMASK16_S16_F1", 50},
    {"IMG_DATA_FORMAT_FMASK16_S8_F2", 51},
    {"IMG_DATA_FORMAT_FMASK32_S16_F2", 52},
    {"IMG_DATA_FORMAT_FMASK32_S8_F4", 53},
    {"IMG_DATA_FORMAT_FMASK32_S8_F8", 54},
    {"IMG_DATA_FORMAT_FMASK64_S16_F4", 55},
    {"IMG_DATA_FORMAT_FMASK64_S16_F8", 56},
    {"IMG_DATA_FORMAT_4_4", 57},
    {"IMG_DATA_FORMAT_6_5_5", 58},
    {"IMG_DATA_FORMAT_1", 59},
    {"IMG_DATA_FORMAT_1_REVERSED", 60},
    {"IMG_DATA_FORMAT_32_AS_8", 61},
    {"IMG_DATA_FORMAT_32_AS_8_8", 62},
    {"IMG_DATA_FORMAT_32_AS_32_32_32_32", 63},
};

// Gives names to 24 to 28, which are reserved in the base table; 23 and 29 to 31 stay reserved.
constexpr auto wlx81_img_data_format = renamed(img_data_format, {{"IMG_DATA_FORMAT_ETC2_RGB", 24},
                                                                 {"IMG_DATA_FORMAT_ETC2_RGBA", 25},
                                                                 {"IMG_DATA_FORMAT_ETC2_R", 26},
                                                                 {"IMG_DATA_FORMAT_ETC2_RG", 27},
                                                                 {"IMG_DATA_FORMAT_ETC2_RGBA1", 28}});

}  // namespace tables

}  // namespace hx5
