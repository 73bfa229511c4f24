// One instruction's opcode, operands and modifiers as text.
#include <string>

#include "hx5/disasm.h"

namespace hx5 {
namespace {

using E = hx5_enc;
using B = hx5_field;
using F = hx5_opf;
using K = hx5_opr;

// Writes one decoded instruction as text. print puts down the opcode and picks a method by
// encoding, which hands raw field values to operand by place, destinations first, and then appends
// the modifiers. operand looks up the slot that the opcode has at that place, and its kind decides
// how the value is read; a place without a slot prints nothing. The methods can therefore offer
// more operands than an opcode takes.
constexpr uint32_t vcc = 106;

struct source_mods {
  bool neg = false, abs = false, sext = false;
};

class inst_printer {
 public:
  inst_printer(hx5_text& out, const hx5_inst& inst, uint64_t base, uint64_t address)
      : out_(out), inst_(inst), isa_(*inst.isa), base_(base), address_(address) {}

  void print() {
    opcode();
    // The encoding must be there: print_line calls this only after testing for it.
    switch (inst_.encoding->id) {
      case E::SOP1:
      case E::SOPC:
      case E::SOP2:
        return scalar_alu();
      case E::SOPP:
        return program_control();
      case E::SOPK:
        return scalar_constant();
      case E::SMRD:
      case E::SMEM:
        return scalar_memory();
      case E::VOP1:
      case E::VOPC:
      case E::VOP2:
        return vector_alu();
      case E::VINTRP:
        return interpolation();
      case E::VOP3:
        return vop3();
      case E::DS:
        return data_share();
      case E::MUBUF:
      case E::MTBUF:
        return buffer();
      case E::MIMG:
        return image();
      case E::EXP:
        return export_data();
      case E::FLAT:
        return flat();
      case E::SDWA:
      case E::DPP:
        return;  // no instructions
    }
  }

 private:
  // ---- Encodings ----

  void opcode() {
    // An opcode that isn't known is shown by the encoding's name and its number.
    if (inst_.opcode)
      bprintf(out_, "  %s ", inst_.opcode->name);
    else
      bprintf(out_, "  %s_invalid_%u ", inst_.encoding->name, inst_.number.opcode);
    btab(out_, 16);
  }

  void scalar_alu() {
    // Without a destination the first source moves to place 0, so the places of the sources are
    // counted from the number of destinations.
    if (destinations() > 0) operand(0, get(B::SDST));
    operand(destinations(), get(B::SSRC0));
    operand(destinations() + 1, get(B::SSRC1));
  }

  void program_control() {
    constexpr uint32_t waitcnt = 12, sendmsg = 16, sendmsghalt = 17;
    uint32_t number = inst_.number.opcode;
    uint32_t value = get(B::SIMM16);
    // 0x0F7F has all three counters at their largest, so wait_counts would print nothing. 0xF080
    // covers the bits outside the counters; a value that uses them is printed as a number so that
    // nothing is lost.
    if (number == waitcnt && value != 0 && value != 0x0F7F && !(value & 0xF080)) return wait_counts(value);
    // 0xFCC0 covers the bits outside the three fields that message prints.
    if ((number == sendmsg || number == sendmsghalt) && !(value & 0xFCC0)) return message(value);
    operand(0, value);
  }

  void wait_counts(uint32_t value) {
    const struct {
      const char* name;
      hx5_bits bits;
    } counters[] = {{"vmcnt", {0, 4}}, {"expcnt", {4, 3}}, {"lgkmcnt", {8, 4}}};
    const char* separator = "";
    for (const auto& [name, bits] : counters) {
      // The largest value of a field means no wait. 0x0F70 leaves only vmcnt(0), and 0x0070 gives
      // vmcnt(0) & lgkmcnt(0).
      if (bits.get(value) == bits.mask()) continue;  // isn't waited for
      bprintf(out_, "%s%s(%u)", separator, name, bits.get(value));
      separator = " & ";
    }
  }

