// Divisions of 64 bits take the chip over a hundred instructions, those of 32 a tenth. With `size_t` and
// `long` most numbers would fit, which a test tells when the program runs.
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"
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
    return operation->getOperand(0)->getType()->getIntegerBitWidth() <= kNarrow;
  return (isa<SelectInst, PHINode>(operation) ||
          isOneOf(operation->getOpcode(), unsigned{Instruction::Add}, unsigned{Instruction::Sub})) &&
         any_of(operation->operands(), [&](const Value* operand) { return comesFromWord(*operand, seen); });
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
  bool changed = false;
  for (BasicBlock* block = &function.getEntryBlock(); block;) {
    BasicBlock* const next = block->getNextNode();  // the new blocks stand in front of it
    if (any_of(*block, isWorthTest)) changed |= bypassSlowDivision(block, {{kWide, kNarrow}});
    block = next;
  }
  return changed;
}

}  // namespace llvm::HSAIL
