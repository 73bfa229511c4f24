#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// Tells the client which of its constant buffers, resources and samplers the program reads, so that it needs
// to bind no others.
void ReportUsage(CFG* cfg);
// And which resources the alpha of a pixel's colours depends on.
void ReportAlpha(CFG* cfg);

bool ReadsSampler(const IRInst* inst);

}  // namespace ilc
