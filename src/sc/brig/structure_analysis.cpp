#include "sc/brig/passes.h"

// Leaves every graph without regions.
bool SCAnalyzeStructure(SCCFG*) { return false; }
