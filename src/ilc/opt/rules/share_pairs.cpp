// A table has each pair of terms that some operation adds up, or could. Who comes later takes it from there.
#include "ilc/opt/rules/share_pairs.h"

#include <array>

#include "ilc/ir/dominators.h"
#include "sc/core/hash.h"

namespace ilc {
namespace {

struct Term {
  IRInst* def;
  SwizzleOrMaskInfo swizzle;
  bool negate;
  bool absolute;

  friend bool operator==(const Term& a, const Term& b) {
    return a.def == b.def && a.swizzle == b.swizzle && a.negate == b.negate && a.absolute == b.absolute;
  }
};

// Who computes a pair, or, with an operation inside of it, could do so.
struct Pair {
  Term terms[2];
  IRInst* inst;
};
struct ByTerms {
  static constexpr bool kOrderIsStable = true;
  static uint32_t HashOf(const Term& term) {
    uint32_t hash = static_cast<uint32_t>(term.def->id) * 2 + term.negate;
    for (int c = 0; c < 4; ++c) hash = hash * 8 + term.swizzle[c];
    return sc::HashInt32(hash);
  }
  static uint32_t Hash(const Pair& pair) {
    return HashOf(pair.terms[0]) + HashOf(pair.terms[1]) + static_cast<uint32_t>(pair.inst->op());
  }
  static bool Equal(const Pair& a, const Pair& b) {
    return a.inst->op() == b.inst->op() && a.inst->mask == b.inst->mask &&
           ((a.terms[0] == b.terms[0] && a.terms[1] == b.terms[1]) ||
            (a.terms[0] == b.terms[1] && a.terms[1] == b.terms[0]));
  }
};

class PairSharer {
 public:
  explicit PairSharer(CFG* cfg) : cfg_(cfg), dominators_(cfg), pairs_(&cfg->compiler->passArena) {}

  void Run() {
    for (Block* block : cfg_->blocks)
      for (IRInst* inst : block->insts)
        if (IsCandidate(inst)) Visit(inst);
  }

 private:
  static bool IsCandidate(const IRInst* inst) {
    return (inst->op() == IrAddFloat || inst->op() == IrMulFloat) && inst->destType == RegR &&
           !inst->HasPWInput() && !inst->precise && inst->rounding == 0 && inst->denormals == 0;
  }
  // Signs of factors belong to the product.
  static Term TermOf(const IRInst* inst, int i) {
    const Operand& input = inst->In(i);
    return {input.parm(), input.swizzle, input.negate && inst->op() == IrAddFloat, input.absolute};
  }
  static bool IsNegative(const IRInst* inst) {
    return inst->op() == IrMulFloat && inst->In(1).negate != inst->In(2).negate;
  }
  // A term of the operation inside of `outer`, as `outer` sees it.
  static Term TermInside(const IRInst* outer, int i, int k) {
    Term term = TermOf(outer->GetParm(i), k);
    term.negate ^= outer->op() == IrAddFloat && outer->In(i).negate;
    return term;
  }

  // The operation inside of this one, if it may be replaced: nobody else reads it.
  static int InnerOf(const IRInst* inst) {
    for (const int i : {1, 2}) {
      const Operand& input = inst->In(i);
      const IRInst* inner = input.parm();
      if (inner && inner->op() == inst->op() && IsCandidate(inner) && inner->HasSingleUse() &&
          inner->shift == 0 && !inner->clamp && inner->mask == inst->mask && !input.absolute &&
          input.swizzle == DefaultSwizzleFromMask(inst->mask))
        return i;
    }
    return 0;
  }

  void Visit(IRInst* inst) {
    const Term own[2] = {TermOf(inst, 1), TermOf(inst, 2)};
    if (!own[0].def || !own[1].def) return;
    const int i = InnerOf(inst);
    if (i != 0 && Share(inst, i)) return;
    if (inst->shift != 0 || inst->clamp) return;
    const Pair pair = {{own[0], own[1]}, inst};
    if (IRInst* shared = FindFor(inst, pair)) {
      if (IsNegative(shared) != IsNegative(inst)) return;
      inst->ReplaceUses(shared);
      inst->Kill();
    } else {
      pairs_.Insert(pair);
    }
  }

  // Who computes this pair before `inst`, or does so from now on. Null: nobody can.
  IRInst* FindFor(const IRInst* inst, const Pair& pair) const {
    const Pair* known = pairs_.Find(pair);
    if (!known || known->inst == inst || known->inst == pair.inst || !known->inst->IsAlive() ||
        !dominators_.Dominates(known->inst, inst))
      return nullptr;
    return Computes(known->inst, pair) ? known->inst : Regroup(known->inst, pair);
  }
  // An operation may have been grouped anew since it was noted.
  static bool Computes(const IRInst* inst, const Pair& pair) {
    return ByTerms::Equal(pair, {{TermOf(inst, 1), TermOf(inst, 2)}, pair.inst});
  }

  // inst = (a + b) + c
  bool Share(IRInst* inst, int i) {
    IRInst* const inner = inst->GetParm(i);
    const bool isNegative = IsNegative(inst) != IsNegative(inner);
    const Term a = TermInside(inst, i, 1), b = TermInside(inst, i, 2), c = TermOf(inst, 3 - i);
    if (!a.def || !b.def) return false;
    for (const auto& [x, y, rest] : {std::array<Term, 3>{a, c, b}, std::array<Term, 3>{b, c, a}}) {
      const Pair wanted = {{x, y}, inner};
      IRInst* shared = FindFor(inst, wanted);
      if (!shared) {
        pairs_.Insert({{x, y}, inst});
        continue;
      }
      Read(inst, i, {shared, DefaultSwizzleFromMask(inst->mask), isNegative != IsNegative(shared), false});
      Read(inst, 3 - i, rest);
      inner->KillIfNotUsed();
      return true;
    }
    return false;
  }

  // The operation inside of `outer` computes the pair from now on.
  static IRInst* Regroup(IRInst* outer, const Pair& pair) {
    const int i = InnerOf(outer);
    if (i == 0) return nullptr;
    IRInst* const inner = outer->GetParm(i);
    const bool isNegative = IsNegative(outer) != IsNegative(inner);
    const Term terms[] = {TermInside(outer, i, 1), TermInside(outer, i, 2), TermOf(outer, 3 - i)};
    for (const int rest : {0, 1}) {
      const Term &x = terms[1 - rest], &y = terms[2];
      if (!((x == pair.terms[0] && y == pair.terms[1]) || (x == pair.terms[1] && y == pair.terms[0])))
        continue;
      inner->Remove();
      outer->block->InsertBefore(outer, inner);
      Read(inner, 1, x);
      Read(inner, 2, y);
      Read(outer, 3 - i, terms[rest]);
      outer->In(i).negate = isNegative;
      return inner;
    }
    return nullptr;
  }

  static void Read(IRInst* inst, int i, const Term& term) {
    inst->SetParm(i, term.def);
    Operand& input = inst->In(i);
    input.swizzle = term.swizzle;
    input.negate = term.negate;
    input.absolute = term.absolute;
  }

  CFG* const cfg_;
  Dominators dominators_;
  sc::InternalHashTable<Pair, ByTerms> pairs_;
};

}  // namespace

void SharePairs(CFG* cfg) {
  if (!cfg->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE)) return;
  FindDominators(cfg);
  PairSharer(cfg).Run();
}

}  // namespace ilc
