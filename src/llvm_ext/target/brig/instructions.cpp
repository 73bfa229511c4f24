// Instructions and their operands. The assembler's own parser makes an instruction of a mnemonic.
#include "hsail_asm/names.h"
#include "hsail_asm/parser.h"
#include "llvm_ext/target/brig/printer.h"

namespace llvm {

using namespace HSAIL_ASM;

namespace {

// Turns machine instructions into BRIG, choosing the way by each one's layout. emitInstruction
// hands over to a method that creates the instruction, keeps it in last_ and then adds its
// operands in order, each going to the first free place. So last_ must be set before an operand is
// added, and the order of the machine operands decides their meaning. A call is spread over
// several instructions: the start of its scope declares the variables that the call itself then
// lists.
constexpr unsigned kAddressParts = HSAIL::kOffset + 1;

ArrayRef<MachineOperand> operandsOf(const MachineInstr& instruction) {
  // Implicit operands, such as registers that are merely clobbered, have no place in BRIG and are
  // left out.
  return {instruction.operands_begin(), instruction.getNumExplicitOperands()};
}

// Takes the first operands off the list.
ArrayRef<MachineOperand> take(ArrayRef<MachineOperand>& operands, size_t count) {
  // The list must hold at least that many. As it shrinks, the next call carries on where this one
  // stopped.
  const ArrayRef<MachineOperand> taken = operands.take_front(count);
  operands = operands.drop_front(count);
  return taken;
}

const Function& calleeOf(const MachineInstr& instruction) {
  // Both the start of a scope and the call carry the function as their first operand; anything
  // else fails the cast.
  return cast<Function>(*instruction.getOperand(0).getGlobal());
}

// HSAIL has no volatile accesses.
bool isVolatile(const MachineInstr& access) {
  // One volatile memory operand is enough. An access without any counts as not volatile.
  return any_of(access.memoperands(), [](const MachineMemOperand* memory) { return memory->isVolatile(); });
}

// Without a fence in front, the shader compiler would move a volatile load or take an earlier one's value,
// and miss what other work-items have stored meanwhile.
const char* fenceBefore(const MachineInstr& load) {
  if (!isVolatile(load)) return nullptr;
  // Flat loads get the same fence as global ones, and loads from the segments not listed go
  // without.
  switch (getMemoryOperand(load, HSAIL::kSegment).getImm()) {
    case BRIG_SEGMENT_GROUP:
      return "sync_acq_wg_fgroup";
    case BRIG_SEGMENT_GLOBAL:
    case BRIG_SEGMENT_FLAT:
      return "sync_acq_cmp_fglobal";
    default:
      return nullptr;
  }
}

// Without a fence behind it, a volatile store to group memory would be dropped where this work-item reads it
// no more, though others may wait for it.
bool needsFenceBehind(const MachineInstr& store) {
  return isVolatile(store) && getMemoryOperand(store, HSAIL::kSegment).getImm() == BRIG_SEGMENT_GROUP;
}

}  // namespace

// ---- instructions ----

void BRIGAsmPrinter::emitInstruction(const MachineInstr& instruction) {
  // These only inform the compiler, such as debug values, and produce no code.
  if (instruction.isMetaInstruction()) return;
  const HSAIL::Format* format = HSAIL::findFormat(instruction.getOpcode());
  const ArrayRef<MachineOperand> operands = operandsOf(instruction);
  // An opcode without a format is treated like a pseudo instruction and ends in the error below.
  switch (format ? format->layout : HSAIL::Pseudo) {
    case HSAIL::Plain:
      return emitPlain(format->mnemonic, operands);
    case HSAIL::Compare:
      // The comparison isn't an operand in BRIG but a field of the instruction. So the operands in
      // front of it are added as usual, and it is then set on the instruction that emitPlain left
      // in last_.
      emitPlain(format->mnemonic, operands.take_front(HSAIL::kCompareOperation));
      return InstCmp(last_).compare(BrigCompareOperation(operands[HSAIL::kCompareOperation].getImm()));
    case HSAIL::Load:
      // The fence is a separate instruction and must be complete before the load takes over last_.
      if (const char* fence = fenceBefore(instruction)) emitPlain(fence, {});
      return emitAccess(instruction, BRIG_OPCODE_LD);
    case HSAIL::Store:
      emitAccess(instruction, BRIG_OPCODE_ST);
      if (needsFenceBehind(instruction)) emitPlain("sync_rel_wg_fgroup", {});
      return;
    case HSAIL::Address:
      return emitAccess(instruction, BRIG_OPCODE_LDA);
    case HSAIL::Builtin:
      return emitBuiltin(instruction);
    case HSAIL::ScopeStart:
      // Variables declared here serve the call that follows, so the start, the call and the end
      // must come in this order.
      return startArgScope(calleeOf(instruction));
    case HSAIL::Call:
      return emitCall(calleeOf(instruction));
    case HSAIL::ScopeEnd:
      return void(builder_.endArgScope());
    case HSAIL::Pseudo:
      builder_.brigWriteError(subtarget_.getInstrInfo()->getName(instruction.getOpcode()).str() +
                              " has no form in BRIG");
  }
}

void BRIGAsmPrinter::emitPlain(StringRef mnemonic, ArrayRef<MachineOperand> operands) {
  // The mnemonic decides the kind of instruction and its types. It has to be parsed first, since
  // the operands are added to its result.
  last_ = parseMnemo(mnemonic, builder_);
  for (const MachineOperand& operand : operands) addOperand(operand);
}

// Whether the address of a vector in group memory, where wide accesses need that, is a multiple of its size.
static bool isAlignedVector(const MachineInstr& access, BrigSegment segment, BrigTypeX type) {
  // Four lanes of 32 bits need an alignment of 16 bytes, and so do three, as 12 is rounded up to a
  // power of two. With several memory operands, or none, the alignment isn't known and the answer
  // is no.
  const unsigned lanes = HSAIL::getLaneCount(access);
  return lanes > 1 && segment == BRIG_SEGMENT_GROUP && access.hasOneMemOperand() &&
         (*access.memoperands_begin())->getAlign() >= PowerOf2Ceil(uint64_t{lanes} * getBitSize(type) / 8);
}

void BRIGAsmPrinter::emitAccess(const MachineInstr& access, BrigOpcode opcode) {
  const auto number = [&](HSAIL::MemoryOperand which) { return getMemoryOperand(access, which).getImm(); };
  const auto type = BrigTypeX(number(HSAIL::kType));
  const auto segment = BrigSegment(number(HSAIL::kSegment));
  // Taking an address touches no memory, so that instruction has a segment but no width, class or
  // alignment.
  if (opcode == BRIG_OPCODE_LDA) {
    last_ = builder_.addInst<InstAddr>(opcode, type);
    InstAddr(last_).segment(segment);
  } else {
    const auto inst = builder_.addInst<InstMem>(opcode, type);
    inst.segment(segment);
    inst.width(BrigWidth(number(HSAIL::kWidth)));
    inst.equivClass(0);
    MemoryModifier modifier;
    modifier.aligned(isAlignedVector(access, segment, type));
    inst.modifier(modifier);
    last_ = inst;
  }
  ArrayRef<MachineOperand> operands = operandsOf(access);
  // The value's registers come first, one for each lane, and the address follows. The numbers read
  // above by getMemoryOperand may remain in the list, as addAddress picks its parts by index.
  addOperands(take(operands, HSAIL::getLaneCount(access)));
  addAddress(operands);
}

void BRIGAsmPrinter::emitBuiltin(const MachineInstr& instruction) {
  ArrayRef<MachineOperand> operands = operandsOf(instruction);
  // The operands are the results, then the intrinsic's number, then its arguments. Each step takes
  // its part off the list, so the order of these lines matters.
  const ArrayRef<MachineOperand> results = take(operands, instruction.getDesc().getNumDefs());
  const HSAIL::Intrinsic& intrinsic = HSAIL::getIntrinsic(take(operands, 1).front().getImm());
  last_ = parseMnemo(intrinsic.mnemonic, builder_);
  if (!results.empty())
    addOperands(results);
  else if (last_.opcode() == BRIG_OPCODE_ATOMIC)
    last_.opcode(BRIG_OPCODE_ATOMICNORET);
  // A slot describes one operand in BRIG, which may take several from the machine instruction: an
  // address takes kAddressParts, a vector one for each value. An unused slot takes nothing.
  for (const HSAIL::Slot& slot : intrinsic.operands) {
    if (slot.kind == HSAIL::Slot::Address)
      addAddress(take(operands, kAddressParts));
    else if (slot.kind != HSAIL::Slot::Unused)
      addOperands(take(operands, slot.valueCount()));
  }
}

// ---- calls ----

void BRIGAsmPrinter::startArgScope(const Function& callee) {
  const auto declare = [&](const HSAIL::Parameters& parameters) {
    std::vector<Variable> variables;
    for (const HSAIL::Parameter& parameter : parameters.variables)
      variables.push_back(declareParameter(parameter, BRIG_SEGMENT_ARG));
    return variables;
  };
  // Opened before the variables are declared, so that they belong to the scope.
  builder_.startArgScope();
  // Results are declared before arguments. Both lists are replaced at every start of a scope, so
  // emitCall has to run before the next one.
  callOutputs_ = declare(HSAIL::getResult(callee, *subtarget_.getTargetLowering()));
  callInputs_ = declare(HSAIL::getCallArguments(callee, *subtarget_.getTargetLowering()));
}

void BRIGAsmPrinter::emitCall(const Function& callee) {
  const auto addList = [&](ArrayRef<Variable> arguments) {
    const OperandArgumentList list = builder_.createArgList();
    for (const Variable& argument : arguments)
      if (!builder_.appendElement(list, argument)) builder_.brigWriteError("OperandArgumentList overflow");
    builder_.appendOperand(last_, list);
  };
  last_ = parseMnemo("call", builder_);
  // A call's operands are the results, the function and the arguments. A list is added even if it
  // is empty, so that the function stays in second place.
  addList(callOutputs_);
  builder_.appendOperand(last_, builder_.createFuncRef(nameOf(callee)));
  addList(callInputs_);
}

// ---- operands, each added to the last instruction ----

void BRIGAsmPrinter::addOperand(const MachineOperand& operand) {
  // Looks for the first free place, so operands must be added from left to right.
  unsigned slot = 0;
  while (last_.operandRef(slot)) ++slot;
  Operand made;
  if (operand.isReg()) {
    made = builder_.createOperandReg(HSAILRegisterInfo::getHSAILName(operand.getReg()));
  } else if (operand.isImm()) {
    const int64_t bits = operand.getImm();
    // The 64 bits are passed as they are, and the instruction and the place decide their type. A
    // floating-point constant thus arrives as its bit pattern, not as a number to convert.
    made = builder_.createImmed(static_cast<const void*>(&bits),
                                getImmOperandType(last_, slot, builder_.getMachineType()));
  } else if (operand.isMBB()) {
    // The name is the one that emitBlock gives to the block's label. emitBlock sees the same
    // branch operand and so is sure to place it.
    made = builder_.createLabelRef(labelOf(*operand.getMBB()));
  } else if (operand.isSymbol()) {
    made = builder_.createRef(operand.getSymbolName(), {}, 0);
  } else {
    builder_.brigWriteError("<unknown operand type>");
  }
  builder_.setOperand(last_, slot, made);
}

// Several are a vector of registers.
void BRIGAsmPrinter::addOperands(ArrayRef<MachineOperand> operands) {
  // A single operand may also be an immediate or a label. In a group of several, each must be a
  // register.
  if (operands.size() == 1) return addOperand(operands.front());
  SmallVector<SRef, HSAIL::kMaxLanes> names;
  for (const MachineOperand& operand : operands)
    names.push_back(HSAILRegisterInfo::getHSAILName(operand.getReg()));
  builder_.appendOperand(last_, builder_.createOperandRegVec(names.data(), names.size()));
}

void BRIGAsmPrinter::addAddress(ArrayRef<MachineOperand> parts) {
  const MachineOperand& base = parts[HSAIL::kBase];
  // The base is a global variable, a symbol or neither. In the last case the address consists of
  // the register and the offset alone.
  const std::string variable = base.isGlobal()   ? nameOf(*base.getGlobal())
                               : base.isSymbol() ? base.getSymbolName()
                                                 : "";
  const OperandAddress address =
      builder_.createRef(variable, HSAILRegisterInfo::getHSAILName(parts[HSAIL::kIndex].getReg()),
                         parts[HSAIL::kOffset].getImm());
  builder_.appendOperand(last_, address);
  // An offset in a 32-bit address must fit in 32 bits. -4 is FFFFFFFFFFFFFFFC in 64 bits, and its
  // low half, FFFFFFFC, means the same there.
  if (address.type() == BRIG_TYPE_B32) address.offset(Lo_32(address.offset()));
}

}  // namespace llvm
