// Instructions as words. The four sets differ in their tables, and where `is_wlx8` is asked.
#include <algorithm>
#include <array>

#include "hx5/assemble/operands.h"

namespace hx5 {
namespace {

using E = hx5_enc;
using B = hx5_field;
using F = hx5_opf;
using K = hx5_opr;

// Encodes one instruction. The encoding methods collect numbers in fields_, indexed by field and
// not yet placed in bits, and emit puts them together at the end. The object holds references to
// its inputs and the state of a single instruction, so a new one is made for each.
class assembler {
 public:
  assembler(program& p, const instruction_text& text, const hx5_isa& isa, const hx5_opcode_rec& opcode,
            const hx5_operand_rec& form)
      : program_(p),
        text_(text),
        isa_(isa),
        opcode_(opcode),
        form_(form),
        encoding_(opcode.encoding),
        is_wlx8_(isa.backend() >= hx5_backend::wlx8),
        name_(text.name),
        operand_(p, text, opcode, form) {}

  // The opcode goes in first because vop3 may replace it with the number for the long encoding.
  // emit comes last, when encoding_ and all fields are settled.
  void assemble() {
    set(B::OP, opcode_.opcode);
    switch (encoding_) {
      case E::SOP1:
      case E::SOPC:
      case E::SOP2:
        scalar_alu();
        break;
      case E::SOPP:
        flags({}), set(B::SIMM16, operand_(0));
        break;
      case E::SOPK:
        scalar_constant();
        break;
      case E::SMRD:
      case E::SMEM:
        scalar_memory();
        break;
      case E::VOP1:
      case E::VOPC:
      case E::VOP2:
        operand_.check_broadcast();
        // needs_vop3 also sets has_sdwa_, which vector_alu relies on, so it has to run first.
        needs_vop3() ? vop3() : vector_alu();
        break;
      case E::VINTRP:
        // Without is_wlx8_ there is no long form to choose here, and needs_vop3 isn't asked.
        is_wlx8_&& needs_vop3() ? vop3() : interpolation();
        break;
      case E::VOP3:
        operand_.check_broadcast();
        vop3();
        break;
      case E::DS:
        data_share();
        break;
      case E::MUBUF:
      case E::MTBUF:
        buffer();
        break;
      case E::MIMG:
        image();
        break;
      case E::EXP:
        export_data();
        break;
      case E::FLAT:
        flat();
        break;
      default:
        operand_.fail("ENCODE", "Unknown encoding for '%s' instruction.", name_.c_str());
    }
    emit();
  }

 private:
  // ---- Encodings ----

  void scalar_alu() {
    // An empty list accepts no modifier, so any that was written is refused.
    flags({});
    // Operands are numbered with the destinations first, so source i is operand d + i. A
    // comparison without a destination has its first source at 0.
    const size_t d = form_.destinations();
    if (d > 0) set(B::SDST, operand_(0));
    set(B::SSRC0, operand_(d));
    if (form_.sources() > 1) set(B::SSRC1, operand_(d + 1));
  }

  void scalar_constant() {
    flags({});
    // The two register-setting forms are written the other way round: operand 0 goes to SIMM16 and
    // operand 1 to SDST.
    const bool sets = opcode_.sen == hx5_sen::SETREG || opcode_.sen == hx5_sen::SETREG_IMM32;
    // The operand is encoded even when its number is replaced below, so that operand_ still sees
    // the literal that emit may have to append.
    uint32_t sdst = operand_(sets ? 1 : 0);
    // Nobody reads the register's number when a literal stands for it.
    if (opcode_.sen == hx5_sen::SETREG_IMM32) sdst = is_wlx8_ ? 0 : 127;
    set(B::SDST, sdst);
    set(B::SIMM16, operand_(sets ? 0 : 1));
  }

