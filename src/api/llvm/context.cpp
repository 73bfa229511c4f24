// The life of a compile's LLVM context.
#include "api/llvm/context.h"

#include <utility>

#include "api/compiler.h"
#include "api/llvm/stage.h"
#include "frame/os.h"
#include "llvm_ext/support/context.h"
#include "llvm_ext/support/modules.h"
#include "llvm_ext/support/options.h"
#include "support/text.h"

namespace kcl {

// Constants and metadata are destroyed as recursively as they nest.
void CompileContext::release() {
  if (!context_) return;
  // The member is cleared before anything is destroyed, so the destructor finds null after an
  // explicit release, and a later get() makes a new context.
  llvm::OwnedContext context(reinterpret_cast<llvm::LLVMContext*>(std::exchange(context_, nullptr)));
  guarded([&] {
    runOnLargeStack([&] { context.reset(); });
    return KCL_SUCCESS;
  });
}

kclLlvmContext* CompileContext::get() {
  // Ownership passes to the raw pointer here; only release() ends it.
  if (!context_) context_ = reinterpret_cast<kclLlvmContext*>(llvm::createContext().release());
  return context_;
}

kclError CompileContext::writeBitcode(kclCompiler& compiler, kclBinary& binary, kclLlvmModule* module,
                                      std::string& bitcode) {
  kivcl::LLVMCompilerStage stage(&compiler, &binary, nullptr);
  return stage.run(get(), KCL_ERROR_LINK, [&] {
    // Without a module the string stays as it was and the step counts as failed, which run is told
    // to report as KCL_ERROR_LINK.
    if (module) bitcode = llvm::toBitcode(*kivcl::unwrap(module));
    return module != nullptr;
  });
}

void configureLlvm() {
  llvm::setPassTiming(startsWith(kiv::Os::getEnvironment("KIV_DEBUG_ZRV_ENABLE_TIMING"), "1"));
}

}  // namespace kcl
