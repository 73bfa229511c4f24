// The scheduler's walk over the blocks: which orders are tried, and what becomes of the best.

#include <algorithm>
#include <limits>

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

// Tries orders of a block and keeps those that may be the cheapest, depending on how many waves run. Of
// equals it keeps the earliest.
class ScheduleSearch {
 public:
  struct Trial {
    InstOrder* order;
    ScheduleCost cost;
  };

  ScheduleSearch(BlockDAGInfo& dag, const RegisterLimits& limits, const LiveRegisters& before, Arena* arena)
      : compiler_(dag.block->cfg->compiler),
        arena_(arena),
        lists_(dag, limits, before, arena),
        scorer_(dag, limits, arena),
        kept_(arena),
        trial_(arena, dag.instCount) {}

  const Vector<Trial>& Run() {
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
    return kept_;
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
    const ScheduleCost cost = scorer_.CostOf(trial_, lists_.live());
    if (std::none_of(kept_.begin(), kept_.end(),
                     [&](const Trial& other) { return other.cost.IsNoMoreThan(cost); })) {
      uint32_t count = 0;
      for (const Trial& other : kept_)
        if (!cost.IsNoMoreThan(other.cost)) kept_[count++] = other;
      kept_.Truncate(count);
      auto* order = arena_->New<InstOrder>(arena_, trial_.size());
      order->Assign(trial_);
      kept_.push_back({order, cost});
    }
    trial_.clear();
  }

  const CompilerBase* compiler_;
  Arena* const arena_;
  ListScheduler lists_;
  ScheduleScorer scorer_;
  Vector<Trial> kept_;
  InstOrder trial_;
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
      fewRegisters_(MinRegSchedulerIsOn(cfg->compiler)),
      choices_(&cfg->compiler->passArena) {}

void InstScheduler::ScheduleInstructionsPreRA() {
  constexpr size_t kKeptMemory = 1 << 16;  // small enough to stay in the processor's cache
  JoinWithEnds(cfg_);
  {
    LiveValues values(cfg_);
    for (SCBlock* block : cfg_->blocks) {
      values.Enter(block);
      if (block->HasInstructions()) Schedule(block, values.Before(block));
      values.Leave(block);
      if (arena_->Size() > kKeptMemory) arena_->ReleaseInternal();
    }
    arena_->ReleaseInternal();
  }
  const int waves = ChooseWaves();
  for (const Choice *choice = choices_.begin(), *next; choice != choices_.end(); choice = next) {
    const Choice* best = nullptr;
    for (next = choice; next != choices_.end() && next->block == choice->block; ++next)
      if (next->cost.waves >= waves && (!best || next->cost.With(waves) < best->cost.With(waves)))
        best = next;
    for (SCInst* inst : *best->order) {
      inst->Remove();
      best->block->insts.Append(inst);
    }
  }
}

namespace {

// How often a block runs, roughly.
float EstimateRuns(const SCBlock* block) {
  constexpr float kRounds = 8, kMost = 1e6f;
  float runs = 1;
  for (const CFRegion* region = block->region; region && runs < kMost; region = region->parent)
    if (region->IsWhileLoop()) runs *= kRounds;
  return runs;
}

}  // namespace

// The block that needs the most registers decides for all how many waves run. More of them are worth a little
// more, as they hide what isn't counted here.
int InstScheduler::ChooseWaves() const {
  constexpr int kMostWaves = 10;
  float costs[kMostWaves + 1] = {};
  int most = kMostWaves;
  for (const Choice *choice = choices_.begin(), *next; choice != choices_.end(); choice = next) {
    int mostOfBlock = 0;
    for (next = choice; next != choices_.end() && next->block == choice->block; ++next)
      mostOfBlock = std::max(mostOfBlock, next->cost.waves);
    most = std::min(most, mostOfBlock);
    const float runs = EstimateRuns(choice->block);
    for (int waves = 1; waves <= most; ++waves) {
      float least = std::numeric_limits<float>::max();
      for (const Choice* each = choice; each != next; ++each)
        if (each->cost.waves >= waves) least = std::min(least, each->cost.With(waves));
      costs[waves] += runs * least;
    }
  }
  constexpr float kWorth = 1.1f;
  const float limit = kWorth * *std::min_element(costs + 1, costs + most + 1);
  while (costs[most] > limit) --most;
  return most;
}

void InstScheduler::Schedule(SCBlock* block, LiveRegisters before) {
  BlockDAGInfo dag(block, arena_);
  if (fewRegisters_ && !HasSizeForSequence(dag)) return;
  dag.Build();
  InstOrder schedule(arena_, dag.instCount);
  const auto keep = [&](const InstOrder& order, const ScheduleCost& cost) {
    schedule.clear();
    MoveMergesDown(dag, order, &schedule);
    Arena* arena = &cfg_->compiler->passArena;
    auto* insts = arena->New<Vector<SCInst*>>(arena, schedule.size());
    for (const InstDAGNode* node : schedule) insts->push_back(node->inst);
    choices_.push_back({block, insts, cost});
  };
  if (fewRegisters_) {
    InstOrder sequence(arena_, dag.instCount);
    if (OrderForFewRegisters(dag, &sequence)) keep(sequence, {1, 0, 0, 0});
  } else {
    dag.PutExportsFirst();
    before.peakVgprs = before.liveVgprs;
    before.peakSgprs = before.liveSgprs;
    ScheduleSearch search(dag, limits_, before, arena_);
    for (const ScheduleSearch::Trial& trial : search.Run()) keep(*trial.order, trial.cost);
  }
}

}  // namespace sc
