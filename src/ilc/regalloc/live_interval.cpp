/*
 * Gathers the positions at which a register's channel is live, then sorts and merges them. An
 * ordinary register ends up with one span, holes included, while one assigned beforehand keeps its
 * separate pieces. `isPhysical` picks between the two, so it must be set before ranges are sorted
 * or joined.
 */
#include "ilc/regalloc/live_interval.h"

#include <algorithm>

namespace ilc {

LiveInterval::LiveInterval(const IRInst* inst, uint32_t position)
    : inst_(inst), position_(position), ranges_{{position, position, inst}}, insts_{inst} {}

void LiveInterval::MergeSimpleRanges() {
  if (ranges_.size() < 2) return;
  // Sorting put the lowest start in front, but the highest end may be anywhere.
  IntervalRange whole = ranges_.front();
  for (const IntervalRange& range : ranges_) whole.end = std::max(whole.end, range.end);
  if (inst_) whole.start = std::min(whole.start, position_);
  whole.inst = inst_;
  ranges_ = {whole};
}

void LiveInterval::MergePhysicalRanges() {
  std::vector<IntervalRange> merged;
  for (const IntervalRange& range : ranges_) {
    // Ends are included, so 2 to 5 and 6 to 9 touch. They become 2 to 9 if the same instruction
    // begins both, and stay apart otherwise.
    const bool touches = !merged.empty() && range.start <= merged.back().end + 1;
    // A range that nothing begins goes on from the one before.
    const bool goesOn = !merged.empty() && (!range.inst || (touches && range.inst == merged.back().inst));
    if (goesOn)
      merged.back().end = std::max(merged.back().end, range.end);
    else
      merged.push_back(range);
  }
  ranges_ = std::move(merged);
}

void LiveInterval::SortAndMergeRanges() {
  std::sort(ranges_.begin(), ranges_.end());
  isPhysical ? MergePhysicalRanges() : MergeSimpleRanges();
}

void LiveInterval::Join(LiveInterval* from) {
  insts_.insert(insts_.end(), from->insts_.begin(), from->insts_.end());
  ranges_.insert(ranges_.end(), from->ranges_.begin(), from->ranges_.end());
  // The other interval keeps its instructions but has no ranges now, so SortIntervals puts it
  // last.
  from->ranges_.clear();
  isJoined_ = true;
  SortAndMergeRanges();
}

void SortIntervals(std::vector<LiveInterval*>* intervals) {
  std::stable_sort(intervals->begin(), intervals->end(), [](const LiveInterval* a, const LiveInterval* b) {
    if (a->ranges().empty() || b->ranges().empty()) return !a->ranges().empty();
    return a->ranges().front().start < b->ranges().front().start;
  });
}

LiveInterval* IntervalTable::Find(uint32_t slot) const {
  const auto at = [this](uint32_t i) { return i < intervals.size() ? intervals[i] : nullptr; };
  LiveInterval* own = at(slot);
  // Any channel of the register asked for will do: slot 9 accepts an interval at 8 to 11.
  if (own && own->channelSlot / 4 == static_cast<int32_t>(slot / 4)) return own;
  return at(slot < movedTo.size() ? movedTo[slot] : 0);
}

}  // namespace ilc
