#pragma once
#include <initializer_list>
#include <string_view>
#include <utility>
#include <vector>

#include "instruction.h"

namespace wave {

// Device code from opcode names and the values of their fields, so that tests needn't be written in numbers
// that differ from chip to chip:
//
//   Assembly code(Chip::Sabrel);
//   code("v_add_f32", {{B::VDST, 3}, {B::SRC0, v(1)}, {B::VSRC1, 2}})("s_endpgm");
class Assembly {
 public:
  using Fields = std::initializer_list<std::pair<hx5_field, uint32_t>>;

  explicit Assembly(Chip chip) : isa_(isaOf(chip)) {}

  Assembly& operator()(std::string_view name, Fields fields = {}) {
    const hx5_opcode_rec& opcode = find(name);
    return put(opcode.encoding, opcode.opcode, fields);
  }
  // A short vector instruction in its long form.
  Assembly& vop3(std::string_view name, Fields fields) {
    return put(hx5_enc::VOP3, isa_.vop3_opcode(find(name)), fields);
  }
  // A literal, or any other word.
  Assembly& word(uint32_t value) {
    words.push_back(value);
    return *this;
  }

  std::vector<uint32_t> words;
  uint32_t count = 0;  // of instructions

 private:
  const hx5_opcode_rec& find(std::string_view name) const {
    const hx5_opcode_rec* opcode = isa_.find_opcode(name);
    if (!opcode) throw std::invalid_argument("the chip lacks " + std::string(name));
    return *opcode;
  }
  Assembly& put(hx5_enc id, uint32_t number, Fields fields) {
    ++count;
    const hx5_encoding_rec& encoding = *isa_.lookup_encoding(id);
    uint64_t bits = encoding.match | isa_.bits(id, hx5_field::OP).put(number);
    for (auto [field, value] : fields) {
      if (!isa_.bits(id, field)) throw std::invalid_argument("the encoding lacks a field");
      bits |= isa_.bits(id, field).put(value);
    }
    word(static_cast<uint32_t>(bits));
    return encoding.size == 8 ? word(static_cast<uint32_t>(bits >> 32)) : *this;
  }

  const hx5_isa& isa_;
};

// Source codes.
constexpr uint32_t v(uint32_t number) { return VECTOR + number; }
constexpr uint32_t integer(int value) {
  return static_cast<uint32_t>(value >= 0 ? 128 + value : 192 - value);
}

}  // namespace wave
