#pragma once
#include <cstdarg>
#include <optional>

#include "hx5/assemble/instruction.h"
#include "hx5/isa.h"

namespace hx5 {

// The operands of one instruction, as the codes that its fields take. Shared by them are the literal, of
// which there is at most one, and the checks of what may be read together.
class operand_encoder {
 public:
  operand_encoder(program&, const instruction_text&, const hx5_opcode_rec&, const hx5_operand_rec&);

  size_t destinations() const { return form_->destinations(); }
  size_t sources() const { return form_->sources(); }
  // The same operands in another encoding.
  void use(const hx5_operand_rec& form) { form_ = &form; }

  // 0 for an operand that the opcode doesn't have. A count of 0 is the operand's own. Signs and absolute
  // values of sources are errors unless `mods` is given to take them.
  struct modifiers {
    bool neg = false, abs = false;
  };
  uint32_t operator()(size_t i, uint32_t count = 0, modifiers* mods = nullptr);
  // Of a scalar load or store; `literal` when only a word of its own can hold it.
  struct offset {
    uint32_t value;
    bool is_immediate, is_literal;
  };
  offset memory_offset(size_t i, hx5_bits field);
  // An attribute's channel.
  uint32_t channel(size_t i);

  bool is_number(size_t i) const { return i < text_.operands.size() && text_.operands[i].is_number(); }
  bool is_vcc(size_t i) const;
  bool is_vector(size_t i) const;
  bool has_modifier(size_t i) const;
  bool is_off(size_t i) const;
  // At most one scalar value may be read beside the vector registers.
  void check_broadcast() const;

  std::optional<uint32_t> literal;

  [[noreturn]] void fail(const char* tag, const char* format, ...) const
      __attribute__((format(printf, 3, 4)));
  // Of an operand; the format goes on behind "Operand 1 of instruction 'NAME' ".
  [[noreturn]] void fail_at(size_t i, const char* tag, const char* format, ...) const
      __attribute__((format(printf, 4, 5)));

 private:
  struct rules {
    bool literals, lds, vectors, scalars;
  };
  struct scalar_rules {
    bool exec_and_m0 = true, vcc = true;
  };

  const hx5_operand_slot* find_slot(size_t i) const;
  uint32_t encode(size_t i, uint32_t count, const hx5_operand_slot&);
  void take_modifiers(size_t i, modifiers*) const;
  uint32_t source(size_t i, uint32_t count, rules);
  uint32_t scalar(size_t i, uint32_t count, scalar_rules);
  uint32_t special(size_t i, uint32_t count) const;
  uint32_t registers(size_t i, uint32_t count, uint32_t file);
  uint32_t system_register(size_t i, uint32_t number) const;
  uint32_t constant(size_t i, uint32_t count, bool literals);
  uint32_t take_literal(size_t i);
  uint32_t integer(size_t i, uint32_t largest, uint32_t smallest) const;
  uint32_t label(size_t i);
  uint32_t attribute(size_t i) const;
  uint32_t parameter(size_t i) const;
  uint32_t target(size_t i);

  program& program_;
  const instruction_text& text_;
  const hx5_isa& isa_;
  const hx5_opcode_rec& opcode_;
  const hx5_operand_rec* form_;
  bool is_wlx8_;
};

}  // namespace hx5
