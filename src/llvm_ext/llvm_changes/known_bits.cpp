// Instruction selection asks at each of its steps which bits of a value are known. LLVM looks six operations
// deep for that, which takes up to a third of a compile, and two tell as much. The linker hands the calls to
// the wrappers at the end of this file.
#include "llvm/CodeGen/SelectionDAG.h"
#include "llvm/Support/KnownBits.h"

namespace llvm {
namespace {

constexpr unsigned kFirstDepth = SelectionDAG::MaxRecursionDepth - 2;

}  // namespace

// The symbols' names stand in cmake/llvm.cmake, too.
#define KCL_KNOWN_BITS "_ZNK4llvm12SelectionDAG16computeKnownBitsENS_7SDValueEj"
#define KCL_KNOWN_BITS_OF_ELEMENTS "_ZNK4llvm12SelectionDAG16computeKnownBitsENS_7SDValueERKNS_5APIntEj"
#define KCL_NO_COMMON_BITS "_ZNK4llvm12SelectionDAG19haveNoCommonBitsSetENS_7SDValueES1_"
using KnownBitsOf = KnownBits(const SelectionDAG*, SDValue, unsigned);
KnownBitsOf stockKnownBits asm("__real_" KCL_KNOWN_BITS), wrappedKnownBits asm("__wrap_" KCL_KNOWN_BITS);
using KnownBitsOfElements = KnownBits(const SelectionDAG*, SDValue, const APInt&, unsigned);
KnownBitsOfElements stockKnownBitsOfElements asm("__real_" KCL_KNOWN_BITS_OF_ELEMENTS),
    wrappedKnownBitsOfElements asm("__wrap_" KCL_KNOWN_BITS_OF_ELEMENTS);
using NoCommonBits = bool(const SelectionDAG*, SDValue, SDValue);
NoCommonBits stockNoCommonBits asm("__real_" KCL_NO_COMMON_BITS), wrappedNoCommonBits
    asm("__wrap_" KCL_NO_COMMON_BITS);

KnownBits wrappedKnownBits(const SelectionDAG* dag, SDValue value, unsigned depth) {
  return stockKnownBits(dag, value, std::max(depth, kFirstDepth));
}

KnownBits wrappedKnownBitsOfElements(const SelectionDAG* dag, SDValue value, const APInt& elements,
                                     unsigned depth) {
  return stockKnownBitsOfElements(dag, value, elements, std::max(depth, kFirstDepth));
}

// Where both are masked, one may have the other's mask inverted.
bool wrappedNoCommonBits(const SelectionDAG* dag, SDValue a, SDValue b) {
  if (a.getOpcode() == ISD::AND && b.getOpcode() == ISD::AND) return stockNoCommonBits(dag, a, b);
  const KnownBits first = wrappedKnownBits(dag, a, 0);
  return !first.isUnknown() && KnownBits::haveNoCommonBitsSet(first, wrappedKnownBits(dag, b, 0));
}

}  // namespace llvm
