#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// A sum of products takes all vector slots. Where these are scarce, its last product can go ahead alone, in
// whatever slot is left, and the sum adds the result.

// The place of that product among the channels; 0: it must stay.
int SplittingOrder(const IRInst* inst);
// The product, and with it what the sum adds already. It stands in no block yet, and writes x.
IRInst* SplitProduct(const IRInst* sum, int term);
// The sum without it.
void AddSplitProduct(IRInst* sum, int term, IRInst* product);

}  // namespace ilc
