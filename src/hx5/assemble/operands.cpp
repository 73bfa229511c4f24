// Values of the language as operand codes.
#include "hx5/assemble/operands.h"

#include <algorithm>
#include <cstdio>

namespace hx5 {
namespace {

using K = hx5_opr;

// Turns the operands of one instruction into the codes for its fields, guided by the slots of the
// chosen encoding. A call looks up the slot, encodes the value by the slot's kind, and then checks
// or hands out its sign and absolute value bits. Sources are narrowed down from vector registers
// through constants to scalar registers, and what doesn't fit ends in an error that names the
// operand. The literal is state shared by all operands of the instruction, and the caller finds it
// in `literal` afterwards. Encoding also changes the shader: it raises register and export counts,
// notes which system values are read, and records references to code.
constexpr uint32_t vcc = 106, vcc_hi = 107, m0 = 124, exec = 126, lds_direct = 254, literal_code = 255,
                   first_vector = 256;

// The code of an inline constant, by the 32 bits that it stands for.
std::optional<uint32_t> inline_constant(const hx5_isa& isa, uint32_t word) {
  // Integers from 0 to 64 have the codes 128 to 192, and -1 to -16 have 193 to 208. For -1 the
  // word is 0xFFFFFFFF, and 192 minus that wraps around to 193.
  const auto number = static_cast<int32_t>(word);
  if (number >= 0 && number <= 64) return 128 + word;
  if (number < 0 && number >= -16) return 192 - word;
  // The other constants are compared bit by bit with the chip's table; a code that the chip lacks
  // has no row and is passed over.
  for (uint32_t code = 240; code <= 248; ++code)
    if (const hx5_enum_rec* row = isa.find_name(hx5_enum::ssrc_special, code); row && row->constant == word)
      return code;
  return {};
}

bool is_register(const value& v, uint32_t file) {
  // Looks at the first component only; that the others belong with it is checked in registers()
  // and special().
  return v.is(value_kind::reg) && v.size() > 0 && reg::class_of(v[0]) == file;
}

std::string text_of(const char* format, va_list arguments) {
  // A longer message is cut at 511 characters.
  char text[512];
  vsnprintf(text, sizeof text, format, arguments);
  return text;
}

}  // namespace

// Keeps references to the program and the instruction, which must outlive the encoder. The form is
// held by pointer because use() may replace it.
operand_encoder::operand_encoder(program& p, const instruction_text& text, const hx5_opcode_rec& opcode,
                                 const hx5_operand_rec& form)
    : program_(p),
      text_(text),
      isa_(hx5_get_isa(asics[p.context().asic].backend)),
      opcode_(opcode),
      form_(&form),
      is_wlx8_(isa_.backend() >= hx5_backend::wlx8) {}

void operand_encoder::fail(const char* tag, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  // The text is finished before et_error, because control doesn't come back from there to reach
  // va_end.
  const std::string message = text_of(format, arguments);
  va_end(arguments);
  et_error(tag, message);
}

void operand_encoder::fail_at(size_t i, const char* tag, const char* format, ...) const {
  va_list arguments;
  va_start(arguments, format);
  const std::string message = text_of(format, arguments);
  va_end(arguments);
  et_error(tag,
           "Operand " + std::to_string(i) + " of instruction '" + std::string(text_.name) + "' " + message);
}

const hx5_operand_slot* operand_encoder::find_slot(size_t i) const {
  // Operands are numbered from 0, destinations first. With one destination and two sources,
  // operand 1 is source 0 and operand 3 has no slot.
  if (i < destinations()) return &form_->destination[i];
  i -= destinations();
  return i < sources() ? &form_->source[i] : nullptr;
}

// ---- What an operand is ----

bool operand_encoder::is_vcc(size_t i) const {
  const value& v = text_.operands[i];
  // Both vcc alone and the pair of vcc and vcc_hi count, but vcc_hi alone doesn't.
  return is_register(v, reg::special) && reg::number(v[0]) == vcc &&
         (v.size() == 1 || (v.size() == 2 && reg::number(v[1]) == vcc_hi));
}

bool operand_encoder::is_vector(size_t i) const { return is_register(text_.operands[i], reg::vector); }
bool operand_encoder::is_off(size_t i) const {
  return is_register(text_.operands[i], reg::off) && !has_modifier(i);
}

bool operand_encoder::has_modifier(size_t i) const {
  const value& v = text_.operands[i];
  // Only registers carry these flags; in a number the same bits are part of its value.
  return v.is(value_kind::reg) &&
         std::any_of(v.begin(), v.end(), [](uint32_t c) { return c & (reg::negated | reg::absolute); });
}

// Compares each source with the one scalar value found so far. Reading the same value twice is
// fine, while two different ones are an error.
void operand_encoder::check_broadcast() const {
  std::optional<std::pair<int, uint32_t>> only;
  for (size_t i = destinations(); i < text_.operands.size(); ++i) {
    const value& v = text_.operands[i];
    if (v.size() == 0) continue;
    // The first half tells literals, special registers and scalar registers apart, so that a
    // literal 5 isn't taken for a register whose word is 5.
    std::pair<int, uint32_t> read = {0, v[0]};
    if (v.is_number()) {
      // Inline constants are part of the operand code and don't count as a scalar value.
      if (inline_constant(isa_, v[0])) continue;
    } else if (is_register(v, reg::special)) {
      const uint32_t code = reg::number(v[0]);
      if (code == m0 || !isa_.find_name(hx5_enum::sdst_special, code)) continue;
      read = {1, code};
    } else if (is_register(v, reg::scalar) || is_register(v, reg::system)) {
      // Signs are dropped, so a register and its negation are the same value.
      read = {2, v[0] & ~(reg::negated | reg::absolute)};
    } else {
      continue;
    }
    if (only && *only != read)
      fail("BCASTK",
           "Instruction '%s' uses multiple scalar broadcast constants; at most 1 distinct broadcast constant "
           "is "
           "allowed.",
           std::string(text_.name).c_str());
    only = read;
  }
}

// ---- Operands by their kind ----

uint32_t operand_encoder::operator()(size_t i, uint32_t count, modifiers* mods) {
  const hx5_operand_slot* slot = find_slot(i);
  // An operand without a slot is 0, so that callers can fill fields without asking first whether
  // the opcode has them.
  if (!slot) return 0;
  const uint32_t code = encode(i, count, *slot);
  take_modifiers(i, mods);
  return code;
}

void operand_encoder::take_modifiers(size_t i, modifiers* mods) const {
  const value& v = text_.operands[i];
  // For anything but a register `mods` stays as the caller set it.
  if (!v.is(value_kind::reg) || v.size() == 0) return;
  for (uint32_t component : v) {
    // XOR with the first component leaves a flag set only where the two differ, so a vector has to
    // be negated as a whole or not at all.
    if ((component ^ v[0]) & reg::negated)
      fail_at(i, "BADVEC", "has components with inconsistent negation modifiers.");
    if ((component ^ v[0]) & reg::absolute)
      fail_at(i, "BADVEC", "has components with inconsistent absolute value modifiers.");
  }
  const modifiers own = {(v[0] & reg::negated) != 0, (v[0] & reg::absolute) != 0};
  if (own.neg && !mods) fail_at(i, "BADMOD", "cannot accept a negation modifier.");
  if (own.abs && !mods) fail_at(i, "BADMOD", "cannot accept an absolute value modifier.");
  if (mods) *mods = own;
}

uint32_t operand_encoder::encode(size_t i, uint32_t count, const hx5_operand_slot& slot) {
  // The caller's count goes first, then the slot's size, then the opcode's.
  if (count == 0) count = slot.size ? slot.size : opcode_.size;
  const bool is_long = form_->encoding == hx5_enc::VOP3;  // without room for a literal
  auto source = [&](bool literals, bool lds, bool vectors) {
    // A slot that allows literals still refuses them in the long encoding. Scalar registers and
    // constants are allowed to all that come through here.
    return this->source(i, count, {literals && !is_long, lds, vectors, true});
  };
  switch (slot.kind) {
    case K::VGPR:
      return registers(i, count, reg::vector);
    case K::SRC_VGPR:
      // Sources share one range of codes, in which vector registers begin at 256: v3 is 259 here
      // but plain 3 in a VGPR field.
      return registers(i, count, reg::vector) + first_vector;
    // These have kept their names, but take a literal only since wlx8.
    case K::SRC:
      return source(is_wlx8_, true, true);
    case K::SRC_NOLDS:
      return source(is_wlx8_, false, true);
    case K::SSRC:
      return source(is_wlx8_, !is_wlx8_, false);
    case K::SRC_NOLIT:
      return source(false, true, true);
    case K::SRC_SIMPLE:
      return source(false, false, true);
    case K::SRC_OR_LIT:
      return source(true, true, true);
    case K::SRC_OR_LIT_NOLDS:
      return source(true, false, true);
    case K::SSRC_OR_LIT:
      return source(true, true, false);
    case K::SSRC_OR_LIT_NOLDS:
      return source(true, false, false);
    case K::SSRC_LANESEL:
    case K::SSRC_NOLDS:
    case K::SSRC_NOLIT:
      return source(false, false, false);
    case K::VGPR_OR_LDS:
      // The only kind that turns scalars off: what is neither a vector register nor lds_direct is
      // refused.
      return this->source(i, count, {false, true, true, false});
    case K::SDST:
      return scalar(i, count, {});
    case K::SDST_NOEXM0:
    case K::SREG:
      return scalar(i, count, {false, true});
    case K::SGPR_OR_TRAP:
    case K::SREG_NOVCC:
      return scalar(i, count, {false, false});
    case K::VCC:
      if (!is_vcc(i)) fail_at(i, "NOTVCC", "must be vcc.");
      return vcc;
    case K::SIMM4:
      return integer(i, 15, 0);
    case K::SIMM8:
      return integer(i, 127, 0);  // its field has seven bits
    case K::SIMM16:
      // Takes signed and unsigned 16-bit values: -5 is 0xFFFFFFFB and passes as not below
      // 0xFFFF8000, then is cut to 0xFFFB. 40000 passes too, but -40000, which is 0xFFFF63C0,
      // doesn't.
      return integer(i, UINT16_MAX, static_cast<uint32_t>(INT16_MIN)) & UINT16_MAX;
    case K::SIMM32:
      // Takes any number by its bits, where integer() insists on an integer. The word always goes
      // into the literal, even if an inline constant exists for it.
      if (!text_.operands[i].is_number() || text_.operands[i].size() != 1)
        fail_at(i, "NOTNUM", "must be a number.");
      return take_literal(i);
    case K::LABEL:
      return label(i);
    case K::ATTR:
      return attribute(i);
    case K::PARAM:
      return parameter(i);
    case K::TGT:
      return target(i);
    case K::SDST_NOEXM0_OR_SIMM8:
    case K::SMRD_OFFSET:
    case K::SMWR_OFFSET:
    case K::NONE:
      break;  // memory_offset takes them
  }
  return 0;
}

uint32_t operand_encoder::integer(size_t i, uint32_t largest, uint32_t smallest) const {
  const value& v = text_.operands[i];
  if (!v.is(value_kind::integer) || v.size() != 1) fail_at(i, "NOTINT", "must be an integer.");
  // The comparison is unsigned, so negative numbers look huge. With a `smallest` of 0 they are all
  // rejected unless `largest` reaches up to them; otherwise those from `smallest` upwards are let
  // through.
  if (v[0] > largest && (smallest == 0 || v[0] < smallest))
    fail_at(i, "ERANGE", "is out of range (0x%x, accepted up to 0x%x).", v[0], largest);
  return v[0];
}

operand_encoder::offset operand_encoder::memory_offset(size_t i, hx5_bits field) {
  const hx5_operand_slot* slot = find_slot(i);
  if (!slot) return {0, false, false};
  if (is_number(i)) {
    // On backends other than OX the offset must fit the field, or integer() reports it.
    if (isa_.backend() != hx5_backend::OX) return {integer(i, field.mask(), 0), true, false};
    const uint32_t value = integer(i, UINT32_MAX, 0);
    if (value <= field.mask()) return {value, true, false};
    // Too large for the field, so on OX the number gets a word of its own and the field holds the
    // code that points to it.
    literal = value;
    return {literal_code, false, true};
  }
  // No place to put a sign here, so a negated or absolute register is an error.
  take_modifiers(i, nullptr);
  if (slot->kind == K::SMWR_OFFSET) {
    if (!is_register(text_.operands[i], reg::special) || reg::number(text_.operands[i][0]) != m0)
      fail_at(i, "BADSPC", "must be M0.");
    return {m0, false, false};
  }
  // Only SMRD_OFFSET may name exec or m0; the other kinds that get here are refused them by
  // scalar().
  return {scalar(i, 1, {slot->kind == K::SMRD_OFFSET, true}), false, false};
}

// ---- Sources ----

uint32_t operand_encoder::source(size_t i, uint32_t count, rules may) {
  const value& v = text_.operands[i];
  // The order of the tests matters: vector registers and lds_direct are settled first, so that
  // `scalars` decides about all the rest.
  if (may.vectors && is_vector(i)) return registers(i, count, reg::vector) + first_vector;
  if (is_register(v, reg::special) && reg::number(v[0]) == lds_direct) {
    if (!may.lds) fail_at(i, "BADSPC", "cannot be src_lds_direct.");
    return lds_direct;
  }
  if (!may.scalars) fail_at(i, "NOTNUM", "not allowed.");
  if (v.is_number()) return constant(i, count, may.literals);
  if (is_register(v, reg::special)) {
    const uint32_t code = reg::number(v[0]);
    // Literals are written as numbers. Naming the code itself would promise a literal word without
    // giving its value.
    if (code == literal_code) fail_at(i, "BADSPC", "cannot be src_literal.");
    // Special registers that can't be written are sources of one component, and their number is
    // the code. The others may form pairs and fours and go through special().
    if (!isa_.find_name(hx5_enum::sdst_special, code)) {
      if (v.size() != 1) fail_at(i, "BADVEC", "contains too many components.");
      return code;
    }
    return special(i, count);
  }
  return registers(i, count, reg::scalar);
}

uint32_t operand_encoder::constant(size_t i, uint32_t count, bool literals) {
  const value& v = text_.operands[i];
  if (v.size() != 1) fail_at(i, "NOTNUM", "not a constant.");
  // An inline constant is preferred, as it needs no extra word and leaves the literal free for
  // another operand.
  if (auto code = inline_constant(isa_, v[0])) return *code;
  if (!literals)
    fail_at(i, "LITENC",
            "must be specified as a literal constant, however this encoding cannot accommodate a literal.");
  if (is_wlx8_ && literal == v[0] && count > 1) fail_at(i, "BADLIT", "must be 32 bits");
  return take_literal(i);
}

uint32_t operand_encoder::take_literal(size_t i) {
  const uint32_t word = text_.operands[i][0];
  // Operands may share the literal if they have the same 32 bits; a different value is an error,
  // since there is one literal word.
  if (literal && *literal != word)
    fail_at(i, "TWOLIT",
            "is the second distinct literal constant, however this encoding can only accept one literal.");
  literal = word;
  return literal_code;
}

// ---- Registers ----

uint32_t operand_encoder::scalar(size_t i, uint32_t count, scalar_rules may) {
  const value& v = text_.operands[i];
  // What isn't a writable special register goes on to registers(), which also gives the error for
  // values that are no register at all.
  if (!is_register(v, reg::special) || !isa_.find_name(hx5_enum::sdst_special, reg::number(v[0])))
    return registers(i, count, reg::scalar);
  const uint32_t code = special(i, count);
  // exec is two codes, 126 and 127, and both halves are refused along with m0.
  if (!may.exec_and_m0 && (code == m0 || code == exec || code == exec + 1))
    fail_at(i, "BADSPC", "cannot be { exec_hi, exec_lo, m0 }.");
  if (!may.vcc && (code == vcc || code == vcc_hi)) fail_at(i, "BADSPC", "cannot be { vcc_hi, vcc_lo }.");
  return code;
}

uint32_t operand_encoder::special(size_t i, uint32_t count) const {
  const value& v = text_.operands[i];
  const uint32_t first = reg::number(v[0]);
  // One component may stand for the whole group, so a single vcc names the pair where two words
  // are needed.
  if (v.size() != 1 && v.size() != count) fail_at(i, "BADVEC", "contains too many components.");
  // Pairs begin at an even number. m0 is even as well, but has no second half, so it is left out.
  const bool begins_pair = first % 2 == 0 && first != m0;
  const bool begins_four = first == 112 || first == 116 || first == 120;
  if ((count == 2 && !begins_pair) || (count == 4 && !begins_four))
    fail_at(i, "BADVEC", "is not aligned properly.");
  // Components have to count up from the first: 106 followed by 107 is accepted, 107 followed by
  // 106 isn't.
  for (uint32_t n = 1; n < v.size(); ++n)
    if (reg::class_of(v[n]) != reg::special || reg::number(v[n]) != first + n)
      fail_at(i, "BADVEC", "has mismatched elements.");
  return first;
}

// The scalar register in which the system leaves a value, if the shader has asked for that.
uint32_t operand_encoder::system_register(size_t i, uint32_t number) const {
  hx5_shader_settings& s = program_.build().settings;
  const system_sgpr found = find_system_sgpr(s, number);
  // Also stops unknown numbers before they are used as an index below.
  if (!found.is_there) fail_at(i, "GPRNAM", "%s", found.otherwise);
  // Stored plus one, because 0 means never read; check_read_sgprs compares it with the final
  // settings.
  s.read_sgprs[number] = static_cast<uint8_t>(found.position + 1);
  return static_cast<uint32_t>(found.position);
}

// Checks a run of `count` registers in one file and returns the first. A single component stands
// for the whole run: s8 with a count of 4 takes s8 to s11.
uint32_t operand_encoder::registers(size_t i, uint32_t count, uint32_t file) {
  const value& v = text_.operands[i];
  const bool is_scalar = file == reg::scalar;
  const char* name = is_scalar ? "sgpr" : "vgpr";
  if (!v.is(value_kind::reg) || v.size() == 0) fail_at(i, "NOTGPR", "not a %s source.", name);
  uint32_t first = reg::number(v[0]);
  // From here on a system value is treated as the scalar register it lies in. Its components keep
  // their own class, so the loop below admits it only as a single component.
  if (is_scalar && is_register(v, reg::system))
    first = system_register(i, first);
  else if (!is_register(v, file))
    fail_at(i, "NOTGPR", "not a %s source.", name);
  if ((v[0] & reg::component_mask) != reg::whole)
    fail_at(i, "NOTSWZ", "is a %s and cannot accept a swizzle.", name);

  const uint32_t total = !is_scalar ? 256 : is_wlx8_ ? 102 : 104;
  // Alignment is to the count, but never stricter than 4. For two registers s6 is fine and s3
  // isn't; for eight registers s4 is fine.
  if (is_scalar && first % count != 0 && first % 4 != 0)
    fail_at(i, "BADALI", "is a %s and must be aligned to a multiple of %u.", name, std::min(count, 4u));
  // The whole run must fit, not just its first register: with 102 available, a pair may begin at
  // s100 but not at s102.
  if (first + count > total)
    fail_at(i, "BADALI", "exceeds the total number of %s available (%u total %s).",
            is_scalar ? "SGPRs" : "VGPRs", total, is_scalar ? "SGPRs" : "VGPRs");
  if (v.size() > 1 && v.size() != count)
    fail_at(i, "BADVEC", "must specify %u consecutive %s addresses.", count, name);
  for (uint32_t n = 1; n < v.size(); ++n) {
    if (reg::class_of(v[n]) != file || reg::number(v[n]) != first + n)
      fail_at(i, "BADVEC", "must specify %u consecutive %s addresses.", count, name);
  }

  hx5_shader_settings& s = program_.build().settings;
  int& used = is_scalar ? s.sgpr_count : s.vgpr_count;
  // The shader's register count is one more than the highest register used, and it only grows.
  used = std::max(used, static_cast<int>(first + count));
  return first;
}

// ---- Labels, attributes and export targets ----

uint32_t operand_encoder::label(size_t i) {
  const value& v = text_.operands[i];
  shader_build& build = program_.build();
  // Notes where the reference is and leaves the field 0, as the distance is merged into it when
  // the clauses are linked. The instruction's words must not be emitted before this, or the note
  // would point behind them.
  if (v.size() == 1 && v.is(value_kind::integer))
    build.refer_to_word(v[0], text_.place);
  else if (v.size() == 1 && v.is(value_kind::label))
    build.refer_to_label(v[0], text_.place);
  else if (v.size() == 1 && v.is(value_kind::closure))
    program_.refer_to_call(v, text_.place);
  else
    fail_at(i, "NOTLBL", "must be a number, a label or an instance.");
  return 0;
}

uint32_t operand_encoder::attribute(size_t i) const {
  const value& v = text_.operands[i];
  if (!v.is(value_kind::reg) || v.size() != 1 || (v[0] & reg::subclass_mask) != reg::attr)
    fail_at(i, "BADATT", "is not an attribute.");
  const uint32_t number = v[0] & 0x7F;
  if (number > 32) fail_at(i, "BADATT", "is an out-of-bounds attribute %u.", number);
  return number;
}

uint32_t operand_encoder::channel(size_t i) {
  // Called for its checks alone; the number goes into another field.
  attribute(i);
  const uint32_t component = reg::component(text_.operands[i][0]);
  if (component > 3) fail_at(i, "BADATT", "does not have a valid channel.");
  return component;
}

uint32_t operand_encoder::parameter(size_t i) const {
  const value& v = text_.operands[i];
  if (v.is(value_kind::reg) && v.size() == 1) {
    const uint32_t name = v[0] & reg::subclass_mask;
    if (name == reg::p10) return 0;
    if (name == reg::p20) return 1;
    if (name == reg::p0) return 2;
  }
  fail_at(i, "BADPRM", "is not a parameter { p0, p10, p20 }.");
}

uint32_t operand_encoder::target(size_t i) {
  const value& v = text_.operands[i];
  if (!is_register(v, reg::exported) || v.size() != 1) fail_at(i, "BADTGT", "must be an export target.");
  const uint32_t number = v[0] & 0x7F;
  hx5_shader_settings& s = program_.build().settings;
  // For each kind of target its last number, the code of its first one, and the setting that
  // counts it, if there is one.
  const struct {
    uint32_t name, last, code;
    const char* what;
    int* count;
  } targets[] = {{reg::mrt, 7, 0, "MRT", &s.mrt_count},
                 {reg::mrtz, 0, 8, "Z", nullptr},
                 {reg::pos, 3, 12, "position", &s.pos_count},
                 {reg::param, 31, 32, "parameter", &s.param_count},
                 {reg::null, 0, 9, "null", nullptr}};
  for (const auto& t : targets) {
    if ((v[0] & reg::subclass_mask) != t.name) continue;
    if (number > t.last) fail_at(i, "BADTGT", "is an out-of-bounds %s target %u.", t.what, number);
    // The count reaches up to the highest target used, gaps included: exporting only MRT 3 makes
    // it 4.
    if (t.count) *t.count = std::max(*t.count, static_cast<int>(number) + 1);
    // A format that the shader has set itself is kept.
    if (t.name == reg::mrtz && !s.mrtz_export_format) s.mrtz_export_format = 9;
    // Position 2 becomes 12 + 2 = 14, and parameter 5 becomes 32 + 5 = 37.
    return t.code + number;
  }
  fail_at(i, "BADTGT", "is an invalid target.");
}

}  // namespace hx5
