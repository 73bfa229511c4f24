#pragma once
#include <memory>
#include <string>
#include <vector>

#include "llvm_ext/support/context.h"
#include "llvm_ext/support/hook.h"

namespace llvm {
class ExecutionEngine;
class Module;
class Pass;
}  // namespace llvm

// A module for a test to work on, verified after each step, and in the end to run on the host. It has the
// layout and the hook record of a linked GPU program.
class Program {
 public:
  explicit Program(const std::string& text);
  ~Program();

  // Passes by their arguments, with blanks between them. `options` are LLVM's.
  Program& run(const std::string& passes, const std::vector<std::string>& options = {});
  Program& run(llvm::Pass* pass);
  Program& optimize(unsigned level = 3, const std::vector<std::string>& options = {});

  llvm::Module& module() { return *module_; }
  std::string text() const;
  size_t count(const std::string& part) const;  // in the text

  // Tells the JIT what a declared function is.
  void provide(const std::string& name, void* address) { provided_.emplace_back(name, address); }
  // From the first call on, the module is the JIT's.
  template <class Signature>
  Signature* function(const std::string& name) {
    return reinterpret_cast<Signature*>(addressOf(name));
  }
  void* addressOf(const std::string& name);

  llvm::KIVLLVMContextHook hook;
  std::string log;

 private:
  Program& verify();

  llvm::OwnedContext context_ = llvm::createContext();
  std::unique_ptr<llvm::Module> module_;
  std::vector<std::pair<std::string, void*>> provided_;
  std::unique_ptr<llvm::ExecutionEngine> engine_;
};

std::string readText(const std::string& path);
size_t occurrences(const std::string& part, const std::string& text);
// The text with each `what` replaced.
std::string with(std::string text, const std::string& what, const std::string& replacement);
