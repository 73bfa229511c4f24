// Which registers the spiller takes, and from whom: the value whose next use is farthest is evicted.
#include <algorithm>

#include "sc/regalloc/spill.h"

namespace sc {

int32_t Spiller::GetCurrentRangeColor(const Value& value, const SCOperand* holder) {
  return (holder == value.operand ? value.desc : RegData(holder->Def())->dsts)->color.reg;
}

void Spiller::Hold(Value* value, SCOperand* holder) {
  const auto first = static_cast<uint32_t>(GetCurrentRangeColor(*value, holder));
  // Arguments may have been promised registers that turned out to be needed for lanes.
  if (first + value->dwords > numRegsAvail_) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  value->holder = holder;
  for (uint32_t k = 0; k < value->dwords; ++k)
    if (live_.Has(value->range + k)) physToRange_[first + k] = value;
}

// ---- the end of values ----

void Spiller::Evict(Value* value) {
  if (value->fixed) regAlloc_.compiler->Error(SCERR_OUT_OF_REGISTERS);
  const auto first = static_cast<uint32_t>(GetCurrentRangeColor(*value, value->holder));
  for (uint32_t reg = first; reg < first + value->dwords; ++reg)
    if (physToRange_[reg] == value) physToRange_[reg] = nullptr;
  value->holder = nullptr;
  value->pinned = false;
}

void Spiller::EvictAssignedRegs(uint32_t first, uint32_t count) {
  for (uint32_t reg = first; reg < std::min(first + count, numRegsAvail_); ++reg)
    if (Value* owner = physToRange_[reg]; owner && owner != &physical_) Evict(owner);
}

// Evicts even the values that the current instruction reads.
void Spiller::EvictAll() {
  for (Value* owner : physToRange_) {
    if (owner) owner->pinned = false;
    if (owner && MayEvict(*owner)) Evict(owner);
  }
}

// The callee writes there.
void Spiller::EvictCallerSaveRegisters(const SCInst* call) {
  const BitSet& clobbered = RegContext::ClobberedBy(GetSubrDescriptor(call), group_);
  for (uint32_t reg = 0; reg < numRegsAvail_; ++reg)
    if (clobbered.Has(reg)) EvictAssignedRegs(reg, 1);
}

// What the block has loaded, from that instruction on, is there only for the lanes that were active.
void Spiller::EvictReloads(int32_t firstId) {
  for (Value* owner : physToRange_) {
    const SCInst* reload = owner && owner->holder != owner->operand ? owner->holder->Def() : nullptr;
    if (reload && reload->block == block_ && reload->id >= firstId && !reload->IsPhi()) Evict(owner);
  }
}

// Lanes that waited may have other values there, or none yet. They have their own in memory.
void Spiller::EvictValuesReadHere() {
  for (Value* owner : physToRange_)
    if (owner && owner->nextUseIn == block_ && owner->nextUse != 0 && MayEvict(*owner)) Evict(owner);
}

void Spiller::EndDword(Value* value, uint32_t dword) {
  live_.Remove(value->range + dword);
  if (!value->holder) return;
  const auto reg = static_cast<uint32_t>(GetCurrentRangeColor(*value, value->holder)) + dword;
  if (physToRange_[reg] == value) physToRange_[reg] = nullptr;
  if (!IsLive(*value, live_)) value->holder = nullptr;
}

void Spiller::FreePhysical(uint32_t reg) {
  if (reg < numRegsAvail_ && physToRange_[reg] == &physical_) physToRange_[reg] = nullptr;
}

// ---- who has to leave ----

// A value can't be stored before scratch memory is set up.
bool Spiller::MayEvict(const Value& value) const {
  if (&value == &physical_ || value.fixed || value.pinned) return false;
  return scratchIsReady_ || IsRecomputed(value);
}

bool Spiller::CanEvictAssignedRegs(uint32_t first, uint32_t count) const {
  for (uint32_t reg = first; reg < first + count; ++reg)
    if (physToRange_[reg] && !MayEvict(*physToRange_[reg])) return false;
  return true;
}

namespace {

// What a run of registers costs: nothing when it is free; a little when the value will have to leave it, such
// as at a call; more when another one has to leave now.
constexpr uint64_t kForbidden = 1;
constexpr uint64_t kEvicted = 2;
constexpr uint64_t kNeededInBlock = uint64_t{1} << 32;
constexpr uint64_t kLoaded = uint64_t{1} << 40;

constexpr uint32_t kBehindLoop = 1u << 24;  // in blocks
constexpr uint32_t kNever = ~0u;

}  // namespace

bool Spiller::Run::Evicts() const { return cost >= kEvicted; }

// How many blocks behind the current one the value is read. Loops go round many times before they end.
uint32_t Spiller::DistanceToReader(const Value& value) const {
  const auto firstFrom = [&](uint32_t position) {
    const uint32_t* found = std::lower_bound(value.readIn.begin(), value.readIn.end(), position);
    return found == value.readIn.end() ? kNever : *found;
  };
  constexpr uint32_t kMostLoops = 8;
  const uint32_t here = State(block_).position;
  const uint32_t next = firstFrom(here + 1);
  uint32_t left = 0;
  for (const BlockSpills::Loop* loop = State(block_).loop; loop && next > loop->last && left < kMostLoops;
       loop = loop->outer, ++left) {
    const uint32_t again = State(value.def->block).position < loop->first ? firstFrom(loop->first) : kNever;
    if (again <= here) return left * kBehindLoop + (loop->last - here) + (again - loop->first) + 1;
  }
  return next == kNever ? kNever : left * kBehindLoop + (next - here);
}

// Constants go before what has to be loaded, and what is needed late before what is needed soon.
uint64_t Spiller::EvictWeight(Value* value) {
  const uint64_t base = kEvicted + (IsRecomputed(*value) ? 0 : kLoaded);
  if (value->nextUseIn == block_ && value->nextUse != 0) return base + kNeededInBlock + value->nextUse;
  if (value->distanceFrom != block_) {
    value->distanceFrom = block_;
    value->distance = DistanceToReader(*value);
  }
  return base + (kNever - value->distance);
}

// ---- the search ----

uint64_t Spiller::CostOf(const Value& value, uint32_t first) {
  uint64_t cost = 0;
  for (uint32_t k = 0; k < value.dwords; ++k) {
    Value* owner = physToRange_[first + k];
    if ((owner && !MayEvict(*owner)) || avoidRegs_.Has(first + k)) return kImpossible;
    if (owner) cost = std::max(cost, EvictWeight(owner));
    const BitSet* forbidden = regAlloc_.ranges[group_].forbidden.Get(value.range + k);
    if (!forbidden || !forbidden->Has(first + k)) continue;
    if (value.fixed) return kImpossible;
    if (!relaxed_) cost = std::max(cost, kForbidden);
  }
  return cost;
}

Spiller::Run Spiller::FindCheapestRun(const Value& value) {
  const uint32_t step = std::max<uint32_t>(value.desc->alignment, 1);
  Run best;
  // Free registers are found without asking what the others would cost.
  for (bool freeOnly : {true, false}) {
    for (uint32_t first = 0; first + value.dwords <= numRegsAvail_ && best.cost != 0; first += step) {
      if (freeOnly && physToRange_[first]) continue;
      if (const uint64_t cost = CostOf(value, first); cost < best.cost)
        best = {static_cast<int32_t>(first), cost};
    }
    if (!best.Evicts()) break;
  }
  return best;
}

int32_t Spiller::FindUnusedRegsForRange(const Value& value) {
  const Run run = FindCheapestRun(value);
  if (run.first >= 0) EvictAssignedRegs(static_cast<uint32_t>(run.first), value.dwords);
  return run.first;
}

}  // namespace sc