  void message(uint32_t value) {
    constexpr uint32_t interrupt = 1, gs = 2, gs_done = 3;
    uint32_t msg = value & 15, gs_op = value >> 4 & 3, stream = value >> 8 & 3;
    bprintf(out_, "sendmsg(");
    name_or_number(hx5_enum::msg, msg);
    // Trailing parts are left out while they are 0: the value 1 has just the message. 2 adds the
    // operation, and 0x22 the stream too, since its operation isn't 0.
    if (msg != interrupt || gs_op != 0 || stream != 0) {
      bprintf(out_, ", ");
      name_or_number(hx5_enum::gs_op, gs_op);
      if ((msg != gs && msg != gs_done) || gs_op != 0 || stream != 0) bprintf(out_, ", %u", stream);
    }
    bprintf(out_, ")");
  }

  void scalar_constant() {
    uint32_t sdst = get(B::SDST), constant = get(B::SIMM16);
    // The number differs between generations, so it can't be a constant here.
    uint32_t getreg = hx5_get_listing_rules(isa_.backend()).getreg;
    hx5_sen sen = inst_.opcode ? inst_.opcode->sen : hx5_sen::DEFAULT;
    // When a hardware register is set, it is the destination and comes first, though it is encoded
    // in the constant; the field SDST then holds the source.
    if (sen == hx5_sen::SETREG || sen == hx5_sen::SETREG_IMM32) {
      if (inst_.number.opcode == getreg + 1 || sen == hx5_sen::SETREG_IMM32)
        hardware_register(constant);
      else
        operand(0, constant);
      operand(1, sdst);
    } else {
      operand(0, sdst);
      if (inst_.number.opcode == getreg) {
        bprintf(out_, ", ");
        hardware_register(constant);
      } else {
        operand(1, constant);
      }
    }
  }

  void hardware_register(uint32_t value) {
    // The size is stored less one. 0x1842 is register 2 from bit 1 with 4 bits, while offset 0
    // with size 32 means the whole register and is left out.
    uint32_t offset = value >> 6 & 31, size = (value >> 11 & 31) + 1;
    bprintf(out_, "hwreg(");
    name_or_number(hx5_enum::hw_reg, value & 63);
    if (offset != 0 || size != 32) bprintf(out_, ", %u, %u", offset, size);
    bprintf(out_, ")");
  }

  void scalar_memory() {
    operand(0, get(B::SDST));
    // The field counts pairs of registers: 2 stands for s4.
    operand(1, get(B::SBASE) * 2);
    operand(2, get(B::OFFSET));
    flag(" glc", B::GLC);
  }

  void vector_alu() {
    auto extra = inst_.extra();
    // With an SDWA or DPP word the real first source is in that word, as the bare number of a
    // vector register; 256 is where those begin among the sources.
    uint32_t source0 = extra ? 256 + inst_.get_extra(B::SRC0) : get(B::SRC0);
    source_mods mods0 = {inst_.get_extra(B::SRC0_NEG) != 0, inst_.get_extra(B::SRC0_ABS) != 0,
                         inst_.get_extra(B::SRC0_SEXT) != 0};
    source_mods mods1 = {inst_.get_extra(B::SRC1_NEG) != 0, inst_.get_extra(B::SRC1_ABS) != 0,
                         inst_.get_extra(B::SRC1_SEXT) != 0};

    size_t d = destinations();
    // A comparison has no field for its result in this encoding: it goes to vcc, as does a second
    // destination.
    if (d > 0) operand(0, inst_.encoding->id == E::VOPC ? vcc : get(B::VDST));
    if (d > 1) operand(1, vcc);
    operand(d, source0, 0, mods0);
    // VSRC1 is offered here and again as the third source. A slot for a 32-bit constant prints the
    // second word and ignores the value, so the register can stand on either side of the constant.
    operand(d + 1, get(B::VSRC1), 0, mods1);
    operand(d + 2, inst_.has(F::VCCS) ? vcc : get(B::VSRC1));

    if (extra == E::SDWA) sdwa();
    if (extra == E::DPP) dpp();
  }

