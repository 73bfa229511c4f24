/*
 * Walks each block from its end with one list of live ranges per channel. FindInterferences uses
 * that picture to draw an edge from each result to the ranges that are alive in its channel, and
 * TrimCopies uses it to mask the channels of copies that are dead behind them. MergeCopies walks
 * no lists: it asks the graph, so the graph has to hold its edges by then. Ranges, costs and graph
 * nodes share one numbering, in which the fixed registers come first.
 */
#include "ilc/regalloc/graph.h"

#include <algorithm>

#include "ilc/ir/undefined.h"

namespace ilc {
namespace {

// The ranges that are alive in a channel, for walks over all of them.
class LiveList {
 public:
  LiveList(sc::Arena* arena, int32_t ranges) : members_(arena), place_(arena) {
    place_.Assign(static_cast<uint32_t>(ranges), 0);
  }

  // `members_` is dense, for quick walks, and `place_` finds a range in it without a search.
  // Places count from 1 so that 0 can mean absent, which makes a second Add or Remove of the same
  // range do nothing.
  void Add(int32_t range) {
    if (place_[range]) return;
    members_.push_back(range);
    place_[range] = members_.size();
  }
  bool Has(int32_t range) const { return place_[range] != 0; }
  void Remove(int32_t range) {
    uint32_t& place = place_[range];
    if (!place) return;
    // The last member fills the gap. With members 7, 3, 9, removing 7 leaves 9, 3 and sets the
    // place of 9 to 1. Order is lost, so don't remove while walking over `members()`.
    const int32_t last = members_.pop_back();
    if (last != range) {
      members_[place - 1] = last;
      place_[last] = place;
    }
    place = 0;
  }
  void Clear() {
    while (!members_.empty()) place_[members_.pop_back()] = 0;
  }
  const sc::Vector<int32_t>& members() const { return members_; }

 private:
  sc::Vector<int32_t> members_;
  sc::Vector<uint32_t> place_;  // by range, counted from 1
};

// Which ranges are alive, by channel, while a block is walked from its end.
class AliveRanges {
 public:
  AliveRanges(const Ranges& ranges, const Liveness& live, sc::Arena* arena)
      : ranges_(ranges),
        live_(live),
        in_{{arena, ranges.size()}, {arena, ranges.size()}, {arena, ranges.size()}, {arena, ranges.size()}} {}

  LiveList& In(int channel) { return in_[channel]; }

  // `visit` sees what is alive just behind the group, and may change the lists or the
  // instructions. Only then do the group's results leave the lists and its sources enter them. In
  // that order, a channel that the group both reads and writes is alive before it, too.
  template <class Visit>
  void Walk(const Block* block, Visit&& visit) {
    for (LiveList& list : in_) list.Clear();
    // A set's bit is 4 * range + channel: bit 14 is channel 2 of range 3.
    const auto add = [this](uint32_t bit) { in_[bit & 3].Add(static_cast<int32_t>(bit / 4)); };
    live_.LiveOut(block).ForEach(add);
    // Inside a subroutine, what callers keep over the call takes up registers as well, though no
    // instruction here names it.
    if (const sc::LiveSet* across = live_.LiveAcross(block)) across->ForEach(add);
    if (block->insts.IsEmpty()) return;
    for (Group group(block->insts.Last()), previous; group; group = previous) {
      previous = group.Previous();
      visit(group);
      for (const IRInst* inst : group)
        ForEachWritten(inst, [this](int32_t range, int c) { in_[c].Remove(range); });
      for (const IRInst* inst : group)
        ranges_.ForEachRead(inst, [this](const IRInst*, int32_t range, Channels channels) {
          for (int c = 0; c < 4; ++c)
            if (channels >> c & 1) in_[c].Add(range);
        });
    }
  }

  template <class Visit>
  void ForEachWritten(const IRInst* inst, Visit&& visit) const {
    const int32_t range = ranges_.WrittenBy(inst);
    for (int c = 0; range != Ranges::kNone && c < 4; ++c)
      if (inst->mask[c] != kMasked) visit(range, c);
  }

