// Copies, spills and branches, as LLVM's passes ask for them.
#include "llvm_ext/target/instructions.h"

#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/CodeGen/SelectionDAGNodes.h"
#include "llvm_ext/target/codegen.h"
#include "llvm_ext/target/types.h"

#define GET_INSTRINFO_CTOR_DTOR
#include "hsail/instr-info.inc"

namespace llvm {

using namespace Brig;

namespace HSAIL {

#define GET_Formats_IMPL
#include "hsail/searchable-tables.inc"

bool isAccess(const MachineInstr& instruction) {
  // An opcode without an entry in the format table gives null and counts as no access.
  const Format* format = findFormat(instruction.getOpcode());
  return format && (format->layout == Load || format->layout == Store);
}

// Lanes count from 1, and 0 would read outside the table. A store of three 32-bit lanes, (true,
// false, 3), gives st_b32_v3.
unsigned getAccessOpcode(bool isStore, bool is64Bit, unsigned lanes) {
  constexpr unsigned kOpcodes[2][2][kMaxLanes] = {
      {{ld_b32_v1, ld_b32_v2, ld_b32_v3, ld_b32_v4}, {ld_b64_v1, ld_b64_v2, ld_b64_v3, ld_b64_v4}},
      {{st_b32_v1, st_b32_v2, st_b32_v3, st_b32_v4}, {st_b64_v1, st_b64_v2, st_b64_v3, st_b64_v4}}};
  return kOpcodes[isStore][is64Bit][lanes - 1];
}

}  // namespace HSAIL

// ---- copies and spills ----

namespace {

// Without a memory operand: no pass behind the allocator asks what spill code accesses, and large functions
// have hundreds of thousands.
void addSlot(const MachineInstrBuilder& access, int slot, const TargetRegisterClass* registers) {
  // The value's register must already be on the instruction, since these operands follow it: base,
  // index, offset, type, segment and width. A condition register is given the type U32, because
  // expandPostRAPseudo later turns its access into a 32-bit one and leaves these operands as they
  // are.
  access.addFrameIndex(slot)
      .addReg(HSAIL::NoRegister)
      .addImm(0)
      .addImm(registers == &HSAIL::GPR64RegClass ? BRIG_TYPE_U64 : BRIG_TYPE_U32)
      .addImm(BRIG_SEGMENT_SPILL)
      .addImm(access->mayStore() ? BRIG_WIDTH_NONE : BRIG_WIDTH_1);
}

unsigned spillOpcode(bool isStore, const TargetRegisterClass* registers) {
  // These two are pseudo instructions, which expandPostRAPseudo replaces once registers have been
  // allocated.
  if (registers == &HSAIL::CRRegClass) return isStore ? HSAIL::st_b1 : HSAIL::ld_b1;
  return HSAIL::getAccessOpcode(isStore, registers == &HSAIL::GPR64RegClass);
}

// Gives the register that is spilled or reloaded, or 0 if the instruction is something else; slot
// is set only in the first case. The opcode alone doesn't decide, since ordinary loads and stores
// use the same ones. The base must still be a frame index, and the segment must be the spill
// segment.
unsigned spilledRegister(const MachineInstr& instruction, bool isStore, int& slot) {
  const auto spills = [&](const TargetRegisterClass* registers) {
    return instruction.getOpcode() == spillOpcode(isStore, registers);
  };
  if (!spills(&HSAIL::CRRegClass) && !spills(&HSAIL::GPR32RegClass) && !spills(&HSAIL::GPR64RegClass))
    return 0;
  const MachineOperand& base = getMemoryOperand(instruction, HSAIL::kBase);
  if (!base.isFI() || getMemoryOperand(instruction, HSAIL::kSegment).getImm() != BRIG_SEGMENT_SPILL) return 0;
  slot = base.getIndex();
  return instruction.getOperand(0).getReg();
}

}  // namespace

void HSAILInstrInfo::copyPhysReg(MachineBasicBlock& block, MachineBasicBlock::iterator at,
                                 const DebugLoc& location, MCRegister to, MCRegister from, bool kills) const {
  // The destination alone chooses the move, and whatever is in neither general class is taken for
  // a condition register. The source must be of the same kind.
  const unsigned opcode = HSAIL::GPR32RegClass.contains(to)   ? HSAIL::mov_r_b32
                          : HSAIL::GPR64RegClass.contains(to) ? HSAIL::mov_r_b64
                                                              : HSAIL::mov_r_b1;
  BuildMI(block, at, location, get(opcode), to).addReg(from, getKillRegState(kills));
}

void HSAILInstrInfo::storeRegToStackSlot(MachineBasicBlock& block, MachineBasicBlock::iterator at,
                                         Register reg, bool kills, int slot,
                                         const TargetRegisterClass* registers,
                                         const TargetRegisterInfo*) const {
  addSlot(
      BuildMI(block, at, DebugLoc(), get(spillOpcode(true, registers))).addReg(reg, getKillRegState(kills)),
      slot, registers);
}

void HSAILInstrInfo::loadRegFromStackSlot(MachineBasicBlock& block, MachineBasicBlock::iterator at,
                                          Register reg, int slot, const TargetRegisterClass* registers,
                                          const TargetRegisterInfo*) const {
  addSlot(BuildMI(block, at, DebugLoc(), get(spillOpcode(false, registers)), reg), slot, registers);
}

unsigned HSAILInstrInfo::isLoadFromStackSlot(const MachineInstr& instruction, int& slot) const {
  return spilledRegister(instruction, false, slot);
}

unsigned HSAILInstrInfo::isStoreToStackSlot(const MachineInstr& instruction, int& slot) const {
  return spilledRegister(instruction, true, slot);
}

// A condition goes through memory as a 32-bit number in the scratch register. A store gets a
// conversion before it, a load one behind it. The pseudo instruction itself is changed in place
// into the 32-bit access, so its slot operands remain valid. The scratch register is overwritten
// and must hold nothing that is still needed.
bool HSAILInstrInfo::expandPostRAPseudo(MachineInstr& instruction) const {
  const bool isStore = instruction.getOpcode() == HSAIL::st_b1;
  if (!isStore && instruction.getOpcode() != HSAIL::ld_b1) return false;
  MachineBasicBlock& block = *instruction.getParent();
  MachineOperand& value = instruction.getOperand(0);
  // Read before setReg below replaces it, since the conversion still needs the original register.
  const Register condition = value.getReg();
  const Register scratch = HSAILRegisterInfo::getScratchRegister(*block.getParent());
  if (isStore)
    BuildMI(block, instruction, DebugLoc(), get(HSAIL::cvt_u32_b1), scratch).addReg(condition);
  else
    BuildMI(block, std::next(instruction.getIterator()), DebugLoc(), get(HSAIL::cvt_b1_u32), condition)
        .addReg(scratch);
  instruction.setDesc(get(HSAIL::getAccessOpcode(isStore, false)));
  value.setReg(scratch);
  return true;
}

// ---- branches ----

bool HSAILInstrInfo::analyzeBranch(MachineBasicBlock& block, MachineBasicBlock*& taken,
                                   MachineBasicBlock*& otherwise, SmallVectorImpl<MachineOperand>& condition,
                                   bool mayModify) const {
  // LLVM expects true when a block's end can't be understood, so the result reads the wrong way
  // round without this name.
  constexpr bool kUnknown = true;
  if (!settings_.branchAnalysis) return kUnknown;
  bool hasJumped = false;
  for (MachineInstr& instruction : make_early_inc_range(block.terminators())) {
    if (instruction.isDebugInstr()) continue;
    // When it moves blocks, LLVM's branch folder may leave a jump behind a jump, which isn't valid HSAIL.
    if (hasJumped && mayModify) {
      // For "branch A, branch B" the first jump has set the target to A, and the second can't be
      // reached. Callers that don't allow changes get kUnknown for such a block.
      instruction.eraseFromParent();
      continue;
    }
    // A terminator that is no branch, such as a return, makes the whole block unknown.
    if (!instruction.isBranch() || hasJumped) return kUnknown;
    // A jump on its own gives the taken target; behind a conditional branch it gives the other
    // one. A block without terminators leaves both targets as they came and counts as understood,
    // which means that it falls through.
    if (instruction.isUnconditionalBranch()) {
      (condition.empty() ? taken : otherwise) = instruction.getOperand(0).getMBB();
      hasJumped = true;
    } else if (condition.empty()) {
      // The condition is always this pair: the register, then the opcode of the branch as a
      // number. insertBranch and reverseBranchCondition rely on that order.
      condition.append({instruction.getOperand(0), MachineOperand::CreateImm(instruction.getOpcode())});
      taken = instruction.getOperand(1).getMBB();
    } else {
      return kUnknown;
    }
  }
  return !kUnknown;
}

unsigned HSAILInstrInfo::insertBranch(MachineBasicBlock& block, MachineBasicBlock* taken,
                                      MachineBasicBlock* otherwise, ArrayRef<MachineOperand> condition,
                                      const DebugLoc& location, int*) const {
  // Without a condition this is a plain jump, and taken must not be null. The result is the number
  // of branches added, as LLVM expects.
  if (condition.empty()) {
    BuildMI(&block, location, get(HSAIL::branch)).addMBB(taken);
    return 1;
  }
  // The opcode comes back out of the condition, so a reversed condition needs no other handling.
  // The undefined flag is carried over, but a kill flag is not.
  BuildMI(&block, location, get(condition[1].getImm()))
      .addReg(condition[0].getReg(), getUndefRegState(condition[0].isUndef()))
      .addMBB(taken);
  // Without a second target, control falls through to the next block.
  if (!otherwise) return 1;
  BuildMI(&block, location, get(HSAIL::branch)).addMBB(otherwise);
  return 2;
}

unsigned HSAILInstrInfo::removeBranch(MachineBasicBlock& block, int*) const {
  unsigned count = 0;
  // The iterator moves on before the instruction is erased. Every branch among the terminators
  // goes, while others stay.
  for (MachineInstr& instruction : make_early_inc_range(block.terminators())) {
    if (!instruction.isBranch()) continue;
    instruction.eraseFromParent();
    ++count;
  }
  return count;
}

// As LLVM has it, true means that the condition could not be reversed. Otherwise only the opcode
// in the pair changes, and the register stays the same.
bool HSAILInstrInfo::reverseBranchCondition(SmallVectorImpl<MachineOperand>& condition) const {
  if (!settings_.branchReversal) return true;
  condition[1].setImm(condition[1].getImm() == HSAIL::branch_cond ? HSAIL::branch_unless
                                                                  : HSAIL::branch_cond);
  return false;
}

// ---- the order of instructions ----

namespace {

// True if each reader sits in a block whose only predecessor is the instruction's own. A reader in
// a block where paths meet, a phi there included, makes it false. An instruction whose results
// nobody reads passes, and debug instructions don't count as readers.
bool isReadOnlyInBranches(const MachineInstr& instruction) {
  const MachineBasicBlock* block = instruction.getParent();
  const MachineRegisterInfo& registers = instruction.getMF()->getRegInfo();
  return all_of(instruction.defs(), [&](const MachineOperand& def) {
    return all_of(registers.use_nodbg_instructions(def.getReg()), [&](const MachineInstr& reader) {
      const MachineBasicBlock* branch = reader.getParent();
      return branch->pred_size() == 1 && *branch->pred_begin() == block;
    });
  });
}

}  // namespace

// Behind a branch, an instruction may be spared. Farther down it would only keep its sources alive, and all
// that is computed between two ifs could end up behind the second.
bool HSAILInstrInfo::shouldSink(const MachineInstr& instruction) const {
  // None of these sinks. But LLVM asks here first, and only notes what changes memory if the answer is yes.
  // Else it would take loads past it.
  if (instruction.mayStore() || instruction.hasUnmodeledSideEffects()) return true;
  if (!settings_.moveKernargs && isOneOf(instruction.getOpcode(), HSAIL::ld_param_b32, HSAIL::ld_param_b64))
    return false;
  // Work-items leave a loop in different iterations, so behind it they no longer share an address.
  if (instruction.mayLoad() && HSAIL::getMemoryOperand(instruction, HSAIL::kWidth).getImm() != BRIG_WIDTH_1)
    return false;
  return isReadOnlyInBranches(instruction);
}

// Whether a vector of such loads can reach from one offset to the other.
static bool areNear(SDNode* load, int64_t firstOffset, int64_t secondOffset) {
  // The subtraction is unsigned, so a second offset below the first wraps round to a huge distance
  // and fails. With four lanes of 4 bytes the limit is 16: from 0 to 12 is near, from 12 to 0 is
  // not. The load must have a memory operand, since its size is read from there.
  const uint64_t size = cast<MachineSDNode>(load)->memoperands().front()->getSize();
  return uint64_t(secondOffset) - uint64_t(firstOffset) <= HSAIL::kMaxLanes * size;
}

// Loads of neighbouring elements stay together, where they can become one. LLVM compares each load with all
// that this admits, so it mustn't admit thousands.
bool HSAILInstrInfo::areLoadsFromSameBasePtr(SDNode* first, SDNode* second, int64_t& firstOffset,
                                             int64_t& secondOffset) const {
  // Equal opcodes also ensure that the second node is a machine node, as the first is known to be
  // one.
  if (!first->isMachineOpcode() || first->getOpcode() != second->getOpcode()) return false;
  if (!isOneOf(first->getMachineOpcode(), HSAIL::ld_b32_v1, HSAIL::ld_b64_v1)) return false;
  // areNear takes the first memory operand without looking whether there is one.
  if (!cast<MachineSDNode>(first)->memoperands().size()) return false;
  for (const unsigned same : {HSAIL::kBase, HSAIL::kIndex, HSAIL::kType, HSAIL::kSegment})
    if (first->getOperand(same) != second->getOperand(same)) return false;
  // Both offsets are set even when the loads turn out to be too far apart. The caller may pass the
  // loads in either order, so the distance is tried both ways.
  firstOffset = cast<ConstantSDNode>(first->getOperand(HSAIL::kOffset))->getSExtValue();
  secondOffset = cast<ConstantSDNode>(second->getOperand(HSAIL::kOffset))->getSExtValue();
  return areNear(first, firstOffset, secondOffset) || areNear(first, secondOffset, firstOffset);
}

// Checks one direction only, so the second offset must not be below the first. The number of loads
// already grouped is ignored; the distance alone sets the limit.
bool HSAILInstrInfo::shouldScheduleLoadsNear(SDNode* first, SDNode*, int64_t firstOffset,
                                             int64_t secondOffset, unsigned) const {
  return areNear(first, firstOffset, secondOffset);
}

}  // namespace llvm
