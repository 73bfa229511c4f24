// The builtins' flags are spelt in their names, and travel to their callers until nothing changes.
#include "llvm_ext/opencl_passes/fence_info.h"

#include "llvm/IR/Module.h"
#include "llvm_ext/cpu/passes.h"
#include "llvm_ext/opencl_passes/passes.h"
#include "llvm_ext/support/pass.h"
#include "llvm_ext/support/uses.h"

namespace llvm {
namespace {

constexpr unsigned kAllMemory = kFenceLocal | kFenceGlobal | kFenceRegion;
constexpr unsigned kBothWays = kFenceReads | kFenceWrites;

struct Word {
  StringLiteral text;
  unsigned flags;
};

constexpr Word kFamilies[] = {
    {"__kivil_barrier", kBothWays},
    {"__kiv_barrier", kBothWays},
    {"__kivil_mem_fence", kBothWays},
    {"__kivil_read_mem_fence", kFenceReads},
    {"__kivil_write_mem_fence", kFenceWrites},
    {"__kivil_gws", kBothWays},
    {"__hsail_barrier", kBothWays},
    {"__hsail_sync", kBothWays},
    {"__atomic_sync_", kBothWays},
    {"llvm.HSAIL.barrier", kBothWays},
    {"llvm.HSAIL.sync", kBothWays},
};

// A builtin that names no memory covers all.
constexpr Word kMemories[] = {
    {"local", kFenceLocal}, {"group", kFenceLocal}, {"global", kFenceGlobal}, {"region", kFenceRegion}};

unsigned flagsOfBuiltin(StringRef name) {
  if (name == kBarrierName) return kBothWays | kAllMemory;  // on a CPU nothing lies below it
  for (const Word& family : kFamilies) {
    if (!name.consume_front(family.text)) continue;
    unsigned memories = 0;
    for (const Word& memory : kMemories)
      if (name.contains(memory.text)) memories |= memory.flags;
    // What follows an atomic's name is its order and scope.
    return family.flags | (memories && !family.text.startswith("__atomic") ? memories : kAllMemory);
  }
  return 0;
}

bool markConvergent(Module& module) {
  const KIVFenceInfoAnalysis fences(module);
  bool changed = false;
  for (Function& function : module) {
    if (!fences.flagsOf(function)) continue;
    function.setConvergent();
    changed = true;
  }
  return changed;
}

}  // namespace

KIVFenceInfoAnalysis::KIVFenceInfoAnalysis(const Module& module) {
  SmallVector<const Function*, 16> changed;
  for (const Function& function : module) {
    const unsigned flags = flagsOfBuiltin(function.getName());
    if (!flags) continue;
    flags_[&function] = flags;
    changed.push_back(&function);
  }
  while (!changed.empty()) {
    const Function* callee = changed.pop_back_val();
    const unsigned flags = flagsOf(*callee);
    for (const Function* caller : callersOf(*callee)) {
      unsigned& callers = flags_[caller];
      if (flags & ~callers) changed.push_back(caller);
      callers |= flags;
    }
  }
}

Pass* createKIVFenceInfoAnalysisPass() {
  return makeModulePass(PassId::FenceInfo, preservesCFG, markConvergent);
}

}  // namespace llvm
