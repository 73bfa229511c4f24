#pragma once
#include "ilc/opt/values/value.h"

namespace ilc {

class CFG;
class Definitions;

// Replaces an operation by a cheaper one that gives the same number, as long as there is one. A channel that
// is known, or equals a term, becomes a move. A rule is a row in rule_rows.h. With `definitions` it also
// looks at how the terms were computed: see combination.h.
void Simplify(Expression* expression, const CFG* cfg, const Definitions* definitions = nullptr);

}  // namespace ilc
