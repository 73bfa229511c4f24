#pragma once
#include "ilc/regalloc/ranges.h"
#include "sc/core/interference.h"

namespace ilc {

// What it costs to do without a register, for ranges that can't.
constexpr float kMustHave = 1e30f;

// Finds ranges that can't share a register: they hold something in the same channel at the same time. A
// move's two sides may lie in one. Where far more are alive than there are registers, the cheapest are given
// up at once and left out: `evicted` gets them.
void FindInterferences(CFG* cfg, const Ranges& ranges, const Liveness& live, const sc::Vector<float>& costs,
                       sc::InterferenceGraph* graph, sc::BitSet* evicted);

// Whether the instruction does nothing but copy channels to the same channels of another register.
bool IsPlainCopy(const IRInst* inst);

// Merges both sides of such moves where they don't interfere, those that run most often first. Ranges that
// cost kMustHave stay as short as they are, other than fixed ones with `withFixed`.
void MergeCopies(CFG* cfg, const Ranges& ranges, const sc::Vector<float>& costs, bool withFixed,
                 sc::InterferenceGraph* graph);

// Leaves out the channels of copies that nobody reads.
void TrimCopies(CFG* cfg, const Ranges& ranges, const Liveness& live);

}  // namespace ilc
