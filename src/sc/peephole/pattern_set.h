#pragma once
#include <atomic>
#include <mutex>

#include "sc/core/compiler.h"
#include "sc/peephole/pattern.h"

namespace sc {

// The patterns by the operation of their root. They are the same for all compilers. Reading all rules would
// take longer than compiling a small kernel, so each is read when its operation is first met.
class Patterns {
 public:
  using List = Vector<const PeepholePattern*>;

  // The set that the compilers of the process share.
  static Patterns& OfProcess();

  Patterns();

  // In the order of their positions.
  const List& GetPatternsForInst(const SCInst* inst) {
    const List* list = lists_[inst->Opcode()].load(std::memory_order_acquire);
    return list ? *list : CreatePatterns(inst->Opcode());
  }

 private:
  const List& CreatePatterns(SCOpcode opcode);

  // An entry is set once it is whole, so that running out of memory leaves the set sound.
  std::array<std::atomic<const List*>, op::kCount> lists_{};

  std::mutex mutex_;     // guards what follows
  CompilerBase reader_;  // owns the patterns' memory
  List patterns_;        // in the order of kRuleFamilies; null: not read yet
};

}  // namespace sc
