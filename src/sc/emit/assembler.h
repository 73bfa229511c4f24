#pragma once
#include "sc/emit/emitter.h"
#include "sc/emit/stage_info.h"
#include "sc/ir/cfg.h"
#include "sc/ir/inst_classes.h"

namespace sc {

class DebuggerInterface;

// ---- what the assembler knows about instructions and blocks ----

// For what an instruction waits, whatever registers it touches. Others have none of these.
struct InstAssemblerPhaseData : SCInstPhaseData {
  bool waitAllBefore = false;     // all that was begun
  bool waitLdsBefore = false;     // the data share and scalar memory
  bool writesVcczSource = false;  // a branch asks whether the result is empty

  // Made when the instruction has none yet.
  static InstAssemblerPhaseData& Of(SCInst* inst);
};

struct BlockAssemblerPhaseData : SCBlockPhaseData {
  BlockHazards* hazards = nullptr;  // what is busy at its start; null for nothing
  // Positions in the code.
  uint32_t start = 0;
  uint32_t branch = 0;  // of the control-flow instruction, or of the sequence that takes it far
  bool encoded = false;
};

// False for what only told earlier passes something.
inline bool HasCode(const SCInst* inst) {
  return !inst->Is(op::phi, op::merge) && !inst->Has(SCINST_NO_CODE);
}

// ---- the assembler ----

// Turns the finished graph into machine code: GenerateAssembly walks the blocks, and each instruction is
// encoded by the function of its class.
//
//   void Assembler::AssembleVectorOp3(SCInstVectorAlu* inst) {
//     emitter.EmitVOp3(emitter.GetHwOpcode(inst->Opcode()), EncodeVDst8(inst, 0), EncodeSrc9(inst, 0),
//                        EncodeSrc9(inst, 1), EncodeSrc9(inst, 2), EncodeModifiers(inst));
//   }
//
// What can't be encoded ends the compile.
class Assembler {
 public:
  explicit Assembler(CompilerBase* compiler);

  // The whole assembly: code and register counts are in the shader info afterwards.
  void GenerateAssembly();

  // ---- one instruction ----

  // By the function of its class.
  void AssembleInst(SCInst* inst);

  // AssembleVectorOp1, AssembleUbufLoad ...: one for each class, with the type that holds its
  // instructions. They only encode: the driver sees to the hazards before and after them.
#define SC_CLASS(name, fields, ...) void Assemble##name(fields* inst);
#include "sc/ir/inst_classes.def"
#undef SC_CLASS

  // Writes an export of colour or depth to `out`, packed as the format wants it. All formats take equally
  // many words, so that one may take another's place: exports.cpp.
  void GenerateCompressedExport(Emitter& out, const SCInstExport* inst, SPI_SHADER_EX_FORMAT format);

  // ---- operands as the fields of instructions have them: operands.cpp ----

  // These functions count the registers that the code uses. Source i may be a part of its operand.

  uint32_t EncodeSSrc8(const SCInst* inst, uint32_t i);  // scalar registers and constants
  uint32_t EncodeSSrc7(const SCInst* inst, uint32_t i);  // scalar registers
  uint32_t EncodeSSrc6(const SCInst* inst, uint32_t i);  // two of them, from an even number on
  uint32_t EncodeSSrc5(const SCInst* inst, uint32_t i);  // four, from a multiple of four on
  uint32_t EncodeVSrc8(const SCInst* inst, uint32_t i);  // vector registers
  uint32_t EncodeSrc9(const SCInst* inst, uint32_t i);   // whatever vector instructions can read
  uint32_t EncodeSDst7(const SCInst* inst, uint32_t i);
  // A lane mask; VCC when the instruction has no such destination.
  uint32_t EncodeSDstBool(const SCInst* inst, uint32_t i);
  uint32_t EncodeVDst8(const SCInst* inst, uint32_t i);
  uint32_t EncodeDstExp(const SCInst* inst);  // an export's target

  // A constant's code, or the code for a literal, which the emitter gets.
  uint32_t EncodeImm32(uint32_t value);

  // Modifiers of the sources from `first` on, and of the result.
  Vop3Modifiers EncodeModifiers(const SCInstVectorAlu* inst, uint32_t first = 0);

  // Give the emitter the word that makes the next instruction read or write parts of registers, or read other
  // lanes, and return the code that stands in place of source 0.
  uint32_t EncodeSDWA(const SCInstVectorAlu* inst);
  uint32_t EncodeDPP(const SCInstVectorAlu* inst);