  // SBASE counts pairs of registers, so a base that encodes as 6 is stored as 3.
  void scalar_memory() {
    flags({{"glc", B::GLC}});
    // The place of OFFSET depends on the instruction set and encoding, so it is handed to
    // memory_offset, which returns the value together with the IMM bit.
    const hx5_bits field = isa_.bits(encoding_, B::OFFSET);
    set(B::SDST, operand_(0));
    set(B::SBASE, operand_(1) / 2);
    const auto offset = operand_.memory_offset(2, field);
    set(B::OFFSET, offset.value);
    set(B::IMM, offset.is_immediate);
  }

  // Fills VOP1, VOP2 and VOPC, optionally with an extra word. sdwa_modifiers runs first because it
  // may set raw_code_, which decides what SRC0 holds.
  void vector_alu() {
    sdwa_modifiers();
    const size_t d = form_.destinations();
    operand_encoder::modifiers mods[2];
    // The short encodings have no bits for neg and abs; the SDWA word has. Without it, operand_
    // gets no place to store them.
    operand_encoder::modifiers* takes = has_sdwa_ ? mods : nullptr;
    // VOPC has no VDST field to fill.
    if (d > 0 && encoding_ != E::VOPC) set(B::VDST, operand_(0));
    // These have no field.
    for (size_t i = 0; i < d; ++i)
      if (form_.destination[i].kind == K::VCC) operand_(i);
    // The call is made for what operand_ does with the operand; its result has nowhere to go.
    for (size_t i = 0; i < form_.sources(); ++i)
      if (form_.source[i].kind == K::VCC) operand_(d + i);
    const uint32_t source0 = operand_(d, 0, takes);
    // VOP1 has one source, so the rest is for VOP2 and VOPC.
    if (encoding_ != E::VOP1) {
      // The literal may stand in the middle, and the register behind it takes the field.
      const bool has_literal = form_.source[1].kind == K::SIMM32;
      // With one destination and a literal in the middle, the operands are 0 destination, 1
      // source, 2 literal, 3 register: operand 2 is still encoded, but VSRC1 takes operand 3.
      const uint32_t source1 = operand_(d + 1, 0, takes ? takes + 1 : nullptr);
      set(B::VSRC1, has_literal ? operand_(d + 2) : source1);
      // A literal in last place has no field either; emit takes it from operand_.literal.
      if (form_.source[2].kind == K::SIMM32) operand_(d + 2);
    }
    // An extra word given as a number takes over SRC0 with its marker 249 or 250, and the encoded
    // source 0 is dropped.
    if (!has_sdwa_) return set(B::SRC0, raw_code_ ? raw_code_ : source0);

    // With SDWA the marker 249 occupies SRC0, and the real source moves to the extra word, which
    // takes a vector register here.
    if (!operand_.is_vector(d)) operand_.fail_at(d, "NOTGPR", "not a vgpr source.");
    set(B::SRC0, 249);
    // Vector registers are encoded from 256 up, so 261 is stored as 5.
    extra(B::SRC0, source0 - 256);
    extra(B::SRC0_NEG, mods[0].neg);
    extra(B::SRC0_ABS, mods[0].abs);
    extra(B::SRC1_NEG, mods[1].neg);
    extra(B::SRC1_ABS, mods[1].abs);
  }

  // Operand 2 names an attribute and its channel, and so fills two fields.
  void interpolation() {
    flags({});
    set(B::VDST, operand_(0));
    set(B::VSRC0, operand_(1));
    set(B::ATTR, operand_(2));
    set(B::CHAN, operand_.channel(2));
  }

