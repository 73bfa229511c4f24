// The instruction sets of PD and of OX, which adds to PD's.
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

// Single bits, so that a row can belong to both generations with PD | OX.
enum generation : unsigned { PD = 1, OX = 2 };

// The first that fits counts: the masks of SOPK, SOP2 and VOP2 fit others' words, too.
constexpr hx5_encoding_rec encodings[] = {
    {"SOP1", E::SOP1, 0xBE800000, 0xFF800000, 4},   {"SOPC", E::SOPC, 0xBF000000, 0xFF800000, 4},
    {"SOPP", E::SOPP, 0xBF800000, 0xFF800000, 4},   {"SOPK", E::SOPK, 0xB0000000, 0xF0000000, 4},
    {"SOP2", E::SOP2, 0x80000000, 0xC0000000, 4},   {"SMRD", E::SMRD, 0xC0000000, 0xF8000000, 4},
    {"VOP1", E::VOP1, 0x7E000000, 0xFE000000, 4},   {"VOPC", E::VOPC, 0x7C000000, 0xFE000000, 4},
    {"VOP2", E::VOP2, 0x00000000, 0x80000000, 4},   {"VINTRP", E::VINTRP, 0xC8000000, 0xFC000000, 4},
    {"VOP3", E::VOP3, 0xD0000000, 0xFC000000, 8},   {"DS", E::DS, 0xD8000000, 0xFC000000, 8},
    {"MUBUF", E::MUBUF, 0xE0000000, 0xFC000000, 8}, {"MTBUF", E::MTBUF, 0xE8000000, 0xFC000000, 8},
    {"MIMG", E::MIMG, 0xF0000000, 0xFC000000, 8},   {"EXP", E::EXP, 0xF8000000, 0xFC000000, 8},
    {"FLAT", E::FLAT, 0xDC000000, 0xFC000000, 8},  // OX
};
// Gives an index into `encodings`, not an hx5_enc. A first word of 0xBF800000 would also fit SOPK
// and SOP2, but SOPP at index 2 comes earlier.
constexpr auto ox_encoding_of = by_word(encodings);
// PD has no FLAT, so its words become unknown. As FLAT is the last row, no later encoding could
// have fitted them instead.
constexpr auto pd_encoding_of = [] {
  auto result = ox_encoding_of;
  // 0xFF must be ruled out first, since it would index past the end of `encodings`.
  for (uint8_t& i : result)
    if (i != 0xFF && encodings[i].id == E::FLAT) i = 0xFF;
  return result;
}();

// Each pair is a lowest bit and a width: SMRD's OP takes bits 22 to 26, just below the encoding's
// own five. Bits count through both words, so SLC at 54 is in the second.
constexpr field_row own_fields[] = {
    {E::SMRD, B::OP, {22, 5}},      {E::SMRD, B::SDST, {15, 7}},  {E::SMRD, B::SBASE, {9, 6}},
    {E::SMRD, B::IMM, {8, 1}},      {E::SMRD, B::OFFSET, {0, 8}}, {E::VOP3, B::OP, {17, 9}},
    {E::VOP3, B::CLAMP, {11, 1}},   {E::DS, B::OP, {18, 8}},      {E::DS, B::GDS, {17, 1}},
    {E::MUBUF, B::ADDR64, {15, 1}}, {E::MUBUF, B::SLC, {54, 1}},  {E::MTBUF, B::OP, {16, 3}},
    {E::MTBUF, B::ADDR64, {15, 1}},
};
constexpr auto fields = [] {
  hx5_isa_tables::fields result{};
  place(result, common_fields);
  // Comes after the common fields because place() overwrites: a field listed in both gets the
  // position given here.
  place(result, own_fields);
  return result;
}();

// VOP3 opcode 259 is thus VOP2's 3, and 385 is VOP1's 1. Numbers 320 to 383 belong to no short
// encoding.
constexpr hx5_isa_tables::promoted vop3[] = {{0, 255, E::VOPC}, {256, 319, E::VOP2}, {384, 511, E::VOP1}};

