#include "sc/brig/passes.h"
#include "sc/ir/cfg.h"

void SCBuildCFG(SCCFG* cfg) { cfg->compiler->Error(SCERR_UNSUPPORTED_INSTRUCTION); }
