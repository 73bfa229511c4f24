#include "sc/core/compiler.h"
#include "sc/lower/wave_code.h"

void RestrictLanes(SCCFG*) {}