  // Encodes in the long form, either by the opcode's own encoding or because needs_vop3 asked for
  // it.
  void vop3() {
    const hx5_operand_rec* form = isa_.get_operand(E::VOP3, encoding_, opcode_.sen, opcode_.opf);
    // The operands were counted against form_, so the long form must have the same numbers of both
    // sorts or the indices below would point at the wrong operands.
    if (!form || form->sources() != form_.sources() || form->destinations() != form_.destinations())
      cannot_be_long();
    // Has to come before the first operand_ call, so that operands are judged by the long form.
    operand_.use(*form);
    // From here on, emit looks up its layout and its fixed bits under VOP3.
    encoding_ = E::VOP3;
    set(B::OP, isa_.vop3_opcode(opcode_));
    vop3_modifiers();

    // These opcodes write a second, scalar destination and accept neither abs here nor clamp in
    // vop3_modifiers.
    const bool has_sdst = opcode_.opf.has(F::VCCD);
    const bool interpolates = is_wlx8_ && opcode_.opf.has(F::INTERP);
    const size_t d = form->destinations();
    if (d > 0) set(B::VDST, operand_(0));
    if (d > 1) set(B::SDST, operand_(1));
    uint32_t neg = 0, abs = 0;
    for (size_t i = 0; i < form->sources(); ++i) {
      if (interpolates && i == 1) {
        set(B::ATTR, operand_(d + 1));
        set(B::CHAN, operand_.channel(d + 1));
        // The attribute has no neg or abs bit, so the code below is skipped.
        continue;
      }
      constexpr B places[] = {B::SRC0, B::SRC1, B::SRC2};
      // An interpolation's register, its source 0, goes to SRC1, since source 1 is the attribute.
      // Its neg and abs bits must follow it to bit 1, hence place and not i in the shifts.
      const size_t place = interpolates && i == 0 ? 1 : i;
      operand_encoder::modifiers mods;
      // A carry input accepts no modifiers, which the null pointer tells operand_.
      const bool is_carry = i == 2 && opcode_.opf.has(F::VCCS);
      set(places[place], operand_(d + i, 0, is_carry ? nullptr : &mods));
      neg |= uint32_t{mods.neg} << place;
      abs |= uint32_t{mods.abs} << place;
    }
    if (has_sdst && abs)
      operand_.fail("BADMOD", "Instruction '%s' in VOP3 encoding cannot accept absolute value modifiers.",
                    name_.c_str());
    set(B::NEG, neg);
    set(B::ABS, abs);
  }

  void data_share() {
    for (const instruction_modifier& m : text_.modifiers) {
      if (m.name == "offset") {
        // One 16-bit offset is split over two byte fields: 4660 gives OFFSET0 = 52 and OFFSET1 =
        // 18, as 18 * 256 + 52 = 4660. If offset0 or offset1 is written too, the later modifier
        // wins.
        const uint32_t offset = integer(m, 0, 65535);
        set(B::OFFSET0, offset & 255);
        set(B::OFFSET1, offset >> 8);
      } else {
        flag(m, {{"offset0", B::OFFSET0, 0, 255}, {"offset1", B::OFFSET1, 0, 255}, {"gds", B::GDS}});
      }
    }
    // Checked after the loop, so the position of "gds" among the modifiers doesn't matter.
    if (opcode_.opf.has(F::GDSONLY) && !get(B::GDS))
      operand_.fail("BADMOD", "Instruction '%s' must use modifier 'gds'.", name_.c_str());
    const size_t d = form_.destinations();
    if (d > 0) set(B::VDST, operand_(0));
    set(B::VADDR, operand_(d));
    set(B::VDATA, operand_(d + 1));
    set(B::VDATA1, operand_(d + 2));
  }

