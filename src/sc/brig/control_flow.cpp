#include "sc/brig/handlers.h"

const BrigHandlers kControlFlowHandlers;
