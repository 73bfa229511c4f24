#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Fetches whose resource and sampler turn out to be known name them, and samples of a known first level take
// none, in SSA form, once values are numbered. Nor do they take gradients that they find themselves.
void NameKnownResources(CFG* cfg);

}  // namespace ilc