  // Modifiers come before operands, because tfe, offen, idxen and addr64 decide how many registers
  // the operands have.
  void buffer() {
    // The data format when "format" names none; buffer_format overwrites it.
    if (encoding_ == E::MTBUF) set(B::DFMT, 1);
    for (const instruction_modifier& m : text_.modifiers) {
      if (encoding_ == E::MTBUF && m.name == "format")
        buffer_format(m.argument);
      else
        flag(m, {{"offset", B::OFFSET, 0, 4095},
                 {"offen", B::OFFEN},
                 {"idxen", B::IDXEN},
                 {"glc", B::GLC},
                 {"slc", B::SLC},
                 {"addr64", B::ADDR64},
                 {"lds", B::LDS},
                 {"tfe", B::TFE}});
    }
    if (get(B::ADDR64) && (get(B::OFFEN) || get(B::IDXEN)))
      operand_.fail("NOADDR", "Instruction '%s' sets addr64, %sidxen, %soffen; this combination is illegal.",
                    name_.c_str(), get(B::IDXEN) ? "" : "no", get(B::OFFEN) ? "" : "no");
    // Some forms have no operands at all, and text_.operands[next] below would be out of bounds
    // for them.
    if (text_.operands.empty()) return;

    size_t next = 0;
    // These opcodes are written without data and address, so their first operand is the resource.
    if (!opcode_.opf.has(F::MEM_STORE_LDS)) {
      set(B::VDATA, operand_(next++, opcode_.size + get(B::TFE)));
      // An address that isn't read may be written as one register or as two.
      const uint32_t addresses = get(B::OFFEN) + get(B::IDXEN) + 2 * get(B::ADDR64);
      // The check above keeps addr64 apart from the others, so addresses is 0, 1 or 2. For 0, the
      // length of the written operand decides.
      const bool is_pair = text_.operands[next].size() == 2;
      set(B::VADDR, operand_(next++, addresses ? addresses : is_pair ? 2 : 1));
    }
    set(B::SRSRC, operand_(next++) / 4);
    set(B::SOFFSET, operand_(next));
  }

  // Data and number formats arrive mixed in one list. Constants from hx5_number_format up are
  // number formats, stored as their distance from it: hx5_number_format + 7 sets NFMT to 7. Order
  // is free, and the last of each sort counts.
  void buffer_format(const value& formats) {
    if (!formats.is(value_kind::constant))
      operand_.fail("BADMOD", "Instruction '%s' format modifier requires an list for data/number formats.",
                    name_.c_str());
    for (uint32_t format : formats) {
      const bool is_number = format >= hx5_number_format;
      const B field = is_number ? B::NFMT : B::DFMT;
      const uint32_t value = is_number ? format - hx5_number_format : format;
      if (value > UINT16_MAX)
        operand_.fail("BADMOD", "Intruction '%s' format argument unknown.", name_.c_str());
      // A known format may still be too large for the field; it is reported here with its own
      // message, before emit would fail on it.
      if (value > isa_.bits(encoding_, field).mask())
        operand_.fail("BADFMT",
                      "Instruction '%s' %s format modifier may not be specified directly in the instruction.",
                      name_.c_str(), is_number ? "number" : "data");
      set(field, value);
    }
  }

  void image() {
    set(B::DMASK, 1);
    // Without the modifier, DMASK keeps the 1 set above. The range excludes 0, so at least one
    // channel is left to count.
    flags({{"dmask", B::DMASK, 1, 15},
           {"unorm", B::UNORM},
           {"glc", B::GLC},
           {"slc", B::SLC},
           {"r128", B::R128},
           {"tfe", B::TFE},
           {"lwe", B::LWE},
           {"da", B::DA},
           {"d16", B::D16}});
    uint32_t channels = 0;
    // Each step clears the lowest set bit: 11 becomes 10, then 8, then 0, which makes three
    // channels. The data operand needs that many registers, and one more with tfe.
    for (uint32_t mask = get(B::DMASK); mask; mask &= mask - 1) ++channels;
    set(B::VDATA, operand_(0, channels + get(B::TFE)));
    set(B::VADDR, operand_(1, 4));
    set(B::SRSRC, operand_(2, get(B::R128) ? 4 : 8) / 4);
    set(B::SSAMP, operand_(3) / 4);
  }

