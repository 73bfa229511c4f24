// What stands around a function's instructions: its arguments, a kernel's metadata, variables, and labels.
#include "hsail_asm/names.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/llvm_changes/loop_pragma.h"
#include "llvm_ext/target/brig/printer.h"
#include "llvm_ext/target/types.h"

namespace llvm {

using namespace HSAIL_ASM;

namespace {

// Emits a function from its declaration to the end of its body. emitFunction leads: it declares
// the function, writes a kernel's metadata, then variables and stacks, and passes the blocks in
// order to emitBlock, which has each instruction emitted and adds labels where they are needed.
// They share last_, the latest instruction, which tells whether control can fall into the next
// block. If there is debug information, the places of arguments, stack and code are noted on the
// way and described once the body is closed.
bool isBranchTarget(const MachineBasicBlock& block) {
  // Being a predecessor isn't enough: one that just falls through names the block in no operand,
  // and then no label is needed.
  return any_of(block.predecessors(), [&](const MachineBasicBlock* from) {
    return any_of(from->terminators(), [&](const MachineInstr& branch) {
      return any_of(branch.operands(),
                    [&](const MachineOperand& to) { return to.isMBB() && to.getMBB() == &block; });
    });
  });
}

}  // namespace

void BRIGAsmPrinter::declareFunction(const Function& function) {
  const TargetLowering& lowering = *subtarget_.getTargetLowering();
  const bool isKernel = isKernelFunc(function);
  if (isKernel)
    builder_.declKernel(nameOf(function));
  else
    builder_.declFunc(nameOf(function));
  for (const HSAIL::Parameter& result : HSAIL::getResult(function, lowering).variables)
    builder_.addOutputParameter(declareParameter(result, BRIG_SEGMENT_ARG));
  // Starts anew for each function. An argument may be passed in several variables, or in none, so
  // each has a list of pieces.
  if (debug_) debug_->places.arguments.assign(function.arg_size(), {});
  for (const HSAIL::Parameter& argument : HSAIL::getFormalArguments(function, lowering).variables) {
    const Variable variable = declareParameter(argument, isKernel ? BRIG_SEGMENT_KERNARG : BRIG_SEGMENT_ARG);
    builder_.addInputParameter(variable);
    if (debug_)
      debug_->places.arguments[argument.argumentNo].push_back(
          {variable.brigOffset(), getBitSize(argument.type) / 8});
  }
}

void BRIGAsmPrinter::emitFunction(const MachineFunction& machineFunction) {
  const Function& function = machineFunction.getFunction();
  declareSamplers();
  declareFunction(function);
  builder_.startBody();
  // Stands after startBody, so the metadata becomes part of the kernel's body.
  if (isKernelFunc(function)) emitMetadata(machineFunction);
  for (const GlobalVariable* variable : subtarget_.moduleInfo.ownVariables.lookup(&function))
    emitGlobalVariable(*variable);
  const auto& info = *machineFunction.getInfo<HSAILMachineFunctionInfo>();
  // Only the private stack's offset is kept, for the debugger; that of the spill stack isn't used.
  const uint32_t privateStack = declareStack(info.privateStack);
  declareStack(info.spillStack);
  builder_.addLabel("@" + function.getName().str() + "_entry");
  // Otherwise the return that ended the previous function would make the first block look
  // unreachable from above and give it a label.
  last_ = {};
  // More than most need, but memory that isn't written costs nothing.
  constexpr size_t kBytesOfInstruction = 64, kBytesOfOperands = 48;
  const size_t count = machineFunction.getInstructionCount();
  // For 100 instructions this asks for 6400 and 4800 bytes.
  container_.insts().reserve(count * kBytesOfInstruction);
  container_.operands().reserve(count * kBytesOfOperands);
  // Read right before the first block, so the range covers just this function's code.
  const uint32_t begin = container_.insts().size();
  for (const MachineBasicBlock& block : machineFunction) emitBlock(block);
  builder_.endBody();
  if (!debug_) return;
  debug_->places.privateStack = privateStack;
  debug_->places.code = {begin, container_.insts().size()};
  debug_->describe(machineFunction);
  // The keys are pointers to this function's instructions. If they stayed, a later instruction at
  // the same address could be taken for an old one.
  debug_->places.instructions.clear();
}

// The shader compiler gives each kernel all of the module's variables, reached or not, and then its own.
HSAIL::SegmentSizes BRIGAsmPrinter::segmentSizesOf(const MachineFunction& kernel) const {
  const HSAILModuleInfo& moduleInfo = subtarget_.moduleInfo;
  const DataLayout& layout = module_.getDataLayout();
  HSAIL::SegmentSizes sizes;
  // Places a variable behind the earlier ones, aligned to at least 4 bytes and at least 1 byte
  // long. With 5 bytes taken, a variable of 1 byte starts at 8 and brings the size to 9. The
  // padding thus depends on the order of the calls.
  const auto add = [&](const GlobalVariable& variable) {
    uint64_t& size = variable.getAddressSpace() == HSAIL::kGroup ? sizes.groupBytes : sizes.privateBytes;
    size = alignTo(size, std::max(variable.getAlign().valueOrOne(), Align(4))) +
           std::max<uint64_t>(layout.getTypeAllocSize(variable.getValueType()), 1);
  };
  // Variables that belong to particular kernels are skipped here; this kernel's own follow below.
  for (const GlobalVariable& variable : module_.globals())
    if (HSAIL::isPerLaunch(variable.getAddressSpace()) && !moduleInfo.variablesOfKernels.count(&variable))
      add(variable);
  for (const GlobalVariable* variable : moduleInfo.ownVariables.lookup(&kernel.getFunction())) add(*variable);
  const auto& info = *kernel.getInfo<HSAILMachineFunctionInfo>();
  sizes.privateBytes += info.privateStack.size + info.spillStack.size;
  return sizes;
}

void BRIGAsmPrinter::emitMetadata(const MachineFunction& machineFunction) {
  const Function& function = machineFunction.getFunction();
  const HSAILKernel& kernel = subtarget_.moduleInfo.kernels[&function];
  if (kernel.reqGroupSize) {
    const auto control = builder_.addDirective<DirectiveControl>();
    // The directive has room for one value by itself. It must grow by the others before they are
    // set, or they would land behind its end.
    control.section()->growItem(control.brigOffset(),
                                DirectiveControl::kSize + (HSAIL::kDimensions - 1) * sizeof(uint32_t));
    control.control(BRIG_CONTROL_REQUIREDWORKGROUPSIZE);
    control.type(BRIG_TYPE_U32);
    control.valueCount(HSAIL::kDimensions);
    for (unsigned i = 0; i < HSAIL::kDimensions; ++i)
      control.values().ref(i, builder_.createImmed((*kernel.reqGroupSize)[i], BRIG_TYPE_U32).brigOffset());
  }
  builder_.addDirective<BlockStart>().name("rti");
  // Each entry becomes a string of its own between the start and the end of the block.
  for (const std::string& entry :
       describeKernel(function, kernel, segmentSizesOf(machineFunction), subtarget_.settings))
    container_.append<BlockString>().string(entry);
  container_.append<BlockEnd>();
}

// Gives the offset of its directive, or 0 for an empty stack, which has none.
uint32_t BRIGAsmPrinter::declareStack(const HSAIL::Stack& stack) {
  if (stack.size == 0) return 0;
  const Variable variable = builder_.addArrayVariable(stack.name, stack.size, stack.segment, BRIG_TYPE_U8);
  // An array of bytes would by its type be aligned to a single byte only.
  variable.align(stack.alignment.value());
  return variable.brigOffset();
}

std::string BRIGAsmPrinter::labelOf(const MachineBasicBlock& block) {
  // Block 5 of function 2 is "@BB2_5". Branches build their target with this method too, so label
  // and reference always agree.
  return "@BB" + utostr(block.getParent()->getFunctionNumber()) + "_" + utostr(block.getNumber());
}

// Nobody unrolls a loop further than its program asks: what is left of it is to stay a loop.
static bool keepsItsLoop(const MachineBasicBlock& header) {
  return any_of(header.predecessors(), [&](const MachineBasicBlock* latch) {
    // Only a predecessor at or behind the header closes a loop, which includes the header itself.
    // This relies on blocks being numbered in the order of their code. A block without a
    // counterpart in the IR can't carry a request.
    if (latch->getNumber() < header.getNumber() || !latch->getBasicBlock()) return false;
    const auto request = LoopPragmaInfo::ofLatch(*latch->getBasicBlock());
    return request && request->count != 0;
  });
}

void BRIGAsmPrinter::emitBlock(const MachineBasicBlock& block) {
  // After either of these, control can't fall into what comes next.
  const auto hasLeft = [&] { return isOneOf(last_.opcode(), BRIG_OPCODE_BRN, BRIG_OPCODE_RET); };
  std::string comment;
  // A block behind a branch or return gets a label even if nothing names it; other blocks get a
  // comment.
  if (isBranchTarget(block) || hasLeft()) {
    builder_.addLabel(labelOf(block));
    if (keepsItsLoop(block)) builder_.addDirective<DirectivePragma>().name("unroll 1");
    // Forgets the previous block's branch. Otherwise an empty block without successors would seem
    // to have left already and go without its return.
    last_ = {};
  } else {
    comment = "// BB#" + utostr(block.getNumber()) + ":";
  }
  const StringRef name = block.getBasicBlock() ? block.getBasicBlock()->getName() : "";
  // A name with unprintable characters, such as a line break, is left out, since it could break
  // the comment apart.
  if (!name.empty() && all_of(name, isPrint))
    comment += std::string(comment.empty() ? 0 : 32, ' ') + "// %" + name.str();
  if (!comment.empty()) builder_.addComment(comment);

  for (const MachineInstr& instruction : block) {
    // Taken before the instruction, so a fence emitted along with it belongs to its range. An
    // instruction that emits nothing gets an empty range.
    const uint32_t begin = container_.insts().size();
    emitInstruction(instruction);
    if (debug_) debug_->places.instructions[&instruction] = {begin, container_.insts().size()};
  }
  // A block that the program never leaves must not run into the next one.
  if (block.succ_empty() && !hasLeft()) emitPlain("ret", {});
}

}  // namespace llvm
