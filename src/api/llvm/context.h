#pragma once
#include <string>

#include "kcl.h"
#include "support/large_stack.h"

// What the drivers need of LLVM.
namespace kcl {

// The context of one compile or link. It owns the modules that travel between the phases and destroys them
// with itself, so a driver never touches what a phase hands back.
class CompileContext {
 public:
  CompileContext() = default;
  ~CompileContext() { release(); }
  CompileContext(const CompileContext&) = delete;
  CompileContext& operator=(const CompileContext&) = delete;

  // Made when it is first asked for.
  kclLlvmContext* get();
  // Destroys it, with its modules, before its time.
  void release();

  kclError writeBitcode(kclCompiler& compiler, kclBinary& binary, kclLlvmModule* module,
                        std::string& bitcode);

 private:
  const LargeStackScope stack_;  // for all phases
  kclLlvmContext* context_ = nullptr;
};

// Takes over what the environment says about LLVM.
void configureLlvm();

}  // namespace kcl