  // Operand 0 is the target and operands 1 to 4 are the channels. A channel that is off leaves its
  // enable bit clear and its register number 0.
  void export_data() {
    flags({{"done", B::DONE}, {"compr", B::COMPR}, {"vm", B::VM}});
    uint32_t data[4] = {}, enabled = 0;
    for (uint32_t i = 0; i < 4; ++i) {
      if (operand_.is_off(i + 1)) continue;
      enabled |= 1u << i;
      data[i] = operand_(i + 1);
    }
    if (get(B::COMPR)) pair_exports(data, enabled);
    constexpr B fields[] = {B::VSRC0, B::VSRC1, B::VSRC2, B::VSRC3};
    for (int i = 0; i < 4; ++i) set(fields[i], data[i]);
    set(B::EN, enabled);
    set(B::TARGET, operand_(0));
    // Exports to targets 0 to 7 also go into the program's settings. The OR gathers the channels
    // of several exports to the same target.
    if (get(B::TARGET) < 8) program_.build().settings.mrt_channels[get(B::TARGET)] |= enabled;
  }

  // Two channels share a register.
  void pair_exports(uint32_t (&data)[4], uint32_t enabled) const {
    // Registers 3, 3, 4, 4 become 3, 4, 0, 0. Writing into the same array is fine, because pair 1
    // reads entries 2 and 3 and writes entry 1, which pair 0 has already read.
    for (int pair = 0; pair < 2; ++pair) {
      const uint32_t first = data[2 * pair], second = data[2 * pair + 1], used = enabled >> 2 * pair & 3;
      if (used == 3 && first != second)
        operand_.fail("BADCMP", "Instruction '%s' must have same operands for paired compr exports.",
                      name_.c_str());
      data[pair] = used == 2 ? second : first;
    }
    data[2] = data[3] = 0;
    // Both channels of a pair must be on or both off, which leaves the masks 0, 3, 12 and 15.
    if (enabled != 0 && enabled != 3 && enabled != 12 && enabled != 15)
      operand_.fail("BADCMP", "Export compr instruction has invalid enable mask 0x%x", enabled);
  }

  void flat() {
    flags({{"glc", B::GLC}, {"slc", B::SLC}, {"tfe", B::TFE}});
    const size_t d = form_.destinations();
    // tfe returns one more register behind the data, so the flags must be read first.
    if (d > 0) set(B::VDST, operand_(0, opcode_.size + get(B::TFE)));
    set(B::VADDR, operand_(d));
    set(B::VDATA, operand_(d + 1));
  }

  // ---- Which vector encoding ----

  [[noreturn]] void cannot_be_long() const {
    operand_.fail("OP3PRM", "Cannot represent opcode in any VOPC/VOP1/VOP2/VOP3 encoding.");
  }

  static bool selects_bytes(const instruction_modifier& m) {
    return m.name == "dst_sel" || m.name == "dst_unused" || m.name == "src0_sel" || m.name == "src1_sel";
  }

  // Tells whether the short encoding can't hold the instruction, and sets has_sdwa_ on the way.
  // The modifiers are read here just to decide; vop3_modifiers or sdwa_modifiers stores them
  // later.
  bool needs_vop3() {
    // Settled before the loops below, because SDWA has room for operand modifiers and clamp, which
    // would otherwise ask for VOP3.
    if (is_wlx8_)
      for (const instruction_modifier& m : text_.modifiers)
        if (selects_bytes(m)) {
          et_remark(program_.context(), "SDWA", "force_sdwa is on");
          has_sdwa_ = true;
        }

    bool is_long = false;
    const size_t d = form_.destinations();
    for (size_t i = 0; i < d + form_.sources(); ++i) {
      const K kind = i < d ? form_.destination[i].kind : form_.source[i - d].kind;
      // The short form has no field for this operand and implies vcc; another register has to be
      // named in the long form.
      if (kind == K::VCC && !operand_.is_vcc(i)) is_long = true;
      if (i < d) continue;
      // The form wants a vector register in this place, so anything else takes the wider source
      // field of VOP3.
      if (kind == K::VGPR && !operand_.is_vector(i)) is_long = true;
      if (operand_.has_modifier(i) && !has_sdwa_) is_long = true;
    }

    bool clamps = false, forced = false;
    uint32_t scale = 1;
    for (const instruction_modifier& m : text_.modifiers) {
      if (is_flag(m, "vop3")) forced = boolean(m, "vop3");
      if (is_flag(m, "clamp")) clamps = boolean(m, "clamp");
      if (is_wlx8_ && is_flag(m, "high")) forced |= boolean(m, "high");
      if (m.name == "mul") scale = integer(m, 1, 4);
      if (m.name == "div") scale = integer(m, 1, 2);
    }
    // A scale of 1 changes nothing and can stay short.
    if (forced || scale != 1 || (clamps && !has_sdwa_)) is_long = true;
    // The extra SDWA word belongs to the short encodings, so an instruction that needs both can't
    // be encoded.
    if (is_long && (has_sdwa_ || opcode_.opf.has(F::NOVOP3))) cannot_be_long();
    return is_long;
  }

