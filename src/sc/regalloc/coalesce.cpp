#include "sc/regalloc/regalloc.h"

// Copies keep the registers that Color found for them.
void SCRegAlloc::Coalesce() {}
