// Puts instructions together from the tables of the chips' encodings, which the disassemblers read, too.
#include "sc/emit/emitter.h"

namespace sc {

namespace {

using E = hx5_enc;
using F = hx5_field;
using namespace sc_source;

const hx5_isa& IsaOf(TargetChip chip) {
  return hx5_get_isa(asics[find_asic(FactsOf(chip).assembly)].backend);
}

uint32_t SingleShaderStats::*CounterOf(hx5_enc encoding) {
  switch (encoding) {
    case E::VOP1:
    case E::VOP2:
    case E::VOP3:
    case E::VOPC:
    case E::VINTRP:
      return &SingleShaderStats::vectorAlu;
    case E::MUBUF:
    case E::MTBUF:
    case E::MIMG:
    case E::FLAT:
      return &SingleShaderStats::vectorMemory;
    case E::DS:
      return &SingleShaderStats::dataShare;
    case E::EXP:
      return &SingleShaderStats::exports;
    default:
      return &SingleShaderStats::scalar;
  }
}

}  // namespace

Emitter::Emitter(CompilerBase* compiler, Arena* arena, SingleShaderStats* statistics)
    : words(arena, 256), compiler_(compiler), isa_(IsaOf(compiler->targetChip)), statistics_(statistics) {}

// ---- instructions ----

void Emitter::EmitSOp1(uint32_t opcode, uint32_t sdst, uint32_t ssrc0) {
  Emit(E::SOP1, opcode, {{F::SDST, sdst}, {F::SSRC0, ssrc0}});
}

void Emitter::EmitSOp2(uint32_t opcode, uint32_t sdst, uint32_t ssrc0, uint32_t ssrc1) {
  Emit(E::SOP2, opcode, {{F::SDST, sdst}, {F::SSRC0, ssrc0}, {F::SSRC1, ssrc1}});
}

void Emitter::EmitSOpK(uint32_t opcode, uint32_t sdst, int32_t simm16) {
  Emit(E::SOPK, opcode, {{F::SDST, sdst}, {F::SIMM16, Simm16(simm16)}});
}

void Emitter::EmitSOpC(uint32_t opcode, uint32_t ssrc0, uint32_t ssrc1) {
  Emit(E::SOPC, opcode, {{F::SSRC0, ssrc0}, {F::SSRC1, ssrc1}});
}

void Emitter::EmitSOpP(uint32_t opcode, int32_t simm16) {
  Emit(E::SOPP, opcode, {{F::SIMM16, Simm16(simm16)}});
  if (hazards && opcode == GetHwOpcode(op::s_nop)) hazards->Advance(simm16);
}

void Emitter::EmitSMEMO(uint32_t opcode, uint32_t sdst, uint32_t sbase, uint32_t offset) {
  if (Has(E::SMRD)) {
    if (offset % 4 != 0) compiler_->Error(SCERR_INTERNAL);
    offset /= 4;
  }
  Emit(Has(E::SMRD) ? E::SMRD : E::SMEM, opcode,
       {{F::SDST, sdst}, {F::SBASE, sbase}, {F::OFFSET, offset}, {F::IMM, 1}});
}

void Emitter::EmitSMEMX(uint32_t opcode, uint32_t sdst, uint32_t sbase, uint32_t offsetRegister) {
  Emit(Has(E::SMRD) ? E::SMRD : E::SMEM, opcode,
       {{F::SDST, sdst}, {F::SBASE, sbase}, {F::OFFSET, offsetRegister}});
}

void Emitter::EmitVOp1(uint32_t opcode, uint32_t vdst, uint32_t src0) {
  Emit(E::VOP1, opcode, {{F::VDST, vdst}, {F::SRC0, src0}});
}

void Emitter::EmitVOp2(uint32_t opcode, uint32_t vdst, uint32_t src0, uint32_t vsrc1) {
  Emit(E::VOP2, opcode, {{F::VDST, vdst}, {F::SRC0, src0}, {F::VSRC1, vsrc1}});
}

void Emitter::EmitVOpC(uint32_t opcode, uint32_t src0, uint32_t vsrc1) {
  Emit(E::VOPC, opcode, {{F::SRC0, src0}, {F::VSRC1, vsrc1}});
}

void Emitter::EmitVOp3(uint32_t opcode, uint32_t vdst, uint32_t src0, uint32_t src1, uint32_t src2,
                       const Vop3Modifiers& modifiers) {
  Emit(E::VOP3, opcode,
       {{F::VDST, vdst},
        {F::SRC0, src0},
        {F::SRC1, src1},
        {F::SRC2, src2},
        {F::ABS, modifiers.abs},
        {F::NEG, modifiers.neg},
        {F::OMOD, modifiers.omod},
        {F::CLAMP, modifiers.clamp}});
}

void Emitter::EmitVOp3S(uint32_t opcode, uint32_t vdst, uint32_t sdst, uint32_t src0, uint32_t src1,
                        uint32_t src2, const Vop3Modifiers& modifiers) {
  // The scalar result stands where other instructions have absolute values and, on older chips, the clamp.
  const hx5_bits scalar = isa_.bits(E::VOP3, F::SDST), clamp = isa_.bits(E::VOP3, F::CLAMP);
  const bool canClamp = clamp.low >= scalar.low + scalar.width;
  if (modifiers.abs != 0 || (modifiers.clamp && !canClamp)) compiler_->Error(SCERR_INTERNAL);
  Emit(E::VOP3, opcode,
       {{F::VDST, vdst},
        {F::SDST, sdst},
        {F::SRC0, src0},
        {F::SRC1, src1},
        {F::SRC2, src2},
        {F::NEG, modifiers.neg},
        {F::OMOD, modifiers.omod},
        {F::CLAMP, modifiers.clamp}});
}

void Emitter::EmitVINTRP(uint32_t opcode, uint32_t vdst, uint32_t vsrc, uint32_t attribute,
                         uint32_t channel) {
  Emit(E::VINTRP, opcode, {{F::VDST, vdst}, {F::VSRC0, vsrc}, {F::ATTR, attribute}, {F::CHAN, channel}});
}

void Emitter::EmitDS(uint32_t opcode, bool gds, uint32_t vdst, uint32_t addr, uint32_t offset,
                     uint32_t data0) {
  EmitDSA(opcode, gds, vdst, addr, offset, data0, 0);
}

void Emitter::EmitDS2(uint32_t opcode, bool gds, uint32_t vdst, uint32_t addr, uint32_t offset0,
                      uint32_t offset1, uint32_t data0, uint32_t data1) {
  const uint64_t offsets = Put(E::DS, {{F::OFFSET0, offset0}, {F::OFFSET1, offset1}});
  EmitDSA(opcode, gds, vdst, addr, isa_.bits(E::DS, F::OFFSET).get(offsets), data0, data1);
}

void Emitter::EmitDSA(uint32_t opcode, bool gds, uint32_t vdst, uint32_t addr, uint32_t offset,
                      uint32_t data0, uint32_t data1) {
  Emit(E::DS, opcode,
       {{F::GDS, gds},
        {F::VDST, vdst},
        {F::VADDR, addr},
        {F::OFFSET, offset},
        {F::VDATA, data0},
        {F::VDATA1, data1}});
}

void Emitter::EmitMUBUF(uint32_t opcode, FieldValues fields) { Emit(E::MUBUF, opcode, fields); }
void Emitter::EmitMTBUF(uint32_t opcode, FieldValues fields) { Emit(E::MTBUF, opcode, fields); }
void Emitter::EmitMIMG(uint32_t opcode, FieldValues fields) { Emit(E::MIMG, opcode, fields); }
void Emitter::EmitFLAT(uint32_t opcode, FieldValues fields) { Emit(E::FLAT, opcode, fields); }
void Emitter::EmitEXP(FieldValues fields) { Emit(E::EXP, 0, fields); }

void Emitter::SetLiteral(uint32_t value) {
  if (literalPending_ && literal_ != value) compiler_->Error(SCERR_INTERNAL);
  literalPending_ = true;
  literal_ = value;
}

void Emitter::SetExtraWord(hx5_enc format, FieldValues fields) {
  SetLiteral(static_cast<uint32_t>(Put(format, fields) >> 32));
}

// ---- words ----

uint32_t Emitter::Simm16(int32_t value) const {
  if (value < INT16_MIN || value > UINT16_MAX) compiler_->Error(SCERR_INTERNAL);
  return static_cast<uint16_t>(value);
}

uint64_t Emitter::Put(hx5_enc encoding, FieldValues fields) const {
  uint64_t bits = 0;
  for (const FieldValue& field : fields) {
    const hx5_bits place = isa_.bits(encoding, field.field);
    if (field.value > place.mask()) compiler_->Error(SCERR_INTERNAL);
    bits |= place.put(field.value);
  }
  return bits;
}

void Emitter::Emit(hx5_enc encoding, uint32_t opcode, FieldValues fields) {
  const hx5_encoding_rec* format = isa_.lookup_encoding(encoding);
  if (!format) compiler_->Error(SCERR_UNSUPPORTED_INSTRUCTION);
  const uint64_t bits = format->match | Put(encoding, {{F::OP, opcode}}) | Put(encoding, fields);
  if (!LiteralFits(encoding, bits)) compiler_->Error(SCERR_INTERNAL);

  words.push_back(static_cast<uint32_t>(bits));
  if (format->size == 8) words.push_back(static_cast<uint32_t>(bits >> 32));
  if (literalPending_) words.push_back(literal_);
  literalPending_ = false;

  if (statistics_) {
    ++statistics_->instructions;
    ++(statistics_->*CounterOf(encoding));
  }
  if (hazards) hazards->Advance(1);
}

bool Emitter::LiteralFits(hx5_enc encoding, uint64_t bits) const {
  const auto field = [&](hx5_field f) { return isa_.bits(encoding, f).get(bits); };
  const uint32_t src0 = field(F::SRC0);
  bool wanted = src0 == kLiteral || field(F::SSRC0) == kLiteral || field(F::SSRC1) == kLiteral;
  switch (encoding) {
    case E::VOP1:
    case E::VOPC:
      wanted |= src0 == kSDWA || src0 == kDPP;
      break;
    case E::VOP2:
      // Some have a constant of their own behind them.
      wanted |= src0 == kSDWA || src0 == kDPP || literalPending_;
      break;
    case E::SOPK:
      wanted = literalPending_;
      break;
    case E::SMRD:
      wanted = field(F::OFFSET) == kLiteral && !field(F::IMM);
      break;
    case E::VOP3:
      return !literalPending_ && !wanted && field(F::SRC1) != kLiteral && field(F::SRC2) != kLiteral;
    default:
      break;
  }
  return wanted == literalPending_;
}

// ---- opcodes ----

uint32_t Emitter::GetHwOpcode(SCOpcode opcode) const {
  const int number = SCOpcodeInfoTable::HwOpcode(opcode, compiler_->targetChip);
  if (number < 0) compiler_->Error(SCERR_UNSUPPORTED_INSTRUCTION);
  return static_cast<uint32_t>(number);
}

// SOPK operations have a k behind the first word of their names, and moves say that they extend the sign.
uint32_t Emitter::MapOpcodeToSopK(hx5_enc encoding, uint32_t opcode) const {
  const hx5_opcode_rec* plain = isa_.get_opcode(encoding, opcode);
  if (!plain) compiler_->Error(SCERR_INTERNAL);
  std::string name = plain->name;
  name.insert(std::min(name.find('_', 2), name.size()), "k");
  if (encoding == E::SOP1) name[name.rfind('_') + 1] = 'i';
  const hx5_opcode_rec* found = isa_.find_opcode(name);
  if (!found) compiler_->Error(SCERR_INTERNAL);
  return found->opcode;
}

uint32_t Emitter::MapOpcodeToVop3(hx5_enc encoding, uint32_t opcode) const {
  hx5_opcode_rec shortForm = {};
  shortForm.encoding = encoding;
  shortForm.opcode = static_cast<uint16_t>(opcode);
  const uint32_t number = isa_.vop3_opcode(shortForm);
  const hx5_opcode_number back = isa_.native_opcode(E::VOP3, number);
  if (back.encoding != encoding || back.opcode != opcode) compiler_->Error(SCERR_INTERNAL);
  return number;
}

bool Emitter::CanMapVOp3OpcodeToVOp2(uint32_t opcode) const {
  return isa_.native_opcode(E::VOP3, opcode).encoding == E::VOP2;
}

uint32_t Emitter::MapVOp3OpcodeToVop2(uint32_t opcode) const {
  if (!CanMapVOp3OpcodeToVOp2(opcode)) compiler_->Error(SCERR_INTERNAL);
  return isa_.native_opcode(E::VOP3, opcode).opcode;
}

// ---- other numbers ----

uint32_t Emitter::MapBufDataFormat(uint32_t format, SCOpcode opcode) {
  if (format != 0) return format < 15 ? format : 0;
  switch (opcode) {
    case op::tbuffer_load_format_x:
    case op::tbuffer_store_format_x:
      return 4;  // 32
    case op::tbuffer_load_format_xy:
    case op::tbuffer_store_format_xy:
      return 11;  // 32_32
    case op::tbuffer_load_format_xyz:
    case op::tbuffer_store_format_xyz:
      return 13;  // 32_32_32
    case op::tbuffer_load_format_xyzw:
    case op::tbuffer_store_format_xyzw:
      return 14;  // 32_32_32_32
    default:
      return 0;
  }
}

uint32_t Emitter::MapBufNumFormat(uint32_t format) {
  // Float, and then unorm, snorm, uscaled, sscaled, uint, sint, float.
  static constexpr uint8_t kFormats[] = {7, 0, 1, 2, 3, 4, 5, 7};
  return kFormats[format & 7];
}

uint32_t Emitter::GetFlatScratchLo() const {
  for (const hx5_enum_rec& row : isa_.names(hx5_enum::sdst_special))
    if (std::string_view(row.name) == "flat_scratch_lo") return row.value;
  compiler_->Error(SCERR_UNSUPPORTED_INSTRUCTION);
}

// ---- the code so far ----

void Emitter::PatchShortBranch(uint32_t position, int32_t offset) {
  if (offset < INT16_MIN || offset > INT16_MAX) compiler_->Error(SCERR_INTERNAL);
  words[position] = (words[position] & 0xffff0000) | static_cast<uint16_t>(offset);
}

void Emitter::PatchShortBranchTo(uint32_t position, uint32_t target) {
  PatchShortBranch(position, static_cast<int32_t>(target - position - 1));
}

void Emitter::ChangeToScalarNOP(uint32_t position) {
  words[position] = isa_.lookup_encoding(E::SOPP)->match |
                    static_cast<uint32_t>(Put(E::SOPP, {{F::OP, GetHwOpcode(op::s_nop)}}));
}

void Emitter::MarkExportDone(uint32_t position) {
  words[position] |= static_cast<uint32_t>(Put(E::EXP, {{F::DONE, 1}}));
}

bool Emitter::IsEXP(uint32_t word) const {
  const hx5_encoding_rec* format = isa_.get_encoding(word);
  return format && format->id == E::EXP;
}

}  // namespace sc