  void sdwa() {
    if (inst_.get_extra(B::CLAMP)) bprintf(out_, " clamp");
    selector(" dst_sel:", inst_.get_extra(B::DST_SEL));
    // The null entries print nothing: 0 is the default, and 3 has no name.
    constexpr const char* unused[] = {nullptr, "UNUSED_SEXT", "UNUSED_PRESERVE", nullptr};
    if (const char* name = unused[inst_.get_extra(B::DST_UNUSED)])
      bprintf(out_, " dst_unused:%s%s", after_colon(), name);
    selector(" src0_sel:", inst_.get_extra(B::SRC0_SEL));
    if (inst_.encoding->id != E::VOP1) selector(" src1_sel:", inst_.get_extra(B::SRC1_SEL));
  }

  void selector(const char* what, uint32_t value) {
    constexpr const char* parts[] = {"BYTE_0", "BYTE_1", "BYTE_2", "BYTE_3", "WORD_0", "WORD_1"};
    // Values 6 and 7 print nothing.
    if (value < 6) bprintf(out_, "%s%s%s", what, after_colon(), parts[value]);
  }

  // The listing's spacing differs by encoding, and VOP2 has no space after the colon.
  const char* after_colon() const { return inst_.encoding->id == E::VOP2 ? "" : " "; }

  void dpp() {
    dpp_control(inst_.get_extra(B::DPP_CTRL));
    uint32_t banks = inst_.get_extra(B::BANK_MASK), rows = inst_.get_extra(B::ROW_MASK);
    // 15 enables all four and is the default.
    if (banks != 15) bprintf(out_, " bank_mask:%x", banks);
    if (rows != 15) bprintf(out_, " row_mask:%x", rows);
    // The digit is part of the modifier's text, not the value of the bit, which is 1 here.
    if (inst_.get_extra(B::BOUND_CTRL)) bprintf(out_, " bound_ctrl:0");
  }

  void dpp_control(uint32_t value) {
    // Four selectors of two bits, the lowest first: 0xE4 gives quad_perm{0, 1, 2, 3}.
    if (value < 256)
      return bprintf(out_, " quad_perm{%u, %u, %u, %u}", value & 3, value >> 2 & 3, value >> 4 & 3,
                     value >> 6 & 3);
    const struct {
      uint32_t first, last;
      const char* name;
      uint32_t count;  // of the first
    } moves[] = {{257, 271, "row_shl", 1},  {273, 287, "row_shr", 1},    {289, 303, "row_ror", 1},
                 {304, 304, "wave_shl", 1}, {308, 308, "wave_rol", 1},   {312, 312, "wave_shr", 1},
                 {316, 316, "wave_ror", 1}, {322, 322, "row_bcast", 15}, {323, 323, "row_bcast", 31}};
    // The first value of a range stands for the row's count: 258 is one past 257 and gives
    // row_shl:2. For the two broadcasts the count is a fixed 15 or 31.
    for (const auto& move : moves)
      if (value >= move.first && value <= move.last)
        return bprintf(out_, " %s:%u", move.name, value - move.first + move.count);
    if (value == 320) return bprintf(out_, " row_mirror");
    if (value == 321) return bprintf(out_, " row_half_mirror");
    // Reached by the gaps between the ranges, such as 256 or 272. From 324 on nothing is printed.
    if (value < 324) bprintf(out_, " invalid sel:%u", value);
  }

  void interpolation() {
    operand(0, get(B::VDST));
    operand(1, get(B::VSRC0));
    operand(2, get(B::ATTR));
  }

