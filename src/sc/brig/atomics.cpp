#include "sc/brig/handlers.h"

const BrigHandlers kAtomicHandlers;
