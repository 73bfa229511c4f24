// Where an index isn't 0, alias analysis tells an element from the first one. Two things go wrong about that.
//
// Value numbering follows an address back into other blocks. For `t[j]` it may take a `t[i]` that it finds
// behind `if (i != 0)`, although it doesn't come from there. So branches don't tell which index is 0.
//
// And where i isn't 0, `i * 8` may be, if i is as long as an address: with 1 << 61, for example. The same
// goes for the elements of two indices that differ.
#include "llvm/Analysis/ValueTracking.h"

namespace llvm {

// Such an index may be multiplied by thousands and not wrap around.
static bool isSmall(const Value* index, const DataLayout& layout) {
  const unsigned bits = index->getType()->getScalarSizeInBits();
  return bits < layout.getIndexSizeInBits(0) || ComputeNumSignBits(index, layout) >= bits / 2;
}

// The symbols' names stand in cmake/llvm.cmake, too.
bool isNeverZero(const Value* index, const DataLayout& layout, unsigned depth, AssumptionCache* assumptions,
                 const Instruction* user, const DominatorTree* tree, bool usesFlags);
bool isNeverZero(const Value* index, const DataLayout& layout, unsigned depth, AssumptionCache*,
                 const Instruction*, const DominatorTree*, bool usesFlags) {
  return isKnownNonZero(index, layout, depth, nullptr, nullptr, nullptr, usesFlags) && isSmall(index, layout);
}

bool areNeverEqual(const Value* a, const Value* b, const DataLayout& layout, AssumptionCache* assumptions,
                   const Instruction* user, const DominatorTree* tree, bool usesFlags);
bool areNeverEqual(const Value* a, const Value* b, const DataLayout& layout, AssumptionCache* assumptions,
                   const Instruction* user, const DominatorTree* tree, bool usesFlags) {
  return isKnownNonEqual(a, b, layout, assumptions, user, tree, usesFlags) && isSmall(a, layout) &&
         isSmall(b, layout);
}

}  // namespace llvm
