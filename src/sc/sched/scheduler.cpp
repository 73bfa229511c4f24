#include <algorithm>

#include "sc/emit/shader_info.h"
#include "sc/sched/min_reg_sequence.h"
#include "sc/sched/sched.h"
#include "sc/sched/schedule_score.h"
#include "sc/target/target_info.h"

bool MinRegSchedulerIsOn(const CompilerBase* compiler) {
  constexpr uint32_t kFewRegisters = 2;
  return compiler->OptFlagIsOn(SCFLAG_MIN_REG_SCHEDULE) ||
         compiler->clientState->schedulerStrategy == kFewRegisters;
}

namespace {

bool SchedulesByLatencyOnly(const CompilerBase* compiler) {
  constexpr uint32_t kLatency = 3;
  return compiler->OptFlagIsOn(SCFLAG_LATENCY_SCHEDULE) ||
         compiler->clientState->schedulerStrategy == kLatency;
}

// Ways to group loads that are worth a try.
constexpr SCLoadGroupLimits kGroupTrials[] = {
    // vector memory, data share, scalar memory
    {{4, 4, 1}, {16, 8, 48}, false}, {{4, 4, 4}, {16, 8, 48}, false}, {{8, 4, 1}, {32, 8, 48}, false},
    {{8, 4, 4}, {32, 8, 48}, false}, {{6, 4, 1}, {24, 8, 48}, false}, {{4, 4, 1}, {32, 8, 48}, false},
    {{2, 4, 1}, {8, 8, 24}, false},
};

SCRegisterLimits GetRegisterLimits(const CompilerBase* compiler) {
  constexpr int kMostVgprs = 128;
  const SCClientCompileState& client = *compiler->clientState;
  if (client.preferredScalarRegisters && client.preferredVectorRegisters)
    return {static_cast<int>(client.preferredScalarRegisters),
            static_cast<int>(client.preferredVectorRegisters)};
  return {compiler->target->GetScalarRegisterLimit(),
          std::min(compiler->target->GetVectorRegisterLimit(), kMostVgprs)};
}

// False unless the client gives all of them.
bool GetClientGroups(const CompilerBase* compiler, SCLoadGroupLimits* groups) {
  const SCClientCompileState& client = *compiler->clientState;
  const uint32_t(&sizes)[3] = client.loadGroupSizes;  // vector memory, scalar memory, data share
  const uint32_t(&registers)[3] = client.loadGroupRegisters;
  *groups = {{sizes[0], sizes[2], sizes[1]}, {registers[0], registers[2], registers[1]}, true};
  const auto isGiven = [](uint32_t limit) { return limit != 0; };
  return std::all_of(sizes, sizes + 3, isGiven) && std::all_of(registers, registers + 3, isGiven);
}

// Tries orders of a block and keeps the cheapest, the earliest of equals.
class ScheduleSearch {
 public:
  ScheduleSearch(SCBlockDAG& dag, const SCRegisterLimits& limits, const SCLiveRegisters& before, Arena* arena)
      : compiler_(dag.block->cfg->compiler),
        lists_(dag, limits, before, arena),
        scorer_(dag, limits, arena),
        best_(arena, dag.size()),
        trial_(arena, dag.size()) {}

  const SCSchedule& Run(SCLiveRegisters* live) {
    SCLoadGroupLimits clientGroups;
    if (GetClientGroups(compiler_, &clientGroups)) {
      TryGroups(clientGroups);
    } else if (SchedulesByLatencyOnly(compiler_)) {
      TryLatency();
    } else {
      lists_.KeepOrder(&trial_);
      Judge();
      TryLatency();
      for (const SCLoadGroupLimits& groups : kGroupTrials) {
        TryGroups(groups);
        if (!lists_.HasLoads()) break;
      }
    }
    lists_.pressure().Finish();
    *live = live_;
    return best_;
  }

 private:
  void TryLatency() {
    lists_.ScheduleByLatency(&trial_);
    Judge();
  }
  void TryGroups(const SCLoadGroupLimits& groups) {
    lists_.ScheduleInGroups(groups, &trial_);
    Judge();
  }
  void Judge() {
    const SCLiveRegisters& live = lists_.pressure().live();
    const float score = scorer_.Score(trial_, live);
    if (best_.empty() || score < bestScore_) {
      best_.Assign(trial_);
      bestScore_ = score;
      live_ = live;
    }
    trial_.clear();
  }

  const CompilerBase* compiler_;
  SCListScheduler lists_;
  SCScheduleScorer scorer_;
  SCSchedule best_;
  SCSchedule trial_;
  float bestScore_ = 0;
  SCLiveRegisters live_;
};

// ---- merges ----

// Puts merges right before whoever needs them first, so that their sources and results can share registers.
class MergePlacer {
 public:
  MergePlacer(SCBlockDAG& dag, SCSchedule* result) : dag_(dag), result_(result), path_(result->arena()) {}