  void vop3_modifiers() {
    for (const instruction_modifier& m : text_.modifiers) {
      if (is_flag(m, "vop3")) {
        // Nothing to store, as the encoding is already chosen; the call checks the argument.
        boolean(m, "vop3");
      } else if (m.name == "mul" || m.name == "div") {
        const bool divides = m.name == "div";
        // OMOD is 0 for a factor of 1, 1 for mul 2, 2 for mul 4 and 3 for div 2. The range lets
        // mul 3 through, so it is refused separately.
        const uint32_t by = integer(m, 1, divides ? 2 : 4);
        if (by == 3)
          operand_.fail("BADMOD", "Instruction '%s' modifier '%s' does not accept value %u.", name_.c_str(),
                        m.name.c_str(), by);
        set(B::OMOD, by == 1 ? 0 : divides ? 3 : by / 2);
      } else if (is_flag(m, "clamp")) {
        // Refused even when it is switched off, as in "noclamp".
        if (opcode_.opf.has(F::VCCD))
          operand_.fail("BADMOD",
                        "Instruction '%s' modifier '%s' not allowed for instructions in the SDST encoding.",
                        name_.c_str(), m.name.c_str());
        set(B::CLAMP, boolean(m, "clamp"));
      } else if (is_wlx8_ && opcode_.opf.has(F::INTERP) && is_flag(m, "high")) {
        set(B::HIGH, boolean(m, "high"));
      } else {
        refuse(m);
      }
    }
  }

  // Of a short encoding: parts of registers, or the whole extra word as a number.
  void sdwa_modifiers() {
    // Selections that aren't written start at 6, the highest value their modifiers accept. This
    // must precede the loop, so that written ones replace them. VOP1 has no source 1 to select
    // from.
    if (has_sdwa_)
      for (B field : {B::DST_SEL, B::SRC0_SEL, B::SRC1_SEL})
        if (field != B::SRC1_SEL || encoding_ != E::VOP1) extra(field, 6);
    for (const instruction_modifier& m : text_.modifiers) {
      const bool has_source1 = encoding_ != E::VOP1;
      if (has_sdwa_ && m.name == "dst_sel") {
        extra(B::DST_SEL, integer(m, 0, 6));
      } else if (has_sdwa_ && m.name == "dst_unused") {
        extra(B::DST_UNUSED, integer(m, 0, 2));
      } else if (has_sdwa_ && m.name == "src0_sel") {
        extra(B::SRC0_SEL, integer(m, 0, 6));
      } else if (has_sdwa_ && m.name == "src1_sel" && has_source1) {
        extra(B::SRC1_SEL, integer(m, 0, 6));
      } else if (has_sdwa_ && is_flag(m, "clamp")) {
        extra(B::CLAMP, boolean(m, "clamp"));
      } else if (is_wlx8_ && !has_sdwa_ && !raw_code_ && encoding_ == E::VOP2 &&
                 (m.name == "sdwa_dword" || m.name == "dpp_dword")) {
        // The number becomes the whole extra word, unchecked. As raw_code_ is then set, a second
        // such modifier is refused.
        raw_code_ = m.name == "sdwa_dword" ? 249 : 250;
        raw_word_ = integer(m);
      } else if (!asks_for_vop3(m)) {
        refuse(m);
      }
    }
  }

