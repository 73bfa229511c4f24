// Cuts very long blocks, since the time of LLVM's scheduler grows with the square of a block's length. Branch
// folding joins the pieces again.
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {
namespace {

constexpr unsigned kPieceLength = 1000;

// Selection folds these into their users, if they share a block.
bool mayBeFolded(const Instruction& instruction) {
  return isa<GetElementPtrInst, CastInst, CmpInst>(instruction);
}

// The first instructions of the pieces, from the last piece backwards. Phis and stack objects stay in the
// first.
std::vector<Instruction*> cutsOf(BasicBlock& block) {
  std::vector<Instruction*> cuts;
  unsigned length = 0;
  for (Instruction& instruction : reverse(block)) {
    if (isa<PHINode, AllocaInst>(instruction)) break;
    if (instruction.isDebugOrPseudoInst() || ++length <= kPieceLength || mayBeFolded(instruction)) continue;
    cuts.push_back(instruction.getNextNode());
    length = 0;
  }
  return cuts;
}

}  // namespace

bool cutLongBlocks(Function& function, const Settings&) {
  std::vector<Instruction*> cuts;
  for (BasicBlock& block : function) append_range(cuts, cutsOf(block));
  for (Instruction* cut : cuts) cut->getParent()->splitBasicBlock(cut);
  return !cuts.empty();
}

}  // namespace llvm::HSAIL
