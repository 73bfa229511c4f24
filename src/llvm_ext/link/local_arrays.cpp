// A kernel's local arrays are laid out for its own launch, so no other kernel may call it.
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm_ext/link/linker.h"
#include "llvm_ext/opencl_passes/symbols.h"
#include "llvm_ext/support/address_spaces.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

// Gathers the kernels with instructions that use a variable in local memory, then searches the
// callers of each for a different kernel. The first such pair ends the check with false and fills
// the message if the caller passed one.
const Function* findCallingKernel(Function* kernel) {
  for (const Function* caller : withAllCallers(kernel))
    if (caller != kernel && isKernel(*caller)) return caller;
  return nullptr;
}

}  // namespace

bool KIVCheckLocalArrayUsage(const Module& module, std::string* message) {
  // A kernel with several arrays is entered once, and the order of insertion is kept, so the
  // search follows the order of the module's variables.
  SetVector<Function*> kernels;
  for (const GlobalVariable& variable : module.globals())
    if (variable.getAddressSpace() == kLocalSpace)
      for (Instruction* user : instructionsUsing(variable))
        if (isKernel(*user->getFunction())) kernels.insert(user->getFunction());

  for (Function* kernel : kernels) {
    const Function* caller = findCallingKernel(kernel);
    if (!caller) continue;
    if (message)
      *message =
          ("Kernel " + bareKernelName(*kernel) +
           " uses local array. It should not be called by another kernel " + bareKernelName(*caller) + ".")
              .str();
    return false;
  }
  return true;
}

}  // namespace llvm