  // Here these are off, or the encoding would be another: see needs_vop3.
  bool asks_for_vop3(const instruction_modifier& m) const {
    return is_flag(m, "vop3") || is_flag(m, "clamp") || m.name == "mul" || m.name == "div" ||
           (is_wlx8_ && opcode_.opf.has(F::INTERP) && is_flag(m, "high"));
  }

  // ---- Modifiers ----

  struct flag_row {
    const char* name;
    B field;
    uint32_t first = 0, last = 0;  // both 0: on or off
  };

  // A modifier written twice is stored twice, and the later one wins.
  void flags(std::initializer_list<flag_row> all) {
    for (const instruction_modifier& m : text_.modifiers) flag(m, all);
  }

  void flag(const instruction_modifier& m, std::initializer_list<flag_row> all) {
    for (const flag_row& row : all) {
      // Rows whose field this encoding lacks are passed over, so one table serves several
      // encodings and instruction sets, and the modifier ends in refuse.
      if (!isa_.bits(encoding_, row.field)) continue;
      // Rows with a range need the exact name and an argument; the others also match with "no" in
      // front.
      if (row.last ? m.name == row.name : is_flag(m, row.name))
        return set(row.field, row.last ? integer(m, row.first, row.last) : boolean(m, row.name));
    }
    refuse(m);
  }

  [[noreturn]] void refuse(const instruction_modifier& m) const {
    operand_.fail("BADMOD", "Instruction '%s' does not accept modifier '%s'.", name_.c_str(), m.name.c_str());
  }

  // Under its own name, or with "no" in front.
  static bool is_flag(const instruction_modifier& m, std::string_view name) {
    // "noglc" matches "glc". The first comparison also ensures that the name has two characters,
    // without which compare at position 2 would throw.
    return m.name == name || (m.name.compare(0, 2, "no") == 0 && m.name.compare(2, m.name.npos, name) == 0);
  }

  // "glc" and "glc" with 1 give true, "glc" with 0 and "noglc" give false. Call it after is_flag
  // has matched: any other name without an argument would pass as false.
  bool boolean(const instruction_modifier& m, std::string_view name) const {
    if (m.name == name) return !m.argument || integer(m, 0, 1);
    if (m.argument)
      operand_.fail("OPMODS", "negated modifier '%s' does not accept an argument", m.name.c_str());
    return false;
  }

  uint32_t integer(const instruction_modifier& m) const {
    if (!m.argument) operand_.fail("OPMODS", "mod '%s' needs an operand", m.name.c_str());
    if (!m.argument.is(value_kind::integer) || m.argument.size() != 1)
      operand_.fail("OPMODS", "operand of mod '%s' has to be a 32-bit integer", m.name.c_str());
    return m.argument[0];
  }

  // Both ends of the range are allowed.
  uint32_t integer(const instruction_modifier& m, uint32_t first, uint32_t last) const {
    if (!m.argument) operand_.fail("OPMODS", "mod '%s' needs an operand", m.name.c_str());
    if (!m.argument.is(value_kind::integer) || m.argument.size() != 1 || m.argument[0] < first ||
        m.argument[0] > last)
      operand_.fail("OPMODS", "operand of mod '%s' has to be %u..%u", m.name.c_str(), first, last);
    return m.argument[0];
  }

  // ---- Words ----

  void set(B field, uint32_t value) { fields_[static_cast<size_t>(field)] = value; }
  // A field that was not set reads as 0, so an unwritten flag counts as off.
  uint32_t get(B field) const { return fields_[static_cast<size_t>(field)]; }

  // Clears the field before writing, which lets a modifier replace a default. Unlike emit, it
  // doesn't check that the value fits; callers limit it.
  void extra(B field, uint32_t value) {
    const hx5_bits bits = isa_.bits(E::SDWA, field);
    extra_ = (extra_ & ~bits.put(bits.mask())) | bits.put(value);
  }