  // Prints the long form of vector instructions. It ends with vop3 if the opcode has a native
  // short encoding and the operands and modifiers would fit that, because reassembling the text
  // would otherwise give the short form.
  void vop3() {
    const bool has_sdst = inst_.has(F::VCCD);  // in the place of the abs bits
    const bool interpolates = inst_.has(F::INTERP);
    const size_t d = destinations(), sources = inst_.operands ? inst_.operands->sources() : 0;
    // With a second destination the abs bits are part of its register number, so they must not be
    // read as modifiers.
    uint32_t neg = get(B::NEG), abs = has_sdst ? 0 : get(B::ABS);
    if (!hx5_get_listing_rules(isa_.backend()).wlx8) {
      // Before wlx8, bits for sources that the opcode lacks are dropped: two sources leave the
      // mask 3. On wlx8 they stay and are shown at the end as neg2 or abs2.
      neg &= (1u << sources) - 1;
      abs &= (1u << sources) - 1;
    }

    if (d > 0) operand(0, get(B::VDST));
    if (d > 1) operand(1, get(B::SDST));
    // The place in the text and the number of the field are apart because interpolation swaps the
    // first two; the modifier bits go with the field.
    auto source = [&](size_t place, int i) {
      constexpr B fields[] = {B::SRC0, B::SRC1, B::SRC2};
      operand(d + place, get(fields[i]), 0, {(neg >> i & 1) != 0, (abs >> i & 1) != 0});
    };
    source(0, interpolates ? 1 : 0);
    // Forgets what the first source set, since the short encoding takes a scalar register or
    // constant there. Only the later sources can rule it out.
    special_seen_ = false;
    source(1, interpolates ? 0 : 1);  // the attribute, or an ordinary source
    source(2, 2);

    const bool high = interpolates && get(B::HIGH);
    // With a second destination the clamp isn't shown.
    const bool clamp = !has_sdst && get(B::CLAMP);
    const uint32_t omod = get(B::OMOD);
    constexpr const char* output_mods[] = {"", " mul:2", " mul:4", " div:2"};
    bprintf(out_, "%s%s%s", high ? " high" : "", output_mods[omod], clamp ? " clamp" : "");
    // Starts behind the last real source, whose modifiers were printed with it.
    for (size_t i = sources; i < 3; ++i) {
      if (neg >> i & 1) bprintf(out_, " neg%zu", i);
      if (abs >> i & 1) bprintf(out_, " abs%zu", i);
    }
    // The assembler would choose a short encoding when nothing speaks against it.
    if (inst_.number.encoding != E::VOP3 && fits_vcc() && !neg && !abs && !special_seen_ && !high && !omod &&
        !clamp)
      bprintf(out_, " vop3");
  }

  // Whether the operands that are always vcc in the short encoding are vcc.
  bool fits_vcc() const {
    if (!inst_.opcode) return true;
    E native = inst_.number.encoding;
    // The operands as the short encoding has them, where a slot of kind VCC is implied and has no
    // bits. The long form fits only if it names register 106 there.
    const hx5_operand_rec* form = isa_.get_operand(native, native, inst_.opcode->sen, inst_.opcode->opf);
    if (!form) return true;
    auto fits = [&](const hx5_operand_slot& slot, B field) {
      return slot.kind != K::VCC || get(field) == vcc;
    };
    // The second destination is compared only if the opcode has one; otherwise those bits are abs
    // modifiers.
    return fits(form->destination[0], B::VDST) &&
           (!inst_.has(F::VCCD) || fits(form->destination[1], B::SDST)) && fits(form->source[0], B::SRC0) &&
           fits(form->source[1], B::SRC1) && fits(form->source[2], B::SRC2);
  }

  void data_share() {
    size_t d = destinations();
    if (d > 0) operand(0, get(B::VDST));
    operand(d, get(B::VADDR));
    operand(d + 1, get(B::VDATA));
    operand(d + 2, get(B::VDATA1));
    // These opcodes have two separate offsets in place of one wide offset.
    if (inst_.has(F::DS2A)) {
      number(" offset0", B::OFFSET0);
      number(" offset1", B::OFFSET1);
    } else {
      number(" offset", B::OFFSET);
    }
    flag(" gds", B::GDS);
  }

