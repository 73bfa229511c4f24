// Instruction words taken apart, and joined with the semantics of their opcode.
#include "instruction.h"

#include "lanes.h"

namespace wave {

namespace {

using E = hx5_enc;
using B = hx5_field;
using F = hx5_opf;

// Built at the first call and then shared. As a static inside the function it doesn't depend on
// the order in which other files' globals are set up.
const Table& operations() {
  static const Table table = [] {
    Table t;
    addScalarOperations(t);
    addProgramOperations(t);
    addScalarMemoryOperations(t);
    addIntegerOperations(t);
    addFloatOperations(t);
    addHalfOperations(t);
    addConversions(t);
    addCompares(t);
    addLaneOperations(t);
    addSharedMemoryOperations(t);
    addVectorMemoryOperations(t);
    addImageOperations(t);
    addGraphicsOperations(t);
    return t;
  }();
  return table;
}

uint16_t field(const Instruction& i, B name) { return static_cast<uint16_t>(i.get(name)); }

// Tells whether an operand's number is a scalar code as it stands or needs VECTOR added.
bool isScalar(const hx5_operand_slot& slot) {
  return slot.kind != hx5_opr::VGPR && slot.kind != hx5_opr::VGPR_OR_LDS;
}

// The field for the second source holds a bare register number, so 5 becomes 261 for a vector
// register. A lane selector is scalar and stays as it is.
void setVop2(Instruction& i) {
  const hx5_operand_rec& form = *i.raw.operands;
  uint16_t second = field(i, B::VSRC1);
  if (form.source[1].kind != hx5_opr::SSRC_LANESEL) second += VECTOR;
  i.source[0] = field(i, B::SRC0);
  i.source[1] = second;
  // VCC is both the carry or condition read and the mask written, as this short form has no field
  // for another pair.
  i.source[2] = i.mask = VCC;
  // The constant takes the middle place here, so the register named second moves to the third.
  // With LIT2 the constant itself is third.
  if (i.raw.opcode->sen == hx5_sen::LIT1) {
    i.source[1] = LITERAL;
    i.source[2] = second;
  }
  if (i.raw.opcode->sen == hx5_sen::LIT2) i.source[2] = LITERAL;
}

// The source fields are wide enough for vector codes, so nothing is added to them.
void setVop3(Instruction& i) {
  bool hasMask = i.raw.has(F::VCCD);
  i.source[0] = field(i, B::SRC0);
  i.source[1] = field(i, B::SRC1);
  i.source[2] = field(i, B::SRC2);
  i.source[3] = VCC;  // of v_div_fmas
  // Without a second destination, the mask is the main destination, where a compare puts its
  // result.
  i.mask = hasMask ? field(i, B::SDST) : field(i, B::VDST);
  // The second destination lies over the bits for absolute values, which would otherwise be
  // misread from its number.
  i.absolute = hasMask ? 0 : static_cast<uint8_t>(i.get(B::ABS));
  i.negated = static_cast<uint8_t>(i.get(B::NEG));
  i.omod = static_cast<uint8_t>(i.get(B::OMOD));
  // On the older chips, the second destination lies over the clamp bit as well.
  i.clamp = i.get(B::CLAMP) && !(hasMask && i.raw.isa->backend() < hx5_backend::wlx8);
}

// The extra word of SDWA and DPP instructions.
void setExtra(Instruction& i) {
  // The first source's field in the main word only marks that an extra word follows. The real
  // register is in that word and is always a vector register.
  i.source[0] = static_cast<uint16_t>(VECTOR + i.raw.get_extra(B::SRC0));
  i.absolute = static_cast<uint8_t>(i.raw.get_extra(B::SRC0_ABS) | i.raw.get_extra(B::SRC1_ABS) << 1);
  i.negated = static_cast<uint8_t>(i.raw.get_extra(B::SRC0_NEG) | i.raw.get_extra(B::SRC1_NEG) << 1);
  i.clamp = i.raw.get_extra(B::CLAMP);
}

// The order matters: the form's own setter runs first, then an accumulating opcode replaces the
// third source, and the extra word replaces the first source and its modifiers.
void setVector(Instruction& i) {
  i.destination = field(i, B::VDST);
  if (!isScalar(i.raw.operands->destination[0])) i.destination += VECTOR;
  switch (i.raw.encoding->id) {
    case E::VOP1:
      i.source[0] = field(i, B::SRC0);
      break;
    case E::VOPC:
      i.source[0] = field(i, B::SRC0);
      i.source[1] = static_cast<uint16_t>(VECTOR + i.get(B::VSRC1));
      i.mask = VCC;
      break;
    case E::VOP2:
      setVop2(i);
      break;
    default:
      setVop3(i);
  }
  // What is accumulated to stands behind the sources.
  if (i.raw.has(F::DACCUM)) i.source[2] = i.destination;
  bool hasExtra = i.raw.extra().has_value();
  if (hasExtra) setExtra(i);
  // Clamp and omod don't count, as they change the result and not a source.
  i.modified = hasExtra || i.absolute || i.negated;
}

// Serves every encoding that isn't a vector one. The immediate keeps its sign, so 0xFFFF becomes
// -1.
void setScalar(Instruction& i) {
  i.destination = field(i, B::SDST);
  i.source[0] = field(i, B::SSRC0);
  i.source[1] = field(i, B::SSRC1);
  i.immediate = static_cast<int16_t>(i.get(B::SIMM16));
}

std::string describe(const hx5_inst& inst) {
  if (!inst.encoding) return hex(inst.first()) + " is no instruction";
  if (!inst.opcode)
    return hex(inst.first()) + " is no instruction: " + inst.encoding->name + " has no opcode " +
           std::to_string(inst.get(B::OP));
  return std::string(inst.opcode->name) + " has no semantics in the executor";
}

}  // namespace

// The rows must stay in the order of Chip, whose value is the index.
const hx5_isa& isaOf(Chip chip) {
  constexpr hx5_backend backends[] = {hx5_backend::PD, hx5_backend::OX, hx5_backend::wlx8};
  return hx5_get_isa(backends[static_cast<size_t>(chip)]);
}

// An unknown name gives an Operation with a null step, which decode takes as a failure.
Operation findOperation(std::string_view name) {
  auto row = operations().find(name);
  return row == operations().end() ? Operation{} : row->second;
}

Instruction decode(Chip chip, const std::vector<uint32_t>& code, uint32_t at) {
  Instruction i;
  i.at = at;
  // At the last word, zero stands in for the second, so nothing is read past the end. Should the
  // instruction need that word, the check of next below throws: two words at 2 in a code of 3 give
  // next 4.
  i.raw = isaOf(chip).decode(code[at], at + 1 < code.size() ? code[at + 1] : 0);
  i.next = at + i.raw.length;
  Operation operation = i.raw.opcode ? findOperation(i.raw.opcode->name) : Operation{};
  if (!operation.step || !i.raw.operands) throw Trouble(describe(i.raw));
  // Two words alone don't prove a constant: the encoding may be 8 bytes long itself, or the second
  // word may be the extra one of SDWA or DPP.
  i.literal = i.raw.length == 2 && i.raw.encoding->size == 4 && !i.raw.extra();
  if (i.next > code.size()) throw Trouble("lies across the end of the code");

  i.floats = operation.floats;
  switch (i.raw.encoding->id) {
    case E::VOP1:
    case E::VOP2:
    case E::VOPC:
    case E::VOP3:
      setVector(i);
      break;
    default:
      setScalar(i);
  }
  i.step = operation.step;
  return i;
}

}  // namespace wave
