#pragma once
#include "ilc/ir/cfg.h"

namespace ilc {

// An instruction with those that computed what it reads. A rule may change it and put others before it; what
// nobody reads any more is left to the dead code.
class Tree {
 public:
  explicit Tree(IRInst* root) : root(root), cfg(root->cfg) {}

  IRInst* const root;
  CFG* const cfg;

  // Who computed all that an input reads, where nothing was done to the result.
  static IRInst* Def(const IRInst* inst, int i);
  static IRInst* Def(const IRInst* inst, int i, Op op) {
    IRInst* def = Def(inst, i);
    return def && def->op() == op ? def : nullptr;
  }
  // The same, if nobody else reads it: then it is saved.
  static IRInst* OwnDef(const IRInst* inst, int i) {
    IRInst* def = Def(inst, i);
    return def && def->HasSingleUse() ? def : nullptr;
  }
  static IRInst* OwnDef(const IRInst* inst, int i, Op op) {
    IRInst* def = OwnDef(inst, i);
    return def && def->op() == op ? def : nullptr;
  }
  // Whether an input is this number in all places that are read.
  static bool IsNumber(const IRInst* inst, int i, uint32_t bits);
  static bool IsPlain(const IRInst* inst, int i) { return !inst->In(i).negate && !inst->In(i).absolute; }

  // Whether sums may be grouped anew, and zeros lose their sign.
  bool IsFast() const { return !root->precise && cfg->compiler->OptFlagIsOn(sc::SCFLAG_NO_IEEE); }
  bool HasModesOf(const IRInst* inst) const {
    return inst->rounding == root->rounding && inst->denormals == root->denormals && !inst->precise;
  }
  // Nothing is done to its result.
  bool IsBare() const { return root->shift == 0 && !root->clamp; }

  // A new instruction right before the root, for the same channels and in the same modes.
  IRInst* New(Op op) const;
  // Input i reads what an input of another instruction does, as seen by whoever reads that one by `outer`.
  static void Read(IRInst* inst, int i, const Operand& from, const Operand& outer);
  static void Read(IRInst* inst, int i, const Operand& from) { inst->CopyOperand(i, from); }
  static void Read(IRInst* inst, int i, IRInst* def);
  static void Negate(IRInst* inst, int i, bool negate = true) { inst->In(i).negate ^= negate; }
};

// Returns whether it changed something; it may take the root away. The flag switches the rule on.
struct TreeRule {
  Op op;
  int flag;
  bool (*apply)(Tree& t);
};
struct TreeRules {
  const TreeRule* first;
  const TreeRule* last;
  const TreeRule* begin() const { return first; }
  const TreeRule* end() const { return last; }
};
TreeRules SumRules();
TreeRules DotProductRules();
TreeRules PowerRules();
TreeRules KillRules();
TreeRules ChoiceRules();
TreeRules GradientRules();
TreeRules FetchRules();

// Applies the rules, in SSA form. Some wait for a flag that no chip has on so far; `alsoOn` takes one for on.
void RewriteTrees(CFG* cfg, int alsoOn);
void RewriteTrees(CFG* cfg);

}  // namespace ilc