  // ---- for the functions of the classes: assembler.cpp ----

  uint32_t HwOpcode(SCOpcode opcode) const { return emitter.GetHwOpcode(opcode); }
  uint32_t HwOpcode(const SCInst* inst) const { return emitter.GetHwOpcode(inst->Opcode()); }

  void EmitSNop(int waitStates);
  // Goes to the instruction's label, or calls it, over any distance. Destination 0 is the pair of scalar
  // registers that it takes.
  void EmitGetPCAddAndSwap(const SCInst* inst);
  static constexpr int kFarBranchWords = 5;  // of that code
  // The same, and notes where the code begins as the place of the block's branch.
  void EmitFarBranch(const SCInst* inst);  // scalar_alu.cpp
  // Nothing but waits stands between the instruction and the program's end.
  static bool FollowedByEndPgm(const SCInst* inst);

  void SetMaxVRegs(const SCOperand* operand);
  void SetMaxSRegs(const SCOperand* operand);
  void SetMaxRegsSubrDescriptor(const SubrDescriptor& subr);
  // Notes whether a program input that is read is the primitive's id.
  void MarkPrimId(const SCOperand* operand);

  BlockAssemblerPhaseData& BlockData() const { return *block->Data<BlockAssemblerPhaseData>(); }

  // ---- ways out of the compile; the client gets the message, with the operand in place of %s ----

  [[noreturn]] void FatalError(const char* message);
  [[noreturn]] void BadOperand(const char* message, const SCOperand* operand);
  [[noreturn]] void BadInstruction(const char* message, const SCInst* inst);
  void Assert(bool condition, const char* message) {
    if (!condition) FatalError(message);
  }

  // ---- state ----

  CompilerBase* const compiler;
  SCCFG* const cfg;
  const TargetInfo& target;
  SCShaderInfo* const shaderInfo;
  Emitter emitter;

  SCBlock* block = nullptr;  // whose instructions are being encoded
  uint32_t vgprCount = 0;
  uint32_t sgprCount = 0;
  bool readsPrimitiveId = false;
  Vector<uint32_t> exitBranches;  // positions of branches to the main program's end

  // The last exports, which tell the hardware that no more will come. Positions, -1 for none.
  int32_t positionExport = -1;
  int32_t depthExport = -1;
  int32_t colorTarget = -1;  // of the last colour export, unless depth was exported after it

 private:
  void InsertFetchShaderCall();
  void UpdateExecMaskBeforeLastExport();
  void EncodeBlocks();
  void EncodeBlock(SCBlock* block);
  void EncodeInst(SCInst* inst);
  void NoteLine(const SCInst* inst);
  void AlignLongInsts(const SCInst* inst);
  void FixBranches();
  void FixFarBranch(uint32_t position, uint32_t target, bool mayBeShort);
  void FixExitBranches();
  void SetOpcode(uint32_t position, hx5_enc encoding, SCOpcode opcode);
  void MarkLastExports();
  void StoreCode();
  void CountRegisters();

  // What the chip doesn't wait for by itself: hazard_waits.cpp.
  void AwaitResultRegisters(const SCInst* inst);
  void AwaitSources(const SCInst* inst);
  void MarkOperands(const SCInst* inst);
  void AwaitOperandsBehind(const SCInst* branch);

  DebuggerInterface* debugger_ = nullptr;  // while blocks are encoded, if debug information is wanted
  uint32_t lastLine_ = 0;
  bool behindBarrier_ = false;

  uint32_t EncodeSSrcRegisters(const SCInst* inst, uint32_t i, uint32_t alignment, const char* noRegister,
                               const char* misaligned = nullptr);
  uint32_t EncodeImmediate(const SCInst* inst, uint32_t i);
  uint32_t EncodeResultShift(const SCInstVectorAlu* inst);
  uint32_t EncodeDppCtrl(const SCInstVectorAlu* inst);
};

// ---- steps before the code is encoded ----

// Makes accesses with a memory order and scope wait, bypass caches and invalidate them as the order demands.
void ExpandAtomicOpsForHSA(CompilerBase* compiler);
// Removes all s_waitcnt and puts in those that the code needs.
void InsertWaitcnt(CompilerBase* compiler);
// Makes buffer accesses that ask for it compare their scalar offset with the buffer's size: beyond it, stores
// are skipped and loads give zeros.
void InsertRangeChecks(CompilerBase* compiler);

// A compile's step: the whole assembly.
void Assemble(CompilerBase& compiler, PassState& state);

}  // namespace sc
