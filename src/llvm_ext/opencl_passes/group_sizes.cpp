// A kernel that requires a size of its work-groups bounds the places of its work-items.
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/MDBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/pass.h"
#include "llvm_ext/target/kernel_info.h"

namespace llvm {
namespace {

// Another kernel's work-groups may have other sizes.
bool isCalled(const Constant& function) {
  return any_of(function.users(), [](const User* user) {
    return isa<CallBase>(user) || (isa<ConstantExpr>(user) && isCalled(*cast<Constant>(user)));
  });
}

// Work-groups at the end of a grid may be smaller.
bool boundPlaces(Function& kernel, const HSAIL::Sizes& sizes) {
  bool changed = false;
  for (Instruction& instruction : make_early_inc_range(instructions(kernel))) {
    auto* const call = dyn_cast<CallInst>(&instruction);
    const Function* const query = call ? call->getCalledFunction() : nullptr;
    if (!query || !query->isDeclaration() || !call->getType()->isIntegerTy(32) || call->arg_size() != 1)
      continue;
    const bool isId = query->getName() == "__hsail_get_local_id";
    const auto* const dimension = dyn_cast<ConstantInt>(call->getArgOperand(0));
    if (!(isId || query->getName() == "__hsail_get_local_size") || !dimension ||
        dimension->getValue().uge(sizes.size()))
      continue;
    const uint32_t size = sizes[dimension->getZExtValue()];
    if (size == 0 || size > 1 << 16) continue;
    if (size == 1) {
      call->replaceAllUsesWith(ConstantInt::get(call->getType(), isId ? 0 : 1));
      call->eraseFromParent();
    } else {
      const uint32_t least = isId ? 0 : 1;
      call->setMetadata(LLVMContext::MD_range,
                        MDBuilder(call->getContext()).createRange(APInt(32, least), APInt(32, size + least)));
      // Whatever hoists a call forgets its range.
      call->moveBefore(&*kernel.getEntryBlock().getFirstInsertionPt());
      call->updateLocationAfterHoist();
    }
    changed = true;
  }
  return changed;
}

bool boundPlacesOfKernel(Function& function) {
  const std::optional<HSAIL::Sizes> sizes = HSAIL::readRequiredSizes(function);
  return sizes && !isCalled(function) && boundPlaces(function, *sizes);
}

}  // namespace

Pass* createKIVGroupSizesPass() {
  return makeFunctionPass(PassId::GroupSizes, preservesCFG, boundPlacesOfKernel);
}

}  // namespace llvm
