#include <algorithm>

#include "sc/regalloc/spill.h"

// Which registers the spiller takes, and from whom.

int32_t SCRegSpill::RegisterOf(const Value& value, const SCInst* by) {
  return RegData(by)->dsts[by == value.def ? value.dst : 0].color.reg;
}

void SCRegSpill::Hold(Value* value, SCInst* by) {
  value->current = by;
  const auto first = static_cast<uint32_t>(RegisterOf(*value, by));
  for (uint32_t k = 0; k < value->dwords; ++k)
    if (live_.get(value->range + k) && first + k < numRegs_) owners_[first + k] = value;
}

// ---- the end of values ----

void SCRegSpill::Evict(Value* value) {
  const auto first = static_cast<uint32_t>(RegisterOf(*value, value->current));
  for (uint32_t reg = first; reg < std::min(first + value->dwords, numRegs_); ++reg)
    if (owners_[reg] == value) owners_[reg] = nullptr;
  value->current = nullptr;
  value->pinned = false;
}

void SCRegSpill::EvictRun(uint32_t first, uint32_t count) {
  for (uint32_t reg = first; reg < std::min(first + count, numRegs_); ++reg)
    if (owners_[reg] && owners_[reg] != &physical_) Evict(owners_[reg]);
}

// The callee writes there.
void SCRegSpill::EvictClobbered(const SCInst* call) {
  const BitSet& clobbered = SCRegContext::ClobberedBy(GetSubrDescriptor(call), group_);
  for (uint32_t reg = 0; reg < numRegs_; ++reg)
    if (clobbered.Has(reg)) EvictRun(reg, 1);
}

void SCRegSpill::EndDword(Value* value, uint32_t dword) {
  live_.reset(value->range + dword);
  if (!value->current) return;
  const auto reg = static_cast<uint32_t>(RegisterOf(*value, value->current)) + dword;
  if (reg < numRegs_ && owners_[reg] == value) owners_[reg] = nullptr;
  if (live_.none(value->range, value->dwords)) value->current = nullptr;
}

void SCRegSpill::FreePhysical(uint32_t reg) {
  if (reg < numRegs_ && owners_[reg] == &physical_ && !laneRegs_.Has(reg)) owners_[reg] = nullptr;
}

// ---- the search ----

// A value can't be stored before scratch memory is set up.
bool SCRegSpill::MayEvict(const Value& value) const {
  if (&value == &physical_ || value.fixed || value.pinned) return false;
  return scratchIsReady_ || value.constant || !RegData(value.def)->beforeScratchSetup;
}

// Free registers cost nothing. Constants go before what has to be loaded, and what is needed late before what
// is needed soon. Registers that the value has to leave later are better than a value less.
uint64_t SCRegSpill::CostOf(const Value& value, uint32_t first) const {
  constexpr uint64_t kForbidden = 1, kEvicted = 2, kLoad = uint64_t{1} << 40;
  uint64_t cost = 0;
  for (uint32_t k = 0; k < value.dwords; ++k) {
    const Value* owner = owners_[first + k];
    if (owner && !MayEvict(*owner)) return kImpossible;
    if (owner) cost = std::max(cost, (owner->constant ? 0 : kLoad) + kEvicted + owner->nextUse);
    const BitSet* forbidden = alloc_.ranges[group_].forbidden[value.range + k];
    if (!forbidden || !forbidden->Has(first + k)) continue;
    if (value.fixed) return kImpossible;
    if (!takeAny_) cost = std::max(cost, kForbidden);
  }
  return cost;
}

int32_t SCRegSpill::FindRegisters(const Value& value) {
  const uint32_t step = std::max<uint32_t>(RegData(value.def)->dsts[value.dst].alignment, 1);
  uint64_t lowest = kImpossible;
  uint32_t best = 0;
  for (uint32_t first = 0; first + value.dwords <= numRegs_ && lowest != 0; first += step) {
    const uint64_t cost = CostOf(value, first);
    if (cost >= lowest) continue;
    lowest = cost;
    best = first;
  }
  if (lowest == kImpossible) return -1;
  EvictRun(best, value.dwords);
  return static_cast<int32_t>(best);
}
