// A truth value that comes from several blocks and is wanted as a number is one from the start. A wave keeps
// a mask for what its lanes found in one block, but not for what they bring from several.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm_ext/target/passes/passes.h"

namespace llvm::HSAIL {
namespace {

bool isNumber(const PHINode& phi) {
  return phi.getType()->isIntegerTy(1) && !phi.use_empty() && all_of(phi.users(), [&](const User* user) {
           return isa<ZExtInst>(user) && user->getType() == phi.user_back()->getType();
         });
}

void widen(PHINode& phi) {
  Type* const type = phi.user_back()->getType();
  PHINode* const number = PHINode::Create(type, phi.getNumIncomingValues(), "", &phi);
  for (unsigned i = 0; i < phi.getNumIncomingValues(); ++i) {
    BasicBlock* const block = phi.getIncomingBlock(i);
    // One block may lead here by several edges, which have to bring the same value.
    const int known = number->getBasicBlockIndex(block);
    number->addIncoming(known >= 0
                            ? number->getIncomingValue(known)
                            : IRBuilder<>(block->getTerminator()).CreateZExt(phi.getIncomingValue(i), type),
                        block);
  }
  while (!phi.use_empty()) {
    auto* const extension = cast<Instruction>(phi.user_back());
    extension->replaceAllUsesWith(number);
    extension->eraseFromParent();
  }
  phi.eraseFromParent();
}

}  // namespace

bool keepTruthAsNumbers(Function& function, const Settings&) {
  std::vector<PHINode*> found;
  for (BasicBlock& block : function)
    for (PHINode& phi : block.phis())
      if (isNumber(phi)) found.push_back(&phi);
  for (PHINode* phi : found) widen(*phi);
  return !found.empty();
}

}  // namespace llvm::HSAIL
