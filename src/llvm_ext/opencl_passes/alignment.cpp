// A query starts all values that it depends on at the highest alignment and lowers them until the rules hold,
// so that a pointer which a loop advances keeps what its step allows.
#include "llvm_ext/opencl_passes/alignment.h"

#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/Support/CommandLine.h"
#include "llvm_ext/opencl_passes/symbols.h"

namespace llvm {
namespace {

cl::opt<unsigned> KernelArgAlignment("kernel-arg-alignment", cl::init(1), cl::value_desc("bytes"),
                                     cl::desc("Opencl kernel function arguments' minimal alignments"));

constexpr unsigned kAllZeros = 63;

unsigned lowZeros(uint64_t number) { return std::min<unsigned>(countTrailingZeros(number), kAllZeros); }

bool dependsOnOperands(const Value& value) {
  constexpr unsigned kOpcodes[] = {Instruction::PHI, Instruction::GetElementPtr, Instruction::Add,
                                   Instruction::Mul, Instruction::Shl,           Instruction::Or};
  const unsigned opcode = Operator::getOpcode(&value);
  return Instruction::isCast(opcode) || is_contained(kOpcodes, opcode);
}

}  // namespace

AlignmentAnalysis::AlignmentAnalysis(const Function& function) : function_(function) {}

Align AlignmentAnalysis::getAlignment(const Value& value) {
  SmallSetVector<const Value*, 16> open;
  if (!zeros_->count(&value)) open.insert(&value);
  for (size_t i = 0; i < open.size(); ++i) {
    (*zeros_)[open[i]] = kAllZeros;
    if (!dependsOnOperands(*open[i])) continue;
    for (const Value* operand : cast<User>(open[i])->operand_values())
      if (!zeros_->count(operand)) open.insert(operand);
  }
  for (bool changed = true; changed;) {
    changed = false;
    for (const Value* each : reverse(open)) {
      const unsigned zeros = std::min(evaluate(*each), zerosOf(each));
      changed |= std::exchange((*zeros_)[each], zeros) != zeros;
    }
  }
  return Align(uint64_t{1} << zerosOf(&value));
}

unsigned AlignmentAnalysis::evaluate(const Value& value) const {
  if (const auto* number = dyn_cast<ConstantInt>(&value))
    return number->isZero() ? kAllZeros : std::min(number->getValue().countTrailingZeros(), kAllZeros);
  if (!dependsOnOperands(value)) return evaluateLeaf(value);

  const auto& operation = cast<Operator>(value);
  switch (operation.getOpcode()) {
    case Instruction::GetElementPtr:
      return evaluateAddress(cast<GEPOperator>(operation));
    case Instruction::Mul:
      return zerosOf(operation.getOperand(0)) + zerosOf(operation.getOperand(1));
    case Instruction::Shl: {
      const auto* count = dyn_cast<ConstantInt>(operation.getOperand(1));
      return zerosOf(operation.getOperand(0)) + (count ? count->getLimitedValue(kAllZeros) : 0);
    }
    default:
      unsigned zeros = value.getType()->isIntOrPtrTy() ? kAllZeros : 0;
      for (const Value* operand : operation.operand_values()) zeros = std::min(zeros, zerosOf(operand));
      return zeros;
  }
}

unsigned AlignmentAnalysis::evaluateAddress(const GEPOperator& address) const {
  const DataLayout& layout = function_.getParent()->getDataLayout();
  const unsigned width = layout.getIndexSizeInBits(address.getPointerAddressSpace());
  MapVector<Value*, APInt> indices;
  APInt offset(width, 0);
  if (!address.collectOffset(layout, width, indices, offset)) return 0;
  unsigned zeros = std::min(zerosOf(address.getPointerOperand()), lowZeros(offset.getZExtValue()));
  for (const auto& [index, step] : indices)
    zeros = std::min(zeros, zerosOf(index) + lowZeros(step.getZExtValue()));
  return zeros;
}

// A stub loads its kernel's arguments from a block.
unsigned AlignmentAnalysis::evaluateLeaf(const Value& value) const {
  if (!value.getType()->isPointerTy() || !(isKernel(function_) || isStub(function_))) return 0;
  if (const auto* global = dyn_cast<GlobalObject>(&value)) return Log2(global->getAlign().valueOrOne());
  const auto* load = isStub(function_) ? dyn_cast<LoadInst>(&value) : nullptr;
  const bool isArgument = isa<Argument>(load ? getUnderlyingObject(load->getPointerOperand()) : &value);
  return isArgument && KernelArgAlignment ? lowZeros(KernelArgAlignment) : 0;
}

}  // namespace llvm
