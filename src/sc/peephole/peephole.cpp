// The peephole pass. It offers every instruction to the patterns of its operation and applies the one that
// gains most. What a replacement makes or touches is offered again in the next iteration, until nothing is
// left or a budget is spent.
#include "sc/peephole/peephole.h"

#include "sc/opt/cfg_passes.h"
#include "sc/peephole/pattern_set.h"
#include "sc/peephole/rule.h"
#include "sc/peephole/uniform.h"
#include "sc/peephole/uses.h"

namespace sc {
namespace {

class Peephole {
 public:
  explicit Peephole(SCCFG* cfg)
      : cfg_(cfg),
        compiler_(cfg->compiler),
        arena_(&compiler_->passArena),
        patterns_(Patterns::OfProcess()),
        uses_(cfg),
        signs_(cfg, /*graphChanges=*/true),
        state_(compiler_, &signs_),
        best_(state_),
        waits_(arena_, static_cast<uint32_t>(compiler_->nextInstId)),
        queue_(arena_),
        retryQueue_(arena_),
        workList_(arena_),
        deadCandidates_(arena_) {}

  bool Run() {
    UniformPhis phis(cfg_);
    phis.ConvertUniformPhis();
    MatchAndReplPatterns();
    phis.LegalizeUniformPhis();
    return numReplacements_ > 0;
  }

 private:
  static constexpr uint32_t kReplacementsPerInst = 3;

  // ---- iterations ----

  void MatchAndReplPatterns() {
    Vector<SCInst*> offered(arena_);
    QueueProgram();
    const uint32_t budget = kReplacementsPerInst * queue_.size();
    for (uint32_t iteration = 0; !queue_.empty(); ++iteration) {
      offered.Assign(retryQueue_);
      const uint32_t retries = offered.size();
      for (SCInst* inst : queue_) offered.push_back(inst);
      retryQueue_.clear();
      queue_.clear();
      for (uint32_t i = 0; i < offered.size(); ++i) {
        if (numReplacements_ == budget) return;
        const bool isRetry = i < retries;
        if (!isRetry) Waits(offered[i]) = false;
        if (offered[i]->IsLinked()) ApplyBestPattern(offered[i], iteration, isRetry);
      }
    }
  }

  // Definitions come before their readers.
  void QueueProgram() {
    Vector<SCBlock*> order(arena_);
    BuildPostOrder(false, cfg_, &order);
    while (!order.empty())
      for (SCInst* inst : order.pop_back()->insts) Queue(inst);
  }

  bool& Waits(const SCInst* inst) { return waits_[inst->id]; }

  void Queue(SCInst* inst) {
    if (!std::exchange(Waits(inst), true)) queue_.push_back(inst);
  }

  // A match that loses gets one more try: other replacements may take away the readers that spoil it.
  void ApplyBestPattern(SCInst* inst, uint32_t iteration, bool isRetry) {
    constexpr int kNoMatch = INT32_MIN;
    best_.benefit = kNoMatch;
    for (const PeepholePattern* pattern : patterns_.GetPatternsForInst(inst)) {
      if (iteration < pattern->rule.level)
        Queue(inst);
      else if (pattern->benefit > best_.benefit && MatchPattern(*pattern, inst, best_.benefit, &state_))
        best_ = state_;
    }
    if (best_.benefit >= 0)
      ReplacePattern();
    else if (best_.benefit != kNoMatch && !isRetry)
      retryQueue_.push_back(inst);
  }

  // ---- replacement ----

  void ReplacePattern() {
    const Vector<PatternInst*>& targets = best_.pattern->tgtInsts;
    const bool wasUniform = best_.Root()->Has(SCINST_UNIFORM);
    BuildTargets(&best_);
    ++numReplacements_;
    for (uint32_t i = 0; i < targets.size(); ++i) {
      SCInst* inst = best_.Made(i);
      uses_.AddUses(inst);
      signs_.Add(inst);
      SetUniformFlag(inst, wasUniform);
      Queue(inst);
    }
    for (const PatternInst* target : targets)
      if (target->takesOver != PatternInst::kNone)
        Remove(best_.insts[target->takesOver]);
    if (compiler_->OptFlagIsOn(SCFLAG_PEEPHOLE_COPIES))
      for (uint32_t i = 0; i < targets.size(); ++i) Propagate(best_.Made(i));
    RemoveDeadInstructions();
  }

  // Lets a new instruction and its readers read past copies, and offers the readers again.
  void Propagate(SCInst* made) {
    for (uint32_t i = 0; i < made->NumSrcs(); ++i) ReadPastCopies({made, i});
    workList_.push_back(made);
    while (!workList_.empty())
      for (const SCOperand* result : workList_.pop_back()->Dsts())
        ForEachUse(result, [&](const SourceRead& use) {
          Queue(use.inst);
          if (!ReadPastCopies(use)) return;
          // Patterns with this reader inside may match now. Of other readers' readers nothing else changes.
          if (IsCopy(use.inst))
            workList_.push_back(use.inst);
          else
            ForEachUse(use.inst->Dst(), [&](const SourceRead& next) { Queue(next.inst); });
        });
  }

  bool ReadPastCopies(const SourceRead& use) {
    SCOperand* before = use.operand();
    if (!SimpleCopyPropagation(use.inst, use.src)) return false;
    uses_.AddUse(use);
    Release(before);
    return true;
  }

  void Release(SCOperand* operand) {
    uses_.RemoveUse(operand);
    if (operand && operand->Def() && NumUses(operand) == 0) deadCandidates_.push_back(operand->Def());
  }

  void Remove(SCInst* inst) {
    for (const SCInst::src_desc& source : inst->Srcs()) Release(source.operand);
    inst->block->Remove(inst);
  }

  void RemoveDeadInstructions() {
    const auto isRead = [](const SCOperand* result) { return NumUses(result) > 0; };
    while (!deadCandidates_.empty()) {
      SCInst* inst = deadCandidates_.pop_back();
      if (inst->IsLinked() && !inst->IsCF() && inst->Class() != SCInstClass::InternalOp0 &&
          std::none_of(inst->Dsts().begin(), inst->Dsts().end(), isRead) && !cfg_->IsInRootSet(inst))
        Remove(inst);
    }
  }

  SCCFG* const cfg_;
  CompilerBase* const compiler_;
  Arena* const arena_;
  Patterns& patterns_;
  UseLists uses_;
  Signs signs_;
  MatchState state_;
  MatchState best_;

  Vector<bool> waits_;     // by instruction: it is still to be offered, in this iteration or the next
  Vector<SCInst*> queue_;  // for the next iteration
  Vector<SCInst*> retryQueue_;
  Vector<SCInst*> workList_;
  Vector<SCInst*> deadCandidates_;
  uint32_t numReplacements_ = 0;
};

}  // namespace

bool RewritePeepholePatterns(SCCFG* cfg) { return Peephole(cfg).Run(); }

}  // namespace sc
