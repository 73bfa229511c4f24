// Numbers of 64 bits that are known to be small do with 32. An index becomes a distance in bytes before it is
// widened: the chip adds 32 bits to a pointer for nothing, and takes long to shift 64.
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/KnownBits.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm_ext/target/passes/passes.h"
#include "llvm_ext/target/types.h"

namespace llvm::HSAIL {
namespace {

using namespace PatternMatch;

uint64_t largestOf(const Value& number) {
  const auto& layout = cast<Instruction>(number).getModule()->getDataLayout();
  return computeKnownBits(&number, layout).getMaxValue().getLimitedValue();
}

bool narrowIndex(GetElementPtrInst& element) {
  const DataLayout& layout = element.getModule()->getDataLayout();
  Value* index = nullptr;
  if (element.getNumIndices() != 1 || element.getType()->isVectorTy() ||
      !isOneOf(element.getPointerAddressSpace(), unsigned{kGlobal}, unsigned{kConstant}) ||
      !match(element.getOperand(1), m_ZExt(m_Value(index))) || !isa<Instruction>(index) ||
      isSharedByWave(*index))
    return false;
  const uint64_t size = layout.getTypeAllocSize(element.getSourceElementType());
  constexpr uint64_t kLargestSize = 1 << 16;
  if (size <= 1 || size > kLargestSize || largestOf(*index) > UINT32_MAX / size) return false;
  IRBuilder<> builder(&element);
  Value* const narrow = builder.CreateZExtOrTrunc(index, builder.getInt32Ty());
  Value* const distance = isPowerOf2_64(size) ? builder.CreateShl(narrow, Log2_64(size), "", /*HasNUW=*/true)
                                              : builder.CreateNUWMul(narrow, builder.getInt32(size));
  Value* const base = builder.CreateBitCast(element.getPointerOperand(),
                                            builder.getInt8PtrTy(element.getPointerAddressSpace()));
  Value* const address =
      builder.CreateGEP(builder.getInt8Ty(), base, builder.CreateZExt(distance, builder.getInt64Ty()));
  element.replaceAllUsesWith(builder.CreateBitCast(address, element.getType()));
  RecursivelyDeleteTriviallyDeadInstructions(&element);
  return true;
}

// The chip converts 32 bits.
bool narrowConversion(CastInst& conversion) {
  Value* const number = conversion.getOperand(0);
  if (!isa<UIToFPInst, SIToFPInst>(conversion) || !number->getType()->isIntegerTy(64) ||
      !isa<Instruction>(number) || largestOf(*number) > UINT32_MAX)
    return false;
  IRBuilder<> builder(&conversion);
  conversion.replaceAllUsesWith(
      builder.CreateUIToFP(builder.CreateTrunc(number, builder.getInt32Ty()), conversion.getType()));
  RecursivelyDeleteTriviallyDeadInstructions(&conversion);
  return true;
}

}  // namespace

bool narrowSmallNumbers(Function& function, const Settings&) {
  std::vector<WeakVH> candidates;  // one may die with another
  for (Instruction& instruction : instructions(function))
    if (isa<GetElementPtrInst, CastInst>(instruction)) candidates.emplace_back(&instruction);
  bool changed = false;
  for (Value* const candidate : candidates) {
    if (auto* const element = dyn_cast_or_null<GetElementPtrInst>(candidate))
      changed |= narrowIndex(*element);
    else if (auto* const conversion = dyn_cast_or_null<CastInst>(candidate))
      changed |= narrowConversion(*conversion);
  }
  return changed;
}

}  // namespace llvm::HSAIL