  void Run(const SCSchedule& schedule) {
    dag_.ForgetPlaces();
    for (uint32_t i = 0; i < dag_.BodyEnd(); ++i)
      if (!schedule.begin()[i]->inst->Is(op::merge)) PlaceWithMerges(schedule.begin()[i]);
    for (DAGNode* node : schedule)
      if (!node->placed) Place(node);
  }

 private:
  void Place(DAGNode* node) {
    node->placed = true;
    result_->push_back(node);
  }

  // All that is still missing before the node are merges.
  void PlaceWithMerges(DAGNode* wanted) {
    path_.push_back(wanted);
    while (!path_.empty()) {
      DAGNode* node = path_.back();
      if (!node->placed && PushMissing(node)) continue;
      path_.pop_back();
      if (!node->placed) Place(node);
    }
  }
  bool PushMissing(const DAGNode* node) {
    const uint32_t before = path_.size();
    for (const DAGEdge* edge = node->preds; edge; edge = edge->nextPred)
      if (!edge->from->placed) path_.push_back(edge->from);
    return path_.size() != before;
  }

  SCBlockDAG& dag_;
  SCSchedule* result_;
  Vector<DAGNode*> path_;
};

// ---- vertex shaders ----

// What the exit block does may as well be scheduled with the block before it, up to a fence.
void MoveExitUp(SCBlock* exit) {
  SCBlock* before = exit->GetPredecessor(0);
  if (exit->NumPreds() != 1 || before->NumSuccs() != 1) return;
  SCInst* next;
  for (SCInst* inst = exit->GetFirstAfterPhis(); inst && !inst->Is(op::fence) && !inst->IsCF(); inst = next) {
    next = inst->Next();
    exit->Remove(inst);
    before->InsertBeforeCF(inst);
  }
}

// Inputs have to stay.
void MoveEntryDown(SCBlock* entry) {
  SCBlock* behind = entry->GetSuccessor(0);
  if (entry->NumSuccs() != 1 || behind->NumPreds() != 1) return;
  SCInst* before;
  for (SCInst* inst = entry->insts.Last(); inst; inst = before) {
    before = inst->Prev();
    if (inst->IsCF() || inst->Is(op::init_opnd, op::sys_input) || inst == entry->cfg->scratchBase) continue;
    entry->Remove(inst);
    behind->InsertAfterPhis(inst);
  }
}

void JoinWithEnds(SCCFG* cfg) {
  const SCShaderInfo* shader = cfg->compiler->shaderInfo;
  if (shader && shader->IsVertexShaderLike()) MoveExitUp(cfg->GetMainExit());
  if (shader && shader->IsVertexShader()) MoveEntryDown(cfg->GetMainEntry());
}

// ---- the pass ----

class Scheduler {
 public:
  explicit Scheduler(SCCFG* cfg)
      : cfg_(cfg),
        arena_(&cfg->compiler->tempArena),
        limits_(GetRegisterLimits(cfg->compiler)),
        fewRegisters_(MinRegSchedulerIsOn(cfg->compiler)) {}

  void Run() {
    CountOperandUses(cfg_);
    for (SCBlock* block : cfg_->blocks) {
      if (!fewRegisters_ || HasSizeForSequence(block)) Schedule(block);
      if (arena_->Size() > kKeptMemory) arena_->ReleaseInternal();
    }
    ForgetOperandUses(cfg_);
    arena_->ReleaseInternal();
  }

 private:
  static constexpr size_t kKeptMemory = 1 << 20;

  // The effort grows with the square.
  static bool HasSizeForSequence(const SCBlock* block) {
    const uint32_t count = block->insts.TraverseAllToCount();
    return count >= 3 && count <= 10000;
  }

  void Schedule(SCBlock* block) {
    if (!block->HasInstructions()) return;
    SCBlockDAG dag(block, arena_);
    SCSchedule schedule(arena_, dag.size());
    if (!fewRegisters_) {
      dag.PutExportsFirst();
      ScheduleSearch search(dag, limits_, live_, arena_);
      MergePlacer(dag, &schedule).Run(search.Run(&live_));
    } else if (SCSchedule sequence(arena_, dag.size()); SequenceForFewRegisters(dag, &sequence)) {
      MergePlacer(dag, &schedule).Run(sequence);
    }
    for (DAGNode* node : schedule) {
      node->inst->Remove();
      block->insts.Append(node->inst);
    }
    dag.Detach();
  }

  SCCFG* cfg_;
  Arena* arena_;
  const SCRegisterLimits limits_;
  const bool fewRegisters_;
  SCLiveRegisters live_;
};

}  // namespace

void SCScheduleInstructionsPreRA(SCCFG* cfg) {
  JoinWithEnds(cfg);
  Scheduler(cfg).Run();
}
