#pragma once
#include <initializer_list>

#include "hx5/isa.h"
#include "sc/emit/hazards.h"

namespace sc {

using namespace hx5;  // the encoder speaks in the words of the instruction tables

// Codes of sources, beside those of scalar registers.
namespace sc_source {
constexpr uint32_t kVcc = TargetInfo::GetVccSGPRId(), kM0 = TargetInfo::GetM0SGPRId(),
                   kExec = TargetInfo::GetExecMaskSGPRId(), kScc = 253, kMinusOne = 193;
// These need a word behind the instruction.
constexpr uint32_t kSDWA = 249, kDPP = 250, kLiteral = TargetInfo::kLiteral;
constexpr uint32_t Constant(uint32_t value) { return 128 + value; }  // up to 64
constexpr uint32_t V(uint32_t reg) { return 256 + reg; }             // a vector register
}  // namespace sc_source

// The value of one bit field of an instruction.
struct FieldValue {
  hx5_field field;
  uint32_t value;
};
using FieldValues = std::initializer_list<FieldValue>;

// What the long form of vector instructions can do to sources and result.
struct Vop3Modifiers {
  uint32_t abs = 0;  // a bit for each source
  uint32_t neg = 0;
  uint32_t omod = 0;
  bool clamp = false;
};

// Writes machine code, an instruction at a call, from the numbers that stand in its fields: registers and
// codes of constants, as the assembler's Encode functions give them.
//
//   using F = hx5_field;
//   emitter.EmitVOp2(emitter.GetHwOpcode(op::v_add_f32), vdst, src0, vsrc1);
//   emitter.EmitFLAT(emitter.GetHwOpcode(op::flat_store_dword), {{F::VADDR, 2}, {F::VDATA, 1}, {F::GLC,
//   1}});
//
// Fields that aren't named are 0. What the instruction can't hold ends the compile: a value that is too large
// for its field, one for a field that the chip lacks, a literal that has no place.
class Emitter {
 public:
  // The statistics and the hazards may be left out, for code that isn't part of the shader itself.
  Emitter(CompilerBase* compiler, Arena* arena, SingleShaderStats* statistics = nullptr);

  // ---- instructions ----

  void EmitSOp1(uint32_t opcode, uint32_t sdst, uint32_t ssrc0);
  void EmitSOp2(uint32_t opcode, uint32_t sdst, uint32_t ssrc0, uint32_t ssrc1);
  void EmitSOpK(uint32_t opcode, uint32_t sdst, int32_t simm16);
  void EmitSOpC(uint32_t opcode, uint32_t ssrc0, uint32_t ssrc1);
  void EmitSOpP(uint32_t opcode, int32_t simm16 = 0);
  // Scalar memory with an offset in bytes, or in a register. SBASE is half the first register's number.
  void EmitSMEMO(uint32_t opcode, uint32_t sdst, uint32_t sbase, uint32_t offset);
  void EmitSMEMX(uint32_t opcode, uint32_t sdst, uint32_t sbase, uint32_t offsetRegister);

  void EmitVOp1(uint32_t opcode, uint32_t vdst, uint32_t src0);
  void EmitVOp2(uint32_t opcode, uint32_t vdst, uint32_t src0, uint32_t vsrc1);
  void EmitVOpC(uint32_t opcode, uint32_t src0, uint32_t vsrc1);
  void EmitVOp3(uint32_t opcode, uint32_t vdst, uint32_t src0, uint32_t src1, uint32_t src2 = 0,
                const Vop3Modifiers& modifiers = {});
  // With a second, scalar result.
  void EmitVOp3S(uint32_t opcode, uint32_t vdst, uint32_t sdst, uint32_t src0, uint32_t src1,
                 uint32_t src2 = 0, const Vop3Modifiers& modifiers = {});
  void EmitVINTRP(uint32_t opcode, uint32_t vdst, uint32_t vsrc, uint32_t attribute, uint32_t channel);

  // The data share: one offset and one value, two offsets and two values, one offset and two values.
  void EmitDS(uint32_t opcode, bool gds, uint32_t vdst, uint32_t addr, uint32_t offset, uint32_t data0);
  void EmitDS2(uint32_t opcode, bool gds, uint32_t vdst, uint32_t addr, uint32_t offset0, uint32_t offset1,
               uint32_t data0, uint32_t data1);
  void EmitDSA(uint32_t opcode, bool gds, uint32_t vdst, uint32_t addr, uint32_t offset, uint32_t data0,
               uint32_t data1);
  void EmitMUBUF(uint32_t opcode, FieldValues fields);
  void EmitMTBUF(uint32_t opcode, FieldValues fields);
  void EmitMIMG(uint32_t opcode, FieldValues fields);
  void EmitFLAT(uint32_t opcode, FieldValues fields);
  void EmitEXP(FieldValues fields);