  void buffer() {
    size_t next = 0;
    // Such an opcode has neither data nor address, so the resource takes place 0.
    if (!inst_.has(F::MEM_STORE_LDS)) {
      // An offset and an index take a register each and a 64-bit address takes two: offen with
      // idxen gives v[4:5] for address 4. Without them one register is still printed.
      uint32_t addresses = get(B::OFFEN) + get(B::IDXEN) + 2 * get(B::ADDR64);
      // With tfe one more register is written than the opcode's size tells.
      operand(next++, get(B::VDATA), opcode_size() + get(B::TFE));
      operand(next++, get(B::VADDR), addresses ? addresses : 1);
    }
    // The field counts groups of four: 3 stands for s12.
    operand(next++, get(B::SRSRC) * 4);
    operand(next, get(B::SOFFSET));

    flag(" offen", B::OFFEN);
    flag(" idxen", B::IDXEN);
    number(" offset", B::OFFSET);
    flag(" glc", B::GLC);
    flag(" slc", B::SLC);
    flag(" addr64", B::ADDR64);
    flag(" lds", B::LDS);
    flag(" tfe", B::TFE);
    if (inst_.encoding->id == E::MTBUF) buffer_format();
  }

  void buffer_format() {
    uint32_t data = get(B::DFMT), num = get(B::NFMT);
    // Data format 1 with number format 0 is what a listing without the modifier means. If just one
    // of them differs, only that one is named.
    if (data == 1 && num == 0) return;
    std::string text;
    if (data != 1) text = isa_.fmt_to_name(0, data);
    if (data != 1 && num != 0) text += ",";
    if (num != 0) text += isa_.fmt_to_name(hx5_number_format, num);
    bprintf(out_, " format:[%s]", text.c_str());
  }

  void image() {
    uint32_t channels = 0;
    // Clears the lowest set bit on each round, so the rounds count the channels: 0xB gives 3.
    for (uint32_t mask = get(B::DMASK); mask; mask &= mask - 1) ++channels;
    // An empty mask still counts as one channel.
    operand(0, get(B::VDATA), (channels ? channels : 1) + get(B::TFE));
    // Four registers are shown whatever the image's dimensions.
    operand(1, get(B::VADDR), 4);
    operand(2, get(B::SRSRC) * 4, get(B::R128) ? 4 : 8);
    operand(3, get(B::SSAMP) * 4);

    if (get(B::DMASK) != 1) bprintf(out_, " dmask:0x%x", get(B::DMASK));
    flag(" unorm", B::UNORM);
    flag(" glc", B::GLC);
    flag(" slc", B::SLC);
    flag(" r128", B::R128);
    flag(" tfe", B::TFE);
    flag(" lwe", B::LWE);
    flag(" da", B::DA);
    flag(" d16", B::D16);
  }

  void export_data() {
    constexpr B all[] = {B::VSRC0, B::VSRC1, B::VSRC2, B::VSRC3};
    // In compressed form two neighbouring channels share a register, so the fields are VSRC0,
    // VSRC0, VSRC1, VSRC1.
    constexpr B pairs[] = {B::VSRC0, B::VSRC0, B::VSRC1, B::VSRC1};
    const B* registers = get(B::COMPR) ? pairs : all;
    operand(0, get(B::TARGET));
    for (int i = 0; i < 4; ++i) {
      // A channel that is off keeps its place in the text, so the position still tells the
      // channel.
      if (get(B::EN) >> i & 1)
        operand(destinations() + i, get(registers[i]));
      else
        bprintf(out_, ", off");
    }
    flag(" done", B::DONE);
    flag(" compr", B::COMPR);
    flag(" vm", B::VM);
  }

  void flat() {
    size_t d = destinations();
    if (d > 0) operand(0, get(B::VDST), opcode_size() + get(B::TFE));
    operand(d, get(B::VADDR));
    operand(d + 1, get(B::VDATA));
    flag(" glc", B::GLC);
    flag(" slc", B::SLC);
    flag(" tfe", B::TFE);
  }

  // ---- Operands ----

