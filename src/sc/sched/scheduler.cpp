// The scheduler's walk over the blocks: which orders are tried, and what becomes of the best.

#include <algorithm>

#include "sc/ir/shader_info.h"
#include "sc/sched/min_reg_sequence.h"
#include "sc/sched/sched.h"
#include "sc/sched/schedule_score.h"
#include "sc/target/target_info.h"

namespace sc {

bool InstScheduler::MinRegSchedulerIsOn(const CompilerBase* compiler) {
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
constexpr LoadGroupLimits kGroupTrials[] = {
    // vector memory, data share, scalar memory
    {{4, 4, 1}, {16, 8, 48}, false}, {{4, 4, 4}, {16, 8, 48}, false}, {{8, 4, 1}, {32, 8, 48}, false},
    {{8, 4, 4}, {32, 8, 48}, false}, {{6, 4, 1}, {24, 8, 48}, false}, {{4, 4, 1}, {32, 8, 48}, false},
    {{2, 4, 1}, {8, 8, 24}, false},
};

RegisterLimits GetRegisterLimits(const CompilerBase* compiler) {
  constexpr int kMostVgprs = 128;
  const SCClientCompileState& client = *compiler->clientState;
  if (client.preferredScalarRegisters && client.preferredVectorRegisters)
    return {static_cast<int>(client.preferredScalarRegisters),
            static_cast<int>(client.preferredVectorRegisters)};
  return {compiler->target->GetScalarRegisterLimit(),
          std::min(compiler->target->GetVectorRegisterLimit(), kMostVgprs)};
}

// False unless the client gives all of them.
bool GetClientGroups(const CompilerBase* compiler, LoadGroupLimits* groups) {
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
  ScheduleSearch(BlockDAGInfo& dag, const RegisterLimits& limits, const LiveRegisters& before, Arena* arena)
      : compiler_(dag.block->cfg->compiler),
        lists_(dag, limits, before, arena),
        scorer_(dag, limits, arena),
        best_(arena, dag.instCount),
        trial_(arena, dag.instCount) {}

  const InstOrder& Run(LiveRegisters* live) {
    LoadGroupLimits clientGroups;
    if (GetClientGroups(compiler_, &clientGroups)) {
      TryGroups(clientGroups);
    } else if (SchedulesByLatencyOnly(compiler_)) {
      TryLatency();
    } else {
      lists_.KeepOrder(&trial_);
      Judge();
      TryLatency();
      for (const LoadGroupLimits& groups : kGroupTrials) {
        TryGroups(groups);
        if (!lists_.HasLoads()) break;
      }
    }
    *live = live_;
    return best_;
  }

 private:
  void TryLatency() {
    lists_.OrderByLatency(&trial_);
    Judge();
  }
  void TryGroups(const LoadGroupLimits& groups) {
    lists_.OrderInGroups(groups, &trial_);
    Judge();
  }
  void Judge() {
    const LiveRegisters& live = lists_.live();
    const float score = scorer_.ScoreOf(trial_, live);
    if (best_.empty() || score < bestScore_) {
      best_.Assign(trial_);
      bestScore_ = score;
      live_ = live;
    }
    trial_.clear();
  }

  const CompilerBase* compiler_;
  ListScheduler lists_;
  ScheduleScorer scorer_;
  InstOrder best_;
  InstOrder trial_;
  float bestScore_ = 0;
  LiveRegisters live_;
};

// ---- merges ----

// False when the node waits for nothing.
bool PushMissing(const InstDAGNode* node, InstOrder* path) {
  const uint32_t before = path->size();
  for (const DAGEdgeInfo* edge : node->predEdges)
    if (!edge->from->scheduled) path->push_back(edge->from);
  return path->size() != before;
}

// Puts merges right before whoever needs them first, so that their sources and results can share registers.
void MoveMergesDown(BlockDAGInfo& dag, const InstOrder& schedule, InstOrder* result) {
  const auto place = [result](InstDAGNode* node) {
    if (!node->scheduled) result->push_back(node);
    node->scheduled = true;
  };
  dag.Reset();
  InstOrder path(result->arena());
  for (uint32_t i = 0; i < dag.BodyEnd(); ++i) {
    if (schedule[i]->inst->Is(op::merge)) continue;
    // All that is still missing before the node are merges.
    for (path.push_back(schedule[i]); !path.empty();)
      if (path.back()->scheduled || !PushMissing(path.back(), &path)) place(path.pop_back());
  }
  for (InstDAGNode* node : schedule) place(node);
}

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

// The effort grows with the square.
bool HasSizeForSequence(const BlockDAGInfo& dag) { return dag.instCount >= 3 && dag.instCount <= 10000; }

}  // namespace

// ---- the pass ----

InstScheduler::InstScheduler(SCCFG* cfg)
    : cfg_(cfg),
      arena_(&cfg->compiler->tempArena),
      limits_(GetRegisterLimits(cfg->compiler)),
      fewRegisters_(MinRegSchedulerIsOn(cfg->compiler)) {}

void InstScheduler::ScheduleInstructionsPreRA() {
  constexpr size_t kKeptMemory = 1 << 16;  // small enough to stay in the processor's cache
  JoinWithEnds(cfg_);
  LiveValues values(cfg_);
  for (SCBlock* block : cfg_->blocks) {
    values.Enter(block);
    if (block->HasInstructions()) Schedule(block, values.Before(block));
    values.Leave(block);
    if (arena_->Size() > kKeptMemory) arena_->ReleaseInternal();
  }
  arena_->ReleaseInternal();
}

void InstScheduler::Schedule(SCBlock* block, LiveRegisters live) {
  BlockDAGInfo dag(block, arena_);
  if (fewRegisters_ && !HasSizeForSequence(dag)) return;
  dag.Build();
  InstOrder schedule(arena_, dag.instCount);
  if (fewRegisters_) {
    InstOrder sequence(arena_, dag.instCount);
    if (!OrderForFewRegisters(dag, &sequence)) return;
    MoveMergesDown(dag, sequence, &schedule);
  } else {
    dag.PutExportsFirst();
    live.peakSgprs = live_.peakSgprs;
    live.peakVgprs = live_.peakVgprs;
    ScheduleSearch search(dag, limits_, live, arena_);
    MoveMergesDown(dag, search.Run(&live_), &schedule);
  }
  for (InstDAGNode* node : schedule) {
    node->inst->Remove();
    block->insts.Append(node->inst);
  }
}

}  // namespace sc
