#pragma once
#include "ilc/ir/cfg.h"
#include "ilc/opt/rules/rules.h"
#include "ilc/opt/values/definitions.h"

namespace ilc {

// An operation along with those that computed its terms. Rules try to make a cheaper one of them, that reads
// what those read. Only the chips that issue groups use them: the shader compiler has its own.
class Combination {
 public:
  Combination(Expression* e, const Definitions& definitions, const CFG* cfg)
      : e(*e), cfg(cfg), definitions_(definitions) {}

  Expression& e;
  const CFG* const cfg;

  // How a term was computed, if nothing was done to the result; null: nobody knows.
  const Expression* Def(const Term& term) const { return term.IsPlain() ? SignedDef(term) : nullptr; }
  const Expression* Def(const Term& term, Op op) const {
    const Expression* def = Def(term);
    return def && def->op == op ? def : nullptr;
  }
  // The same, where the term may have another sign than the result.
  const Expression* SignedDef(const Term& term) const {
    const Expression* def = AnyDef(term);
    return def && def->shift == 0 && !def->clamp ? def : nullptr;
  }
  // Whatever was done to it.
  const Expression* AnyDef(const Term& term) const { return definitions_.Find(term.value); }

  Range RangeOf(const Term& term) const { return definitions_.RangeOf(term); }
  FloatRange FloatRangeOf(const Term& term) const { return definitions_.FloatRangeOf(term); }
  // The numbers between which a term lies for sure, if it is none of those that IEEE mode has to keep:
  // neither a NaN nor one that the chip may flush. False: it may be one.
  bool FindSureRange(const Term& term, FloatRange* range) const;
  // Whether nobody else reads the term. Its operation is saved, then, when this one does its work.
  bool IsReadOnce(const Term& term) const;
  // Whether sums may be grouped anew, and zeros lose their sign.
  bool IsFast() const { return !e.precise && cfg->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE); }
  // Whether both compute with floats in one way.
  bool HasModesOf(const Expression& other) const {
    return e.rounding == other.rounding && e.denormals == other.denormals && !e.precise && !other.precise;
  }

  // The operation with these terms from now on. Always true.
  bool Become(Op op, Term a, Term b = {}, Term c = {});

 private:
  const Definitions& definitions_;
};

// A rule returns whether it changed the operation.
struct CombinationRule {
  Op op;
  int flag;  // that switches it on
  bool (*apply)(Combination& c);
};
struct CombinationRules {
  const CombinationRule* begin;
  const CombinationRule* end;
};
CombinationRules BitRules();      // shifts, masks and fields
CombinationRules IntegerRules();  // sums, products, conversions
CombinationRules FloatRules();
CombinationRules TruthRules();  // comparisons and choices

// Applies the first rule that fits.
bool Combine(Expression* expression, const Definitions& definitions, const CFG* cfg);

inline bool IsKnown(const Term& term) { return term.value.IsConstant(); }
inline bool IsKnown(const Term& term, uint32_t bits) { return IsKnown(term) && term.Bits() == bits; }

}  // namespace ilc
