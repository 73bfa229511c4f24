/*
 * Rewrites instructions by rules that are looked up by the operation of the instruction at hand,
 * the root. Each rule gets a Tree, asks it who computed the inputs and whether they are certain
 * numbers, and then builds the replacement with its helpers. After a change the lookup starts
 * again, since the root may have become another operation. The root is changed in place, so its
 * readers need no update.
 */
#include "ilc/opt/peephole/tree.h"

#include <array>
#include <vector>

namespace ilc {
namespace {

// By operation, in the order of the families and of their rows.
const std::vector<const TreeRule*>& RulesFor(Op op) {
  // Built once, on first use. It keeps pointers to the rules, so the families' tables must outlive
  // it.
  static const auto kTable = [] {
    std::array<std::vector<const TreeRule*>, kOpCount> table;
    for (const TreeRules& family : {SumRules(), DotProductRules(), PowerRules(), KillRules(), ChoiceRules(),
                                    GradientRules(), FetchRules()})
      for (const TreeRule& rule : family) table[rule.op].push_back(&rule);
    return table;
  }();
  return kTable[op];
}

bool ApplyOne(IRInst* inst, int alsoOn) {
  Tree tree(inst);
  for (const TreeRule* rule : RulesFor(inst->op()))
    if ((rule->flag == alsoOn || inst->cfg->compiler->OptFlagIsOn(rule->flag)) && rule->apply(tree))
      return true;
  return false;
}

}  // namespace

IRInst* Tree::Def(const IRInst* inst, int i) {
  const Operand& input = inst->In(i);
  IRInst* def = input.parm();
  // A shift or clamp would be lost if a rule read past the result to its inputs.
  if (!def || def->destType != RegR || def->IsLoadConst() || def->shift != 0 || def->clamp) return nullptr;
  for (int p = 0; p < 4; ++p)
    if (input.swizzle[p] != kAny &&
        (!SrcChannelHasData(input.swizzle[p]) || def->mask[input.swizzle[p]] != kWritten))
      return nullptr;
  return def;
}

bool Tree::IsNumber(const IRInst* inst, int i, uint32_t bits) {
  constexpr uint32_t kSign = 0x80000000;
  const Operand& input = inst->In(i);
  for (int p = 0; p < 4; ++p) {
    const int selector = input.swizzle[p];
    if (selector == kAny) continue;
    if (!SrcChannelHasData(selector) || !input.parm() || !input.parm()->KonstIsDefined(selector))
      return false;
    // The absolute value comes before the sign, as in -|x|: a stored -4 read that way is still -4.
    uint32_t value = input.parm()->Data<LiteralPayload>().value[selector].value;
    if (input.absolute) value &= ~kSign;
    if (input.negate) value ^= kSign;
    if (value != bits) return false;
  }
  return FindBroadcastSwizzle(input.swizzle) >= 0;
}

// Shift and clamp stay with the root. Several new instructions stand in the order of their
// creation, so a later one may read an earlier one.
IRInst* Tree::New(Op op) const {
  IRInst* inst = NewIRInst(op, cfg);
  inst->SetDest(RegR, inst->id);
  inst->mask = RemoveOneZeroes(root->mask);
  inst->line = root->line;
  inst->rounding = root->rounding;
  inst->denormals = root->denormals;
  root->block->InsertBefore(root, inst);
  return inst;
}

void Tree::Read(IRInst* inst, int i, const Operand& from, const Operand& outer) {
  // Worked out before the copy, which may overwrite the operand that `outer` refers to.
  const SwizzleOrMaskInfo swizzle = CombineSwizzle(from.swizzle, outer.swizzle);
  inst->CopyOperand(i, from);
  inst->In(i).swizzle = swizzle;
}

void Tree::Read(IRInst* inst, int i, IRInst* def) {
  inst->SetParm(i, def);
  inst->In(i).swizzle = DefaultSwizzleFromMask(RemoveOneZeroes(inst->mask));
  inst->In(i).negate = inst->In(i).absolute = false;
}

void RewriteTrees(CFG* cfg, int alsoOn) {
  // Bounds the rewriting of one root, should rules keep on finding work.
  constexpr int kMostSteps = 8;
  for (Block* block : cfg->blocks)
    for (IRInst* inst : block->insts)
      for (int step = 0; step < kMostSteps && inst->IsAlive() && ApplyOne(inst, alsoOn); ++step) {
      }
}
void RewriteTrees(CFG* cfg) { RewriteTrees(cfg, -1); }

}  // namespace ilc
