#include "sc/brig/handlers.h"

const BrigHandlers kCompareHandlers;
