#pragma once
#include "hsail_asm/brig.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"

// The registers and instructions of instructions.td, and what LLVM's passes ask about them.
#define GET_REGINFO_ENUM
#define GET_REGINFO_HEADER
#include "hsail/register-info.inc"
#define GET_INSTRINFO_ENUM
#define GET_INSTRINFO_HEADER
#include "hsail/instr-info.inc"

namespace llvm {
namespace HSAIL {

struct Settings;

// The type of operands that are a register or an immediate.
constexpr uint8_t OPERAND_SOURCE = MCOI::OPERAND_FIRST_TARGET;

#define GET_Layouts_DECL
#include "hsail/searchable-tables.inc"

struct Format {
  unsigned opcode;
  const char* mnemonic;
  Layouts layout;
};
// Null for LLVM's own opcodes.
const Format* findFormat(unsigned opcode);

// The last operands of loads, stores and `lda`. The base is a variable, a frame index, a name, or 0 for none.
enum MemoryOperand : unsigned { kBase, kIndex, kOffset, kType, kSegment, kWidth, kMemoryOperands };

inline unsigned getLaneCount(const MachineInstr& access) { return access.getNumOperands() - kMemoryOperands; }
template <class Instruction>
auto& getMemoryOperand(Instruction& access, MemoryOperand which) {
  return access.getOperand(getLaneCount(access) + which);
}
// Whether it is a load or a store.
bool isAccess(const MachineInstr& instruction);

constexpr unsigned kMaxLanes = 4;
unsigned getAccessOpcode(bool isStore, bool is64Bit, unsigned lanes = 1);

// The operand of a comparison that holds its BrigCompareOperation.
constexpr unsigned kCompareOperation = 3;

// Kept from the allocator, for the negation of a branch's condition.
constexpr MCPhysReg kScratchCondition = C7;

}  // namespace HSAIL

class HSAILRegisterInfo : public HSAILGenRegisterInfo {
 public:
  explicit HSAILRegisterInfo(const HSAIL::Settings& settings)
      : HSAILGenRegisterInfo(0), settings_(settings) {}

  const MCPhysReg* getCalleeSavedRegs(const MachineFunction*) const override;
  BitVector getReservedRegs(const MachineFunction& function) const override;
  unsigned getRegPressureLimit(const TargetRegisterClass* registers, MachineFunction&) const override;
  Register getFrameRegister(const MachineFunction&) const override { return HSAIL::NoRegister; }
  void eliminateFrameIndex(MachineBasicBlock::iterator access, int, unsigned operand,
                           RegScavenger*) const override;

  // As HSAIL writes it.
  static StringRef getHSAILName(MCRegister reg);
  // Kept from the allocator, for the spills of control registers.
  static MCRegister getScratchRegister(const MachineFunction& function);

 private:
  const HSAIL::Settings& settings_;
};

class HSAILInstrInfo : public HSAILGenInstrInfo {
 public:
  explicit HSAILInstrInfo(const HSAIL::Settings& settings) : settings_(settings) {}

  void copyPhysReg(MachineBasicBlock& block, MachineBasicBlock::iterator at, const DebugLoc& location,
                   MCRegister to, MCRegister from, bool kills) const override;
  void storeRegToStackSlot(MachineBasicBlock& block, MachineBasicBlock::iterator at, Register reg, bool kills,
                           int slot, const TargetRegisterClass* registers,
                           const TargetRegisterInfo*) const override;
  void loadRegFromStackSlot(MachineBasicBlock& block, MachineBasicBlock::iterator at, Register reg, int slot,
                            const TargetRegisterClass* registers, const TargetRegisterInfo*) const override;
  unsigned isLoadFromStackSlot(const MachineInstr& instruction, int& slot) const override;
  unsigned isStoreToStackSlot(const MachineInstr& instruction, int& slot) const override;
  bool expandPostRAPseudo(MachineInstr& instruction) const override;

  // A condition is the branch's register and its opcode.
  bool analyzeBranch(MachineBasicBlock& block, MachineBasicBlock*& taken, MachineBasicBlock*& otherwise,
                     SmallVectorImpl<MachineOperand>& condition, bool mayModify) const override;
  unsigned insertBranch(MachineBasicBlock& block, MachineBasicBlock* taken, MachineBasicBlock* otherwise,
                        ArrayRef<MachineOperand> condition, const DebugLoc& location, int*) const override;
  unsigned removeBranch(MachineBasicBlock& block, int*) const override;
  bool reverseBranchCondition(SmallVectorImpl<MachineOperand>& condition) const override;

  bool shouldSink(const MachineInstr& instruction) const override;
  bool areLoadsFromSameBasePtr(SDNode* first, SDNode* second, int64_t& firstOffset,
                               int64_t& secondOffset) const override;
  bool shouldScheduleLoadsNear(SDNode* first, SDNode*, int64_t firstOffset, int64_t secondOffset,
                               unsigned) const override;

 private:
  const HSAIL::Settings& settings_;
};

}  // namespace llvm
