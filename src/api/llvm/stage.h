#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "frame/stage.h"
#include "llvm_ext/support/hook.h"

// The base of the stages that hold LLVM modules.
namespace llvm {
class Module;
}

namespace kivcl {

inline llvm::Module* unwrap(kclLlvmModule* module) { return reinterpret_cast<llvm::Module*>(module); }
inline kclLlvmModule* wrap(llvm::Module* module) { return reinterpret_cast<kclLlvmModule*>(module); }

// Bits of the option "dump-flags".
enum class Dump : uint32_t {
  Source = 0x1,
  Preprocessed = 0x2,
  OptimizedModule = 0x4,
  OriginalModules = 0x100,
  LinkedModule = 0x200,
  GeneratedCode = 0x800,
};

// A module belongs to its context, which the driver destroys: a stage only hands it on.
class LLVMCompilerStage : public CompilerStage {
 public:
  LLVMCompilerStage(kclCompiler* compiler, kclBinary* binary, kclLogCallback logCallback);
  ~LLVMCompilerStage() override;

  // The way into all work with LLVM. `work` runs on the large stack, in the context, with LLVM's options as
  // the "-Wb," words want them; then the stage's log joins the build log. When `work` gives false or LLVM
  // reports an error, fatal or not, the result is `failure`. No exception leaves.
  kclError run(kclLlvmContext* context, kclError failure, const std::function<bool()>& work) noexcept;
  // The same for an entry that gives the stage's module, or null and the error.
  kclLlvmModule* runForModule(kclLlvmContext* context, kclError failure, kclError* error,
                              const std::function<bool()>& work) noexcept;

  // The verified module of bitcode or text. Null, with the reason in the log, when there is none.
  llvm::Module* loadBitcode(std::string_view data);

  // Somebody will read the module, and wants to find the program's names in it.
  bool wantsNames() const;

  llvm::Module* module = nullptr;
  llvm::LLVMContext* context = nullptr;
  llvm::KIVLLVMContextHook hook;

 protected:
  // The options of LLVM that hold while the stage works.
  virtual std::vector<std::string> llvmWords() const;

  // The width of the target's pointers.
  unsigned pointerBits() const;

  // Appends to the build log at once, past the stage's own log, if the options ask for times.
  void reportTime(std::string_view lines) const;

  // Write a file whose name ends in `suffix`, if the options ask for that kind. Only a module that can't be
  // written is reported, on standard output.
  bool wantsDump(Dump kind) const;
  void dump(Dump kind, std::string_view suffix, std::string_view bytes) const;
  void dump(Dump kind, std::string_view suffix, const llvm::Module& module) const;

 private:
  void setContext(llvm::LLVMContext* context);
  kclError runWithOptions(kclError failure, const std::function<bool()>& work);
};

// Measures in whole microseconds.
class Stopwatch {
 public:
  Stopwatch();
  std::string elapsed() const;

 private:
  uint64_t start_;
};

}  // namespace kivcl
