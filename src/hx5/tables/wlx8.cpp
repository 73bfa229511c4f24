// The instruction sets of wlx8 and of wlx81, which has four opcodes more.
#include "hx5/tables/fields.h"
#include "hx5/tables/names.h"
#include "hx5/tables/tables.h"

namespace hx5 {

namespace tables {
namespace {

using F = hx5_opf;
using K = hx5_opr;
using M = hx5_fmt;
using S = hx5_sen;

enum generation : unsigned { WLX8 = 1, WLX81 = 2 };

// The first that fits counts: the masks of SOPK, SOP2 and VOP2 fit others' words, too.
constexpr hx5_encoding_rec encodings[] = {
    {"SOP1", E::SOP1, 0xBE800000, 0xFF800000, 4},   {"SOPC", E::SOPC, 0xBF000000, 0xFF800000, 4},
    {"SOPP", E::SOPP, 0xBF800000, 0xFF800000, 4},   {"SOPK", E::SOPK, 0xB0000000, 0xF0000000, 4},
    {"SOP2", E::SOP2, 0x80000000, 0xC0000000, 4},   {"SMEM", E::SMEM, 0xC0000000, 0xFC000000, 8},
    {"VOP1", E::VOP1, 0x7E000000, 0xFE000000, 4},   {"VOPC", E::VOPC, 0x7C000000, 0xFE000000, 4},
    {"VOP2", E::VOP2, 0x00000000, 0x80000000, 4},   {"VINTRP", E::VINTRP, 0xD4000000, 0xFC000000, 4},
    {"VOP3", E::VOP3, 0xD0000000, 0xFC000000, 8},   {"DS", E::DS, 0xD8000000, 0xFC000000, 8},
    {"MUBUF", E::MUBUF, 0xE0000000, 0xFC000000, 8}, {"MTBUF", E::MTBUF, 0xE8000000, 0xFC000000, 8},
    {"MIMG", E::MIMG, 0xF0000000, 0xFC000000, 8},   {"EXP", E::EXP, 0xC4000000, 0xFC000000, 8},
    {"FLAT", E::FLAT, 0xDC000000, 0xFC000000, 8},
};
constexpr auto encoding_of = by_word(encodings);

constexpr field_row own_fields[] = {
    {E::SMEM, B::OP, {18, 8}},         {E::SMEM, B::SDST, {6, 7}},
    {E::SMEM, B::SBASE, {0, 6}},       {E::SMEM, B::GLC, {16, 1}},
    {E::SMEM, B::IMM, {17, 1}},        {E::SMEM, B::OFFSET, {32, 20}},

    {E::VOP3, B::OP, {16, 10}},        {E::VOP3, B::CLAMP, {15, 1}},
    {E::VOP3, B::ATTR, {32, 6}},  // of interpolations, in place of source 0
    {E::VOP3, B::CHAN, {38, 2}},       {E::VOP3, B::HIGH, {40, 1}},

    {E::DS, B::OP, {17, 8}},           {E::DS, B::GDS, {16, 1}},
    {E::MUBUF, B::SLC, {17, 1}},       {E::MTBUF, B::OP, {15, 4}},
    {E::MIMG, B::D16, {63, 1}},

    {E::SDWA, B::SRC0, {32, 8}},       {E::SDWA, B::DST_SEL, {40, 3}},
    {E::SDWA, B::DST_UNUSED, {43, 2}}, {E::SDWA, B::CLAMP, {45, 1}},
    {E::SDWA, B::SRC0_SEL, {48, 3}},   {E::SDWA, B::SRC0_SEXT, {51, 1}},
    {E::SDWA, B::SRC0_NEG, {52, 1}},   {E::SDWA, B::SRC0_ABS, {53, 1}},
    {E::SDWA, B::SRC1_SEL, {56, 3}},   {E::SDWA, B::SRC1_SEXT, {59, 1}},
    {E::SDWA, B::SRC1_NEG, {60, 1}},   {E::SDWA, B::SRC1_ABS, {61, 1}},

    {E::DPP, B::SRC0, {32, 8}},        {E::DPP, B::DPP_CTRL, {40, 9}},
    {E::DPP, B::BOUND_CTRL, {51, 1}},  {E::DPP, B::SRC0_NEG, {52, 1}},
    {E::DPP, B::SRC0_ABS, {53, 1}},    {E::DPP, B::SRC1_NEG, {54, 1}},
    {E::DPP, B::SRC1_ABS, {55, 1}},    {E::DPP, B::BANK_MASK, {56, 4}},
    {E::DPP, B::ROW_MASK, {60, 4}},
};
constexpr auto fields = [] {
  hx5_isa_tables::fields result{};
  place(result, common_fields);
  place(result, own_fields);
  return result;
}();

constexpr hx5_isa_tables::promoted vop3[] = {
    {0, 255, E::VOPC}, {256, 319, E::VOP2}, {320, 447, E::VOP1}, {624, 627, E::VINTRP}};

constexpr opcode_row all_opcodes[] = {
#include "hx5/tables/wlx8_opcodes.inc"
};
constexpr auto wlx8_opcodes = opcodes_in<975>(all_opcodes, WLX8);
constexpr auto wlx81_opcodes = opcodes_in<979>(all_opcodes, WLX81);
constexpr auto wlx8_opcodes_of = by_encoding(wlx8_opcodes);
constexpr auto wlx81_opcodes_of = by_encoding(wlx81_opcodes);
constexpr auto wlx8_by_name = by_name(wlx8_opcodes);
constexpr auto wlx81_by_name = by_name(wlx81_opcodes);

constexpr hx5_operand_rec operands[] = {
#include "hx5/tables/wlx8_operands.inc"
};

constexpr hx5_enum_rec sdwa_consts[] = {
    {"BYTE_0", 0}, {"BYTE_1", 1}, {"BYTE_2", 2},     {"BYTE_3", 3},      {"WORD_0", 4},
    {"WORD_1", 5}, {"DWORD", 6},  {"UNUSED_PAD", 0}, {"UNUSED_SEXT", 1}, {"UNUSED_PRESERVE", 2}};
constexpr hx5_isa_tables::register_field register_fields[] = {
#include "hx5/tables/wlx8_register_fields.inc"
};

static_assert(in_order(operands) && in_order(rows(register_fields)));
static_assert(in_order(rows(wlx8_sdst_special)) && in_order(rows(wlx8_ssrc_special)));

}  // namespace

constexpr hx5_isa_tables wlx8 = {
    hx5_backend::wlx8,
    rows(encodings),
    encoding_of,
    fields,
    rows(vop3),
    rows(wlx8_opcodes),
    wlx8_opcodes_of,
    rows(wlx8_by_name),
    rows(operands),
    {{rows(wlx8_sdst_special), rows(wlx8_ssrc_special), rows(wlx8_hw_reg), rows(wlx8_msg), rows(gs_op),
      rows(wlx8_buf_num_format), rows(buf_data_format), rows(wlx8_img_num_format), rows(img_data_format)}},
    {},
    {},
    rows(sdwa_consts),
    rows(register_fields),
};

constexpr hx5_isa_tables wlx81 = {
    hx5_backend::wlx81,
    rows(encodings),
    encoding_of,
    fields,
    rows(vop3),
    rows(wlx81_opcodes),
    wlx81_opcodes_of,
    rows(wlx81_by_name),
    rows(operands),
    {{rows(wlx8_sdst_special), rows(wlx8_ssrc_special), rows(wlx8_hw_reg), rows(wlx8_msg), rows(gs_op),
      rows(wlx8_buf_num_format), rows(buf_data_format), rows(wlx8_img_num_format),
      rows(wlx81_img_data_format)}},
    {},
    {},
    rows(sdwa_consts),
    rows(register_fields),
};

}  // namespace tables

}  // namespace hx5
