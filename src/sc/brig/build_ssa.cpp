#include "sc/brig/passes.h"
#include "sc/ir/cfg.h"

void SCBuildSSA(SCCFG* cfg) { cfg->compiler->Error(SCERR_UNSUPPORTED_INSTRUCTION); }
