#pragma once
#include "sc/ir/cfg.h"

class SCRegAllocator;

// Moves small private arrays from scratch memory into the vector registers that the allocator left free. When
// no access to scratch memory remains, its set-up goes, too. True when something changed.
bool TransformScratch(SCCFG* cfg, SCRegAllocator& allocator);

// Built in: scratch.cpp