constexpr opcode_row all_opcodes[] = {
#include "hx5/tables/pd_ox_opcodes.inc"
};
// The count must be changed along with the rows of the included list, or compilation stops.
constexpr auto pd_opcodes = opcodes_in<817>(all_opcodes, PD);
constexpr auto ox_opcodes = opcodes_in<886>(all_opcodes, OX);
// The runs index this generation's own array, so the tables of PD and OX can't be mixed.
constexpr auto pd_opcodes_of = by_encoding(pd_opcodes);
constexpr auto ox_opcodes_of = by_encoding(ox_opcodes);
constexpr auto pd_by_name = by_name(pd_opcodes);
constexpr auto ox_by_name = by_name(ox_opcodes);

constexpr hx5_operand_rec operands[] = {
#include "hx5/tables/pd_ox_operands.inc"
};

// A field without a mask belongs to both generations.
struct register_field_row {
  hx5_isa_tables::register_field field;
  unsigned in = PD | OX;
};
constexpr register_field_row all_register_fields[] = {
#include "hx5/tables/pd_ox_register_fields.inc"
};
template <size_t Count>
constexpr auto register_fields_in(unsigned generation) {
  std::array<hx5_isa_tables::register_field, Count> result{};
  size_t n = 0;
  for (const register_field_row& row : all_register_fields)
    if (row.in & generation) result[n++] = row.field;  // one too many doesn't compile
  // Catches too few rows: reaching a throw in a constant expression is a compile error.
  if (n != Count) throw "a generation's fields aren't as many as its table has rows";
  return result;
}
constexpr auto pd_register_fields = register_fields_in<44>(PD);
constexpr auto ox_register_fields = register_fields_in<50>(OX);

// Operand forms may share a key, but field names must ascend strictly, as find_register_field()
// searches them by halves.
static_assert(in_order(operands) && in_order(rows(ox_register_fields)));
static_assert(in_order(rows(pd_sdst_special)) && in_order(rows(ox_sdst_special)) &&
              in_order(rows(pd_ssrc_special)));

}  // namespace

// Initialised by position, so the order must follow the members of hx5_isa_tables, and the name
// tables are told apart only by their place. The count of 16 leaves out FLAT, the 17th encoding.
// The extern declaration in tables.h gives this constant external linkage, which constexpr alone
// wouldn't.
constexpr hx5_isa_tables pd = {
    hx5_backend::PD,
    {encodings, 16},
    pd_encoding_of,
    fields,
    rows(vop3),
    rows(pd_opcodes),
    pd_opcodes_of,
    rows(pd_by_name),
    rows(operands),
    {{rows(pd_sdst_special), rows(pd_ssrc_special), rows(pd_hw_reg), rows(pd_msg), rows(gs_op),
      rows(pd_buf_num_format), rows(buf_data_format), rows(pd_img_num_format), rows(img_data_format)}},
    rows(nfmt),
    rows(dfmt),
    {},
    rows(pd_register_fields),
};

// Shares most tables with PD; the encodings, opcodes, scalar destinations and register fields are
// its own. The empty braces are own_consts, in which a search finds nothing.
constexpr hx5_isa_tables ox = {
    hx5_backend::OX,
    rows(encodings),
    ox_encoding_of,
    fields,
    rows(vop3),
    rows(ox_opcodes),
    ox_opcodes_of,
    rows(ox_by_name),
    rows(operands),
    {{rows(ox_sdst_special), rows(pd_ssrc_special), rows(pd_hw_reg), rows(pd_msg), rows(gs_op),
      rows(pd_buf_num_format), rows(buf_data_format), rows(pd_img_num_format), rows(img_data_format)}},
    rows(nfmt),
    rows(dfmt),
    {},
    rows(ox_register_fields),
};

}  // namespace tables

}  // namespace hx5
