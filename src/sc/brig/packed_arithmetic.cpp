#include "sc/brig/handlers.h"

void BrigTranslator::GenPackedOperation(HSAIL_ASM::InstMod inst) { Unsupported(inst); }
