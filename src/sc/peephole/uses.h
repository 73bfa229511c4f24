#pragma once
#include "sc/peephole/match_state.h"

// Who reads what, while the peephole pass runs.
namespace sc {

// Hangs on registers and tokens that are read.
struct OpndPeepholeData : SCOpndPhaseData {
  explicit OpndPeepholeData(Arena* arena) : uses(arena) {}

  uint32_t count = 0;
  Vector<SourceRead> uses;  // former ones, too: taking them out would cost a search each
};

inline uint32_t NumUses(const SCOperand* operand) {
  return operand && operand->phaseData ? operand->Data<OpndPeepholeData>()->count : 0;
}

// Visits the sources that read an operand. They may change meanwhile.
template <class Visit>
void ForEachUse(const SCOperand* operand, Visit&& visit) {
  if (NumUses(operand) == 0) return;
  const Vector<SourceRead>& uses = operand->Data<OpndPeepholeData>()->uses;
  for (uint32_t i = 0, count = uses.size(); i < count; ++i)
    if (const SourceRead use = uses[i]; use.inst->IsLinked() && use.operand() == operand) visit(use);
}

template <class Test>
bool AllUses(const SCOperand* operand, Test&& test) {
  bool all = true;
  ForEachUse(operand, [&](const SourceRead& use) { all = all && test(use); });
  return all;
}

// Makes the records and takes them off again. Whoever changes a source tells it.
class UseLists {
 public:
  explicit UseLists(SCCFG* cfg) : arena_(&cfg->compiler->passArena), operands_(arena_, 64) {
    for (const SCBlock* block : cfg->blocks)
      for (SCInst* inst : block->insts) AddUses(inst);
  }
  ~UseLists() {
    for (SCOperand* operand : operands_) operand->phaseData = nullptr;
  }

  void AddUse(const SourceRead& use) {
    SCOperand* operand = use.operand();
    if (!operand || operand->IsConstant()) return;
    if (!operand->phaseData) {
      operand->phaseData = arena_->New<OpndPeepholeData>(arena_);
      operands_.push_back(operand);
    }
    ++operand->Data<OpndPeepholeData>()->count;
    operand->Data<OpndPeepholeData>()->uses.push_back(use);
  }
  void AddUses(SCInst* inst) {
    for (uint32_t i = 0; i < inst->NumSrcs(); ++i) AddUse({inst, i});
  }
  void RemoveUse(SCOperand* operand) {
    if (operand && !operand->IsConstant()) --operand->Data<OpndPeepholeData>()->count;
  }

 private:
  Arena* const arena_;
  Vector<SCOperand*> operands_;
};

}  // namespace sc
