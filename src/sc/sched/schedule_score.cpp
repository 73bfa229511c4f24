/*
 * Estimates what an order of a block costs, so that orders can be compared. The constructor
 * gathers, for each node, the results from the same block that it may have to wait for. CostOf
 * then steps through the order, stores in each node the cycle it issues at, and derives later
 * stalls from that. The registers at their peak decide how many waves fit, and With turns the
 * counts into one number for a given number of waves.
 */
#include "sc/sched/schedule_score.h"

#include <algorithm>

#include "sc/ir/shader_info.h"
#include "sc/target/target_info.h"

namespace sc {
namespace {

constexpr int kMemoryCycles = 80;
constexpr int kShortCycles = 5;  // of the data share, and of scalars that vector instructions write

// Cycles until a register that the instruction defines can be read.
int CyclesUntilResult(const InstDAGNode* node, const SCOperand* result) {
  const SCInst* def = node->inst;
  if (def->IsScalar()) return def->IsLoad() ? kShortCycles : 0;
  if (!def->IsVector()) return 0;
  if (def->IsLoad() || (def->IsAtomic() && result->IsVector()))
    return def->AccessDataShare() ? kShortCycles : def->AccessMemory() ? kMemoryCycles : 0;
  return node->WritesSgpr() ? kShortCycles : 0;
}

uint32_t WavesOfGroup(const SCShaderInfo* shader) {
  constexpr uint32_t kMostWaves = 16;
  if (!shader->IsComputeShader()) return kMostWaves;
  const auto& size = shader->workgroupSize;
  if (size[1] == 0 && size[2] == 0) return kMostWaves;
  const auto waveSize = static_cast<uint32_t>(shader->compiler->target->GetWaveFrontSize());
  // Rounds up, and a size of zero counts as one: 10 x 10 x 0 lanes in waves of 64 give 163 / 64 =
  // 2.
  return (size[0] * std::max(size[1], 1u) * std::max(size[2], 1u) + waveSize - 1) / waveSize;
}

// Waves that run side by side.
int EstimateWaves(const CompilerBase* compiler, const LiveRegisters& live) {
  constexpr int kVgprs = 256, kSgprs = 512, kMostWaves = 10;
  constexpr uint32_t kDataShare = 32768;
  // Registers are rounded up to steps of 4 and 8: a peak of 30 vector registers counts as 32 and
  // leaves room for 8 waves. The caps keep the quotients at one or more.
  const int vgprs = std::min((live.peakVgprs + 3) / 4 * 4, kVgprs);
  const int sgprs = std::min((live.peakSgprs + 7) / 8 * 8, kSgprs);
  int waves = kMostWaves;
  if (vgprs > 0) waves = std::min(waves, kVgprs / vgprs);
  if (sgprs > 0) waves = std::min(waves, kSgprs / sgprs);
  const SCShaderInfo* shader = compiler->shaderInfo;
  if (shader && shader->ldsByteSize > 0 && shader->ldsByteSize < kDataShare) {
    const uint64_t ofGroups = uint64_t{kDataShare / shader->ldsByteSize} * WavesOfGroup(shader) / 4;
    waves = static_cast<int>(std::min<uint64_t>(static_cast<uint64_t>(waves), ofGroups));
  }
  // The data share may yield zero: with 16384 bytes and one wave per group it is 2 * 1 / 4.
  return std::max(waves, 1);
}

}  // namespace

ScheduleScorer::ScheduleScorer(const BlockDAGInfo& dag, const RegisterLimits& limits, Arena* arena)
    : dag_(dag), limits_(limits), waits_(arena), firstWaits_(arena, dag.instCount + 1) {
  for (uint32_t i = 0; i < dag.instCount; ++i) {
    // The waits of node i run from entry i up to entry i + 1, hence the extra entry at the end.
    // Phis get an empty range.
    firstWaits_.push_back(waits_.size());
    if (!dag.nodes[i]->inst->IsPhi()) FindWaits(dag.nodes[i]->inst);
  }
  firstWaits_.push_back(waits_.size());
}

void ScheduleScorer::FindWaits(const SCInst* inst) {
  for (const SCInst::src_desc& src : inst->Srcs()) {
    if (!src.operand->IsVector() && !src.operand->IsScalar()) continue;
    const SCInst* def = src.operand->Def();
    // Results from other blocks are taken to be there already.
    if (!def || def->block != dag_.block || !def->phaseData) continue;
    const int cycles = CyclesUntilResult(def->Data<InstDAGNode>(), src.operand);
    if (cycles > 0) waits_.push_back({def->Data<InstDAGNode>(), cycles});
  }
}

// Waits overlap, so the longest counts. A load issued at cycle 10 with 80 to wait stalls a reader
// at cycle 12 for 78. Definitions must come first in the order, or `issueCycle` is stale.
int ScheduleScorer::StallOf(const InstDAGNode* node, int cycle) const {
  int stall = 0;
  for (uint32_t i = firstWaits_[node->order]; i < firstWaits_[node->order + 1]; ++i)
    stall = std::max(stall, waits_[i].cycles - (cycle - waits_[i].def->issueCycle));
  return stall;
}

ScheduleCost ScheduleScorer::CostOf(const InstOrder& schedule, const LiveRegisters& live) const {
  constexpr int kStoreCycles = 4;  // until a store has taken its data out of the registers
  constexpr int kNever = -1000;
  int cycle = 0, stalls = 0, vectors = 0, scalars = 0;
  int lastLoad = kNever, lastStore = kNever;
  for (InstDAGNode* node : schedule) {
    const SCInst* inst = node->inst;
    ++cycle;
    int stall = StallOf(node, cycle);
    if (node->dest && node->dest->kind == SCREG_VTEMP)
      stall = std::max(stall, kStoreCycles - (cycle - lastStore));
    stalls += stall;
    cycle += stall;
    // Set after the stall, since readers measure from the actual issue. Each call overwrites it.
    node->issueCycle = cycle;
    vectors += inst->IsVector();
    scalars += inst->IsScalar();
    if (node->load == SCLOAD_VMEM) lastLoad = cycle;
    if (inst->IsExport() || (inst->IsVector() && inst->IsStore() && inst->AccessMemory())) lastStore = cycle;
  }
  // What is left of the last vector memory load counts as a stall, too: issued at 10 in a block
  // that ends at 30, it adds 60.
  stalls += std::max(0, lastLoad + kMemoryCycles - cycle);

  constexpr int kReserve = 16;
  // The penalty starts 16 registers below the limit: a peak of 115 with a limit of 128 adds 3 *
  // 200 stalls. Scalar registers add to `scalars` instead, which With doesn't divide by the waves.
  stalls += 200 * std::max(0, live.peakVgprs + kReserve - limits_.vgprLimit);
  scalars += 8 * std::max(0, live.peakSgprs + kReserve - limits_.sgprLimit);
  return {EstimateWaves(dag_.block->cfg->compiler, live), stalls, vectors, scalars};
}

float ScheduleCost::With(int count) const {
  // A lone wave pays for everything in turn: 80 stalls, 20 vector and 10 scalar instructions cost
  // 110. Four waves share the stalls and overlap the rest, which gives 20 + 20 = 40.
  if (count == 1) return static_cast<float>(stalls + vectors + scalars);
  return static_cast<float>(stalls) / static_cast<float>(count) +
         static_cast<float>(std::max(scalars, vectors));
}

}  // namespace sc
