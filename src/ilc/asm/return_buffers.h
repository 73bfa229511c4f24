#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// UAVs whose changes go through the exports' own cache, as bits: those that the program changes atomically or
// stores texels to. Fetches don't see what stands there.
uint32_t FindCachedUavs(const CFG* cfg);

// Where the exports leave what they return. Each lane has places of its own there.
constexpr int32_t kMostReturnGroups = 3;  // for words and texels, shorts, and bytes
inline int32_t ReturnGroupOf(int32_t uav) { return uav == 9 ? 1 : uav == 10 ? 2 : 0; }

// On the chips that issue groups an operation on a UAV gives what it found there to a buffer, from which the
// program loads it. So it gets the results of atomic operations, images, and all of a UAV that it changes
// atomically. The graph is in SSA form, and addresses are the chip's: see FitAddresses.
void ReadReturnBuffers(CFG* cfg);

}  // namespace ilc