 private:
  const Ranges& ranges_;
  const Liveness& live_;
  LiveList in_[4];
};

class InterferenceFinder {
 public:
  InterferenceFinder(const Ranges& ranges, const Liveness& live, const sc::Vector<float>& costs,
                     sc::InterferenceGraph* graph, sc::BitSet* evicted)
      : ranges_(ranges),
        costs_(costs),
        graph_(*graph),
        evicted_(*evicted),
        alive_(ranges, live, graph->arena()),
        cheapest_(graph->arena()) {}

  void Walk(const Block* block) {
    alive_.Walk(block, [this](Group group) {
      // All results at once: none shares a register's channel with another, even if nobody reads it.
      for (const IRInst* inst : group)
        alive_.ForEachWritten(inst, [this](int32_t range, int c) { alive_.In(c).Add(range); });
      // Comes before the edges are drawn, so that results aren't paired with ranges that were just
      // given up.
      for (int c = 0; c < 4; ++c) Evict(&alive_.In(c));
      for (const IRInst* inst : group) Define(inst, group.first() == group.last());
    });
  }

 private:
  // Beside others, a copy's source may get another value while it's read.
  void Define(const IRInst* inst, bool isAlone) {
    // A copy and its source hold the same value, so the copy itself is no reason to keep them
    // apart. If either is written elsewhere while the other is alive, that write draws the edge.
    const int32_t copied = isAlone && IsPlainCopy(inst) ? ranges_.Of(inst->GetParm(1)) : Ranges::kNone;
    alive_.ForEachWritten(inst, [&](int32_t range, int c) {
      for (int32_t other : alive_.In(c).members())
        if (other != copied) graph_.AddEdge(range, other);
    });
  }

  void Evict(LiveList* list) {
    const auto registers = static_cast<uint32_t>(ranges_.numFixed());
    // The slack keeps this rare, and the sort with it. With 128 registers, nothing happens up to
    // 288 live ranges. With 300, the 172 cheapest are candidates and the 128 dearest stay.
    if (list->members().size() <= 2 * registers + 32) return;
    // Works on a copy, as Remove reorders the list's own members.
    cheapest_.Assign(list->members());
    std::sort(cheapest_.begin(), cheapest_.end(), [this](int32_t a, int32_t b) {
      const float costA = costs_[a], costB = costs_[b];
      // Equal costs are decided by number: the list's order depends on earlier removals, and
      // std::sort keeps no order among equals.
      return costA != costB ? costA < costB : a < b;
    });
    cheapest_.Truncate(cheapest_.size() - registers);
    for (int32_t range : cheapest_) {
      // Costs rise from here on, so all that follow must have a register, too. The list may thus
      // stay longer than the registers suffice for.
      if (costs_[range] >= kMustHave) break;
      evicted_.Add(static_cast<uint32_t>(range));
      list->Remove(range);
    }
  }

