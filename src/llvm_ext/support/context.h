#pragma once
#include <memory>
#include <stdexcept>
#include <string>

// LLVM contexts that never end the process: their diagnostics are collected, and fatal errors are thrown.
namespace llvm {
class LLVMContext;

// What `report_fatal_error` throws. Want of memory is std::bad_alloc.
struct FatalError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

// Destroys a context with all of its modules, unless it was abandoned.
struct ContextDeleter {
  void operator()(LLVMContext* context) const;
};
using OwnedContext = std::unique_ptr<LLVMContext, ContextDeleter>;

// The first call also sets LLVM up for the process.
OwnedContext createContext();

// An exception that has passed through LLVM skipped its destructors. What the context holds is then in no
// state to be destroyed.
void abandonContext(LLVMContext& context);

// The errors that were reported to the context since the last call, a line for each.
std::string takeErrors(LLVMContext& context);

}  // namespace llvm