  // The 32 bits that follow the next instruction, which has to have a source with the code for a literal. Its
  // sources may share them.
  void SetLiteral(uint32_t value);
  // The same for the words that choose parts of registers (hx5_enc::SDWA) or other lanes (hx5_enc::DPP).
  void SetExtraWord(hx5_enc format, FieldValues fields);

  // ---- opcodes ----

  // The chip's number of an operation. Ends the compile when there is none.
  uint32_t GetHwOpcode(SCOpcode opcode) const;
  // The number of the operation that does the same with a 16-bit constant: for s_mov_b32 and s_cmov_b32, for
  // s_add_i32 and s_mul_i32, and for compares of integers.
  uint32_t MapSOp1OpcodeToSopK(uint32_t opcode) const { return MapOpcodeToSopK(hx5_enc::SOP1, opcode); }
  uint32_t MapSOp2OpcodeToSopK(uint32_t opcode) const { return MapOpcodeToSopK(hx5_enc::SOP2, opcode); }
  uint32_t MapSOpCOpcodeToSopK(uint32_t opcode) const { return MapOpcodeToSopK(hx5_enc::SOPC, opcode); }
  // From a number in a short encoding to that in the long one.
  uint32_t MapVOpCOpcodeToVop3(uint32_t opcode) const { return MapOpcodeToVop3(hx5_enc::VOPC, opcode); }
  uint32_t MapVOp1OpcodeToVop3(uint32_t opcode) const { return MapOpcodeToVop3(hx5_enc::VOP1, opcode); }
  uint32_t MapVOp2OpcodeToVop3(uint32_t opcode) const { return MapOpcodeToVop3(hx5_enc::VOP2, opcode); }
  uint32_t MapVInterpOpcodeToVop3(uint32_t opcode) const { return MapOpcodeToVop3(hx5_enc::VINTRP, opcode); }
  // And back, for those that have a short encoding with two sources.
  bool CanMapVOp3OpcodeToVOp2(uint32_t opcode) const;
  uint32_t MapVOp3OpcodeToVop2(uint32_t opcode) const;

  // ---- other numbers ----

  // From the IR's buffer formats to the chip's. Data format 0 stands for the one that the operation implies.
  static uint32_t MapBufDataFormat(uint32_t format, SCOpcode opcode);
  static uint32_t MapBufNumFormat(uint32_t format);
  // The scalar registers that hold the flat scratch base. Ends the compile when the chip has none.
  uint32_t GetFlatScratchLo() const;
  uint32_t GetFlatScratchHi() const { return GetFlatScratchLo() + 1; }

  // ---- the code so far ----

  // Positions count words from the code's start.
  uint32_t Position() const { return words.size(); }

  // Lets a branch lead `offset` words beyond the word that follows it.
  void PatchShortBranch(uint32_t position, int32_t offset);
  void PatchShortBranchTo(uint32_t position, uint32_t target);
  void ChangeToScalarNOP(uint32_t position);
  void MarkExportDone(uint32_t position);
  bool IsEXP(uint32_t word) const;

  const hx5_isa& isa() const { return isa_; }

  Vector<uint32_t> words;
  BlockHazards* hazards = nullptr;  // of the block that is being encoded; every instruction lets time go by

 private:
  uint32_t MapOpcodeToSopK(hx5_enc encoding, uint32_t opcode) const;
  uint32_t MapOpcodeToVop3(hx5_enc encoding, uint32_t opcode) const;
  bool Has(hx5_enc encoding) const { return isa_.lookup_encoding(encoding) != nullptr; }
  uint32_t Simm16(int32_t value) const;
  uint64_t Put(hx5_enc encoding, FieldValues fields) const;
  void Emit(hx5_enc encoding, uint32_t opcode, FieldValues fields);
  // Whether a word behind the instruction is pending exactly when the instruction wants one.
  bool LiteralFits(hx5_enc encoding, uint64_t bits) const;

  CompilerBase* const compiler_;
  const hx5_isa& isa_;
  SingleShaderStats* const statistics_;
  bool literalPending_ = false;
  uint32_t literal_ = 0;
};

}  // namespace sc