  // Starts from the fixed bits of the encoding, adds each field at its place, and appends at most
  // one extra word.
  void emit() {
    const hx5_encoding_rec& encoding = *isa_.lookup_encoding(encoding_);
    uint64_t bits = encoding.match;
    for (size_t i = 0; i < fields_.size(); ++i) {
      // Zero adds no bits, so a method may set a field to 0 even where the encoding has no such
      // field.
      if (!fields_[i]) continue;
      const hx5_bits place = isa_.bits(encoding_, static_cast<B>(i));
      if (fields_[i] > place.mask())
        operand_.fail("ENCODE", "Instruction '%s' doesn't fit its encoding.", name_.c_str());
      bits |= place.put(fields_[i]);
    }
    uint32_t words[2] = {static_cast<uint32_t>(bits), static_cast<uint32_t>(bits >> 32)};
    size_t count = encoding.size / 4;
    // A literal, the SDWA word and a word given as a number compete for the single place behind a
    // one-word instruction. A two-word encoding has no room for any of them.
    const int more = operand_.literal.has_value() + has_sdwa_ + (raw_code_ != 0);
    if (more > 1 || (more == 1 && count == 2))
      operand_.fail("LITENC", "Instruction '%s' has no room for a literal.", name_.c_str());
    if (more == 1) {
      words[1] = operand_.literal ? *operand_.literal
                 : has_sdwa_      ? static_cast<uint32_t>(extra_ >> 32)
                                  : raw_word_;
      count = 2;
    }
    program_.build().emit(words, count);
  }

  program& program_;
  const instruction_text& text_;
  const hx5_isa& isa_;
  const hx5_opcode_rec& opcode_;
  const hx5_operand_rec& form_;  // of the opcode's own encoding
  // Starts as the opcode's own encoding; vop3 changes it.
  E encoding_;
  const bool is_wlx8_;
  const std::string name_;
  operand_encoder operand_;

  // Wide enough for any operand number; whether a value fits its place is checked in emit.
  std::array<uint32_t, hx5_num_field> fields_{};
  bool has_sdwa_ = false;
  uint64_t extra_ = 0;     // the SDWA word, in the upper half
  uint32_t raw_code_ = 0;  // source 0 when the extra word was given as a number
  uint32_t raw_word_ = 0;
};

}  // namespace

// Checks the instruction as a whole, then hands it to a fresh assembler. The opcode has to be
// found before its form, and the form before the operands can be counted.
void hx5_gen_opcode(program& p, const instruction_text& text) {
  if (!p.build().in_clause()) et_error("CLAUSE", "It is not possible to emit opcodes outside a clause.");
  const asic_entry& asic = asics[p.context().asic];
  const hx5_isa& isa = hx5_get_isa(asic.backend);
  const auto row = isa.lookup(hx5_nametree::opcodes, text.name);
  if (!row) et_error("OPTYPE", "Opcode not valid for this clause type.");
  const hx5_opcode_rec& opcode = isa.opcodes()[*row];
  const hx5_operand_rec* form = isa.get_operand(opcode.encoding, opcode.encoding, opcode.sen, opcode.opf);
  if (!form) et_error("ENCODE", "Unknown encoding for '" + std::string(text.name) + "' instruction.");

  const size_t expected = form->destinations() + form->sources();
  // The assembler indexes operands by the form's counts without checking again, so this must hold
  // before it runs.
  if (text.operands.size() != expected) {
    hx5_text message;
    bprintf(message, "Incorrect number of operands for '%s':  expected %zu (%zu dst + %zu src), got %zu.",
            std::string(text.name).c_str(), expected, form->destinations(), form->sources(),
            text.operands.size());
    et_error("OPPARM", message.text);
  }
  // The name table belongs to the backend, and a single ASIC of that backend may still lack the
  // opcode.
  if (!hx5_opcode_asic_compatible(opcode, asic))
    et_error("OPASIC", "Opcode '" + std::string(text.name) + "' is not valid for ASIC '" + asic.name + "'.");
  assembler(p, text, isa, opcode, *form).assemble();
}

}  // namespace hx5
