// Takes an address apart through element pointers, casts and the arithmetic of indices with constants.
#include "llvm_ext/opencl_passes/linear_address.h"

#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

namespace llvm {
namespace {

using Extension = LinearAddress::Extension;

constexpr unsigned kMaxDepth = 8;
constexpr unsigned kMaxBits = 64;

// Arithmetic may leave an extension only when it doesn't wrap below it.
bool commutesWith(const BinaryOperator& operation, Extension extension, const DataLayout& layout) {
  switch (operation.getOpcode()) {
    case Instruction::Or:
      return haveNoCommonBitsSet(operation.getOperand(0), operation.getOperand(1), layout);
    case Instruction::Add:
    case Instruction::Mul:
    case Instruction::Shl:
      return extension == Extension::None ||
             (extension == Extension::Signed ? operation.hasNoSignedWrap() : operation.hasNoUnsignedWrap());
    default:
      return false;
  }
}

struct Term {
  const Value* value;
  Extension extension;
  uint64_t factor;
};

// Moves the outermost operation of a term into its factor or the offset; false when there is none that can
// be.
bool peel(Term& term, uint64_t& offset, const DataLayout& layout) {
  if (isa<ZExtInst>(term.value) || (isa<SExtInst>(term.value) && term.extension != Extension::Unsigned)) {
    term.extension = isa<ZExtInst>(term.value) ? Extension::Unsigned : Extension::Signed;
    term.value = cast<CastInst>(term.value)->getOperand(0);
    return true;
  }
  const auto* operation = dyn_cast<BinaryOperator>(term.value);
  const auto* constant = operation ? dyn_cast<ConstantInt>(operation->getOperand(1)) : nullptr;
  if (!constant || constant->getBitWidth() > kMaxBits || !commutesWith(*operation, term.extension, layout))
    return false;
  const uint64_t number =
      term.extension == Extension::Unsigned ? constant->getZExtValue() : constant->getSExtValue();
  if (operation->getOpcode() == Instruction::Shl)
    term.factor = number < kMaxBits ? term.factor << number : 0;
  else if (operation->getOpcode() == Instruction::Mul)
    term.factor *= number;
  else
    offset += term.factor * number;
  term.value = operation->getOperand(0);
  return true;
}

}  // namespace

LinearAddress::LinearAddress(const Value& pointer, const DataLayout& layout) {
  const unsigned width = layout.getIndexTypeSizeInBits(pointer.getType());
  variables.base = &pointer;
  for (unsigned depth = 0; depth < kMaxDepth && width <= kMaxBits; ++depth) {
    if (const auto* cast = dyn_cast<BitCastOperator>(variables.base)) variables.base = cast->getOperand(0);
    const auto* address = dyn_cast<GEPOperator>(variables.base);
    MapVector<Value*, APInt> indices;
    APInt constant(width, 0);
    if (!address || !address->collectOffset(layout, width, indices, constant)) break;

    offset += constant.getSExtValue();
    for (const auto& [index, step] : indices) {
      const bool isNarrow = index->getType()->getScalarSizeInBits() < width;
      Term term{index, isNarrow ? Extension::Signed : Extension::None,
                static_cast<uint64_t>(step.getSExtValue())};
      for (unsigned peeled = 0; peeled < kMaxDepth && peel(term, offset, layout);) ++peeled;
      variables.factors[{term.value, term.extension}] += term.factor;
    }
    variables.base = address->getPointerOperand();
  }
}

}  // namespace llvm