  const Ranges& ranges_;
  const sc::Vector<float>& costs_;
  sc::InterferenceGraph& graph_;
  sc::BitSet& evicted_;
  AliveRanges alive_;
  sc::Vector<int32_t> cheapest_;
};

}  // namespace

// Clamp, shift, negate and absolute would change the value, and a swizzle would move it to another
// channel: xy from xy qualifies, xy from yx doesn't. A channel that is set in some way other than
// kWritten rules the copy out as well.
bool IsPlainCopy(const IRInst* inst) {
  if (!inst->Is(Attr::Move) || inst->clamp || inst->shift || !IsInRegister(inst)) return false;
  const Operand& source = inst->In(1);
  if (source.negate || source.absolute || !IsInRegister(source.parm())) return false;
  for (int c = 0; c < 4; ++c)
    if (inst->mask[c] != kMasked && (inst->mask[c] != kWritten || source.swizzle[c] != c)) return false;
  return true;
}

void FindInterferences(CFG* cfg, const Ranges& ranges, const Liveness& live, const sc::Vector<float>& costs,
                       sc::InterferenceGraph* graph, sc::BitSet* evicted) {
  InterferenceFinder finder(ranges, live, costs, graph, evicted);
  for (const Block* block : cfg->ReversePostOrder()) finder.Walk(block);
}

void TrimCopies(CFG* cfg, const Ranges& ranges, const Liveness& live) {
  AliveRanges alive(ranges, live, &cfg->compiler->passArena);
  sc::Vector<IRInst*> useless(&cfg->compiler->passArena);
  for (const Block* block : cfg->ReversePostOrder())
    alive.Walk(block, [&](Group group) {
      for (IRInst* inst : group) {
        const bool isCopy = inst->Is(Attr::Move) && !inst->GetParm(1)->Is(Attr::Lds);
        if (!isCopy || ranges.Of(inst) == Ranges::kNone) continue;
        for (int c = 0; c < 4; ++c) {
          // The lists show what is alive behind the group, so a channel that isn't there has no
          // reader left. Its swizzle goes with its mask, so that the operand no longer names a
          // source channel for it.
          if (alive.In(c).Has(ranges.Of(inst))) continue;
          inst->mask[c] = kMasked;
          inst->In(1).swizzle[c] = kAny;
        }
        if (inst->mask == kWriteNone) useless.push_back(inst);
      }
    });
  // Who reads such a copy wants what it keeps, which lies in the same register, or a channel that nobody
  // wrote.
  IRInst* undefined = nullptr;
  // Waits until all blocks are walked, as the walk still steps through these instructions. Chains
  // work out in either order: if the kept input is itself useless and dies later, its readers, now
  // including these, are passed on again. If it died earlier, this copy already has its
  // replacement.
  for (IRInst* inst : useless) {
    IRInst* kept = inst->GetPWInput();
    for (Operand *use = inst->readers().first(), *next; use; use = next) {
      // Taken first, because the new input takes `use` off this list of readers.
      next = use->NextReader();
      IRInst* reader = use->reader();
      // The input behind the last ordinary one is the PW input, which may become null. An ordinary
      // operand can't, so it gets an undefined value, made at most once for all copies.
      if (reader->HasPWInput() && reader->IndexOf(*use) == reader->NumInputs())
        reader->SetPWInput(kept);
      else
        reader->SetParm(reader->IndexOf(*use), kept        ? kept
                                               : undefined ? undefined
                                                           : undefined = NewUndefined(cfg));
    }
    KillMember(inst);
  }
}

void MergeCopies(CFG* cfg, const Ranges& ranges, const sc::Vector<float>& costs, bool withFixed,
                 sc::InterferenceGraph* graph) {
  struct Copy {
    uint32_t frequency;
    int32_t to, from;
  };
  sc::Vector<Copy> copies(graph->arena());
  for (const Block* block : cfg->ReversePostOrder())
    for (const IRInst* inst : block->insts)
      if (IsPlainCopy(inst))
        copies.push_back({block->frequency, ranges.Of(inst), ranges.Of(inst->GetParm(1))});
  // Each merge can make a later one impossible, so the order decides which copies vanish. Copies
  // that run equally often keep the order of the program, and the result is the same each time.
  std::stable_sort(copies.begin(), copies.end(),
                   [](const Copy& a, const Copy& b) { return a.frequency > b.frequency; });
  // Looks at the ranges as they were before any merge, not at the nodes that stand for them now.
  const auto isShort = [&](int32_t range) {
    return costs[range] >= kMustHave && !(withFixed && range < ranges.numFixed());
  };
  for (const Copy& copy : copies) {
    if (copy.to == Ranges::kNone || copy.from == Ranges::kNone) continue;
    if (isShort(copy.to) || isShort(copy.from)) continue;
    // Asked anew for each copy, as earlier merges change which node stands for a range.
    const int32_t to = graph->Find(copy.to), from = graph->Find(copy.from);
    // Two fixed nodes are two different registers, and can't become one even without an edge.
    const bool areFixed = to < ranges.numFixed() && from < ranges.numFixed();
    if (to != from && !areFixed && !graph->Interfere(to, from)) graph->CoalesceAlways(to, from);
  }
}

}  // namespace ilc
