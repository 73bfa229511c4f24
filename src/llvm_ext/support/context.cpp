// What we keep for a context hangs on its diagnostic handler, so there is no table and no lock.
#include "llvm_ext/support/context.h"

#include <mutex>
#include <utility>

#include "llvm-c/Core.h"
#include "llvm/IR/DiagnosticHandler.h"
#include "llvm/IR/DiagnosticInfo.h"
#include "llvm/IR/DiagnosticPrinter.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm/Support/BuryPointer.h"
#include "llvm/Support/ErrorHandling.h"
#include "llvm/Support/ManagedStatic.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm_ext/support/hook.h"
#include "llvm_ext/support/tools.h"
#include "support/unloading.h"

namespace llvm {
namespace {

// The context destroys it when all of its values are gone.
struct ContextState : DiagnosticHandler {
  ~ContextState() override { releaseTools(std::move(tools)); }

  // An error that no handler takes ends the process.
  bool handleDiagnostics(const DiagnosticInfo& diagnostic) override {
    if (diagnostic.getSeverity() != DS_Error) return true;
    raw_string_ostream stream(errors);
    DiagnosticPrinterRawOStream printer(stream);
    diagnostic.print(printer);
    if (!StringRef(errors).endswith("\n")) stream << '\n';
    return true;
  }

  KIVLLVMContextHook* hook = nullptr;
  std::string errors;
  bool isAbandoned = false;
  Tools tools;
};

ContextState* findState(const LLVMContext& context) {
  return dynamic_cast<ContextState*>(const_cast<DiagnosticHandler*>(context.getDiagHandlerPtr()));
}

ContextState& stateOf(LLVMContext& context) {
  if (!findState(context)) context.setDiagnosticHandler(std::make_unique<ContextState>());
  return *findState(context);
}

void installErrorHandlers() {
  install_fatal_error_handler([](void*, const char* reason, bool) { throw FatalError(reason); });
  install_bad_alloc_error_handler([](void*, const char*, bool) { throw std::bad_alloc(); });
}

// A host may load and unload the library again and again.
__attribute__((destructor)) void releaseLlvm() {
  if (!kcl::isProcessEnding()) llvm_shutdown();
}

}  // namespace

OwnedContext createContext() {
  static std::once_flag once;
  std::call_once(once, installErrorHandlers);
  OwnedContext context(new LLVMContext);
  stateOf(*context);
  return context;
}

void ContextDeleter::operator()(LLVMContext* context) const {
  const ContextState* state = findState(*context);
  const bool isAbandoned = state && state->isAbandoned;
  try {
    // To remove instructions that debug information names takes memory. Out of this function comes an
    // exception when there is none; out of a destructor it would end the process.
    if (!isAbandoned) return LLVMContextDispose(wrap(context));
  } catch (const std::bad_alloc&) {
  }
  BuryPointer(context);
}

void abandonContext(LLVMContext& context) { stateOf(context).isAbandoned = true; }

std::string takeErrors(LLVMContext& context) { return std::exchange(stateOf(context).errors, {}); }

Tools& toolsOf(LLVMContext& context) { return stateOf(context).tools; }

void setKIVLLVMContextHook(LLVMContext& context, KIVLLVMContextHook* hook) { stateOf(context).hook = hook; }

const KIVLLVMContextHook* getKIVLLVMContextHook(const LLVMContext& context) {
  const ContextState* state = findState(context);
  return state ? state->hook : nullptr;
}

}  // namespace llvm