  // Writes nothing when the opcode has no such operand. A count of 0 is the operand's own.
  void operand(size_t i, uint32_t value, uint32_t count = 0, source_mods mods = {}) {
    const hx5_operand_slot* slot = find_slot(i);
    if (!slot) return;
    // The order of choice is the caller's count, then the slot's own size, then the opcode's.
    if (count == 0) count = slot->size ? slot->size : opcode_size();
    // Written only after the slot was found, so a missing operand leaves no stray comma.
    if (i > 0) bprintf(out_, ", ");
    switch (slot->kind) {
      case K::VGPR:
        // Moves the bare register number into the numbering of sources, where vector registers
        // begin at 256.
        return source(256 + value, count, mods);
      case K::SRC:
      case K::SRC_NOLDS:
      case K::SRC_NOLIT:
      case K::SRC_OR_LIT:
      case K::SRC_OR_LIT_NOLDS:
      case K::SRC_SIMPLE:
      case K::SRC_VGPR:
      case K::SSRC:
      case K::SSRC_LANESEL:
      case K::SSRC_NOLDS:
      case K::SSRC_NOLIT:
      case K::SSRC_OR_LIT:
      case K::SSRC_OR_LIT_NOLDS:
      case K::VGPR_OR_LDS:
        return source(value, count, mods);
      case K::SDST:
      case K::SDST_NOEXM0:
      case K::SGPR_OR_TRAP:
      case K::SREG:
      case K::SREG_NOVCC:
      case K::VCC:
        return scalar_register(value, count);
      case K::SDST_NOEXM0_OR_SIMM8:
      case K::SMRD_OFFSET:
      case K::SMWR_OFFSET:
        // A second word behind a four-byte encoding is the offset itself. In a longer encoding the
        // second word belongs to the instruction, so IMM tells whether the field is a number or a
        // register.
        if (inst_.encoding->size == 4 && inst_.length == 2) return bprintf(out_, "0x%08x", inst_.second());
        return get(B::IMM) ? bprintf(out_, "0x%02x", value) : scalar_register(value, count);
      case K::SIMM4:
        return bprintf(out_, "0x%01x", value);
      case K::SIMM8:
        return bprintf(out_, "0x%02x", value);
      case K::SIMM16:
        return bprintf(out_, "0x%04x", value);
      case K::SIMM32:
        return bprintf(out_, "0x%08x", inst_.second());
      case K::LABEL:
        // The cast restores the sign, which the 16-bit field lost in an unsigned value.
        return label(static_cast<int16_t>(value));
      case K::PARAM:
        return parameter(value);
      case K::ATTR:
        return bprintf(out_, "attr%u.%c", value & 63, "xyzw"[get(B::CHAN)]);
      case K::TGT:
        return target(value);
      case K::NONE:
        return;
    }
  }

  const hx5_operand_slot* find_slot(size_t i) const {
    if (!inst_.operands) return nullptr;
    // Places count through the destinations and then the sources: with one destination, place 2 is
    // the source at index 1.
    if (i < destinations()) return &inst_.operands->destination[i];
    i -= destinations();
    return i < inst_.operands->sources() ? &inst_.operands->source[i] : nullptr;
  }

  void source(uint32_t value, uint32_t count, source_mods mods) {
    constexpr uint32_t literal = 255, first_vgpr = 256;
    // The brackets nest as sext(-abs(v1)), so the last line closes abs before sext.
    bprintf(out_, "%s%s%s", mods.sext ? "sext(" : "", mods.neg ? "-" : "", mods.abs ? "abs(" : "");
    if (value >= first_vgpr) {
      registers('v', value - first_vgpr, count);
    } else if (value == literal && has_literal()) {
      bprintf(out_, "0x%08x", inst_.second());
    } else {
      // Tells vop3 that this source was neither a vector register nor a literal.
      special_seen_ = true;
      if (const hx5_enum_rec* row = isa_.find_name(hx5_enum::ssrc_special, value))
        bprintf(out_, "%s", row->name);
      else
        scalar_register(value, count);
    }
    bprintf(out_, "%s%s", mods.abs ? ")" : "", mods.sext ? ")" : "");
  }

