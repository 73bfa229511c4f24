#pragma once
#include "ilc/opt/values/value.h"

namespace ilc {

class CFG;

// Replaces an operation by a cheaper one that gives the same number, as long as there is one. A channel that
// is known, or equals a term, becomes a move. A rule is a row in rules.cpp.
void Simplify(Expression* expression, const CFG* cfg);

}  // namespace ilc
