#pragma once
#include <vector>

#include "ilc/ir/inst.h"

namespace ilc {

// Positions in the program, both included, between which a value lives.
struct IntervalRange {
  uint32_t start = 0;
  uint32_t end = 0;
  const IRInst* inst = nullptr;  // that begins it, if one does

  friend bool operator<(const IntervalRange& a, const IntervalRange& b) {
    return a.start != b.start ? a.start < b.start : a.end < b.end;
  }
  friend bool operator==(const IntervalRange& a, const IntervalRange& b) {
    return a.start == b.start && a.end == b.end && a.inst == b.inst;
  }
};

// Where one channel of a register holds something: a coarser picture than the interference graph's, but one
// that costs no more than the program is long.
class LiveInterval {
 public:
  LiveInterval() = default;
  LiveInterval(const IRInst* inst, uint32_t position);

  void Add(const IntervalRange& range) { ranges_.push_back(range); }
  const std::vector<IntervalRange>& ranges() const { return ranges_; }
  const std::vector<const IRInst*>& insts() const { return insts_; }  // that write it
  bool isJoined() const { return isJoined_; }

  // Sorts the ranges and merges them: into one, or for a register that was assigned beforehand, which is free
  // between its values, only those that touch.
  void SortAndMergeRanges();
  // Takes all that the other one has.
  void Join(LiveInterval* from);

  int32_t channelSlot = -1;  // 4 * register + channel
  bool isPhysical = false;   // the register was assigned beforehand

 private:
  void MergeSimpleRanges();
  void MergePhysicalRanges();

  const IRInst* inst_ = nullptr;
  uint32_t position_ = 0;
  std::vector<IntervalRange> ranges_;
  std::vector<const IRInst*> insts_;
  bool isJoined_ = false;
};

// By their first range; those without any come last.
void SortIntervals(std::vector<LiveInterval*>* intervals);

// The intervals by register and channel. Where a register's interval went to another one, `movedTo` names its
// place.
struct IntervalTable {
  std::vector<LiveInterval*> intervals;
  std::vector<uint32_t> movedTo;

  LiveInterval* Find(uint32_t slot) const;  // null: there is none
};

}  // namespace ilc
