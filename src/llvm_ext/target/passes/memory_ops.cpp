// Within a block, drops the stores that put back what was just loaded or are written over, and joins accesses
// to neighbouring elements. Of a kernel's arguments it loads only the halves that are read.
#include "hsail_asm/names.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/target.h"

namespace llvm::HSAIL {
namespace {

// A load or store of one element that needn't be made just as it was written.
bool isPlainAccess(const MachineInstr& instruction) {
  return isAccess(instruction) && getLaneCount(instruction) == 1 && instruction.hasOneMemOperand() &&
         !instruction.hasOrderedMemoryRef();
}

bool mayChangeMemory(const MachineInstr& instruction) {
  return instruction.mayStore() || instruction.hasUnmodeledSideEffects() || instruction.hasOrderedMemoryRef();
}

bool agree(const MachineInstr& a, const MachineInstr& b, std::initializer_list<MemoryOperand> operands) {
  return all_of(operands, [&](MemoryOperand which) {
    return getMemoryOperand(a, which).isIdenticalTo(getMemoryOperand(b, which));
  });
}

int64_t offsetOf(const MachineInstr* access) { return getMemoryOperand(*access, kOffset).getImm(); }
unsigned sizeOf(const MachineInstr& access) {
  return HSAIL_ASM::getBitSize(getMemoryOperand(access, kType).getImm()) / 8;
}

// ---- dead stores ----

bool eliminateDeadStores(MachineBasicBlock& block) {
  const MachineRegisterInfo& registers = block.getParent()->getRegInfo();
  SmallPtrSet<const MachineInstr*, 16> current;  // the loads since memory last may have changed
  bool changed = false;
  for (MachineInstr& instruction : make_early_inc_range(block)) {
    if (isPlainAccess(instruction) && instruction.mayStore()) {
      const MachineInstr* load = registers.getVRegDef(instruction.getOperand(0).getReg());
      if (current.count(load) && sizeOf(*load) == sizeOf(instruction) &&
          agree(*load, instruction, {kBase, kIndex, kOffset, kSegment})) {
        instruction.eraseFromParent();
        changed = true;
        continue;
      }
    }
    if (mayChangeMemory(instruction))
      current.clear();
    else if (isPlainAccess(instruction))
      current.insert(&instruction);
  }
  return changed;
}

// Those that a later one writes over, as when a vector is stored and then one of its elements.
bool eliminateOverwrittenStores(MachineBasicBlock& block) {
  constexpr size_t kMostKnown = 16;
  SmallVector<const MachineInstr*, kMostKnown> later;  // the stores that nothing may read in front of
  bool changed = false;
  for (MachineInstr& instruction : make_early_inc_range(reverse(block))) {
    if (!isPlainAccess(instruction) || !instruction.mayStore()) {
      if (instruction.mayLoad() || mayChangeMemory(instruction)) later.clear();
      continue;
    }
    if (any_of(later, [&](const MachineInstr* store) {
          return sizeOf(*store) >= sizeOf(instruction) &&
                 agree(*store, instruction, {kBase, kIndex, kOffset, kSegment});
        })) {
      instruction.eraseFromParent();
      changed = true;
    } else if (later.size() < kMostKnown) {
      later.push_back(&instruction);
    }
  }
  return changed;
}

// ---- vectors ----

// Accesses that differ only in their offsets, in the order of the block. They may all be made at once: loads
// where the first one stands, stores where the last one does.
class Run {
 public:
  explicit Run(MachineInstr& first) : members_{&first} {}

  bool take(MachineInstr& access) {
    const MachineInstr& first = *members_.front();
    // A store takes any values of one size, but a load extends those of one type.
    const bool agreeInType =
        access.mayStore() ? sizeOf(access) == sizeOf(first) : agree(access, first, {kType});
    if (access.getOpcode() != first.getOpcode() || !agreeInType ||
        !agree(access, first, {kBase, kIndex, kSegment, kWidth}))
      return false;
    const bool fits = all_of(members_, [&](const MachineInstr* member) {
      const int64_t distance = uint64_t(offsetOf(&access)) - offsetOf(member);
      return distance != 0 && distance % int64_t(sizeOf(first)) == 0;
    });
    if (!fits || members_.size() == kMostMembers) return false;
    members_.push_back(&access);
    return true;
  }

  bool combine() const {
    SmallVector<MachineInstr*, kMostMembers> sorted = members_;
    sort(sorted, [](auto* a, auto* b) { return offsetOf(a) < offsetOf(b); });
    bool changed = false;
    for (ArrayRef<MachineInstr*> rest = sorted; !rest.empty();) {
      Lanes lanes = takeLanes(rest);
      if (lanes.size() == 3) addFourthLane(lanes);
      if (lanes.size() < 2) continue;
      replace(lanes);
      changed = true;
    }
    return changed;
  }

 private:
  static constexpr unsigned kMostMembers = 64;
  // Null for a lane that is loaded only because it lies between others.
  using Lanes = SmallVector<MachineInstr*, kMaxLanes>;

  static Lanes takeLanes(ArrayRef<MachineInstr*>& sorted) {
    const MachineInstr* first = sorted.front();
    Lanes lanes;
    for (; !sorted.empty(); sorted = sorted.drop_front()) {
      const uint64_t lane = (uint64_t(offsetOf(sorted.front())) - offsetOf(first)) / sizeOf(*first);
      if (lane >= kMaxLanes || (lane > lanes.size() && first->mayStore())) break;
      lanes.resize(lane);
      lanes.push_back(sorted.front());
    }
    return lanes;
  }

