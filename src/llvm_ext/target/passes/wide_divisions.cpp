// Divisions of 64 bits take the chip over a hundred instructions, those of 32 a tenth. With `size_t` and
// `long` most numbers would fit, which a test tells when the program runs.
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/BypassSlowDivision.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

constexpr unsigned kWide = 64, kNarrow = 32;

// Sums of extended numbers have a bit more, which they hardly ever use. Of other numbers nobody knows, and
// the test would cost where they are large.
bool comesFromWord(const Value& value, SmallPtrSetImpl<const Value*>& seen) {
  constexpr unsigned kMost = 12;
  const auto* const operation = dyn_cast<Instruction>(&value);
  if (!operation || seen.size() == kMost || !seen.insert(operation).second) return false;
  if (isa<ZExtInst, SExtInst>(operation))
    return operation->getOperand(0)->getType()->getScalarSizeInBits() <= kNarrow;
  return (isa<SelectInst, PHINode, ExtractElementInst, InsertElementInst, ShuffleVectorInst>(operation) ||
          isOneOf(operation->getOpcode(), unsigned{Instruction::Add}, unsigned{Instruction::Sub})) &&
         any_of(operation->operands(), [&](const Value* operand) { return comesFromWord(*operand, seen); });
}

// Only numbers of their own can be tested.
bool splitVectors(Function& function) {
  SmallVector<BinaryOperator*, 8> divisions;
  for (Instruction& instruction : instructions(function))
    if (instruction.isIntDivRem() && isa<FixedVectorType>(instruction.getType()) &&
        instruction.getType()->getScalarType()->isIntegerTy(kWide))
      divisions.push_back(cast<BinaryOperator>(&instruction));
  for (BinaryOperator* const division : divisions) {
    IRBuilder<> builder(division);
    Value* result = UndefValue::get(division->getType());
    for (unsigned i = 0; i < cast<FixedVectorType>(division->getType())->getNumElements(); ++i) {
      Value* const dividend = builder.CreateExtractElement(division->getOperand(0), i);
      Value* const divisor = builder.CreateExtractElement(division->getOperand(1), i);
      Value* const quotient = builder.CreateBinOp(division->getOpcode(), dividend, divisor);
      result = builder.CreateInsertElement(result, quotient, i);
    }
    division->replaceAllUsesWith(result);
    division->eraseFromParent();
  }
  return !divisions.empty();
}

bool isWorthTest(const Instruction& instruction) {
  return instruction.isIntDivRem() && instruction.getType()->isIntegerTy(kWide) &&
         any_of(instruction.operands(), [](const Value* operand) {
           SmallPtrSet<const Value*, 12> seen;
           return comesFromWord(*operand, seen);
         });
}

}  // namespace

bool testWideDivisions(Function& function, const Settings&) {
  bool changed = splitVectors(function);
  for (BasicBlock* block = &function.getEntryBlock(); block;) {
    BasicBlock* const next = block->getNextNode();  // the new blocks stand in front of it
    if (any_of(*block, isWorthTest)) changed |= bypassSlowDivision(block, {{kWide, kNarrow}});
    block = next;
  }
  return changed;
}

}  // namespace llvm::HSAIL
