#pragma once
#include <array>

#include "hx5/isa.h"

// What the instruction sets are made of, and how their constant indexes come about.
namespace hx5 {

struct hx5_isa_tables {
  using fields = std::array<std::array<hx5_bits, hx5_num_field>, hx5_num_enc>;
  struct run {
    uint16_t first = 0;
    uint16_t count = 0;
  };
  // VOP3's opcode numbers from `first` to `last` are those of a short encoding, which count from 0.
  struct promoted {
    uint16_t first;
    uint16_t last;
    hx5_enc encoding;
  };

  // Of a hardware register or resource word.
  struct register_field {
    const char* name;
    uint8_t low;
    uint8_t width;
  };

  hx5_backend backend;
  hx5_rows<hx5_encoding_rec> encodings;
  const std::array<uint8_t, 512>& encoding_of;  // by the first word's upper nine bits; none is 0xFF
  const fields& bits;
  hx5_rows<promoted> vop3;

  hx5_rows<hx5_opcode_rec> opcodes;  // by encoding, then by number
  const std::array<run, hx5_num_enc>& opcodes_of;
  hx5_rows<uint16_t> opcodes_by_name;
  hx5_rows<hx5_operand_rec> operands;  // by encoding, native encoding and sub-encoding

  std::array<hx5_rows<hx5_enum_rec>, hx5_num_enum> names;  // each by value
  hx5_rows<hx5_enum_rec> old_num_formats;                  // deprecated names of buffer formats
  hx5_rows<hx5_enum_rec> old_data_formats;
  hx5_rows<hx5_enum_rec> own_consts;
  hx5_rows<register_field> register_fields;  // by name
};

namespace tables {

template <class T, size_t N>
constexpr hx5_rows<T> rows(const std::array<T, N>& a) {
  return {a.data(), N};
}
template <class T, size_t N>
constexpr hx5_rows<T> rows(const T (&a)[N]) {
  return {a, N};
}

// An opcode with the generations that have it.
struct opcode_row {
  hx5_opcode_rec opcode;
  unsigned in = ~0u;
};

template <size_t Count, size_t N>
constexpr std::array<hx5_opcode_rec, Count> opcodes_in(const opcode_row (&all)[N], unsigned generation) {
  std::array<hx5_opcode_rec, Count> result{};
  size_t n = 0;
  for (const opcode_row& row : all)
    if (row.in & generation) result[n++] = row.opcode;  // one too many doesn't compile
  if (n != Count) throw "a generation's opcodes aren't as many as its table has rows";
  return result;
}

template <size_t N>
constexpr std::array<hx5_isa_tables::run, hx5_num_enc> by_encoding(
    const std::array<hx5_opcode_rec, N>& opcodes) {
  std::array<hx5_isa_tables::run, hx5_num_enc> result{};
  for (size_t i = 0; i < N; ++i) {
    auto& run = result[static_cast<size_t>(opcodes[i].encoding)];
    if (run.count == 0) run.first = static_cast<uint16_t>(i);
    if (run.first + run.count != static_cast<int>(i)) throw "an encoding's opcodes don't stand together";
    if (run.count > 0 && opcodes[i - 1].opcode >= opcodes[i].opcode) throw "opcodes out of order";
    ++run.count;
  }
  return result;
}

constexpr bool before(const char* a, const char* b) {
  for (; *a && *a == *b; ++a) ++b;
  return *a < *b;
}

template <size_t N>
constexpr std::array<uint16_t, N> by_name(const std::array<hx5_opcode_rec, N>& opcodes) {
  std::array<uint16_t, N> order{};
  for (size_t i = 0; i < N; ++i) order[i] = static_cast<uint16_t>(i);
  for (size_t gap = N / 2; gap > 0; gap = gap == 2 ? 1 : gap * 5 / 11) {
    for (size_t i = gap; i < N; ++i) {
      uint16_t moved = order[i];
      const char* name = opcodes[moved].name;
      size_t at = i;
      for (; at >= gap && before(name, opcodes[order[at - gap]].name); at -= gap) order[at] = order[at - gap];
      order[at] = moved;
    }
  }
  return order;
}

// The first encoding whose match fits. No mask looks below the upper nine bits.
template <size_t N>
constexpr std::array<uint8_t, 512> by_word(const hx5_encoding_rec (&encodings)[N]) {
  std::array<uint8_t, 512> result{};
  for (uint32_t top = 0; top < 512; ++top) {
    size_t i = 0;
    while (i < N && (top << 23 & encodings[i].mask) != encodings[i].match) ++i;
    result[top] = i < N ? static_cast<uint8_t>(i) : 0xFF;
  }
  return result;
}

constexpr uint32_t form_key(hx5_enc encoding, hx5_enc native, hx5_sen sen) {
  return static_cast<uint32_t>(encoding) << 16 | static_cast<uint32_t>(native) << 8 |
         static_cast<uint32_t>(sen);
}
constexpr uint32_t form_key(const hx5_operand_rec& r) { return form_key(r.encoding, r.native, r.sen); }

template <size_t N>
constexpr bool in_order(const hx5_operand_rec (&forms)[N]) {
  for (size_t i = 1; i < N; ++i)
    if (form_key(forms[i - 1]) > form_key(forms[i])) return false;
  return true;
}
constexpr bool in_order(hx5_rows<hx5_enum_rec> names) {
  for (size_t i = 1; i < names.size(); ++i)
    if (names[i - 1].value >= names[i].value) return false;
  return true;
}

constexpr bool in_order(hx5_rows<hx5_isa_tables::register_field> fields) {
  for (size_t i = 1; i < fields.size(); ++i)
    if (!before(fields[i - 1].name, fields[i].name)) return false;
  return true;
}

struct field_row {
  hx5_enc encoding;
  hx5_field field;
  hx5_bits bits;
};

template <size_t N>
constexpr void place(hx5_isa_tables::fields& fields, const field_row (&all)[N]) {
  for (const field_row& row : all)
    fields[static_cast<size_t>(row.encoding)][static_cast<size_t>(row.field)] = row.bits;
}

// Types of the destination and the first sources as flags.
enum operand_type : int { NO = -1, B16, B32, B64, F16, F32, F64 };
constexpr hx5_opf_set types(operand_type d, operand_type s0 = NO, operand_type s1 = NO,
                            operand_type s2 = NO) {
  hx5_opf_set result;
  const operand_type all[] = {d, s0, s1, s2};
  const hx5_opf first[] = {hx5_opf::D_B16, hx5_opf::S0_B16, hx5_opf::S1_B16, hx5_opf::S2_B16};
  for (int i = 0; i < 4; ++i)
    if (all[i] != NO) result = result | static_cast<hx5_opf>(static_cast<int>(first[i]) + all[i]);
  return result;
}

extern const hx5_isa_tables pd, ox, wlx8, wlx81;

}  // namespace tables

}  // namespace hx5
