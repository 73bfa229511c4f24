// Names of the language.
#include <algorithm>
#include <cctype>
#include <string>

#include "hx5/tables/tables.h"

namespace hx5 {
namespace {

using optional_value = std::optional<uint32_t>;

// The numbers are those of the _lo halves in the register tables, such as 106 for vcc_lo. The rows
// aren't in order of value, which does no harm because find() goes through them one by one.
constexpr hx5_enum_rec vector_specials[] = {{"vcc", 106}, {"tma", 110}, {"tba", 108}, {"exec", 126}};

// Two numbers occur twice: 2 for s_ps_state and s_vs_state, 10 for s_gs2vs_offset and
// s_es2gs_offset. The table therefore works from name to number, but not back.
constexpr hx5_enum_rec system_values[] = {
    {"s_scratch", 1},         {"s_ps_state", 2},        {"s_vs_state", 2},        {"s_so_write_index", 3},
    {"s_so_base_offset0", 4}, {"s_so_base_offset1", 5}, {"s_so_base_offset2", 6}, {"s_so_base_offset3", 7},
    {"s_offchip_lds", 8},     {"s_is_offchip", 9},      {"s_gs2vs_offset", 10},   {"s_es2gs_offset", 10},
    {"s_gs_wave_id", 11},     {"s_tg_size", 12},        {"s_tf_base", 13},        {"s_tgid_x", 14},
    {"s_tgid_y", 15},         {"s_tgid_z", 16},         {"s_wave_cnt", 17},
};
// Stands apart from the table because lookup() offers it only from wlx8 on.
constexpr hx5_enum_rec global_wave_id = {"s_global_wave_id", 18};

// Where the parts of the 16-bit constants of s_waitcnt, s_getreg and s_sendmsg lie.
constexpr hx5_enum_rec constant_parts[] = {
    {"WAITCNT_VM_SIZE", 4},    {"WAITCNT_VM_SHIFT", 0},      {"WAITCNT_EXP_SIZE", 3},
    {"WAITCNT_EXP_SHIFT", 4},  {"WAITCNT_LGKM_SIZE", 4},     {"WAITCNT_LGKM_SHIFT", 8},
    {"HWREG_ID_SIZE", 6},      {"HWREG_ID_SHIFT", 0},        {"HWREG_OFFSET_SIZE", 5},
    {"HWREG_OFFSET_SHIFT", 6}, {"HWREG_SIZE_SIZE", 5},       {"HWREG_SIZE_SHIFT", 11},
    {"SENDMSG_MSG_SIZE", 4},   {"SENDMSG_MSG_SHIFT", 0},     {"SENDMSG_GSOP_SIZE", 2},
    {"SENDMSG_GSOP_SHIFT", 4}, {"SENDMSG_STREAMID_SIZE", 2}, {"SENDMSG_STREAMID_SHIFT", 8},
};

std::string lower(std::string_view name) {
  std::string text(name);
  // std::tolower is undefined for negative values other than EOF, which a plain char may hold;
  // hence the cast to unsigned char.
  for (char& c : text) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
  return text;
}

std::string upper(std::string_view name) {
  std::string text(name);
  for (char& c : text) c = static_cast<char>(std::toupper(static_cast<unsigned char>(c)));
  return text;
}

// A linear search for the exact spelling, so the rows may be in any order and the first of equal
// names wins. An empty table gives no value.
optional_value find(hx5_rows<hx5_enum_rec> names, std::string_view name) {
  auto row = std::find_if(names.begin(), names.end(), [&](const auto& r) { return r.name == name; });
  return row == names.end() ? optional_value() : row->value;
}

// Marks a number format so that it can't be mistaken for a data format of the same number. The
// test is for presence, so a format found with value 0 is marked too, and a miss stays a miss.
optional_value number_format(optional_value format) {
  return format ? optional_value(*format | hx5_number_format) : format;
}

// Names may be written in small letters or in capitals, but not in both.
optional_value opcode_row(const hx5_isa& isa, std::string_view name, bool without_operands) {
  std::string small = lower(name);
  if (name != small && name != upper(name)) return {};
  const hx5_opcode_rec* opcode = isa.find_opcode(small);
  // An internal opcode is treated like an unknown name.
  if (!opcode || opcode->opf.has(hx5_opf::INTERNAL)) return {};
  if (without_operands) {
    // Looks at the form in the opcode's own encoding. Without such a form the opcode isn't
    // reported as one without operands.
    const hx5_operand_rec* form =
        isa.get_operand(opcode->encoding, opcode->encoding, opcode->sen, opcode->opf);
    if (!form || form->destinations() || form->sources()) return {};
  }
  // The result is the row's index in this instruction set's opcode table, not the opcode number in
  // the instruction word. It has meaning only together with the same `isa`.
  return static_cast<uint32_t>(opcode - isa.opcodes().begin());
}

// "SQ_WAVE_STATUS_TRAP_EN_OFFSET" is a field's lowest bit, with "_SIZE" its width.
optional_value find_register_field(hx5_rows<hx5_isa_tables::register_field> fields, std::string_view name) {
  // The last underscore parts the suffix, as field names contain underscores themselves:
  // "SQ_WAVE_STATUS_TRAP_EN" and "_OFFSET".
  size_t end = name.rfind('_');
  if (end == name.npos) return {};
  std::string_view what = name.substr(end);
  if (what != "_OFFSET" && what != "_SIZE") return {};
  name = name.substr(0, end);
  auto row =
      std::lower_bound(fields.begin(), fields.end(), name, [](const auto& f, auto n) { return f.name < n; });
  // The binary search needs the fields sorted by name, and it stops at the first name not less
  // than the one sought, which may be a different one.
  if (row == fields.end() || row->name != name) return {};
  return what == "_SIZE" ? row->width : row->low;
}

// The first of several that has the name.
template <class... More>
optional_value either(optional_value first, More... more) {
  // The arguments are evaluated before the call, so every search has run by now and the order
  // decides only which hit counts. A found 0, such as WAITCNT_VM_SHIFT, is a hit.
  if constexpr (sizeof...(more) > 0)
    return first ? first : either(more...);
  else
    return first;
}

}  // namespace

// Turns a name into a number according to the kind of name asked for. Where a kind draws on
// several tables, their order in either() is their precedence.
optional_value hx5_isa::lookup(hx5_nametree tree, std::string_view name) const {
  using tables::rows;
  // Of hardware registers and messages, which listings write in capitals.
  auto find_message = [&](std::string_view n) {
    return either(find(names(hx5_enum::hw_reg), n), find(names(hx5_enum::msg), n),
                  find(names(hx5_enum::gs_op), n));
  };
  auto find_small_message = [&] {
    // Mixed case finds nothing: "hw_reg_mode" gives 1, but "Hw_reg_mode" none.
    return name == lower(name) ? find_message(upper(name)) : optional_value();
  };

  switch (tree) {
    case hx5_nametree::opcodes:
      return opcode_row(*this, name, false);
    case hx5_nametree::opcodes_0arg:
      return opcode_row(*this, name, true);
    case hx5_nametree::vtx_fmts:
      // Only the number formats get the mark, so BUF_NUM_FORMAT_FLOAT and
      // BUF_DATA_FORMAT_11_11_10, both 7, come back as different values.
      return either(number_format(find(t_.old_num_formats, name)),
                    number_format(find(names(hx5_enum::buf_num_format), name)),
                    number_format(find(names(hx5_enum::img_num_format), name)),
                    find(t_.old_data_formats, name), find(names(hx5_enum::buf_data_format), name),
                    find(names(hx5_enum::img_data_format), name));
    case hx5_nametree::spec_sels:
      return either(find(names(hx5_enum::sdst_special), name), find(names(hx5_enum::ssrc_special), name));
    case hx5_nametree::spec_vec_sels:
      return find(rows(vector_specials), name);
    case hx5_nametree::sgpr_name_sels:
      // Depends on the order of hx5_backend's enumerators. Earlier backends go on to the table,
      // which lacks the name.
      if (t_.backend >= hx5_backend::wlx8 && name == global_wave_id.name) return global_wave_id.value;
      return find(rows(system_values), name);
    case hx5_nametree::consts:
      return either(find_message(name), find_small_message(), find(rows(constant_parts), name),
                    find(t_.own_consts, name), find_register_field(t_.register_fields, name));
    case hx5_nametree::deprecated:
      // Of messages and registers only the small spelling counts as deprecated; the capitals are
      // found under consts.
      return either(number_format(find(t_.old_num_formats, name)), find(t_.old_data_formats, name),
                    find_small_message());
  }
  return {};
}

}  // namespace hx5
