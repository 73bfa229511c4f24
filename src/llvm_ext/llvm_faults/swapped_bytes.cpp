// LLVM swaps the bytes of 64 bits by shifts. When nobody reads what comes of the upper half, that is any
// extension of 32 bits, and `x >> 56` is then taken for undefined, although the upper bits of it are 0. Here
// the upper half is 0. The linker hands the calls to the wrapper at the end of this file.
#include "llvm/CodeGen/SelectionDAG.h"
#include "llvm/CodeGen/TargetLowering.h"

namespace llvm {

// The symbol's name stands in cmake/llvm.cmake, too.
#define KCL_EXPAND_SWAP "_ZNK4llvm14TargetLowering11expandBSWAPEPNS_6SDNodeERNS_12SelectionDAGE"
using ExpandSwap = SDValue(const TargetLowering*, SDNode*, SelectionDAG&);
ExpandSwap stockExpandSwap asm("__real_" KCL_EXPAND_SWAP), wrappedExpandSwap asm("__wrap_" KCL_EXPAND_SWAP);

SDValue wrappedExpandSwap(const TargetLowering* lowering, SDNode* swap, SelectionDAG& dag) {
  const SDValue number = swap->getOperand(0);
  if (number.getOpcode() != ISD::ANY_EXTEND) return stockExpandSwap(lowering, swap, dag);
  const SDLoc at(swap);
  const EVT type = swap->getValueType(0);
  const SDValue extended = dag.getNode(ISD::ZERO_EXTEND, at, type, number.getOperand(0));
  return stockExpandSwap(lowering, dag.getNode(ISD::BSWAP, at, type, extended).getNode(), dag);
}

}  // namespace llvm
