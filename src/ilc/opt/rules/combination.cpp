/*
 * Rewrites one operation in place, by at most one change per call. A table, built once from the
 * four families, lists the rules of each operation. Combine first tries to drop an absolute value,
 * then walks that list past the rules whose flag is off, until one reports a change.
 */
#include "ilc/opt/rules/combination.h"

#include <array>

namespace ilc {
namespace {

// By operation, in the order of the families and of their rows.
class RuleTable {
 public:
  RuleTable() {
    for (const CombinationRules& family : {BitRules(), IntegerRules(), FloatRules(), TruthRules()})
      for (const CombinationRule* rule = family.begin; rule != family.end; ++rule) {
        auto& rules = rules_[rule->op];
        size_t i = 0;
        while (rules[i]) ++i;
        // Keeps the null that ends each list. A twelfth rule for one operation makes at() throw
        // instead of writing past the array.
        rules.at(i + 1) = nullptr;
        rules[i] = rule;
      }
  }
  const CombinationRule* const* Of(Op op) const { return rules_[op].data(); }

 private:
  static constexpr size_t kMostRules = 12;
  std::array<std::array<const CombinationRule*, kMostRules>, kOpCount> rules_ = {};
};

}  // namespace

bool Combination::FindSureRange(const Term& term, FloatRange* range) const {
  if (term.value.IsConstant() || IsFast()) {
    *range = FloatRangeOf(term);
    return IsFast() || std::isnormal(range->least) || range->least == 0;
  }
  const Expression* def = AnyDef(term);
  const bool isTruth = def && (def->op == IrSetEFloat || def->op == IrSetNEFloat || def->op == IrSetGTFloat ||
                               def->op == IrSetGEFloat);
  // A clamp bounds the result whatever the shift, but a truth is 0 or 1 only without one: a shift
  // of 1 would make it 2.
  if (!def || (!def->clamp && (!isTruth || def->shift != 0))) return false;
  *range = {0, 1};
  if (term.negate) *range = range->Negated();
  return true;
}

bool Combination::IsReadOnce(const Term& term) const {
  return term.value.kind == Value::Channel && term.value.leader->HasSingleUse();
}

// Terms come by value because callers pass inputs of e itself, which the assignments overwrite.
// Shift and clamp stay, so callers account for them beforehand.
bool Combination::Become(Op op, Term a, Term b, Term c) {
  e.op = op;
  e.count = cfg->ops().Info(op).shape.operationInputs;
  e.in[0] = a;
  e.in[1] = b;
  e.in[2] = c;
  if (op == IrMovFloat && e.shift == 0 && !e.clamp) {
    e.rounding = e.denormals = 0;
    e.precise = false;
  }
  return true;
}

namespace {

// An absolute value of what has a known sign.
bool DropAbsolute(Combination* c) {
  if (!c->IsFast()) return false;
  for (int i = 0; i < c->e.count; ++i) {
    Term& term = c->e.in[i];
    if (!term.absolute) continue;
    const FloatRange range = c->FloatRangeOf({term.value, false, false});
    if (range.least < 0 && range.most > 0) continue;
    // With x between -3 and -1, |x| becomes -x and -|x| becomes x.
    term.negate = term.negate != (range.least < 0);
    term.absolute = false;
    return true;
  }
  return false;
}

}  // namespace

bool Combine(Expression* e, const Definitions& definitions, const CFG* cfg) {
  static const RuleTable kTable;
  Combination combination(e, definitions, cfg);
  if (DropAbsolute(&combination)) return true;
  for (const CombinationRule* const* rule = kTable.Of(e->op); *rule; ++rule)
    if (cfg->compiler->OptFlagIsOn((*rule)->flag) && (*rule)->apply(combination)) return true;
  return false;
}

}  // namespace ilc
