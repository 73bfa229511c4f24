// Pointers of the large model have 64 bits, but group and private memory need only the low 32. The low half
// of a sum or product depends on nothing but its operands' low halves, so such addresses are computed again
// in 32 bits.
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/target.h"

namespace llvm::HSAIL {
namespace {

class Narrower {
 public:
  explicit Narrower(MachineFunction& function)
      : registers_(function.getRegInfo()), instructions_(*subtargetOf(function).getInstrInfo()) {}

  // It is defined right behind the wide value, so it serves all of that value's readers.
  Register lowHalfOf(Register wide, unsigned depth = 0) {
    if (const Register known = lowHalves_.lookup(wide)) return known;
    const Register low = compute(*registers_.getVRegDef(wide), wide, depth);
    registers_.clearKillFlags(low);
    return lowHalves_[wide] = low;
  }

 private:
  static constexpr unsigned kMaxDepth = 6;

  Register compute(MachineInstr& definition, Register wide, unsigned depth) {
    const auto source = [&](unsigned i) { return definition.getOperand(i).getReg(); };
    const auto low = [&](unsigned i) { return lowHalfOf(source(i), depth + 1); };
    switch (depth < kMaxDepth ? definition.getOpcode() : unsigned{TargetOpcode::PHI}) {
      case cvt_u64_u32:
      case cvt_s64_s32:
        return source(1);
      case TargetOpcode::COPY:
        return low(1);
      case mov_i_b64:
        return define(definition, mov_i_b32).addImm(Lo_32(definition.getOperand(1).getImm())).getReg(0);
      case add_u64:
        return define(definition, add_u32, {low(1), low(2)}).getReg(0);
      case sub_u64:
        return define(definition, sub_u32, {low(1), low(2)}).getReg(0);
      case mul_u64:
        return define(definition, mul_u32, {low(1), low(2)}).getReg(0);
      case mad_u64:
        return define(definition, mad_u32, {low(1), low(2), low(3)}).getReg(0);
      case shl_u64:
        if (isBelow32(source(2))) return define(definition, shl_u32, {low(1), source(2)}).getReg(0);
    }
    return define(definition, cvt_u32_u64, {wide}).getReg(0);
  }

  bool isBelow32(Register count) const {
    const MachineInstr& definition = *registers_.getVRegDef(count);
    return definition.getOpcode() == mov_i_b32 && definition.getOperand(1).getImm() < 32;
  }

  MachineInstrBuilder define(MachineInstr& behind, unsigned opcode,
                             std::initializer_list<Register> sources = {}) {
    MachineBasicBlock& block = *behind.getParent();
    const auto at = behind.isPHI() ? block.getFirstNonPHI() : std::next(MachineBasicBlock::iterator(behind));
    const auto made = BuildMI(block, at, behind.getDebugLoc(), instructions_.get(opcode),
                              registers_.createVirtualRegister(&GPR32RegClass));
    for (const Register source : sources) {
      registers_.clearKillFlags(source);
      made.addReg(source);
    }
    return made;
  }

  MachineRegisterInfo& registers_;
  const HSAILInstrInfo& instructions_;
  DenseMap<Register, Register> lowHalves_;
};

}  // namespace

bool resizeLocalPointers(MachineFunction& function) {
  Narrower narrower(function);
  bool changed = false;
  for (MachineBasicBlock& block : function) {
    for (MachineInstr& instruction : block) {
      if (!isAccess(instruction)) continue;
      const int64_t segment = getMemoryOperand(instruction, kSegment).getImm();
      MachineOperand& index = getMemoryOperand(instruction, kIndex);
      if (!index.getReg() || (segment != Brig::BRIG_SEGMENT_GROUP && segment != Brig::BRIG_SEGMENT_PRIVATE))
        continue;
      index.setReg(narrower.lowHalfOf(index.getReg()));
      index.setIsKill(false);
      changed = true;
    }
  }
  return changed;
}

}  // namespace llvm::HSAIL
