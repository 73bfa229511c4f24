// Lookups in the tables of an instruction set, and instructions taken apart by them.
#include "hx5/isa.h"

#include <algorithm>

#include "hx5/tables/tables.h"

namespace hx5 {

const hx5_isa& hx5_get_isa(hx5_backend backend) {
  static constexpr hx5_isa all[] = {hx5_isa(tables::pd), hx5_isa(tables::ox), hx5_isa(tables::wlx8),
                                    hx5_isa(tables::wlx81)};
  return all[static_cast<size_t>(backend)];
}

hx5_backend hx5_isa::backend() const { return t_.backend; }
hx5_rows<hx5_encoding_rec> hx5_isa::encodings() const { return t_.encodings; }
hx5_rows<hx5_opcode_rec> hx5_isa::opcodes() const { return t_.opcodes; }
hx5_rows<hx5_operand_rec> hx5_isa::operands() const { return t_.operands; }
hx5_rows<hx5_enum_rec> hx5_isa::names(hx5_enum table) const { return t_.names[static_cast<size_t>(table)]; }

const hx5_encoding_rec* hx5_isa::get_encoding(uint32_t word) const {
  uint8_t row = t_.encoding_of[word >> 23];
  return row == 0xFF ? nullptr : &t_.encodings[row];
}

const hx5_encoding_rec* hx5_isa::lookup_encoding(hx5_enc id) const {
  auto row =
      std::find_if(t_.encodings.begin(), t_.encodings.end(), [&](const auto& e) { return e.id == id; });
  return row == t_.encodings.end() ? nullptr : row;
}

hx5_bits hx5_isa::bits(hx5_enc encoding, hx5_field field) const {
  return t_.bits[static_cast<size_t>(encoding)][static_cast<size_t>(field)];
}

hx5_opcode_number hx5_isa::native_opcode(hx5_enc encoding, uint32_t opcode) const {
  if (encoding == hx5_enc::VOP3)
    for (const auto& range : t_.vop3)
      if (opcode >= range.first && opcode <= range.last) return {range.encoding, opcode - range.first};
  return {encoding, opcode};
}

uint32_t hx5_isa::vop3_opcode(const hx5_opcode_rec& opcode) const {
  for (const auto& range : t_.vop3)
    if (range.encoding == opcode.encoding) return range.first + opcode.opcode;
  return opcode.opcode;
}

const hx5_opcode_rec* hx5_isa::get_opcode(hx5_enc encoding, uint32_t opcode) const {
  hx5_opcode_number number = native_opcode(encoding, opcode);
  auto run = t_.opcodes_of[static_cast<size_t>(number.encoding)];
  const hx5_opcode_rec* first = t_.opcodes.begin() + run.first;
  const hx5_opcode_rec* last = first + run.count;
  auto row =
      std::lower_bound(first, last, number.opcode, [](const auto& r, uint32_t n) { return r.opcode < n; });
  return row != last && row->opcode == number.opcode ? row : nullptr;
}

const hx5_opcode_rec* hx5_isa::find_opcode(std::string_view name) const {
  const auto& order = t_.opcodes_by_name;
  auto row = std::lower_bound(order.begin(), order.end(), name,
                              [&](uint16_t i, std::string_view n) { return t_.opcodes[i].name < n; });
  return row != order.end() && t_.opcodes[*row].name == name ? &t_.opcodes[*row] : nullptr;
}

const hx5_operand_rec* hx5_isa::get_operand(hx5_enc encoding, hx5_enc native, hx5_sen sen,
                                            hx5_opf_set flags) const {
  using tables::form_key;
  uint32_t key = form_key(encoding, native, sen);
  auto row = std::lower_bound(t_.operands.begin(), t_.operands.end(), key,
                              [](const hx5_operand_rec& r, uint32_t k) { return form_key(r) < k; });
  for (; row != t_.operands.end() && form_key(*row) == key; ++row)
    if (flags.has(row->required)) return row;
  return nullptr;
}

const hx5_enum_rec* hx5_isa::find_name(hx5_enum table, uint32_t value) const {
  auto all = names(table);
  auto row =
      std::lower_bound(all.begin(), all.end(), value, [](const auto& r, uint32_t v) { return r.value < v; });
  return row != all.end() && row->value == value ? row : nullptr;
}

std::string hx5_isa::fmt_to_name(uint32_t kind, uint32_t value) const {
  if (kind != 0 && kind != hx5_number_format) return "unknown";
  const hx5_enum_rec* row = find_name(kind ? hx5_enum::buf_num_format : hx5_enum::buf_data_format, value);
  return row ? row->name : (kind ? "NFMT_UNK_" : "DFMT_UNK_") + std::to_string(value);
}

// Whether a short instruction's next word belongs to it.
static bool takes_next_word(const hx5_inst& inst) {
  constexpr uint32_t literal = 255;
  if (inst.get(hx5_field::SSRC0) == literal || inst.get(hx5_field::SSRC1) == literal) return true;
  if (inst.get(hx5_field::SRC0) == literal || inst.extra()) return true;
  if (inst.encoding->id == hx5_enc::SMRD && inst.isa->backend() == hx5_backend::OX)
    return !inst.get(hx5_field::IMM) && inst.get(hx5_field::OFFSET) == literal;
  if (!inst.opcode) return false;
  hx5_sen sen = inst.opcode->sen;
  return sen == hx5_sen::LIT1 || sen == hx5_sen::LIT2 || sen == hx5_sen::SETREG_IMM32;
}

hx5_inst hx5_isa::decode(uint32_t word, uint32_t next_word) const {
  hx5_inst inst;
  inst.isa = this;
  inst.words = uint64_t{next_word} << 32 | word;
  inst.encoding = get_encoding(word);
  if (!inst.encoding) return inst;

  hx5_enc encoding = inst.encoding->id;
  uint32_t number = inst.get(hx5_field::OP);
  inst.number = native_opcode(encoding, number);
  inst.opcode = get_opcode(encoding, number);
  inst.operands = inst.opcode
                      ? get_operand(encoding, inst.number.encoding, inst.opcode->sen, inst.opcode->opf)
                      : get_operand(encoding, inst.number.encoding, hx5_sen::DEFAULT, {});
  inst.length = inst.encoding->size == 8 || takes_next_word(inst) ? 2 : 1;
  return inst;
}

uint32_t hx5_inst::get(hx5_field field) const {
  return encoding ? isa->bits(encoding->id, field).get(words) : 0;
}

uint32_t hx5_inst::get_extra(hx5_field field) const {
  auto word = extra();
  return word ? isa->bits(*word, field).get(words) : 0;
}

std::optional<hx5_enc> hx5_inst::extra() const {
  constexpr uint32_t sdwa = 249, dpp = 250;
  if (!encoding || encoding->size != 4 || !isa->bits(hx5_enc::SDWA, hx5_field::SRC0)) return {};
  uint32_t source = get(hx5_field::SRC0);
  if (source == sdwa) return hx5_enc::SDWA;
  if (source == dpp) return hx5_enc::DPP;
  return {};
}

bool hx5_opcode_asic_compatible(const hx5_opcode_rec& opcode, const asic_entry& asic) {
  return (asic.fed_instructions || !opcode.opf.has(hx5_opf::ASIC_FED_INSTRUCTIONS)) &&
         (asic.large_ds_read || !opcode.opf.has(hx5_opf::ASIC_LARGE_DS_READ)) &&
         (asic.legacy_log || !opcode.opf.has(hx5_opf::ASIC_LEGACY_LOG));
}

}  // namespace hx5