  // Else the second word is no literal, or the next instruction's.
  bool has_literal() const { return inst_.encoding->size == 4 && inst_.length == 2 && !inst_.extra(); }

  void registers(char file, uint32_t first, uint32_t count) {
    if (count > 1)
      bprintf(out_, "%c[%u:%u]", file, first, first + count - 1);
    else
      bprintf(out_, "%c%u", file, first);
  }

  void scalar_register(uint32_t first, uint32_t count) {
    // These names mean the whole pair. A single half, such as 106, gets its name from the table
    // below.
    if (count == 2) {
      if (first == vcc) return bprintf(out_, "vcc");
      if (first == 108) return bprintf(out_, "tba");
      if (first == 110) return bprintf(out_, "tma");
      if (first == 126) return bprintf(out_, "exec");
    }
    const hx5_enum_rec* row = isa_.find_name(hx5_enum::sdst_special, first);
    if (!row) return registers('s', first, count);
    if (count == 1) return bprintf(out_, "%s", row->name);

    // Registers with special names have no range form, so they are listed one by one, and a number
    // without a name is marked as invalid.
    bprintf(out_, "[%s", row->name);
    for (uint32_t i = 1; i < count; ++i) {
      row = isa_.find_name(hx5_enum::sdst_special, first + i);
      if (row)
        bprintf(out_, ",%s", row->name);
      else
        bprintf(out_, ",invalid_%u", first + i);
    }
    bprintf(out_, "]");
  }

  // Counts from the word behind the branch, just as code_walk does, so that the text matches the
  // label printed there: byte address 16, base 0 and distance -2 give (16 + 4) / 4 - 2 = 3,
  // label_0003. The division is signed because the address may lie before the base.
  void label(int distance) { print_label(out_, static_cast<int64_t>(address_ + 4 - base_) / 4 + distance); }

  void parameter(uint32_t value) {
    constexpr const char* names[] = {"p10", "p20", "p0"};
    if (value < 3)
      bprintf(out_, "%s", names[value]);
    else
      bprintf(out_, "invalid_param_%u", value);
  }

  void target(uint32_t value) {
    if (value < 8) return bprintf(out_, "mrt%u", value);
    if (value == 8) return bprintf(out_, "mrtz");
    if (value == 9) return bprintf(out_, "null");
    if (value >= 12 && value < 16) return bprintf(out_, "pos%u", value - 12);
    if (value >= 32) return bprintf(out_, "param%u", value - 32);
    // Left for 10, 11 and 16 to 31.
    bprintf(out_, "invalid_target_%u", value);
  }

  // ---- Small things ----

  uint32_t get(B field) const { return inst_.get(field); }
  // Without operand records this is 0, and find_slot then finds nothing for any place.
  size_t destinations() const { return inst_.operands ? inst_.operands->destinations() : 0; }
  uint32_t opcode_size() const { return inst_.opcode ? inst_.opcode->size : 1; }

  void flag(const char* text, B field) {
    if (get(field)) bprintf(out_, "%s", text);
  }
  void number(const char* name, B field) {
    // An offset of 0 is the default and isn't written.
    if (get(field)) bprintf(out_, "%s:%u", name, get(field));
  }
  void name_or_number(hx5_enum table, uint32_t value) {
    const hx5_enum_rec* row = isa_.find_name(table, value);
    if (row)
      bprintf(out_, "%s", row->name);
    else
      bprintf(out_, "%u", value);
  }

  hx5_text& out_;
  // References like the others here: the printer lives only for one call of print_inst.
  const hx5_inst& inst_;
  const hx5_isa& isa_;
  uint64_t base_, address_;
  bool special_seen_ = false;  // a scalar register or constant among the sources
};

}  // namespace

void print_inst(hx5_text& out, const hx5_inst& inst, uint64_t base, uint64_t address) {
  inst_printer(out, inst, base, address).print();
}

}  // namespace hx5
