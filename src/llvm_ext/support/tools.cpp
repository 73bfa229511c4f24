// The tools that wait for their next context.
#include "llvm_ext/support/tools.h"

#include <pthread.h>

#include <mutex>

#include "llvm/Support/ManagedStatic.h"
#include "llvm_ext/support/options.h"

namespace llvm {
namespace {

constexpr size_t kMostIdleTools = 32;
constexpr unsigned kMostInstructions = 2000;

struct IdleTools : Tools {
  IdleTools() { reserve(kMostIdleTools); }
};

std::mutex idleLock;
ManagedStatic<IdleTools> idle;  // the latest last

// Tools are released in destructors, which mustn't fail when memory has ended.
__attribute__((constructor)) void reserveIdleTools() { *idle; }

// A forked child would wait for ever for a thread that it doesn't have.
__attribute__((constructor)) void holdIdleToolsInForks() {
  const auto unlock = [] { idleLock.unlock(); };
  pthread_atfork([] { idleLock.lock(); }, unlock, unlock);
}

}  // namespace

void releaseTools(Tools tools) {
  if (tools.empty()) return;
  const std::lock_guard guard(idleLock);
  for (std::unique_ptr<Tool>& tool : tools) {
    if (idle->size() == kMostIdleTools) idle->erase(idle->begin());
    idle->push_back(std::move(tool));
  }
}

bool takeIdleTool(LLVMContext& context, function_ref<bool(const Tool&)> suits) {
  const std::lock_guard guard(idleLock);
  const auto found = find_if(*idle, [&](const std::unique_ptr<Tool>& tool) { return suits(*tool); });
  if (found == idle->end()) return false;
  toolsOf(context).push_back(std::move(*found));
  idle->erase(found);
  return true;
}

bool sharesTools(const Module& module) {
  return !areOptionsChanged() && module.getInstructionCount() <= kMostInstructions;
}

}  // namespace llvm
