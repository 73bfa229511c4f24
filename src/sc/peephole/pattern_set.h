#pragma once
#include "sc/peephole/pattern.h"

namespace sc {

// The patterns of one compiler, by the operation of their root. Reading all rules would take longer than
// compiling a small kernel, so each is read when its operation is first met, and kept for later compiles.
class SCPatterns {
 public:
  static constexpr int kNumPatterns = 457;
  using List = Vector<const PeepholePattern*>;

  // The compiler's set, which is made if it has none.
  static SCPatterns& InitPatterns(CompilerBase* compiler);

  explicit SCPatterns(CompilerBase* compiler) : compiler_(compiler) {}

  // In the order of their positions.
  const List& GetPatternsForInst(const SCInst* inst) {
    const List*& list = lists_[inst->Opcode()];
    if (!list) list = CreatePatterns(inst->Opcode());
    return *list;
  }

 private:
  const List* CreatePatterns(SCOpcode opcode);

  CompilerBase* const compiler_;
  // An entry is set once it is whole, so that a compile which runs out of memory leaves the set sound.
  std::array<const List*, op::kCount> lists_{};
  std::array<const PeepholePattern*, kNumPatterns> patterns_{};  // by position
};

}  // namespace sc
