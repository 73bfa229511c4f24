// The budget of registers, and the places of frame objects.
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm_ext/target/function_info.h"
#include "llvm_ext/target/target.h"

#define GET_REGINFO_TARGET_DESC
#include "hsail/register-info.inc"

namespace llvm {

// ---- registers ----

namespace {

// A function has 64 pairs of register slots. A pair makes two 32-bit registers or one of 64 bits.
constexpr unsigned kPairs = 64;
constexpr unsigned kFewestPairs = 8;

// The kind that has few values gives up what it can't use.
unsigned chooseRegisterCut(const MachineRegisterInfo& values) {
  unsigned wide = 0;
  for (unsigned i = 0; i < values.getNumVirtRegs(); ++i)
    wide += values.getRegClassOrNull(Register::index2VirtReg(i)) == &HSAIL::GPR64RegClass;
  const unsigned narrow = values.getNumVirtRegs() - wide;
  constexpr unsigned kHalf = kPairs / 2;
  if (wide < kHalf && narrow > kPairs) return std::min(kPairs - wide, kPairs - kFewestPairs);
  if (narrow < kPairs && wide > kHalf) return std::max(kFewestPairs, (narrow + 1) / 2);
  return kHalf;
}

unsigned registerCutOf(const MachineFunction& function) {
  std::optional<unsigned>& cut = function.getInfo<HSAILMachineFunctionInfo>()->registerCut;
  if (!cut) cut = chooseRegisterCut(function.getRegInfo());
  return *cut;
}

}  // namespace

const MCPhysReg* HSAILRegisterInfo::getCalleeSavedRegs(const MachineFunction*) const {
  static constexpr MCPhysReg kNone[] = {HSAIL::NoRegister};
  return kNone;
}

MCRegister HSAILRegisterInfo::getScratchRegister(const MachineFunction& function) {
  return HSAIL::GPR32RegClass.getRegister(2 * registerCutOf(function) - 1);
}

BitVector HSAILRegisterInfo::getReservedRegs(const MachineFunction& function) const {
  const unsigned cut = registerCutOf(function);
  BitVector reserved(getNumRegs());
  for (const MCPhysReg reg : drop_begin(HSAIL::GPR32RegClass, 2 * cut)) reserved.set(reg);
  for (const MCPhysReg reg : drop_begin(HSAIL::GPR64RegClass, kPairs - cut)) reserved.set(reg);
  reserved.set(getScratchRegister(function));
  reserved.set(HSAIL::kScratchCondition);
  return reserved;
}

unsigned HSAILRegisterInfo::getRegPressureLimit(const TargetRegisterClass* registers,
                                                MachineFunction&) const {
  if (registers == &HSAIL::GPR32RegClass) return settings_.pressureLimit32;
  return registers == &HSAIL::GPR64RegClass ? settings_.pressureLimit64 : 0;
}

StringRef HSAILRegisterInfo::getHSAILName(MCRegister reg) {
  static const auto names = [] {
    std::array<std::string, HSAIL::NUM_TARGET_REGS> made;
    for (const auto& [registers, stem] :
         {std::pair(&HSAIL::CRRegClass, "$c"), {&HSAIL::GPR32RegClass, "$s"}, {&HSAIL::GPR64RegClass, "$d"}})
      for (unsigned i = 0; i < registers->getNumRegs(); ++i)
        made[registers->getRegister(i)] = stem + std::to_string(i);
    return made;
  }();
  return names[reg];
}

// ---- frames ----

HSAIL::Stack& HSAILMachineFunctionInfo::stackOf(const MachineFrameInfo& frame, int index) {
  return frame.isSpillSlotObjectIndex(index) ? spillStack : privateStack;
}

namespace {

bool takesFrameAddress(const MachineFunction& function) {
  for (const MachineBasicBlock& block : function)
    for (const MachineInstr& instruction : block)
      if (isOneOf(instruction.getOpcode(), HSAIL::lda_b32, HSAIL::lda_b64) &&
          getMemoryOperand(instruction, HSAIL::kBase).isFI())
        return true;
  return false;
}

}  // namespace

void HSAILFrameLowering::processFunctionBeforeFrameFinalized(MachineFunction& function, RegScavenger*) const {
  const MachineFrameInfo& frame = function.getFrameInfo();
  auto& info = *function.getInfo<HSAILMachineFunctionInfo>();
  // The stack may begin at address 0, and a pointer to an object must not be null.
  if (takesFrameAddress(function)) info.privateStack.size = info.privateStack.alignment.value();
  info.frameOffsets.resize(frame.getObjectIndexEnd());
  for (int index = 0; index < frame.getObjectIndexEnd(); ++index) {
    if (frame.isDeadObjectIndex(index)) continue;
    HSAIL::Stack& stack = info.stackOf(frame, index);
    stack.alignment = std::max(stack.alignment, frame.getObjectAlign(index));
    info.frameOffsets[index] = alignTo(stack.size, frame.getObjectAlign(index));
    stack.size = info.frameOffsets[index] + frame.getObjectSize(index);
  }
}

void HSAILRegisterInfo::eliminateFrameIndex(MachineBasicBlock::iterator access, int, unsigned operand,
                                            RegScavenger*) const {
  MachineFunction& function = *access->getMF();
  auto& info = *function.getInfo<HSAILMachineFunctionInfo>();
  MachineOperand& base = access->getOperand(operand);
  MachineOperand& offset = access->getOperand(operand + HSAIL::kOffset);
  offset.setImm(uint64_t(offset.getImm()) + info.frameOffsets[base.getIndex()]);
  base.ChangeToES(info.stackOf(function.getFrameInfo(), base.getIndex()).name);
}

}  // namespace llvm
