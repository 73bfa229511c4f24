// When a loop computes a vector of which one element is wanted, LLVM's instruction combining computes that
// element alone. It always writes the element first, so 1 - v would become v - 1. The linker hands the calls
// to the wrapper at the end of this file.
#include "llvm/IR/Instructions.h"

namespace llvm {
namespace {

// Whether LLVM is about to write `element op x` in front of a loop's `xs op vector`. The phi of the element
// then stands in front of the vector's and lacks the value of this very operation, so no other caller can
// look alike.
bool areTurned(Instruction::BinaryOps opcode, const Value* element, const Value* x) {
  const auto* const phi = dyn_cast<PHINode>(element);
  const auto* const extraction = phi ? dyn_cast<ExtractElementInst>(x) : nullptr;
  if (!extraction || !phi->getParent() || !extraction->getParent()) return false;
  const auto* const vector = dyn_cast_or_null<PHINode>(phi->getNextNode());
  const auto* const operation = dyn_cast_or_null<BinaryOperator>(extraction->getNextNode());
  return vector && operation && phi->getNumIncomingValues() < vector->getNumIncomingValues() &&
         operation->getOpcode() == opcode && operation->getOperand(0) == extraction->getVectorOperand() &&
         operation->getOperand(1) == vector;
}

}  // namespace

// The symbol's name stands in cmake/llvm.cmake, too.
#define KCL_CREATE_OPERATION \
  "_ZN4llvm14BinaryOperator6CreateENS_11Instruction9BinaryOpsEPNS_5ValueES4_RKNS_5TwineEPS1_"
using CreateOperation = BinaryOperator*(Instruction::BinaryOps, Value*, Value*, const Twine&, Instruction*);
CreateOperation stockCreateOperation asm("__real_" KCL_CREATE_OPERATION), wrappedCreateOperation
    asm("__wrap_" KCL_CREATE_OPERATION);

BinaryOperator* wrappedCreateOperation(Instruction::BinaryOps opcode, Value* a, Value* b, const Twine& name,
                                       Instruction* before) {
  if (!Instruction::isCommutative(opcode) && areTurned(opcode, a, b)) std::swap(a, b);
  return stockCreateOperation(opcode, a, b, name, before);
}

}  // namespace llvm
