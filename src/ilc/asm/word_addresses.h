#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// The chips that issue groups count the words of a UAV, where programs count bytes. The graph is in SSA form. The
// interpreter of the IR doesn't understand it any more.
void CountWordsOfUavs(CFG* cfg);

}  // namespace ilc