  // A vector of four bytes or shorts is loaded as a whole faster than in pieces.
  static void addFourthLane(Lanes& lanes) {
    const MachineInstr& lowest = *lanes.front();
    const MachineMemOperand& memory = *lowest.memoperands().front();
    if (lowest.mayStore() || sizeOf(lowest) >= 4 || !memory.getValue()) return;
    const auto* vector =
        dyn_cast<FixedVectorType>(memory.getValue()->stripPointerCasts()->getType()->getPointerElementType());
    if (!vector || vector->getNumElements() != 4 || vector->getScalarSizeInBits() != 8 * sizeOf(lowest))
      return;
    if (memory.getOffset() == 0)
      lanes.push_back(nullptr);
    else if (memory.getOffset() == sizeOf(lowest) && offsetOf(&lowest) >= sizeOf(lowest))
      lanes.insert(lanes.begin(), nullptr);
  }

  void replace(const Lanes& lanes) const {
    const auto lowestLane = find_if(lanes, [](const MachineInstr* lane) { return lane; });
    MachineInstr& lowest = **lowestLane;
    const int64_t distance =
        (lowestLane - lanes.begin()) * int64_t{sizeOf(lowest)};  // from the vector's start
    MachineFunction& function = *lowest.getMF();
    MachineRegisterInfo& registers = function.getRegInfo();
    const TargetRegisterClass* kind = registers.getRegClass(lowest.getOperand(0).getReg());
    const bool isStore = lowest.mayStore();
    const auto isLane = [&](MachineInstr* member) { return is_contained(lanes, member); };
    MachineInstr& place = isStore ? **find_if(reverse(members_), isLane) : **find_if(members_, isLane);

    const unsigned opcode = getAccessOpcode(isStore, kind == &GPR64RegClass, lanes.size());
    const auto vector = BuildMI(*place.getParent(), place, lowest.getDebugLoc(),
                                subtargetOf(function).getInstrInfo()->get(opcode));
    for (const MachineInstr* lane : lanes)
      vector.addReg(lane ? lane->getOperand(0).getReg() : registers.createVirtualRegister(kind),
                    getDefRegState(!isStore));
    for (const MachineOperand& operand : drop_begin(lowest.operands())) vector.add(operand);
    getMemoryOperand(*vector, kOffset).setImm(offsetOf(&lowest) - distance);
    vector.addMemOperand(function.getMachineMemOperand(lowest.memoperands().front(), -distance,
                                                       lanes.size() * sizeOf(lowest)));
    for (MachineInstr* lane : lanes)
      if (lane) lane->eraseFromParent();
  }

  SmallVector<MachineInstr*, kMostMembers> members_;
};

// Loads may pass each other, and a store only the stores of its own run.
bool combineVectorLoadStores(MachineBasicBlock& block) {
  constexpr size_t kMostOpenRuns = 8;  // a load that moves far keeps its register for long
  std::vector<Run> runs;
  size_t firstOpen = 0;
  bool areStores = false;
  for (MachineInstr& instruction : block) {
    if (!isPlainAccess(instruction)) {
      if (instruction.mayLoad() || mayChangeMemory(instruction)) firstOpen = runs.size();
      continue;
    }
    if (instruction.mayStore() != areStores) firstOpen = runs.size();
    areStores = instruction.mayStore();
    if (any_of(drop_begin(runs, firstOpen), [&](Run& run) { return run.take(instruction); })) continue;
    if (areStores) firstOpen = runs.size();
    runs.emplace_back(instruction);
    if (runs.size() - firstOpen > kMostOpenRuns) ++firstOpen;
  }
  bool changed = false;
  for (const Run& run : runs) changed |= run.combine();
  return changed;
}

// Global ids have 32 bits, so nearly every kernel cuts its offsets down. A loaded half that nobody reads
// still has to arrive before its register serves another value.
bool narrowArgumentLoad(MachineInstr& load) {
  if (load.getOpcode() != ld_param_b64 ||
      getMemoryOperand(load, kSegment).getImm() != Brig::BRIG_SEGMENT_KERNARG ||
      HSAIL_ASM::isOpaqueType(getMemoryOperand(load, kType).getImm()))
    return false;
  MachineRegisterInfo& registers = load.getMF()->getRegInfo();
  const Register loaded = load.getOperand(0).getReg();
  if (!all_of(registers.use_instructions(loaded),
              [](const MachineInstr& use) { return use.getOpcode() == cvt_u32_u64; }))
    return false;
  const HSAILInstrInfo& instructions = *subtargetOf(*load.getMF()).getInstrInfo();
  load.setDesc(instructions.get(ld_param_b32));
  getMemoryOperand(load, kType).setImm(Brig::BRIG_TYPE_U32);
  registers.setRegClass(loaded, &GPR32RegClass);
  for (MachineInstr& cut : registers.use_instructions(loaded))
    cut.setDesc(instructions.get(TargetOpcode::COPY));
  return true;
}

// An access that has moved may read a register behind its last use. All are done at once, as a constant can
// have thousands of uses.
void clearKillFlags(MachineRegisterInfo& registers) {
  for (unsigned i = 0; i < registers.getNumVirtRegs(); ++i)
    registers.clearKillFlags(Register::index2VirtReg(i));
}

}  // namespace

bool optimizeMemoryOps(MachineFunction& function) {
  const Settings& settings = subtargetOf(function).settings;
  bool changed = false, moved = false;
  for (MachineBasicBlock& block : function) {
    for (MachineInstr& instruction : block) changed |= narrowArgumentLoad(instruction);
    if (settings.deadStoreElimination) {
      changed |= eliminateDeadStores(block);
      changed |= eliminateOverwrittenStores(block);
    }
    if (settings.vectorAccesses) moved |= combineVectorLoadStores(block);
  }
  if (moved) clearKillFlags(function.getRegInfo());
  return changed || moved;
}

}  // namespace llvm::HSAIL
