#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// The group memory of Selk's work-items, which lies in rows of four dwords, in SSA form: a store takes in
// those before it to the same row, and loads from the same place become one.
void MergeOwnAccesses(CFG* cfg);

}  // namespace ilc
